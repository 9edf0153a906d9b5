/*
 * Draws the controls of the kit in titled groups over fixed data, so that their variants and
 * states can be seen on one page. A few pieces of state make some controls live: one value decides
 * which overlay is open, and another repeats the last press on a tile in an `output` element,
 * where it can be read from outside. Many other controls keep a constant state and share one
 * handler that does no more than close overlays. The confirm dialog gets an action that hangs
 * until a key is pressed and then fails.
 */
import { type ReactNode, useState } from 'react';
import { Avatar, AvatarStack } from '../../kit/avatar.tsx';
import { Button, CopyButton, IconButton } from '../../kit/button.tsx';
import { ConfirmDialog } from '../../kit/confirm-dialog.tsx';
import { Field, SearchInput, Select } from '../../kit/fields.tsx';
import { Icon } from '../../kit/icon.tsx';
import { InspectorAccessories } from '../../kit/items/accessories.tsx';
import { ItemTile, TileAccountBadge, TileBadge } from '../../kit/items/tile.tsx';
import { TileWear, WearRange } from '../../kit/items/wear.tsx';
import { VenueMark } from '../../kit/logos.tsx';
import { Badge, Caption, ProgressBar, Skeleton, StatusBadge, type Tone } from '../../kit/marks.tsx';
import { Drawer, Modal } from '../../kit/overlays.tsx';
import {
  Empty,
  KeyValue,
  Metric,
  Notice,
  Panel,
  PanelHeader,
  SectionTitle,
} from '../../kit/panels.tsx';
import { DetailView } from '../../kit/record/detail-view.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { Tip } from '../../kit/tip.tsx';
import { Check, Pill, Segmented, Switch } from '../../kit/toggles.tsx';
import { accessories, appliedValue, picture } from '../item-fixtures.ts';
import './kit.css';

/** Every control of the kit, for the eye and for the accessibility checker. */
export default function Kit() {
  // Has to equal the `id` of one of the options, `work` or `waiting`, for one of them to be the
  // chosen one. No other part of the scene depends on it.
  const [tab, setTab] = useState('work');
  // Starts with a word in it, so the field is first drawn filled. Typing comes back through
  // `setSearch` and filters nothing.
  const [search, setSearch] = useState('redline');
  // Belongs to the switch alone. The `open` of the overlays is worked out from `overlay` instead.
  const [open, setOpen] = useState(true);
  // One value for three overlays, so two can never be open together. After "Open a drawer" it is
  // `drawer`: the drawer's comparison gives true, the other two give false. All three stay in the
  // tree and are told to close through `open`, rather than being taken out of it.
  const [overlay, setOverlay] = useState<'modal' | 'drawer' | 'confirm' | null>(null);
  // Closes whichever overlay is open. It also serves the pills, checks and select, whose state is
  // constant: pressing the check "On" sets null over null, and it stays checked. It takes no
  // argument, so handlers that are given a value can share it.
  const close = () => setOverlay(null);
  // Keeps only the last event of a tile, as verb and name: checking the second tile gives `check
  // AK-47 | Case Hardened`. The same event twice leaves the same text, so a repeat cannot be told
  // from a single press here.
  const [pressed, setPressed] = useState('nothing');
  // In the tile grid `{...tile}` has to stay the last prop, because later props win: the last
  // tile's null picture and null rarity replace the shared ones, and placed first they would be
  // overwritten. Numbers and their labels are written separately, so a change to the progress
  // bar's 14 of 20 has to be made in its label too. The late and lost pictures are paths on the
  // page's own origin, so whatever answers there decides how they turn out.
  return (
    <main className="scene scroll">
      <Group title="Buttons">
        <Button variant="primary" icon="tag">
          List all 3 items
        </Button>
        <Button icon="pencil">Reprice</Button>
        <Button variant="ghost" icon="x">
          Clear selection
        </Button>
        <Button variant="subtle">Choose</Button>
        <Button variant="danger" icon="x-circle">
          Delist
        </Button>
        <Button variant="primary" loading>
          Sending
        </Button>
        <Button size="sm">Small</Button>
        <Button size="lg" iconRight="arrow-right">
          Large
        </Button>
        <IconButton icon="eye" label="Details" />
        <IconButton icon="refresh" label="Refresh" variant="default" />
        <IconButton icon="pin-filled" label="Pinned" aria-pressed />
        <CopyButton value="38201144907" label="Copy the asset id" />
      </Group>
      <Group title="Choices">
        <Segmented
          label="Work"
          value={tab}
          onChange={setTab}
          options={[
            { id: 'work', label: 'In progress', icon: 'activity', count: 3 },
            { id: 'waiting', label: 'Waiting on you', icon: 'smartphone', count: 0 },
          ]}
        />
        <Pill selected icon="qr-code" onClick={close}>
          QR code
        </Pill>
        <Pill selected={false} onClick={close}>
          Password
        </Pill>
        <Check checked label="On" onChange={close} />
        <Check checked={false} indeterminate label="Some" onChange={close} />
        <Check checked={false} label="Off" onChange={close} />
        <Select label="State" value="all" onChange={close}>
          <option value="all">All states</option>
        </Select>
        <Switch
          checked={open}
          onChange={setOpen}
          label="Keep the navigation open"
          hint="It stays when you press elsewhere."
        />
      </Group>
      <Group title="Fields">
        <Field label="New name" hint="At most 20 characters.">
          <input className="input" defaultValue="Redline reserve" />
        </Field>
        <Field label="Asset" icon="package" inline>
          <input defaultValue="38201144907" />
        </Field>
        <SearchInput label="Search items" value={search} onChange={setSearch} width={220} />
      </Group>
      <Group title="States">
        <StatusBadge label="Live" tone="positive" icon="check-circle" />
        <StatusBadge label="Confirm on phone" tone="accent" icon="smartphone" />
        <StatusBadge label="On hold" tone="quiet" icon="clock" />
        <StatusBadge label="Failed" tone="negative" />
        <Badge icon="archive">In storage</Badge>
        <Badge tone="accent" icon="lock">
          Frozen selection
        </Badge>
        <Caption icon="hourglass">attempt 2 of 5</Caption>
        {PRESENCES.map((tone) => (
          <span key={tone} className="connection">
            <i className="dot" data-tone={tone} />
            {tone}
          </span>
        ))}
        <ProgressBar value={14} max={20} label="14 of 20 confirmed" />
      </Group>
      <Group title="Notices">
        <Notice
          tone="warn"
          title="3 listings are waiting for you to confirm on your phone"
          action={
            <Button size="sm" icon="smartphone">
              Show them
            </Button>
          }
        >
          Until then they are not on the market and cannot sell, though they are in the list below.
        </Notice>
        <Notice tone="error" title="The command was not accepted" />
        <Notice tone="success" title="Storing 12 items" />
        <Notice title="Nothing to select">Nothing matches these filters.</Notice>
      </Group>
      <Group title="Panels">
        <Panel>
          <PanelHeader
            title="Inventory value"
            subtitle="883 items"
            icon="package"
            badge={<Badge tone="accent">Pricing</Badge>}
            info={{
              label: 'How the inventory is valued',
              content: 'By the mid of each order book.',
            }}
            actions={<IconButton size="sm" icon="refresh" label="Refresh" />}
          />
          <div className="metrics">
            <Metric icon="package" label="In inventory" value="612" />
            <Metric icon="archive" label="In storage" value="240" note="in 2 units" />
          </div>
        </Panel>
        <Panel>
          <Empty icon="loader" title="Opening your accounts…" />
        </Panel>
        <Panel>
          <Empty
            icon="package"
            title="Nothing matches these filters"
            hint="Try a broader search."
          />
        </Panel>
      </Group>
      <Group title="Facts">
        <div>
          <SectionTitle icon="info">Item</SectionTitle>
          <KeyValue
            columns={2}
            rows={[
              { label: 'Float', value: '0.21117264032363892' },
              { label: 'Asset ID', value: '38201144907', mono: true },
              { label: 'Marketable', value: 'Yes' },
            ]}
          />
          <DetailView data={RECORD} />
        </div>
        <Skeleton width={180} />
      </Group>
      <Group title="Pictures">
        <Avatar name="north_desk" presence="live" />
        <Avatar name="pier_nine" presence="connecting" size={40} />
        <Avatar name="reserve_01" square />
        <AvatarStack accounts={ACCOUNTS} />
        <AvatarStack accounts={[]} />
        <VenueMark venue="steam" />
        <VenueMark venue="csfloat" />
        <Thumbnail url={picture('#d32ce6')} name="AK-47 | Redline" />
        <Thumbnail url={null} name="Unknown" />
        <Thumbnail url="/late-picture" name="A late picture" />
        <span data-lost>
          <Thumbnail url="/lost-picture" standIn="/lost-as-well" name="A lost picture" />
        </span>
        <WearRange min={0.15} max={0.31} wide />
        <InspectorAccessories accessories={accessories} value={appliedValue} onOpen={close} />
      </Group>
      {/* biome-ignore lint/a11y/useSemanticElements: as in the views' own grids. */}
      <div role="grid" aria-label="Tiles" className="tiles">
        {/* biome-ignore lint/a11y/useSemanticElements: as in the views' own grids. */}
        {/* biome-ignore lint/a11y/useFocusableInteractive: its cells take the focus. */}
        <div role="row">
          {TILES.map((tile) => (
            <ItemTile
              key={tile.name}
              rarity={{ colour: '#eb4b4b', name: 'Covert' }}
              imageUrl={picture('#eb4b4b')}
              focused={false}
              sub={<TileWear paintWear={0.08241} />}
              onActivate={() => setPressed(`activate ${tile.name}`)}
              onOpen={() => setPressed(`open ${tile.name}`)}
              onCheck={() => setPressed(`check ${tile.name}`)}
              {...tile}
            />
          ))}
        </div>
      </div>
      <output aria-label="Pressed">{pressed}</output>
      <Group title="Overlays">
        <Tip content="Every item at the midpoint of Steam's lowest ask and highest bid." />
        <Tip content="What Steam holds for you.">
          <span>Wallet</span>
        </Tip>
        <Button onClick={() => setOverlay('modal')}>Open a dialog</Button>
        <Button onClick={() => setOverlay('drawer')}>Open a drawer</Button>
        <Button onClick={() => setOverlay('confirm')}>Remove north_desk</Button>
      </Group>
      <Modal open={overlay === 'modal'} title="Reprice" icon="pencil" onClose={close}>
        <Tip content="The price that a buyer pays." />
        <input className="input" aria-label="Price" />
      </Modal>
      <Drawer
        open={overlay === 'drawer'}
        title="Work in progress"
        subtitle="3 items"
        icon="activity"
        wide
        onClose={close}
      >
        <DetailView data={RECORD} />
      </Drawer>
      <ConfirmDialog
        open={overlay === 'confirm'}
        title="Remove north_desk"
        phrase="north_desk"
        confirmLabel="Remove the account"
        busyLabel="Removing…"
        onConfirm={async () => {
          // It runs until the visitor of the scene presses F2.
          await new Promise<void>((resolve) => {
            // Listens on the window in the capture phase, so a handler deeper in the page cannot
            // stop the key before it arrives. Other keys leave the promise pending. Resolving
            // twice has no effect, so a further F2 changes nothing for a run that is over, while a
            // new confirmation waits for a fresh press.
            window.addEventListener('keydown', ({ key }) => key === 'F2' && resolve(), true);
          });
          // In an async function this becomes a rejection, so `onConfirm` never succeeds: the
          // scene shows the dialog waiting and then failing. The handler does not close the dialog
          // itself.
          throw new Error('The engine is not running');
        }}
        onClose={close}
      >
        <p>Everything this desk recorded about the account is deleted.</p>
      </ConfirmDialog>
    </main>
  );
}

/**
 * Keeps the title outside the `line` element, so a style on `line` arranges the controls without
 * touching the heading.
 */
function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2>{title}</h2>
      <div className="line">{children}</div>
    </section>
  );
}

/**
 * Each tone is the React key, the `data-tone` and the visible word at once, so none may appear
 * twice. These constants can stand below the component because it reads them when it renders,
 * after the module has run.
 */
const PRESENCES: Tone[] = ['live', 'partial', 'blocked', 'offline', 'connecting'];

/**
 * Turns each name into an object, `d` into `{ name: 'd' }`. The scene draws a stack of these five
 * beside one with an empty list, to show both ends.
 */
const ACCOUNTS = ['north_desk', 'pier_nine', 'reserve_01', 'd', 'e'].map((name) => ({ name }));

/**
 * Mixes kinds of value on purpose of display: text, a whole number of cents (250 is 2.50), a time,
 * a boolean and a list with an object in it. The facts and the drawer both draw it.
 */
const RECORD = {
  kind: 'order',
  id: 'order-1',
  state: 'ENDED_FILLED',
  buyerPriceCents: 250,
  openedAt: '2026-01-02T09:00:00.000Z',
  filled: true,
  steps: [{ id: 1, kind: 'LIST', quantity: 1200 }],
};

/**
 * Each entry holds only what sets its tile apart; the grid supplies the rest. Leaving `imageUrl`
 * out keeps the shared picture, while null takes it away. Names have to differ, since they are the
 * React keys and tell the tiles apart in the pressed text.
 */
const TILES = [
  {
    name: '★ Butterfly Knife | Gamma Doppler — Emerald',
    badges: (
      <TileBadge corner="lock" lock="trade" title="Trade-protected until 2 Jan 2027, 09:00">
        <Icon name="lock" size={11} />
      </TileBadge>
    ),
  },
  {
    name: 'AK-47 | Case Hardened',
    selected: true,
    accessories,
    badges: (
      <TileBadge corner="where" title="In Knives">
        <Icon name="archive" size={11} />
      </TileBadge>
    ),
  },
  { name: 'AWP | Asiimov', busy: true, badges: <TileAccountBadge name="north_desk" /> },
  { name: 'A picture that is missing', imageUrl: null, rarity: null },
];
