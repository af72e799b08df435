let running = 0;
let savingSince = 0;
let savedFor = 0;

/** Each call needs its `endSavingToDatabase`. */
export function beginSavingToDatabase(): void {
  if (running === 0) savingSince = performance.now();
  running++;
}

export function endSavingToDatabase(): void {
  running--;
  if (running === 0) savedFor += performance.now() - savingSince;
}

/** In milliseconds, of this window or worker. */
export const getTimeSavingToDatabaseStore = (): number => savedFor;
