import { useState } from 'react';
import { Icon } from '../kit/icon.tsx';
import { DESKTOP_PAGES, type DesktopProps } from './desktop-pages.tsx';
import { rememberedPage, rememberSettingsPage } from './remembered-page.ts';

export function SettingsView(props: DesktopProps) {
  const [page, setPage] = useState(() => rememberedPage(DESKTOP_PAGES.map(({ id }) => id)));
  const Body = DESKTOP_PAGES.find(({ id }) => id === page)?.Body;
  return (
    <div className="settings">
      <nav className="settings-rail scroll" aria-label="Settings pages">
        <div className="nav-label">This desktop</div>
        {DESKTOP_PAGES.map(({ id, label, icon }) => (
          <button
            key={id}
            type="button"
            className="nav-item"
            aria-current={id === page ? 'page' : undefined}
            onClick={() => {
              setPage(id);
              rememberSettingsPage(id);
            }}
          >
            <Icon name={icon} />
            {label}
          </button>
        ))}
      </nav>
      <div key={page} className="settings-scroll scroll">
        <div className="settings-page">{Body && <Body {...props} />}</div>
      </div>
    </div>
  );
}
