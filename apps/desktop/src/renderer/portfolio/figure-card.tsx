import type { CSSProperties, ReactNode } from 'react';
import { type GlyphName, Icon } from '../kit/icon.tsx';
import { Skeleton } from '../kit/marks.tsx';
import { Tip } from '../kit/tip.tsx';
import type { FigureText, ShownValue } from './figures.ts';

/** The sign and the code step back, so that the digits are read first. */
function Figure({ code, text }: FigureText) {
  const about = text.startsWith('≈ ') ? '≈ ' : '';
  const ending = code && text.endsWith(` ${code}`) ? ` ${code}` : '';
  return (
    <span className="money" data-currency={code}>
      {about && <span className="about">{about}</span>}
      {text.slice(about.length, text.length - ending.length)}
      {ending && <span className="code">{ending}</span>}
    </span>
  );
}

/** Amounts in different currencies stand apart, and never run together into one text. */
export function MoneyFigures(props: { figures: readonly FigureText[]; inline?: boolean }) {
  const { figures, inline } = props;
  return (
    <span className="money-figures" data-count={figures.length} data-inline={inline || undefined}>
      {figures.map((figure) => (
        <Figure key={figure.text} {...figure} />
      ))}
    </span>
  );
}

export function Notes({ notes }: { notes: readonly string[] }) {
  return notes.map((note) => (
    <span key={note} className="conversion-note">
      {note}
    </span>
  ));
}

/** Breaks a line of amounts only between them: "29 629" at its end would read as the whole. */
export function Amounts({ line }: { line: string }) {
  return line.split(/( [+·] )/).map((part) =>
    part.startsWith(' ') ? (
      part
    ) : (
      <span key={part} className="unbroken">
        {part}
      </span>
    ),
  );
}

/** The quiet line under a figure: the same money in its other form, and what is left out of it. */
function Beside({ value: { beside, missing = [], notes = [] } }: { value: ShownValue }) {
  if (!beside && missing.length === 0) return null;
  const line = (
    <>
      {beside && <Amounts line={beside} />}
      {beside && missing.length > 0 && ' · '}
      {missing.length > 0 && (
        <span className="no-rate">no rate for {missing.join(', ')}, left out</span>
      )}
    </>
  );
  return (
    <div className="hint">
      {notes.length > 0 ? (
        <Tip wide content={<Notes notes={notes} />}>
          {line}
        </Tip>
      ) : (
        line
      )}
    </div>
  );
}

/** A card's large figure, or its placeholder while there is none. */
export function CardValue({ value }: { value: string | ShownValue | null }) {
  if (value === null || typeof value === 'string') {
    return <div className="value">{value ?? <Skeleton width={110} height={20} />}</div>;
  }
  return (
    <>
      <div className="value">
        <MoneyFigures figures={value.figures} />
      </div>
      <Beside value={value} />
    </>
  );
}

export interface CardLine {
  label: string;
  value: string | ShownValue;
  tip?: string;
}

export function ValueLine({ label, value, tip }: CardLine) {
  return (
    <div className="value-line">
      <span>{tip ? <Tip content={tip}>{label}</Tip> : label}</span>
      <span>
        {typeof value === 'string' ? value : <MoneyFigures figures={value.figures} inline />}
      </span>
    </div>
  );
}

interface FigureCardProps {
  title: string;
  icon: GlyphName;
  tip?: string;
  state?: string;
  hue?: 'wallet' | 'listed' | 'inventory';
  value: string | ShownValue | null;
  /** A line whose condition does not hold is `false`. */
  lines: readonly (CardLine | false)[];
  /** Its place in its row, which delays its entrance. */
  index: number;
  children?: ReactNode;
}

export function FigureCard(props: FigureCardProps) {
  const { title, icon, tip, state, hue, value, lines, index, children } = props;
  const style = {
    '--segment': hue && `var(--kv-hold-${hue})`,
    animationDelay: `${60 + 40 * index}ms`,
  } as CSSProperties;
  return (
    <section className="figure-card" aria-label={title} data-state={state} style={style}>
      <header>
        <Icon name={icon} size={15} />
        {title}
        {tip && <Tip label={`About ${title.toLowerCase()}`} content={tip} />}
      </header>
      <CardValue value={value} />
      {children}
      {lines.map((line) => line && <ValueLine key={line.label} {...line} />)}
    </section>
  );
}
