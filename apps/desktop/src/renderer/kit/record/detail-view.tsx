import type { ReactNode } from 'react';
import { isObject } from '#shared/json.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import { formatDateTime, formatRelative } from '../../lib/time/format.ts';
import { formatFloat } from '../../lib/words/items.ts';
import { locationLabel } from '../../lib/words/states.ts';
import { humanize } from '../../lib/words/text.ts';
import { Icon } from '../icon.tsx';
import { Empty, KeyValue } from '../panels.tsx';

/** Fields that only tell things apart inside the desk. */
const TECHNICAL_KEYS: ReadonlySet<string> = new Set([
  'accountId',
  'localId',
  'sourceKey',
  'rowKey',
  'stackKey',
  'matchKey',
  'observationId',
  'actionId',
  'correctsSourceKey',
  'eventId',
  'requestId',
  'revision',
  'venueOrderId',
  'assetId',
  'newAssetId',
  'casketId',
  'defIndex',
  'paintIndex',
  'quality',
  'kit',
  'generation',
  'id',
  'local_id',
  'account_id',
  'casket_id',
  'def_index',
  'paint_index',
  'quality_id',
  'observation_id',
]);

/** What the desk calls otherwise than Steam, whose names the record has. */
const DESK_WORDS: Readonly<Record<string, string>> = {
  'Paint wear': 'Float',
  'Paint seed': 'Pattern',
  'Casket id': 'Storage unit',
};

const MONEY_KEY = /_?cents$/i;
const FLOAT_KEY = /^paint_?wear$/i;
const INSTANT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/;
/** A code of the desk, such as ENDED_FILLED. */
const CODE = /^[A-Z][A-Z_]+$/;

interface DetailViewProps {
  data: unknown;
  /** The record stands inside another one, which says the technical things. */
  nested?: boolean;
}

/** Shows any record of the desk, whatever its fields are. */
export function DetailView({ data, nested = false }: DetailViewProps) {
  if (data === null || data === undefined) {
    return (
      <Empty
        icon="file-text"
        title="Nothing recorded"
        hint="The engine has no row for this reference."
      />
    );
  }
  if (!isObject(data)) return String(data);

  const fields = Object.entries(data);
  const technical = fields.filter(([key]) => TECHNICAL_KEYS.has(key));
  return (
    <>
      <KeyValue
        rows={fields
          .filter(([key]) => !TECHNICAL_KEYS.has(key) && key !== 'kind')
          .map(([key, value]) => ({ label: labelOf(key), value: renderValue(key, value) }))}
      />
      {!nested && technical.length > 0 && (
        <details className="technical">
          <summary>
            <Icon name="chevron-right" size={13} />
            Technical details
          </summary>
          <KeyValue
            rows={technical.map(([key, value]) => ({
              label: labelOf(key),
              value: String(value ?? '—'),
              mono: true,
            }))}
          />
        </details>
      )}
    </>
  );
}

/** Amounts are shown in whole units, so the label speaks of no cents. */
function labelOf(key: string): string {
  const words = humanize(key.replace(MONEY_KEY, '') || key);
  return DESK_WORDS[words] ?? words;
}

export function renderValue(key: string, value: unknown): ReactNode {
  if (value === null || value === undefined || value === '') return <Quiet>—</Quiet>;
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (typeof value === 'number') {
    if (key === 'currency') return currencyCodeOf(value);
    if (FLOAT_KEY.test(key)) return formatFloat(value);
    return MONEY_KEY.test(key) ? (value / 100).toFixed(2) : value.toLocaleString();
  }
  if (Array.isArray(value)) return renderList(value);
  if (isObject(value)) return <DetailView data={value} nested />;
  const text = String(value);
  if (INSTANT.test(text) && !Number.isNaN(Date.parse(text))) {
    return (
      <span title={text}>
        {formatDateTime(text)} <Quiet>· {formatRelative(text)}</Quiet>
      </span>
    );
  }
  if (key === 'location') return locationLabel(text).label;
  return CODE.test(text) ? humanize(text) : text;
}

function renderList(list: unknown[]): ReactNode {
  const [first] = list;
  if (list.length === 0) return <Quiet>None</Quiet>;
  if (!isObject(first)) return list.join(', ');
  const columns = Object.keys(first).filter((key) => !TECHNICAL_KEYS.has(key));
  return (
    <table className="table">
      <thead>
        <tr>
          {columns.map((column) => (
            <th key={column}>{labelOf(column)}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {list.map((row, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the rows of a record never change places.
          <tr key={index}>
            {columns.map((column) => (
              <td key={column}>{renderValue(column, isObject(row) ? row[column] : undefined)}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function Quiet({ children }: { children: ReactNode }) {
  return <span className="quiet">{children}</span>;
}
