import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { SelectedPDFTextData } from "../text/selected_text.ts";

/** What the highlight says whose bar is open, in whichever source. Somebody who asks an assistant now means that. */
export const currentOpenSourceHighlightContext = new ReactiveVar<SelectedPDFTextData | null>(
  null,
  undefined,
  "currentOpenSourceHighlightContext",
);

export const getCurrentOpenSourceHighlightContext = (): SelectedPDFTextData | null =>
  currentOpenSourceHighlightContext.getNonReactive();

export function setOpenSourceHighlight(content: Partial<SelectedPDFTextData> | undefined): void {
  const { text, textBefore = "", textAfter = "" } = content ?? {};
  currentOpenSourceHighlightContext.set(text ? { text, textBefore, textAfter } : null);
}
