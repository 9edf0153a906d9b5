import { type GlyphName, Icon } from '../kit/icon.tsx';
import type { Tone } from '../kit/marks.tsx';

export interface RowState {
  icon: GlyphName;
  tone: Tone;
  text: string;
  detail?: string | null;
}

/** A thing on the left, how it stands on the right. */
export function StateRow({
  icon,
  label,
  state,
}: {
  icon: GlyphName;
  label: string;
  state: RowState;
}) {
  return (
    <div className="state-row" data-tone={state.tone}>
      <Icon name={icon} size={14} />
      {label}
      <span className="state">
        <Icon name={state.icon} size={14} />
        {state.text}
      </span>
      {state.detail && <span className="hint">{state.detail}</span>}
    </div>
  );
}
