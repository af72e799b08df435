/*
 * Shows the recorder in two places: beside the notes of a document, and in a tab that records for
 * a single line. Both read the one state of LectureRecordingSession and draw either RecordingPanel
 * or, when the running recording belongs elsewhere, a notice that can lead to its notes. A start
 * goes to the recording modules, and the changed session state then redraws the parts. While a
 * recorder is open it turns the shared showRecordingIndicator off, which hides the small bar.
 * Beside the notes a sound file can be uploaded instead, as long as no recording is running or
 * being finished.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { fileImport } from "#client/ui/needs.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { SOUND_FILE_ENDINGS } from "../player/sound_kinds.ts";
import { openRecording } from "../recording/open_recording.ts";
import { GlobalAudioRecordingController } from "../recording/recording_controller.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import {
  isLectureRecorderAvailable,
  recordStartedRecordingUsage,
  startRecordingForDocument,
} from "../recording/start_recording.ts";
import { recorderDocumentId } from "../recording_on_screen.ts";
import { askToDeleteRecording } from "./delete_question.ts";
import { audioSourceOptions } from "./recorder_choices.tsx";
import { showRecordingBar } from "./recording_bar.tsx";
import { RecordingPanel, RecordingStatus } from "./recording_panel.tsx";

/** The recorder beside the notes. */
export function SideRecorder(): ReactElement {
  const document = useReactive(
    () => {
      const zibs = getZibCollection(currentKnowledgeBaseId());
      // The document that the recorder was opened for wins, even while another one is being
      // recorded. DocumentLevelRecordTab then shows the notice in place of the panel.
      const notes = zibs.findOneAsyncReactive(recorderDocumentId.get() ?? "");
      // Notes that are deleted, or undone, do not end their recording.
      return notes ?? zibs.findOneAsyncReactive(LectureRecordingSession.getAudioRecordingDocumentId() ?? "");
    },
    [],
    "SideRecorder",
  );
  // Stays until one of the two ids leads to a document.
  if (!document) return <CenteredSpinner />;
  return (
    <div className="h-full overflow-y-auto px-6 pt-3 pb-6">
      <DocumentLevelRecordTab document={document} />
    </div>
  );
}

/** What one seldom wants while a recording runs. */
export function RecorderActions(): ReactElement | null {
  // Both hooks run before the early return, since React needs the same hooks in the same order at
  // every render.
  const isActive = LectureRecordingSession.useIsSessionActive("recorder-actions");
  const sources = useReactive(audioSourceOptions, [], "recorder-actions");
  if (!isActive) return null;
  const options = [
    { label: translate("Audio source"), options: sources },
    {
      label: translate("Delete/Discard Recording"),
      isDangerous: true,
      action: () => void askToDeleteRecording(),
    },
  ];
  return (
    <Menu options={options} placement="bottom-end">
      <IconButton icon={SidebarMoreIcon} label={translate("Recording options")} />
    </Menu>
  );
}

export { RecordingStatus };

interface DocumentLevelRecordTabProps {
  document: ZibObject;
  readOnly?: boolean;
}

/** Records a lecture whose notes go into the document, and lists the earlier ones. */
function DocumentLevelRecordTab({ document, readOnly }: DocumentLevelRecordTabProps): ReactElement | null {
  // Called before the returns below, so the bar is hidden even when this tab shows only the notice
  // about another recording.
  useRecorderOnScreen();
  const state = LectureRecordingSession.useRecordingState("document-level-record-tab");
  const audioRecordings = useReactive(
    () => document.getSources().filter((source) => source.hasPowerup(BuiltInPowerupCode.AudioRecording)),
    [document],
    "DocumentLevelRecordTab",
  );
  if (!isLectureRecorderAvailable) return null;
  const { audioRecordingDocumentId, isSessionActive, isUploading, showFinishing, userNotesDocumentId } = state;
  // A recording belongs here if the document holds its notes or is the recording itself. With no
  // notes id known, the notice says only that another recording is running and offers no way
  // there.
  if (isSessionActive && ![userNotesDocumentId, audioRecordingDocumentId].includes(document._id)) {
    return <RecordingElsewhere notesId={userNotesDocumentId} isInOtherDocument={!!userNotesDocumentId} />;
  }
  // The upload is offered only when idle: not during a session, not while its sound is uploaded or
  // finished, and not in a read-only document.
  return (
    <>
      <RecordingPanel
        {...{ document, audioRecordings, readOnly }}
        onStartRecording={() => void startRecordingForDocument(document)}
      />
      {!isSessionActive && !isUploading && !showFinishing && !readOnly && <UploadAudio document={document} />}
    </>
  );
}

/**
 * The two fields work apart: isInOtherDocument picks the sentence, and notesId decides whether
 * there is a button. InlineRecordTab passes only the id, so its notice can have the button with
 * the general sentence.
 */
interface RecordingElsewhereProps {
  notesId?: string;
  isInOtherDocument?: boolean;
  onLeave?(): void;
}

function RecordingElsewhere({ isInOtherDocument, notesId, onLeave }: RecordingElsewhereProps): ReactElement {
  // Notes that cannot be found leave everything as it is, with the popup still open. Otherwise
  // onLeave runs first, and the recorder is pointed at the notes before the view moves, so
  // SideRecorder already reads the right document on arrival.
  const goThere = async () => {
    const notes = notesId && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(notesId));
    if (!notes) return;
    onLeave?.();
    recorderDocumentId.set(notes._id);
    await notes.zoomIntoZib();
  };
  return (
    <div className="flex flex-col items-start gap-3 pt-3 text-ui">
      <p>
        {isInOtherDocument
          ? translate("You are currently recording in a different document.")
          : translate("Another recording is running. It has to end first.")}
      </p>
      {notesId && <Button onClick={() => void goThere()}>{translate("Go to Document")}</Button>}
    </div>
  );
}

/** For sound that was recorded elsewhere. */
function UploadAudio({ document }: { document: ZibObject }): ReactElement {
  const input = useRef<HTMLInputElement>(null);
  const [isAdding, setAdding] = useState(false);
  const add = async (file: File) => {
    // The button shows that it is busy until the upload and the opening of the recording are both
    // over. The finally below ends that after an error too.
    setAdding(true);
    try {
      // It says itself what went wrong.
      void recordUsage(Trackables.createPDFFromDocumentSourceUploadSurface);
      // Without an upload function, or with an empty result, there is no recording and nothing
      // opens.
      const [recording] = (await fileImport().uploadFiles?.([file], { context: "document", target: document })) ?? [];
      if (recording) await openRecording(recording);
    } catch (error) {
      toast.error(messageOf(error));
    } finally {
      setAdding(false);
    }
  };
  return (
    <>
      <div className="my-4 flex items-center gap-3 text-sm zq-clr-content-tertiary before:h-px before:flex-1 before:bg-(--border) after:h-px after:flex-1 after:bg-(--border)">
        {translate("or")}
      </div>
      <FileInput
        ref={input}
        accept={SOUND_FILE_ENDINGS.join()}
        multiple={false}
        onFiles={([file]) => void add(file!)}
      />
      <Button className="w-full" isLoading={isAdding} onClick={() => input.current!.click()}>
        {translate("Upload audio file")}
      </Button>
    </>
  );
}

/**
 * onStart runs once a recording has really begun. onDone runs when the recording of this line
 * ends, and also when the user leaves for the notes of another recording.
 */
interface InlineRecordTabProps {
  lineId: string;
  onStart?(): void;
  onDone?(): void;
}

/** Records sound for a line, without any documents. */
export function InlineRecordTab({ lineId, onDone, onStart }: InlineRecordTabProps): ReactElement | null {
  const state = LectureRecordingSession.useRecordingState("InlineRecordTab");
  // The session is shared by the whole app, so an active one counts as this tab's own only if it
  // carries the same line id.
  const isRecorded = state.isSessionActive && state.lineId === lineId;
  const isElsewhere = state.isSessionActive && !isRecorded;
  // During a recording made elsewhere this tab has no controls for it, so the small bar stays
  // visible.
  useRecorderOnScreen(!isElsewhere);
  // Tells "not yet started" from "ended", as isRecorded is false in both. Without it onDone would
  // run as soon as the tab is shown. It is a ref because changing it needs no new render.
  const hasRecorded = useRef(false);
  useEffect(() => {
    if (isRecorded) hasRecorded.current = true;
    else if (hasRecorded.current) onDone?.();
  }, [isRecorded, onDone]);
  if (!isLectureRecorderAvailable) return null;
  if (isElsewhere) return <RecordingElsewhere notesId={state.userNotesDocumentId} onLeave={onDone} />;
  const start = async () => {
    // Asked before the bar is mounted, so a refused start leaves nothing behind.
    if (!LectureRecordingSession.canStartRecording()) return;
    // The popup may close before the recording ends.
    showRecordingBar();
    const hasStarted = await GlobalAudioRecordingController.startRecording({
      zibToStoreInlineAudioInAfterUpload: lineId,
    });
    // A start that fails is neither reported to onStart nor counted as usage.
    if (!hasStarted) return;
    onStart?.();
    recordStartedRecordingUsage();
  };
  return <RecordingPanel onStartRecording={() => void start()} />;
}

/** The small bar would say the same. */
function useRecorderOnScreen(isShown = true): void {
  // The cleanup brings the bar back when the recorder is closed, and also when isShown turns false
  // while it stays open.
  useEffect(() => {
    if (!isShown) return;
    LectureRecordingSession.showRecordingIndicator.set(false);
    return () => LectureRecordingSession.showRecordingIndicator.set(true);
  }, [isShown]);
}
