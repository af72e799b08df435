/*
 * Tells the person that changes were refused, in a toast that stays until it is closed, and offers
 * the words in them for copying. The words are gathered before the toast appears, so the button
 * copies what was refused at that time.
 */
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import type { MadeChanges } from "#client/storage/documents/made_changes.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** The user was told that these were safe. The notes are without them, so their words are offered by themselves. */
export function tellOfRefusedChanges(changes: readonly MadeChanges[]): void {
  const text = wordsIn(changes);
  const copy = () => void navigator.clipboard.writeText(text);
  toast.error(translate("Some of what you did last could not be saved. Kessaro keeps it and will try again."), {
    id: "refused-changes",
    autoClose: false,
    action: text ? { label: translate("Copy the text"), run: copy } : undefined,
  });
}

function wordsIn(changes: readonly MadeChanges[]): string {
  const ofNotes = changes.filter(({ collectionName }) => collectionName === "quanta");
  // Whole documents and the set fields of changed ones are read by the same keys, so one list can
  // hold both.
  const written = ofNotes.flatMap(({ whole, changed }) => [...whole, ...changed.map(({ set }) => set)]);
  // A changed note may have only one of its sides set; the other is no array and becomes empty
  // text.
  const textOf = (text: unknown) => (Array.isArray(text) ? richTextToString(text as RichText) : "");
  const lines = written.map((fields) => [fields[ZibFieldKeys.KEY], fields[ZibFieldKeys.VALUE]].map(textOf));
  // The sides "Rome" and "Italy" become "Rome – Italy", "Rome" alone stays "Rome", and a note
  // without words leaves no empty line.
  return lines
    .map((sides) => sides.filter(Boolean).join(" – "))
    .filter(Boolean)
    .join("\n");
}
