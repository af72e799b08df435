/** Values filed under two names. Not reactive. */
const pairKeyRegistry = new Map<string, unknown>();

export const setPairEntry = (first: string, second: string, value: unknown): void =>
  void pairKeyRegistry.set(pairKey(first, second), value);
export const getPairEntry = (first: string, second: string): unknown => pairKeyRegistry.get(pairKey(first, second));
/**
 * Answers whether the pair had an entry, even one that held undefined.
 */
export const deletePairEntry = (first: string, second: string): boolean =>
  pairKeyRegistry.delete(pairKey(first, second));

function pairKey(first: string, second: string): string {
  // Order counts: "a" and "b" give "a~b", while "b" and "a" give "b~a", a separate entry.
  return `${first}~${second}`;
}
