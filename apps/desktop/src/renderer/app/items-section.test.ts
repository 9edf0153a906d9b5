import { expect, test } from 'vitest';
import { cardOf } from '../accounts/account-card.ts';
import { accountEntry } from '../testing/fixtures.ts';
import { Desk } from './desk.ts';

test('the way back from an item stays under a workspace, and ends with its use or the sidebar', () => {
  const desk = new Desk();
  desk.change({ accounts: [cardOf(accountEntry('a'))] });
  desk.changeItemView({ chips: [{ kind: 'weapon', text: 'AWP' }] });
  desk.navigate({ section: 'listings' });
  desk.openItemFromWorkspace('A');
  desk.openItemFromWorkspace('B');
  expect(desk.state).toMatchObject({ section: 'items', itemView: { name: 'B', chips: [] } });
  expect(desk.backFromItems()?.label).toBe('Listings');
  desk.backFromItems()?.onBack();
  expect(desk.state).toMatchObject({ section: 'listings', itemView: { name: 'B', from: null } });

  desk.openItem('C', 'inventory');
  desk.navigate({ section: 'items' });
  expect([desk.state.itemView.name, desk.backFromItems()]).toEqual(['C', null]);
});
