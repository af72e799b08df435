/** Records, lists, dates and errors; neither null nor functions. */
export function isObjectLike(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

/** As in JSON, where that is no list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return isObjectLike(value) && !Array.isArray(value);
}

/** Whether lists and records lie within each other on more levels than that. Large drawings go through it with each stroke. */
export function isDeeperThan(levels: number, value: unknown): boolean {
  if (!isObjectLike(value)) return false;
  if (levels === 0) return true;
  for (const inner of Array.isArray(value) ? value : Object.values(value)) {
    if (typeof inner === "object" && isDeeperThan(levels - 1, inner)) return true;
  }
  return false;
}

/** From elsewhere nothing comes in that is deeper: the store refuses it before long. */
export const MOST_FOREIGN_LEVELS = 500;

export function identity<T>(value: T): T {
  return value;
}

/** An empty entry for each key of the record, under its dotted path: `{ "prefix.key": {} }`. */
export function dottedKeyStubs(prefix: string, record?: object | null): Record<string, object> {
  return Object.fromEntries(Object.keys(record ?? {}).map((key) => [`${prefix}.${key}`, {}]));
}

export function withoutUndefined<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

/** The groups stand in the order of their first items. */
export function groupedBy<T, K>(list: readonly T[], keyOf: (item: T) => K): Map<K, T[]> {
  const groups = new Map<K, T[]>();
  for (const item of list) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}
