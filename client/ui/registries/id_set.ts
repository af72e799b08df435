/** Ids that one part of the page has entered for another to ask about. Not reactive. */
const IdSetRegistry = new Set<unknown>();

export const registerId = (id: unknown): void => void IdSetRegistry.add(id);
export const unregisterId = (id: unknown): void => void IdSetRegistry.delete(id);
export const isIdRegistered = (id: unknown): boolean => IdSetRegistry.has(id);
