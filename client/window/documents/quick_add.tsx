/*
 * A popup with one text field whose content is added to today's document. The text lives in a kept
 * draft, so it outlasts the popup until it has been added. Opening, closing and the check for an
 * open one all name the same popup host, which leaves the other popups alone.
 */
import type { ReactElement } from "react";
import { pasteInsertText } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { keptDraft, useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import {
  closePopup,
  isComponentShownInPopup,
  leavePopups,
  PopupHostId,
  setPopupContent,
} from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openToday } from "./open_document.ts";

const { LOOKUP } = PopupHostId;
const DRAFT = "quickAdd";
/** Where earlier versions kept it, for all knowledge bases. */
const earlierDraft = new DeviceStoredValue({ key: "quickAddDraft", defaultValue: "" });

/** Takes a thought down in today's document, without leaving what is on screen: a half-filled form stays behind it. */
export function openQuickAdd(): void {
  if (isComponentShownInPopup(QuickAdd, LOOKUP)) return;
  // An earlier draft replaces the one kept now. It is emptied right after the move, so this
  // happens once.
  if (earlierDraft.get()) {
    keptDraft("draft", DRAFT).set(earlierDraft.get());
    earlierDraft.set("");
  }
  setPopupContent(<QuickAdd />, { title: translate("Quick Add"), size: "md" }, LOOKUP);
}

function QuickAdd(): ReactElement {
  const [text, setText] = useKeptDraft(DRAFT);
  const hasText = text.trim() !== "";
  // Who writes on at once is back where the caret was.
  const { isLoading: isAdding, run: add } = useAsyncAction(() =>
    holdingKeys(async () => {
      // The Enter key gets here without the button, so its disabled state does not keep blank text
      // out.
      if (!hasText) return;
      const today = await getTodaysDocument();
      // The next undo is for the document on screen, and would take the thought back unseen.
      const added =
        today && (await undoHistory.apart("quickAdd", () => pasteInsertText(text, today, { readsDates: true })));
      // A missing document and a paste without a result end alike: the text and the popup stay,
      // and the user can try again.
      if (!added?.result) return void toast.error(translate("This could not be added to today's document."));
      // Cleared only once the text has been added, or the next opening would offer it again.
      setText("");
      await closePopup(false, false, LOOKUP);
      // Today's document opens only if the popups could be left.
      toast.success(translate("Added to today's document"), {
        action: { label: translate("Show"), run: async () => void ((await leavePopups()) && openToday()) },
      });
    }),
  );
  return (
    <div className="flex flex-col gap-4">
      <TextArea
        aria-label={translate("Quick Add")}
        hint={translate("Goes to the end of today's document. Shift+Enter begins a new line.")}
        value={text}
        onChange={setText}
        onKeyDown={(event) => {
          // Shift+Enter is left to the field, which begins a new line. An Enter that confirms a
          // word in an input method must not send the text. Any other Enter adds it, and its own
          // line break is held back.
          if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
          event.preventDefault();
          void add();
        }}
        autoFocus
      />
      <Button kind="primary" disabled={!hasText || isAdding} onClick={() => void add()} className="self-end">
        {translate("Add")}
      </Button>
    </div>
  );
}
