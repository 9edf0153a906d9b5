import { useEffect, useState } from 'react';
import { type AppliedValueSettings, DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import { Button } from '../kit/button.tsx';
import { Panel, PanelHeader } from '../kit/panels.tsx';
import { failure, OutcomeNotice, useTask } from '../kit/task.tsx';
import { engine } from '../lib/engine.ts';

type ShareKey = keyof AppliedValueSettings;

const DEFAULT_APPLIED_VALUE = DEFAULT_SETTINGS.appliedValue;

const SHARES: readonly { key: ShareKey; label: string }[] = [
  { key: 'mixedStickerPercent', label: 'Stickers' },
  { key: 'sameStickerPercent', label: 'Four or more of the same sticker' },
  { key: 'charmPercent', label: 'A charm' },
];

const INFO = {
  label: 'About sticker and charm value',
  content: (
    <div className="prose">
      <h3>What these percentages do</h3>
      <p>
        The inspector shows what the stickers and charm on an item add to its price: this share of
        their reference price. The defaults are what we measured on sales in late 2026.
      </p>
    </div>
  ),
};

/** The percentage that a person typed, with a point or a comma; null where it is none. */
export function parseShare(text: string): number | null {
  const decimal = text.trim().replace(',', '.');
  if (!/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(decimal)) return null;
  const share = Number(decimal);
  return share >= 0 && share <= 100 ? share : null;
}

export function AppliedValuePanel() {
  const [stored, setStored] = useState<AppliedValueSettings | null>(null);
  /** What was typed over the stored values; typing writes nothing. */
  const [drafts, setDrafts] = useState<Partial<Record<ShareKey, string>>>({});
  const { busy, outcome, say, run } = useTask();

  useEffect(() => {
    engine.settings().then(
      ({ appliedValue }) => setStored(appliedValue),
      (error) => say(failure(error)),
    );
  }, [say]);

  async function write(section: AppliedValueSettings) {
    await run(async () => setStored((await engine.writeAppliedValue(section)).appliedValue), {
      failed: 'The percentages could not be saved: ',
    });
    setDrafts({});
  }

  function commit(key: ShareKey) {
    const text = drafts[key];
    if (text === undefined || !stored || busy) return;
    const share = parseShare(text);
    if (share !== null && share !== stored[key]) return void write({ ...stored, [key]: share });
    say(share === null ? failure('A share is a percentage from 0 to 100.') : null);
    setDrafts({});
  }

  const differs = stored && SHARES.some(({ key }) => stored[key] !== DEFAULT_APPLIED_VALUE[key]);
  return (
    <Panel>
      <PanelHeader
        title="Sticker and charm value"
        icon="percent"
        info={INFO}
        actions={
          differs && (
            <Button
              size="sm"
              variant="ghost"
              icon="undo"
              disabled={busy}
              onClick={() => write(DEFAULT_APPLIED_VALUE)}
            >
              Use the defaults
            </Button>
          )
        }
      />
      <div className="panel-body">
        {SHARES.map(({ key, label }) => (
          <label key={key} className="setting">
            {label}
            <span className="input share">
              <input
                inputMode="decimal"
                aria-label={`${label}, percent of the reference price`}
                value={drafts[key] ?? String((stored ?? DEFAULT_APPLIED_VALUE)[key])}
                disabled={!stored}
                // Leaving one field saves it; a disabled one could not take the focus from it.
                readOnly={busy}
                aria-disabled={busy || undefined}
                onChange={({ target }) => setDrafts({ ...drafts, [key]: target.value })}
                onBlur={() => commit(key)}
                onKeyDown={(event) => event.key === 'Enter' && commit(key)}
              />
              <span className="quiet">%</span>
            </span>
          </label>
        ))}
        <OutcomeNotice outcome={outcome} />
      </div>
    </Panel>
  );
}
