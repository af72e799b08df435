import type { ChangeSet } from "./made_changes.ts";

/** Stands for a dot that belongs to a name itself, because dots join the names of a field path. */
const ESCAPED_DOT = "__DDB_DOT__";
const RESERVED_NAMES = new Set(["__proto__", "constructor", "prototype"]);

const unescapedByKey = new Map<string, string>();

export function escapeDottedKey(key: string): string {
  return key.replaceAll(".", ESCAPED_DOT);
}

export function unescapeDottedKey(key: string): string {
  let unescaped = unescapedByKey.get(key);
  if (unescaped === undefined) {
    unescaped = key.replaceAll(ESCAPED_DOT, ".");
    unescapedByKey.set(key, unescaped);
  }
  return unescaped;
}

/** The top-level field that a path begins with. */
export function topLevelField(path: string): string {
  const dot = path.indexOf(".");
  return dot < 0 ? path : path.slice(0, dot);
}

/** Which names a changed path stands for: readers and background jobs of each of them are concerned. */
export function getPropertyMatchKeys(path: string): string[] {
  return path.includes(".") ? [path, topLevelField(path)] : [path];
}

/**
 * Whether writing to the path would reach into the prototype of an object. Change sets come from the backend, backups
 * and plugins, so every segment counts.
 */
export function isReservedNestedKey(path: string): boolean {
  return path.includes(".") ? path.split(".").some((name) => RESERVED_NAMES.has(name)) : RESERVED_NAMES.has(path);
}

export function assertNoReservedKeys(changes: ChangeSet): void {
  for (const path of Object.keys(changes)) {
    if (isReservedNestedKey(path)) throw new Error(`Refusing to set reserved nested key '${path}'`);
  }
}

/**
 * Writes the changes into the document itself and answers it. What stands in the way of a path is replaced by a record.
 * An absent value removes a nested field, and stores null in a top-level one.
 */
export function applySetChanges<D extends Record<string, any>>(document: D, changes: ChangeSet): D {
  assertNoReservedKeys(changes);
  for (const [path, value] of Object.entries(changes)) setAtPath(document, path, value);
  return document;
}

export function valueAtPath(document: Record<string, any>, path: string): unknown {
  if (!path.includes(".")) return document[path];
  let value: any = document;
  for (const name of path.split(".")) {
    if (value === null || typeof value !== "object") return undefined;
    value = value[name];
  }
  return value;
}

function setAtPath(document: Record<string, any>, path: string, value: unknown): void {
  if (!path.includes(".")) {
    document[path] = value === undefined ? null : value;
    return;
  }
  const names = path.split(".");
  const last = names.pop()!;
  let target = document;
  for (const name of names) {
    const inner = Object.hasOwn(target, name) ? target[name] : undefined;
    if (inner === null || typeof inner !== "object") target[name] = {};
    target = target[name];
  }
  if (value === undefined) delete target[last];
  else target[last] = value;
}
