/**
 * A slot through which lower code calls what higher code does. The lower folder declares it in its `needs.ts`,
 * the higher one fills it at start-up with `provide`. Each process fills its own slots.
 */
export interface Service<T> {
  /** What fills the slot. Fails with the slot's name while nobody has filled it and it has no fallback. */
  (): T;
  readonly slot: { name: string; value?: T };
}

export function service<T extends object>(name: string, fallback?: T): Service<T> {
  const slot: { name: string; value?: T } = { name, value: fallback };
  const read = () => {
    if (slot.value === undefined) throw new Error(`Nobody provides the service "${name}" here`);
    return slot.value;
  };
  return Object.assign(read, { slot });
}

/** Fills a slot and answers a function that puts back what was there before, for tests. */
export function provide<T>(target: Service<T>, value: T): () => void {
  const before = target.slot.value;
  target.slot.value = value;
  return () => {
    target.slot.value = before;
  };
}
