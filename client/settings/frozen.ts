import { isObjectLike } from "#client/runtime/values/records.ts";

/** For defaults, which are handed out by reference: one that somebody changed in place would be another for everybody else. */
export function frozen<T>(value: T): T {
  if (isObjectLike(value) && !Object.isFrozen(value)) {
    Object.values(Object.freeze(value)).forEach(frozen);
  }
  return value;
}
