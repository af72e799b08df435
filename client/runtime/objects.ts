/** Records, lists, dates and errors; neither null nor functions. */
export function isObjectLike(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

export function identity<T>(value: T): T {
  return value;
}

/** An empty entry for each key of the record, under its dotted path: `{ "prefix.key": {} }`. */
export function dottedKeyStubs(prefix: string, record?: object | null): Record<string, object> {
  return Object.fromEntries(Object.keys(record ?? {}).map((key) => [`${prefix}.${key}`, {}]));
}
