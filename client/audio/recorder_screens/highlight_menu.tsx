/*
 * Builds the menu entries that add a flag, a photo or a note to the notes of a lecture, and asks
 * for the words where an entry needs them. The ready-made flags go straight to addFlag with the
 * time of the click. The two entries that open a question take the time first and hand it on with
 * the answer.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { FlagIcon, LargeImageIcon, NotesIcon } from "#client/ui/icons/icons.ts";
import { askForWord } from "#client/ui/popups/confirm_user.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { Env } from "#libs/shared/env.ts";
import { addFlag, addNote, addPhotoHighlight } from "./key_moments.ts";

/** What one can mark while a lecture goes on. One click is enough: nobody has the time for more. */
export function highlightMenu(notes: ZibObject, { leadsToNotes = false } = {}): MenuEntry[] {
  // Each label is also the text of the flag that its entry adds, so the notes get it in the
  // language of the menu.
  const flags = [translate("Look at this again"), translate("Ask about this"), translate("Important for the exam")];
  return [
    ...flags.map((label) => ({ label, artwork: FlagIcon, action: () => void addFlag(notes, label, currentTimeMs()) })),
    { label: translate("In your own words…"), artwork: FlagIcon, action: () => void flagInOwnWords(notes) },
    "divider",
    { label: translate("Photo"), artwork: LargeImageIcon, action: () => void addPhotoHighlight(notes) },
    ...(leadsToNotes
      ? [{ label: translate("Notes"), artwork: NotesIcon, action: () => void notes.zoomIntoZib() }]
      : []),
    // There the recorder covers them.
    ...(Env.mobile.mode.isPhone
      ? [{ label: translate("Write a note…"), artwork: NotesIcon, action: () => void writeNote(notes) }]
      : []),
  ];
}

async function flagInOwnWords(notes: ZibObject): Promise<void> {
  // Taken before the question opens: who clicks at 10:00 and types until 10:20 gets a flag at
  // 10:00.
  const markedAt = currentTimeMs();
  const text = await askForWord(translate("What is it about?"), {
    title: translate("Highlight Key Moment"),
    acceptButtonLabel: translate("Add"),
    draft: keptDraft("draft", `keyMoment.${notes._id}`),
  });
  // No answer, or one of blanks alone, adds nothing.
  if (text?.trim()) await addFlag(notes, text.trim(), markedAt);
}

/**
 * Its draft key starts differently from that of flagInOwnWords, so the two questions do not share
 * a half-written text.
 */
async function writeNote(notes: ZibObject): Promise<void> {
  const markedAt = currentTimeMs();
  const text = await askForWord(translate("What do you want to keep of it?"), {
    title: translate("Note"),
    acceptButtonLabel: translate("Add"),
    draft: keptDraft("draft", `recordingNote.${notes._id}`),
  });
  if (text?.trim()) await addNote(notes, text.trim(), markedAt);
}
