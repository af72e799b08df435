/*
 * Asks for a note in a popup and returns it as a promise, which settles either through the form or
 * through the closing of the popup.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";

/** What the user wants to change when there is time. Resolves to nothing when the dialog is closed without a note. */
export function askForNote(): Promise<string | undefined> {
  return new Promise((resolve) => {
    const accept = (note: string) => {
      // Must come before `closePopup`: a promise keeps its first result, so an `undefined` from
      // `onClose` can no longer replace the note. A note of blanks only counts as none.
      resolve(note.trim() || undefined);
      void closePopup();
    };
    setPopupContent(<NoteForm onAccept={accept} />, {
      title: translate("What needs improvement?"),
      size: "sm",
      onClose: () => resolve(undefined),
    });
  });
}

function NoteForm({ onAccept }: { onAccept(note: string): void }): ReactElement {
  const [note, setNote] = useState("");
  return (
    <form
      className="flex flex-col gap-4"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and reload the page.
        event.preventDefault();
        onAccept(note);
      }}
    >
      <TextField autoFocus value={note} onChange={setNote} aria-label={translate("What needs improvement?")} />
      <Button type="submit" kind="primary" className="self-end" shortcut="Enter">
        {translate("Edit Later")}
      </Button>
    </form>
  );
}
