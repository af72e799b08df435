import { type DependencyList, useEffect } from "react";
import { EventHub } from "#client/runtime/signals/event_hub.ts";

/** Told of the failure when a part of a screen could not be drawn. */
export const sectionCrashed = new EventHub<unknown>("lastDocumentSectionCrash");

/** Answers the function that removes the listener. */
function addCrashListener(listener: (error: unknown) => void): () => void {
  return sectionCrashed.addListener(listener);
}

export function useCrashListener(listener: (error: unknown) => void, deps: DependencyList): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names them
  useEffect(() => addCrashListener(listener), deps);
}
