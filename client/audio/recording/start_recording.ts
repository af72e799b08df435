import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { setZibsInSlot } from "#client/model/powerups/zibs_in_slot.ts";
import { createZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { phoneScreens, recorderPlace, sourceReaders } from "../needs.ts";
import { recorderDocumentId, showRecorderOf } from "../recording_on_screen.ts";
import { notesOf } from "./open_recording.ts";
import { isPrivateRecording } from "./private_recordings.ts";
import { GlobalAudioRecordingController } from "./recording_controller.ts";
import { removeIfWithoutSound, titleOfRecording } from "./recording_document.ts";
import { recordingLock } from "./recording_queue.ts";
import { LectureRecordingSession as session } from "./recording_session.ts";
import { getLectureTranscriptionMode, type TranscriptionMode } from "./recording_settings.ts";

const { Lecture } = BuiltInPowerupCode;
const { Materials } = PowerupSlotCodes.Lecture;

/*
 * Every screen that starts a recording goes through here. A recording has two documents: that of its sound, and the one in
 * which the user writes meanwhile, which has the first among its sources.
 */

export interface RecordingStartOptions {
  /** As the user has chosen, when not given. */
  transcriptionMode?: TranscriptionMode;
  /** Else that of the notes, which is made when they have none. */
  audioRecordingDocument?: ZibObject;
  openUserNotesDocumentInCurrentPane?: boolean;
}

/** Whether this browser can record at all. */
export const isLectureRecorderAvailable =
  typeof MediaRecorder !== "undefined" && !!globalThis.navigator?.mediaDevices?.getUserMedia;

/** Answers the new document for notes when sound comes in. Without a folder it stands at the top level. */
export async function createAudioRecordingInFolder(
  folder: ZibObject | undefined,
  focusId?: FocusId,
  options: Pick<RecordingStartOptions, "transcriptionMode" | "openUserNotesDocumentInCurrentPane"> = {},
): Promise<ZibObject | undefined> {
  if (!isLectureRecorderAvailable) return undefined;
  return withLock("createAudioRecordingInFolder", async () => {
    if (!(await mayStart(focusId))) return undefined;
    const { transcriptionMode = getLectureTranscriptionMode() } = options;
    // Before anything is made: else a refusal would leave an empty document.
    if (!isTranscriptionAllowed(transcriptionMode)) return undefined;
    const notes = await writeGuarantee("createAudioRecordingInFolder", { pauseUndoRedo: true }, async () => {
      const created = await createZib(folder?.owner);
      if (folder) await created.setParent(folder);
      await created.setIsDocument(true);
      return created;
    });
    const hasStarted = await startRecordingForDocument(notes, focusId, { ...options, transcriptionMode });
    if (!hasStarted) await removeUnusedNotes(notes);
    return hasStarted ? notes : undefined;
  });
}

/** Answers whether sound comes in. */
export async function startRecordingForDocument(
  notes: ZibObject,
  focusId?: FocusId,
  options: RecordingStartOptions = {},
): Promise<boolean> {
  const { openUserNotesDocumentInCurrentPane } = options;
  const chosenMode = isAnyPrivate([notes]) ? "none" : (options.transcriptionMode ?? getLectureTranscriptionMode());
  if (chosenMode !== "none") void recordUsage("AudioViewerClickedRecord");
  if (!isTranscriptionAllowed(chosenMode) || !(await mayStart(focusId))) return false;
  const recording = options.audioRecordingDocument ?? (await recordingDocumentOf(notes));
  // It may belong to other notes too.
  const transcriptionMode = (await isPrivateRecording(recording)) ? "none" : chosenMode;
  void import("../recorder_screens/recording_bar.tsx").then(({ showRecordingBar }) => showRecordingBar());
  if (recorderPlace().hasRoom()) showRecorderOf(notes);
  const hasStarted = await GlobalAudioRecordingController.startRecording({
    transcriptionMode,
    userNotesDocument: notes,
    audioRecordingTargetDocument: recording,
  });
  if (!hasStarted) {
    // Another press may have begun with the same one.
    if (session.getAudioRecordingDocumentId() !== recording._id) await removeIfWithoutSound(recording);
    return false;
  }
  recordStartedRecordingUsage();
  // Only now: without sound both may be gone again, and the page of before is still there.
  if (openUserNotesDocumentInCurrentPane) await notes.zoomIntoZib();
  if (transcriptionMode === "live") {
    await sourceReaders().openPDFOrWebOrAudioReader(recording, focusId, { fromDocumentSourcePill: notes });
  }
  return true;
}

/** More sound for a recording. Its notes go where the earlier ones are. */
export async function continueRecording(recordingId: string, focusId?: FocusId): Promise<boolean> {
  const recording = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(recordingId);
  if (!isLectureRecorderAvailable || !recording) return false;
  return withLock("continueRecording", async () => {
    const options = { audioRecordingDocument: recording };
    const existing = await notesOf(recording);
    if (existing) return startRecordingForDocument(existing, focusId, options);
    const notes = await writeGuarantee("createNotesForContinuedRecording", { pauseUndoRedo: true }, async () => {
      const created = await createZib(recording.owner);
      await created.setIsDocument(true);
      await created.setSources([recording]);
      // It stands elsewhere, and what is written there would go to AI.
      if (isAnyPrivate([recording])) await created.setIsPrivate(true);
      return created;
    });
    const hasStarted = await startRecordingForDocument(notes, focusId, options);
    if (!hasStarted) await removeUnusedNotes(notes);
    return hasStarted;
  });
}

/** Notes for a recording that could not start. What somebody has written there meanwhile stays. */
async function removeUnusedNotes(notes: ZibObject): Promise<void> {
  await writeAllEdits();
  const current = notes.refind();
  if (!current?.isTextEmpty() || current.anyChildrenThatAreVisibleInEditor()) return;
  if (recorderDocumentId.getNonReactive() === notes._id) recorderPlace().close();
  await writeGuarantee("removeUnusedNotes", { pauseUndoRedo: true }, () =>
    current.remove(RemoveReason.NO_AUDIO_DETECTED),
  );
}

async function showRecordingAlreadyInProgress(focusId?: FocusId): Promise<void> {
  if (await phoneScreens().expandRecorder?.()) return;
  const recordingId = session.getAudioRecordingDocumentId();
  if (!recordingId) {
    toast.info(translate("An audio recording is already in progress."));
    return;
  }
  toast.info(translate("A lecture recording is already in progress. Opening it now."));
  const zibs = getZibCollection(currentKnowledgeBaseId());
  const recording = await zibs.findOneAsync(recordingId);
  const notesId = session.getUserNotesDocumentId();
  const fromDocumentSourcePill = notesId ? await zibs.findOneAsync(notesId) : undefined;
  if (recording) await sourceReaders().openPDFOrWebOrAudioReader(recording, focusId, { fromDocumentSourcePill });
}

export function recordStartedRecordingUsage(): void {
  void recordUsage("AudioViewerStartedRecording");
  void recordUsage("AudioViewerStartedRecordingOnDesktop");
}

/** Also false while another window records. */
async function mayStart(focusId?: FocusId): Promise<boolean> {
  if (session.canStartRecording() && !(await recordingLock.anyTabHoldingLock())) return true;
  await showRecordingAlreadyInProgress(focusId);
  return false;
}

/** A recording without words needs no AI, and so no switch of it. */
function isTranscriptionAllowed(mode: TranscriptionMode): boolean {
  if (mode === "none" || enableAIFeatures(AiFeature.LectureRecorder)) return true;
  void import("#client/ui/controls/ai_feature_notice.tsx").then(async ({ getAiFeatureNoticeToastOptions }) => {
    const { findAiFeatureDefinition } = await import("#client/settings/ai_feature_tree.ts");
    const featureName = findAiFeatureDefinition(AiFeature.LectureRecorder)?.name ?? translate("This");
    toast.error(
      translate("The '{{featureName}}' feature is disabled in your AI settings.", { featureName }),
      getAiFeatureNoticeToastOptions(AiFeature.LectureRecorder),
    );
  });
  return false;
}

async function recordingDocumentOf(notes: ZibObject): Promise<ZibObject> {
  return writeGuarantee("recordingDocumentOf", { pauseUndoRedo: true }, async () => {
    const recording = await notes.getOrCreateAssociatedAudioRecordingDocument();
    if (!recording.isTaggedAsDocument()) {
      await recording.setIsDocument(true);
      await placeBeside(notes, recording);
      // It stands elsewhere, and anybody at the screen could play it.
      if (isAnyPrivate([notes]) && !isAnyPrivate([recording])) await recording.setIsPrivate(true);
    }
    if (recording.isTextEmpty()) {
      const title = titleOfRecording(Date.now());
      await openLines().rewrite(recording, ({ key }) => ({ key: key.length > 0 ? key : [title] }));
    }
    return recording;
  });
}

/** A new recording stands in the folder around its notes, never between lines, and is one of the files of their lecture. */
async function placeBeside(notes: ZibObject, recording: ZibObject): Promise<void> {
  const folder = (await notes.getAncestorsAsync()).findLast((zib) => zib.isExplicitFolder());
  if (folder) await recording.setParent(folder);
  if (notes.hasPowerup(Lecture)) await setZibsInSlot(notes, Lecture, Materials, (files) => [...files, recording]);
}
