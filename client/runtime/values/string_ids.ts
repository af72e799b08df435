let nextId = 0;

/** "0", "1", "2" and so on: unique within this page or worker only. */
export function nextStringId(): string {
  return String(nextId++);
}
