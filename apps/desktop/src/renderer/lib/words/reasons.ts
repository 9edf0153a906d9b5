/** The codes by which the engine names a refusal that it has no sentence for. */
const REFUSALS: ReadonlyMap<string, string> = new Map([
  [
    'item-unavailable-or-unmarketable',
    'Steam refused the listing: the item is not in your inventory any more, or it cannot be sold.',
  ],
  ['wallet-balance-cap', 'Steam refused the listing'],
  ['unknown-or-completed-order', 'Steam did not find the order open. It may just have filled.'],
  [
    'order-filled-before-cancel-observed',
    'The order had bought everything before Steam could cancel it.',
  ],
  ['gc-disconnected', 'Nothing was sent: this account was not connected to CS2.'],
  ['casket-full', 'The storage unit is full.'],
  ['inventory-full', 'The inventory is full.'],
  ['offer-limit', 'Steam takes no more trade offers from this account for now.'],
  ['command-stopped', 'It was stopped.'],
  ['superseded', 'A later change took its place.'],
  ['steam-code', 'Steam refused it'],
  ['trade-rejected', 'Steam refused the trade offer'],
  ['cancel-refused', 'Steam refused to cancel the offer'],
]);

/** A reason that the engine gives comes as a sentence, or as a code that may carry more. */
export function reasonText(reason: string): string {
  // Behind either, the venue's own words may follow.
  const closing = reason.indexOf('. It had answered: "');
  if (closing > 0) {
    const words = reasonText(reason.slice(0, closing));
    return `${words.replace(/\.$/, '')}${reason.slice(closing)}`;
  }
  // And a code may follow what it kept from being done.
  const [, undone, why = ''] = /^([A-Z][a-z ]+: )([a-z]+-[a-z-]+)$/.exec(reason) ?? [];
  if (undone) return `${undone}${reasonText(why)}`;
  const [, code = '', number, said] = /^([a-z-]+?)(?:-(\d+)|: (.+))?$/.exec(reason) ?? [];
  const words = REFUSALS.get(code);
  if (!words) return reason;
  if (said) return `${words}: ${said}`;
  const sentence = number ? `${words} (code ${number})` : words;
  return sentence.endsWith('.') ? sentence : `${sentence}.`;
}
