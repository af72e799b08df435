/** Ids that one part of the page has entered for another to ask about. Not reactive. */
const IdSetRegistry = new Set<unknown>();

export const registerId = (id: unknown): void => void IdSetRegistry.add(id);
export const unregisterId = (id: unknown): void => void IdSetRegistry.delete(id);
export const isIdRegistered = (id: unknown): boolean => IdSetRegistry.has(id);

/** Values filed under two names. Not reactive. */
const pairKeyRegistry = new Map<string, unknown>();

export const setPairEntry = (first: string, second: string, value: unknown): void =>
  void pairKeyRegistry.set(pairKey(first, second), value);
export const getPairEntry = (first: string, second: string): unknown => pairKeyRegistry.get(pairKey(first, second));
export const deletePairEntry = (first: string, second: string): boolean =>
  pairKeyRegistry.delete(pairKey(first, second));

function pairKey(first: string, second: string): string {
  return `${first}~${second}`;
}
