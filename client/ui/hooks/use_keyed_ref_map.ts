import { type RefObject, useRef } from "react";

/**
 * One box for each item of a list, such as for the elements of its rows. A box stays as long as an item has its key.
 * The map keeps its keys in the order in which they came.
 */
export function useKeyedRefMap<Item, Key, Value>(
  items: readonly Item[],
  keyOf: (item: Item) => Key,
  initialValue?: (item: Item) => Value,
): RefObject<Map<Key, RefObject<Value | undefined>>> {
  const boxesByKey = useRef(new Map<Key, RefObject<Value | undefined>>());
  const gone = new Set(boxesByKey.current.keys());
  for (const item of items) {
    const key = keyOf(item);
    gone.delete(key);
    if (!boxesByKey.current.has(key)) boxesByKey.current.set(key, { current: initialValue?.(item) });
  }
  for (const key of gone) boxesByKey.current.delete(key);
  return boxesByKey;
}
