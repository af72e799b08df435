export type Column = Uint8Array<ArrayBuffer> | Uint32Array<ArrayBuffer>;

/** A copy with room for `length` entries; new ones are 0. */
export function resized<C extends Column>(column: C, length: number): C {
  const copy = new (column.constructor as new (length: number) => C)(length);
  copy.set(length < column.length ? column.subarray(0, length) : column);
  return copy;
}

const LARGE = 1 << 18;

/**
 * The next length of columns that must hold entry `last`. Ids come one by one, so it grows in steps: by a quarter, and by a
 * sixteenth once they are large, when the room to spare weighs more than the copying.
 */
export function grownLength(length: number, last: number): number {
  if (last < length) return length;
  return Math.max(last + 1, length) + Math.max(64, length >> (length > LARGE ? 4 : 2));
}
