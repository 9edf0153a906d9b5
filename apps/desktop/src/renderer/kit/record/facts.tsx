import { type ReactNode, useState } from 'react';
import { CopyButton } from '../button.tsx';
import { Icon } from '../icon.tsx';

interface FactStyle {
  mono?: boolean;
  /** Kept to one line; the whole of it is the hover text. */
  clipped?: boolean;
  copy?: false;
}

export const MONO: FactStyle = { mono: true };
export const CLIPPED: FactStyle = { clipped: true };
export const NO_COPY: FactStyle = { copy: false };

interface Fact extends FactStyle {
  label: string;
  value: string;
}

export interface FactGroup {
  title: string;
  facts: Fact[];
}

export type FactEntry = [
  label: string,
  value: string | number | null | undefined,
  style?: FactStyle,
];

/** The facts that have a value. */
export function knownFacts(entries: FactEntry[]): Fact[] {
  return entries.flatMap(([label, value, style]) =>
    value === null || value === undefined || value === ''
      ? []
      : { label, value: String(value), ...style },
  );
}

export function factsText(groups: readonly FactGroup[]): string {
  return groups
    .flatMap(({ facts }) => facts.map(({ label, value }) => `${label}: ${value}`))
    .join('\n');
}

interface FactDetailsProps {
  summary: string;
  /** Asked only while the facts are unfolded. */
  groups: () => FactGroup[];
  /** Follows the groups, and is not copied with them. */
  children?: ReactNode;
}

/** Facts that lie folded away until they are wanted, to be copied one by one or all at once. */
export function FactDetails({ summary, groups, children }: FactDetailsProps) {
  const [open, setOpen] = useState(false);
  const shown = open ? groups().filter(({ facts }) => facts.length > 0) : [];
  return (
    <details className="item-facts" onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        <Icon name="chevron-right" size={14} />
        {summary}
      </summary>
      {open && (
        <>
          <CopyButton value={factsText(shown)} label="Copy all details" />
          {shown.map(({ title, facts }) => (
            <section key={title} aria-label={title}>
              <h2>{title}</h2>
              <dl>
                {facts.map((fact) => (
                  <FactLine key={`${fact.label} ${fact.value}`} fact={fact} />
                ))}
              </dl>
            </section>
          ))}
          {children}
        </>
      )}
    </details>
  );
}

function FactLine({ fact: { label, value, mono, clipped, copy } }: { fact: Fact }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>
        <span
          className={clipped ? 'cut' : mono ? 'mono' : undefined}
          title={clipped ? value : undefined}
        >
          {value}
        </span>
        {copy !== false && <CopyButton value={value} label={`Copy ${label.toLowerCase()}`} />}
      </dd>
    </div>
  );
}
