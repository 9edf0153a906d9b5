import { useEffect, useMemo, useRef, useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { Button } from '../kit/button.tsx';
import { Badge, type Tone } from '../kit/marks.tsx';
import { PageHeader } from '../kit/paged/page-header.tsx';
import { Notice } from '../kit/panels.tsx';
import { InspectorSplit } from '../kit/split/split.tsx';
import { Segmented } from '../kit/toggles.tsx';
import { readLocal, writeLocal } from '../lib/local-storage.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { useStableList } from '../lib/stable-list.ts';
import { plural } from '../lib/words/text.ts';
import { busyKeysFromWork } from '../lib/words/work.ts';
import type { SearchChip } from '../search/chip.ts';
import { FilterBar } from '../search/filter-bar.tsx';
import { chipsToFilter } from '../search/filters.ts';
import { useScopedChips } from '../search/scoped-chips.ts';
import { useOpenWork } from '../work/provider.tsx';
import { DetailDrawer } from './detail-drawer.tsx';
import type { GroupRow } from './group-order.ts';
import { InventoryGroups } from './groups.tsx';
import type { HoldingRow } from './holding.ts';
import { ItemInspector } from './inspector/inspector.tsx';
import { pickOf } from './inspector/pick.ts';
import type { ActingProps } from './inspector/use-acting.ts';
import { HIGHLIGHT_CAP, selectMatching } from './select-all.ts';
import {
  EMPTY_SELECTION,
  type InventorySelection,
  mayStandFor,
  selectedRows,
  selectionKey,
  selectionQuantity,
  withPage,
} from './selection.ts';
import { SortControl } from './sort-control.tsx';
import { GROUP_SORTS, type GroupSort, type Order, TILE_SORTS, type TileSort } from './sorts.ts';
import { InventoryTiles } from './tiles.tsx';
import { unitName } from './units.ts';
import { useChangedSince, useFirstLook, useNames, useStorageUnits } from './use-page-facts.ts';

const LAYOUT_KEY = 'kestrova.inventory.view';

const LAYOUTS = [
  { id: 'grouped', label: 'Grouped', icon: 'layers' },
  { id: 'tiles', label: 'Tiles', icon: 'dashboard' },
] as const;

type Layout = (typeof LAYOUTS)[number]['id'];

const BY_NAME = { sort: 'name', direction: 'asc' } as const;

interface Message {
  tone: Tone;
  title: string;
  detail?: string;
  /** It is true of this selection alone, and goes with it. */
  about?: InventorySelection;
}

interface InventoryViewProps
  extends Pick<
    ActingProps,
    'accounts' | 'connections' | 'venues' | 'onStage' | 'onReprice' | 'onOpenListing'
  > {
  /** The accounts in view. */
  accountIds: readonly string[];
  selection: InventorySelection;
  onSelection: (selection: InventorySelection) => void;
  /** The engine has taken this selection. Another may have been made meanwhile. */
  onSubmitted: (selection: InventorySelection) => void;
  /** The chips that it opens with. */
  narrowedTo: readonly SearchChip[];
  onNarrow: (chips: readonly SearchChip[]) => void;
  onOpenItem: (marketHashName: string) => void;
}

/** All that the accounts in view hold, found, picked and acted on. */
export function InventoryView({
  accountIds: shownIds,
  accounts,
  selection,
  onSelection,
  onSubmitted,
  narrowedTo,
  onNarrow,
  ...forInspector
}: InventoryViewProps) {
  const [layout, setLayout] = useState<Layout>(() =>
    readLocal(LAYOUT_KEY) === 'tiles' ? 'tiles' : 'grouped',
  );
  const [groupOrder, setGroupOrder] = useState<Order<GroupSort>>(BY_NAME);
  const [tileOrder, setTileOrder] = useState<Order<TileSort>>(BY_NAME);
  const [subject, setSubject] = useState<HoldingRow | null>(null);
  const [openGroup, setOpenGroup] = useState<string | null>(null);
  const [message, setMessage] = useState<Message | null>(null);
  const [selecting, setSelecting] = useState(false);
  const [detailed, setDetailed] = useState<HoldingRow | null>(null);

  const searchable = useMemo(
    () => accounts.map(({ accountId, accountName }) => ({ id: accountId, name: accountName })),
    [accounts],
  );
  const { accountIds, chips, setChips, queryScope, scopeAccounts } = useScopedChips(
    shownIds,
    searchable,
    narrowedTo,
  );
  const filter = useMemo(() => chipsToFilter(chips), [chips]);
  const pick = pickOf(selection, subject);
  // What is selected may belong to accounts that have left the view since.
  const concerned = useStableList([...new Set([...accountIds, ...pick.accountIds])]);
  const [units, readUnits] = useStorageUnits(concerned);
  const unitsInView = useMemo(
    () => units.filter(({ accountId }) => accountIds.includes(accountId)),
    [units, accountIds],
  );
  const work = useOpenWork(accountIds);
  const busyKeys = useMemo(() => busyKeysFromWork(work), [work]);
  const names = useNames();
  const [look, onListed] = useFirstLook(accountIds);
  const [isOld, onRead] = useChangedSince(queryScope);
  const isFiltered = chips.length > 0;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another view begins with all groups closed
  useEffect(() => setOpenGroup(null), [queryScope, filter]);
  // A subject leaves with its row. Enter may choose one that is not selected, and it stays.
  useEffect(() => {
    if (selection.manifest) return;
    setSubject((row) => (row && selection.rows.has(selectionKey(row)) ? row : null));
  }, [selection]);

  function narrow(next: readonly SearchChip[]): void {
    setChips(next);
    onNarrow(next);
  }

  const isLeft = useRef(false);
  useEffect(
    () => () => {
      isLeft.current = true;
    },
    [],
  );

  async function selectAll(scope: readonly string[], matching: InventoryFilter): Promise<void> {
    setSelecting(true);
    setMessage({ tone: 'info', title: 'Selecting…' });
    try {
      const selected = await selectMatching(scope, matching);
      // Another account may have come into view meanwhile.
      if (isLeft.current) return;
      const next =
        selected.kind === 'rows'
          ? withPage(selected.rows)
          : { ...EMPTY_SELECTION, manifest: selected.manifest };
      onSelection(next);
      // No press could give a frozen set the item that it is acted on by: a press replaces the set.
      setSubject(selected.rows[0] ?? null);
      setMessage({ ...selectedMessage(next), about: next });
    } catch (error) {
      setMessage({ tone: 'error', title: 'Could not select', detail: sentenceOf(error) });
    } finally {
      setSelecting(false);
    }
  }

  function clear(): void {
    onSelection(EMPTY_SELECTION);
    setSubject(null);
  }

  function deselect(key: string): void {
    const rows = new Map(selection.rows);
    rows.delete(key);
    onSelection({ rows });
    if (subject && selectionKey(subject) === key) setSubject(selectedRows({ rows })[0] ?? null);
  }

  function showUnit(unit: StorageUnitRow): void {
    const { accountId, casketId } = unit;
    narrow([{ kind: 'unit', text: unitName(unit), accountId, casketId }]);
  }

  // A press may choose an item and its selection at once.
  const chosen = useRef(selection);
  chosen.current = selection;
  const view = {
    queryScope,
    accounts,
    units,
    filter,
    isFiltered,
    revision: `${names.revision} ${look}`,
    onRead,
    isOld,
    onListed: (quantity: number) => {
      // That a search finds nothing does not make the inventory empty.
      if (!isFiltered || quantity > 0) onListed(quantity);
    },
    selection,
    onSelection: (next: InventorySelection) => {
      chosen.current = next;
      onSelection(next);
    },
    subject,
    onSubject: (row: HoldingRow | null) => {
      // Another list shows items that are not in a frozen set, and none of them stands for it.
      const { manifest } = chosen.current;
      if (!manifest || !row || mayStandFor(manifest, row, filter)) setSubject(row);
    },
    onDetail: setDetailed,
    header: (
      <Button
        className="end"
        size="sm"
        variant="ghost"
        icon="list-checks"
        loading={selecting}
        title={
          isFiltered
            ? 'Selects every item that matches the current search and filters.'
            : 'Selects every item in view.'
        }
        onClick={() => void selectAll(queryScope, filter)}
      >
        Select all
      </Button>
    ),
  };

  return (
    <>
      <PageHeader
        badge={
          selection.manifest && (
            <Badge tone="accent" icon="lock">
              <span className="cut">Frozen selection</span>
            </Badge>
          )
        }
        actions={
          <>
            <Segmented
              label="Inventory view"
              value={layout}
              options={LAYOUTS}
              onChange={(next) => {
                setLayout(next);
                writeLocal(LAYOUT_KEY, next);
              }}
            />
            <Button
              variant="ghost"
              icon="x"
              disabled={selectionQuantity(selection) === 0}
              onClick={() => {
                clear();
                setMessage(null);
              }}
            >
              Clear selection
            </Button>
          </>
        }
      />
      <InspectorSplit
        layout={layout}
        inspector={
          <ItemInspector
            {...forInspector}
            // An item of an account that is out of view is shown with its owner.
            accountIds={concerned}
            accounts={accounts}
            units={units}
            pick={pick}
            subject={subject}
            busyKeys={busyKeys}
            onSelection={onSelection}
            onSubject={setSubject}
            onMessage={setMessage}
            onSubmitted={() => {
              onSubmitted(selection);
              setSubject(null);
            }}
            onDeselect={deselect}
            onUnitRenamed={readUnits}
            onShowUnit={showUnit}
          />
        }
      >
        <div className="toolbar">
          <FilterBar
            chips={chips}
            onChange={narrow}
            accounts={scopeAccounts}
            units={unitsInView}
            holdingsOf={queryScope}
          />
          {layout === 'tiles' ? (
            <SortControl
              label="Sort items by"
              options={TILE_SORTS}
              order={tileOrder}
              onChange={setTileOrder}
            />
          ) : (
            <SortControl
              label="Sort item groups by"
              options={GROUP_SORTS}
              order={groupOrder}
              onChange={setGroupOrder}
            />
          )}
          {names.revision === null && !names.stale && (
            <span className="hint">Downloading item names…</span>
          )}
          {isFiltered && (
            <Button variant="ghost" icon="filter" onClick={() => narrow([])}>
              Reset filters
            </Button>
          )}
        </div>
        {layout === 'tiles' ? (
          <InventoryTiles
            {...view}
            order={tileOrder}
            busyKeys={busyKeys}
            multiAccount={accountIds.length > 1}
          />
        ) : (
          <InventoryGroups
            {...view}
            order={groupOrder}
            openKey={openGroup}
            onOpen={setOpenGroup}
            selecting={selecting}
            onSelectGroup={(group: GroupRow) =>
              void selectAll([group.accountId], { ...filter, matchKeys: [group.matchKey] })
            }
          />
        )}
        {/* Above the list, it would push another row's "Select all" under the pointer. */}
        {message && (message.about ?? selection) === selection && (
          <Notice
            role="status"
            tone={message.tone}
            title={message.title}
            onDismiss={() => setMessage(null)}
          >
            {message.detail}
          </Notice>
        )}
      </InspectorSplit>
      {detailed && (
        <DetailDrawer
          key={selectionKey(detailed)}
          row={detailed}
          accounts={accounts}
          units={units}
          onClose={() => setDetailed(null)}
        />
      )}
    </>
  );
}

function selectedMessage(selection: InventorySelection): Message {
  const quantity = selectionQuantity(selection);
  if (quantity === 0) {
    return { tone: 'info', title: 'Nothing to select', detail: 'Nothing matches these filters.' };
  }
  return {
    tone: 'success',
    title: `${plural(quantity, 'item')} selected`,
    ...(selection.manifest && {
      detail: `That is more than the ${HIGHLIGHT_CAP.toLocaleString()} this screen can highlight, so the selection is held as a frozen set: a later inventory change will not silently add to it.`,
    }),
  };
}
