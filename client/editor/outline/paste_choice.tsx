/*
 * Offers a single suggestion, to turn the pasted reference into a portal, in the popup at the
 * caret. Showing and hiding both go through that shared popup, and the caller passes in what
 * choosing and closing do.
 */
import { translate } from "#client/runtime/translate.ts";
import { SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { hideAtCaret, showAtCaret } from "../line/caret_popup.tsx";

interface PasteChoiceOptions {
  anchor: DOMRect;
  turnIntoPortal(): void;
  close(): void;
}

/** What else a pasted reference could be. */
export function showPasteChoice({ anchor, turnIntoPortal, close }: PasteChoiceOptions): void {
  const suggestions = [{ id: "portal", label: translate("Portal"), shortcut: "Tab" }];
  // With -1 no suggestion starts out as the active one.
  const content = (
    <SuggestionList suggestions={suggestions} activeIndex={-1} onActivate={() => {}} onChoose={turnIntoPortal} />
  );
  showAtCaret(content, { anchor, onClose: close, label: translate("Paste as") });
}

export const hidePasteChoice = hideAtCaret;
