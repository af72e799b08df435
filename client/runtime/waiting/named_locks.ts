import { SimpleFlag } from "#libs/shared/simple_flag.ts";

/** Locks by name within one page or worker. A lock exists while somebody holds it or waits for it. */
const locksByName = new Map<string, SimpleFlag>();

/**
 * Waits for the lock and answers the function that releases it. Only its first call does something: a second one can
 * not take the lock away from the next holder.
 */
export async function acquireNamedLock(name: string): Promise<() => void> {
  let lock = locksByName.get(name);
  if (!lock) {
    lock = new SimpleFlag(name);
    locksByName.set(name, lock);
  }
  const acquired = lock;
  await acquired.waitUntilFalseThenSetTrue();
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    acquired.set(false);
    if (!acquired.triggered) locksByName.delete(name);
  };
}

/** Runs `fn` alone under that name, in the order of the calls. Other names do not wait. */
export async function withLock<T>(name: string, fn: () => T | Promise<T>): Promise<T> {
  const release = await acquireNamedLock(name);
  try {
    return await fn();
  } finally {
    release();
  }
}

/** The names that are held at this moment, for debug reports. */
export function getHeldLockKeys(): string[] {
  return [...locksByName.keys()];
}
