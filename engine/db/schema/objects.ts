import type { Database } from 'better-sqlite3';
import { schemaText } from './text.ts';

/** An index or trigger as the schema text declares it. */
interface SchemaObject {
  kind: 'index' | 'trigger';
  name: string;
  sql: string;
  /** The declaration as SQLite keeps it, in one spelling. */
  stored: string;
}

const COMMENT_LINES = /^[ \t]*--.*(?:\r?\n|$)/gm;
const DECLARED_NAME =
  /^CREATE (?:INDEX|UNIQUE INDEX|TRIGGER) IF NOT EXISTS ([A-Za-z0-9_]+)(?![A-Za-z0-9_])/i;

/** One spelling for a statement as written here and as SQLite keeps it, which drops IF NOT EXISTS. */
function normaliseSchemaSql(text: string): string {
  return text
    .replace(/IF NOT EXISTS\s*/i, '')
    .replace(/;\s*$/, '')
    .replace(/\s+/g, ' ')
    .trim();
}

function declareSchemaObject(kind: SchemaObject['kind'], text: string): SchemaObject {
  const name = DECLARED_NAME.exec(text)?.[1];
  if (name === undefined) {
    throw new Error(
      `schema: every index and trigger is declared IF NOT EXISTS with a plain name: ${text.slice(0, 60)}`,
    );
  }
  return { kind, name, sql: text, stored: normaliseSchemaSql(text) };
}

/** The statements of a schema text in their order, tables apart from indexes and triggers. */
export function splitSchema(text: string = schemaText): {
  tables: string[];
  objects: SchemaObject[];
} {
  const tables: string[] = [];
  const objects: SchemaObject[] = [];
  let rest = text.replace(COMMENT_LINES, '').trim();
  while (rest !== '') {
    // The body of a trigger has semicolons of its own.
    const end = /^CREATE TRIGGER/i.test(rest) ? /END;/i.exec(rest) : /;/.exec(rest);
    if (end === null) break;
    const length = end.index + end[0].length;
    const statement = rest.slice(0, length);
    rest = rest.slice(length).trimStart();
    if (/^CREATE TABLE/i.test(statement)) tables.push(statement);
    else if (/^CREATE (UNIQUE )?INDEX/i.test(statement)) {
      objects.push(declareSchemaObject('index', statement));
    } else if (/^CREATE TRIGGER/i.test(statement)) {
      objects.push(declareSchemaObject('trigger', statement));
    } else throw new Error(`schema: unclassified statement: ${statement.slice(0, 60)}`);
  }
  return { tables, objects };
}

/** Drops every index and trigger that is not exactly as declared, and tells their names. */
export function reconcileSchemaObjects(raw: Database, objects: readonly SchemaObject[]): string[] {
  const declared = new Map(objects.map((object) => [object.name, object]));
  const present = raw
    .prepare<[], { type: SchemaObject['kind']; name: string; sql: string }>(`
      SELECT type, name, sql FROM sqlite_schema
      WHERE type IN ('index', 'trigger') AND sql IS NOT NULL AND name NOT LIKE 'sqlite_%'
    `)
    .all();
  const stale = present.filter(({ type, name, sql }) => {
    const object = declared.get(name);
    return object?.kind !== type || object.stored !== normaliseSchemaSql(sql);
  });
  for (const { type, name } of stale) {
    raw.exec(`DROP ${type.toUpperCase()} IF EXISTS "${name.replaceAll('"', '""')}"`);
  }
  return stale.map(({ name }) => name).sort();
}
