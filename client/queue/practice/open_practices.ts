import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { Practice } from "./practice.ts";

/** The queues on screen, without those in documents. The one that was opened last stands last, and is the main one. */
export const openPractices = new ReactiveVar<readonly Practice[]>([], Object.is, "openPractices");

export function getQueueDebugInfo(): string {
  const info = openPractices.getNonReactive().at(-1)?.queue.getDebugInfo();
  return `QUEUE_CONTROLLER: ${info ?? "No main queue controller mounted"}`;
}
