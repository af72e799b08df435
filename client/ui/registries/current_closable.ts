import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

/** Of things of which only one may be open, the one that is. */
const currentClosable = new ReactiveVar<{ close(): void } | null>(null, Object.is, "currentClosable");

export function closeCurrentClosable(): void {
  currentClosable.getNonReactive()?.close();
  currentClosable.set(null);
}
