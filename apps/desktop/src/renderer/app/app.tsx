import { useEffect, useState } from 'react';
import type { AccountEntry } from '#shared/answers/accounts.ts';
import { BrandMark } from '../kit/brand.tsx';
import { Icon } from '../kit/icon.tsx';
import { Empty } from '../kit/panels.tsx';
import { listAccountsWhenReady } from '../lib/engine.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { GROUPS, SECTIONS } from './sections.ts';
import { ENGINE_WAIT, type StatusLine, StatusText } from './status-line.tsx';

export function App() {
  const [accounts, setAccounts] = useState<AccountEntry[]>([]);
  const [status, setStatus] = useState<StatusLine>(ENGINE_WAIT);
  const [section, setSection] = useState('portfolio');

  useEffect(() => {
    listAccountsWhenReady().then(
      (rows) => {
        setAccounts(rows);
        setStatus({ tone: 'idle', message: 'Ready' });
      },
      (error) => setStatus({ tone: 'error', message: sentenceOf(error) }),
    );
  }, []);

  const current = SECTIONS.find((entry) => entry.id === section) ?? SECTIONS[0];
  return (
    <div className="app">
      <nav className="sidebar" aria-label="Sections">
        <div className="brand">
          <BrandMark />
          <span className="brand-name">Kestrova</span>
        </div>
        {GROUPS.map((group) => {
          const entries = SECTIONS.filter((entry) => entry.group === group);
          if (entries.length === 0) return null;
          return (
            <div key={group}>
              <div className="nav-label">{group}</div>
              {entries.map((entry) => (
                <button
                  key={entry.id}
                  type="button"
                  className="nav-item"
                  aria-current={entry.id === section ? 'page' : undefined}
                  title={`${entry.label}. ${entry.blurb}`}
                  onClick={() => setSection(entry.id)}
                >
                  <Icon name={entry.icon} />
                  <span className="nav-text">{entry.label}</span>
                </button>
              ))}
            </div>
          );
        })}
      </nav>
      <div className="main">
        <header className="account-bar">
          <div className="account-tabs">
            {accounts.map((account) => (
              <span key={account.id} className="account-tab">
                {account.accountName}
              </span>
            ))}
          </div>
        </header>
        <header className="page-header">
          <h1>
            {current && <Icon name={current.icon} />}
            {current?.label}
          </h1>
          <div className="actions" />
          <StatusText status={status} />
        </header>
        <main className="content">
          {status === ENGINE_WAIT ? (
            <Empty icon="loader" title="Opening your accounts…" />
          ) : (
            accounts.length === 0 && <Empty icon="user-plus" title="Welcome to Kestrova" />
          )}
        </main>
      </div>
    </div>
  );
}
