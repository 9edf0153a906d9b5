/** SQL text written in this code base. Values never become part of it: they are bound. */
export type Sql = string & { readonly sql: true };

export function sql(text: TemplateStringsArray, ...parts: Sql[]): Sql {
  return String.raw(text, ...parts) as Sql;
}

/** `?, ?, ?` for a list of that length. */
export function placeholders(count: number): Sql {
  return new Array(count).fill('?').join(', ') as Sql;
}
