/*
 * Shows the recorder in a popup and links it to the notes that the recording session names.
 * Expanding it runs in a fixed order: find the notes, let somebody who is practising flashcards
 * decline, choose the notes, open the popup. Photos go to the notes of the same session.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { phoneScreens } from "../needs.ts";
import { addPhotoHighlight } from "../recorder_screens/key_moments.ts";
import { RecorderActions, RecordingStatus, SideRecorder } from "../recorder_screens/record_tab.tsx";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { recorderDocumentId } from "../recording_on_screen.ts";

/** It comes from below, over whatever is on screen. Put away, it leaves the small bar. */
export function openPhoneRecorder(): void {
  setPopupContent(
    <>
      <div className="absolute end-4 top-4">
        <RecorderActions />
      </div>
      <SideRecorder />
    </>,
    { title: <RecordingStatus /> },
  );
}

/** Answers whether a recording with notes runs. */
export async function expandMobileRecorder(): Promise<boolean> {
  const notesId = LectureRecordingSession.getUserNotesDocumentId();
  // The question comes second, so nobody is asked when there are no notes to open. Declining also
  // answers false.
  if (!notesId || !(await confirmOpenRecorderWhilePracticing())) return false;
  // Set before the popup opens, so that the recorder appears with its notes already chosen.
  recorderDocumentId.set(notesId);
  openPhoneRecorder();
  return true;
}

/** Nobody is to lose the card that is in front of them. */
export async function confirmOpenRecorderWhilePracticing(): Promise<boolean> {
  // Where `isPractising` is not provided, the call gives undefined and the answer is true without
  // a question.
  if (!phoneScreens().isPractising?.()) return true;
  return confirmUser(translate("Your flashcard practice will stay here."), {
    title: translate("Open recording controls?"),
    acceptButtonLabel: translate("Open Recorder"),
    cancelButtonLabel: translate("Keep Practicing"),
  });
}

/**
 * Does nothing, and tells nobody, when the session has no notes or the current knowledge base does
 * not find them.
 */
export async function capturePhotoHighlight(): Promise<void> {
  const notesId = LectureRecordingSession.getUserNotesDocumentId();
  const notes = notesId && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(notesId));
  if (notes) await addPhotoHighlight(notes);
}
