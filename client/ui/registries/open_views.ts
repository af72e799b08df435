import { useEffect } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

/* How many views of a kind this window shows, for tips that wait for one. */
const counter = (name: string) => new ReactiveVar<number>(0, Object.is, name);

export const openDocumentViewCount = counter("openDocumentViewCount");
export const openFolderViewCount = counter("openFolderViewCount");
/** Of documents that have a line. */
export const openDocumentsWithZibChildrenCount = counter("openDocumentsWithZibChildrenCount");
/** Of documents that have a line under a line. */
export const openDocumentsWithNestedZibsCount = counter("openDocumentsWithNestedZibsCount");

export const openLessonViewCount = counter("openLessonViewCount");

/** Counts one more until the function that it answers is called. A second call of that does nothing. */
export function countOpenView(count: ReactiveVar<number>, isActive = true): () => void {
  let isCounted = isActive;
  if (isCounted) count.set(count.getNonReactive() + 1);
  return () => {
    if (isCounted) count.set(count.getNonReactive() - 1);
    isCounted = false;
  };
}

export function useOpenViewCounter(count: ReactiveVar<number>, isActive: boolean): void {
  useEffect(() => countOpenView(count, isActive), [count, isActive]);
}
