export type Column = Uint8Array<ArrayBuffer> | Uint32Array<ArrayBuffer>;

/** Tables pass each of their columns through one of these, always in the same order, and keep what it answers. */
export type ReplaceColumn = <C extends Column>(column: C) => C;

/** Makes copies with room for `length` entries; new ones are 0. */
export function resizedTo(length: number): ReplaceColumn {
  return (column) => {
    const copy = new (column.constructor as new (length: number) => typeof column)(length);
    copy.set(length < column.length ? column.subarray(0, length) : column);
    return copy;
  };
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
