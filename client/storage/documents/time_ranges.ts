/** Whether the value lies after `low` and not after `high`. */
export function isInHalfOpenRange(value: number | null | undefined, low: number, high: number): boolean {
  return value !== null && value !== undefined && low < value && value <= high;
}

/** Whether somebody who goes through documents by time, and then by id, has passed this one. Without an id, all of that time. */
export function isAtOrBeforeCursor(time: number, id: string, cursorTime: number, cursorId?: string): boolean {
  return time < cursorTime || (time === cursorTime && (!cursorId || id <= cursorId));
}
