import type { Theme, ThemeId } from '#shared/themes/theme.ts';
import {
  SYSTEM_THEMES,
  THEME_PREFERENCES,
  THEMES,
  type ThemePreference,
} from '#shared/themes/themes.ts';
import { type GlyphName, Icon } from '../kit/icon.tsx';
import { Panel, PanelHeader } from '../kit/panels.tsx';
import { OutcomeNotice, useTask } from '../kit/task.tsx';
import { paletteStyle } from '../lib/appearance/palette.ts';
import { chooseTheme, useAppearance } from '../lib/appearance/store.ts';
import { systemName } from '../lib/system.ts';

const THEME_ICONS: Partial<Record<ThemeId, GlyphName>> = { amber: 'flame', neon: 'zap' };

function choiceOf(id: ThemePreference): { label: string; icon: GlyphName; themes: Theme[] } {
  if (id === 'system') {
    return {
      label: `Match ${systemName()}`,
      icon: 'monitor',
      themes: Object.values(SYSTEM_THEMES),
    };
  }
  const theme = THEMES[id];
  const icon = THEME_ICONS[id] ?? (theme.scheme === 'light' ? 'sun' : 'moon');
  return { label: theme.label, icon, themes: [theme] };
}

export function AppearancePanel() {
  const { preference } = useAppearance();
  const task = useTask();
  return (
    <Panel>
      <PanelHeader title="Appearance" icon="palette" />
      <div className="panel-body">
        <div className="theme-options" role="radiogroup" aria-label="Theme">
          {THEME_PREFERENCES.map((id) => (
            <ThemeOption
              key={id}
              id={id}
              checked={id === preference}
              disabled={task.busy}
              onChoose={() =>
                task.run(() => chooseTheme(id), { failed: 'The theme could not be saved: ' })
              }
            />
          ))}
        </div>
        <OutcomeNotice outcome={task.outcome} />
      </div>
    </Panel>
  );
}

interface ThemeOptionProps {
  id: ThemePreference;
  checked: boolean;
  disabled: boolean;
  onChoose: () => void;
}

function ThemeOption({ id, checked, disabled, onChoose }: ThemeOptionProps) {
  const { label, icon, themes } = choiceOf(id);
  return (
    <label className="theme-option">
      <input type="radio" name="theme" checked={checked} disabled={disabled} onChange={onChoose} />
      <span className="theme-previews" aria-hidden="true">
        {themes.map((theme) => (
          <ThemePreview key={theme.id} theme={theme} />
        ))}
      </span>
      <span className="theme-name">
        <Icon name={icon} size={14} />
        <span className="cut">{label}</span>
        {checked && <Icon name="check" size={14} />}
      </span>
    </label>
  );
}

/** A window in miniature, in its own theme whatever the page shows. */
function ThemePreview({ theme }: { theme: Theme }) {
  return (
    <span className="theme-preview" style={paletteStyle(theme)}>
      <span data-part="rail">
        <i data-part="selected" />
        <i />
        <i />
      </span>
      <span data-part="panel">
        <i data-part="strong" />
        <i />
        <span>
          <i data-part="button" />
          <b className="dot" data-tone="positive" />
          <b className="dot" data-tone="negative" />
        </span>
      </span>
    </span>
  );
}
