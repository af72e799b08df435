import { type ReactNode, useEffect } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

interface SlotContent {
  id: string;
  content: ReactNode;
  /** Without the frame that the slot draws around it. */
  bare: boolean;
}

/** Of a place on screen that only one view can have: what the last one to claim it shows there. */
export const exclusiveSlotContent = new ReactiveVar<SlotContent | null>(null, Object.is, "exclusiveSlotContent");

/** Claims the place for as long as the component is mounted, or until another one claims it. */
export function useExclusiveSlotContent(id: string, content: ReactNode, { bare = false } = {}): void {
  useEffect(() => {
    exclusiveSlotContent.set({ id, content, bare });
    return () => {
      if (exclusiveSlotContent.getNonReactive()?.id === id) exclusiveSlotContent.set(null);
    };
  }, [id, content, bare]);
}
