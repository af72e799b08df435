import type { ReactElement } from "react";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";

interface NoteQuestion {
  /** What it is about: words that were not sent wait there. */
  draft: string;
  title: string;
  acceptButtonLabel: string;
}

/** Resolves to nothing when the dialog is closed without a text. Whoever has sent the text forgets the draft. */
export function askForText(question: NoteQuestion): Promise<string | undefined> {
  return new Promise((resolve) => {
    const accept = (note: string) => {
      resolve(note.trim() || undefined);
      void closePopup();
    };
    setPopupContent(<NoteForm {...question} onAccept={accept} />, {
      title: question.title,
      size: "sm",
      onClose: () => resolve(undefined),
    });
  });
}

function NoteForm({
  acceptButtonLabel,
  draft,
  onAccept,
  title,
}: NoteQuestion & { onAccept(note: string): void }): ReactElement {
  const [note, setNote] = useKeptDraft(draft);
  return (
    <form
      className="flex flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        onAccept(note);
      }}
    >
      <TextField autoFocus value={note} onChange={setNote} aria-label={title} />
      <Button type="submit" kind="primary" className="self-end" shortcut="Enter">
        {acceptButtonLabel}
      </Button>
    </form>
  );
}
