import { type RefObject, useRef } from "react";

/** A box that always holds the value of the latest render, for timers and listeners that outlive a render. */
export function useLatestRef<T>(value: T): RefObject<T> {
  const ref = useRef(value);
  ref.current = value;
  return ref;
}
