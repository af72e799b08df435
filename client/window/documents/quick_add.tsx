import { type ReactElement, useState } from "react";
import { pasteInsertText } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { translate } from "#client/runtime/translate.ts";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { closePopup, isComponentShownInPopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openToday } from "./open_document.ts";

/** Takes a thought down in today's document, without leaving what is on screen. */
export function openQuickAdd(): void {
  if (!isComponentShownInPopup(QuickAdd)) setPopupContent(<QuickAdd />, { title: translate("Quick Add"), size: "md" });
}

/** What was typed is still there when the popup or the window was closed by mistake. */
const draft = new DeviceStoredValue({ key: "quickAddDraft", defaultValue: "" });

function QuickAdd(): ReactElement {
  const [text, setText] = useState(() => draft.get());
  const hasText = text.trim() !== "";
  // Who writes on at once is back where the caret was.
  const { isLoading: isAdding, run: add } = useAsyncAction(() =>
    holdingKeys(async () => {
      if (!hasText) return;
      const today = await getTodaysDocument();
      const added = today && (await pasteInsertText(text, today));
      if (!added) return void toast.error(translate("This could not be added to today's document."));
      draft.set("");
      await closePopup();
      toast.success(translate("Added to today's document"), {
        action: { label: translate("Show"), run: () => void openToday() },
      });
    }),
  );
  return (
    <div className="flex flex-col gap-4">
      <TextArea
        aria-label={translate("Quick Add")}
        hint={translate("Goes to the end of today's document. Shift+Enter begins a new line.")}
        value={text}
        onChange={(typed) => {
          draft.set(typed);
          setText(typed);
        }}
        onKeyDown={(event) => {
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
