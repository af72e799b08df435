/*
 * Shows how far a recording has come towards its transcript, either as a page or as a sheet in a
 * popup. The recording, its processing state and the connection are read reactively, and every
 * render picks one view from them: a spinner or a notice when there is no recording, otherwise
 * offline, success, failure or progress. The last four share one layout and differ in icon, text
 * and buttons. While mounted, the screen follows the processing and marks the state as presented
 * on screen; on leaving, it marks it as running in the background.
 */
import { type ReactElement, type ReactNode, useEffect } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  AlertTriangleIcon,
  CheckCircleActiveIcon,
  OfflineIcon,
  RecorderCloudIcon,
  RecordLectureIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { phoneScreens, recordingWords } from "../needs.ts";
import { recordedFilesOf } from "../recording/recording_document.ts";
import {
  estimateRemainingProcessingMinutes,
  followProcessing,
  processingStateOf,
  type RecordingProcessingState,
  setRecordingProcessingState,
} from "../transcripts/processing.ts";
import { RecordingProcessingStepList } from "../transcripts/processing_steps.tsx";

/** Over the recording that has got more sound. */
export function openProcessingSheet(documentId: string): void {
  const close = () => void closePopup(false);
  // Names the popup for screen readers, with the same words as the heading that the screen shows
  // when closeSheet is given.
  const title = translate("Processing additional audio");
  setPopupContent(<RecordingProcessingScreen documentId={documentId} closeSheet={close} />, { "aria-label": title });
}

/**
 * The optional closeSheet also tells the two uses apart: with it the button for leaving closes the
 * sheet, without it that button leads home.
 */
interface RecordingProcessingProps {
  documentId: string;
  /** Given where it lies over the recording, and is not a page of its own. */
  closeSheet?(): void;
}

/** After a recording: how far it is on its way to a transcript, and the ways out. Leaving it stops nothing. */
export function RecordingProcessingScreen({ closeSheet, documentId }: RecordingProcessingProps): ReactElement {
  const zibs = getZibCollection(currentKnowledgeBaseId());
  // Becomes true when the lookup has ended, whether or not it found anything. Without it a
  // recording that is still loading would look the same as one that is gone, since both are
  // undefined below.
  const isLookedUp = useAsync(() => zibs.findOneAsync(documentId).then(() => true), [documentId, zibs]);
  const { isOnline, recording, state } = useReactive(
    () => ({
      isOnline: isBackendInReach(),
      recording: zibs.findOneAsyncReactive(documentId),
      state: processingStateOf(documentId),
    }),
    [documentId, zibs],
    "RecordingProcessingScreen",
  );
  // For another documentId the cleanup runs first and still holds the old id, so the former
  // recording goes to the background before the new one is marked as on screen.
  useEffect(() => {
    const stop = followProcessing(documentId);
    // Changes presentation alone. The updater starts from the state as it is at that moment, so
    // progress made since the last render is not overwritten.
    const present = (presentation: "screen" | "background") =>
      setRecordingProcessingState(documentId, (before) => ({ ...before, presentation }));
    present("screen");
    return () => {
      stop();
      present("background");
    };
  }, [documentId]);
  // Every hook stands above this return, because React needs the same hooks in the same order in
  // each render. Below it the recording is known to be there, which open and the other views rely
  // on.
  if (!recording) return isLookedUp ? <MissingRecording documentId={documentId} /> : <CenteredSpinner />;
  const open = () => {
    // On a page this does nothing. A sheet is closed first, or it would still cover the recording
    // that is opened next.
    closeSheet?.();
    void recording.zoomIntoZib();
  };
  // Both conditions count: a finished or failed recording keeps its own view without a connection,
  // and one that still waits although the backend is in reach falls through to the progress view.
  if (!isOnline && state.status === "waiting-for-connection")
    return <OfflineSaved state={state} onOpen={open} closeSheet={closeSheet} />;
  if (state.status === "success") {
    return (
      <Screen
        icon={CheckCircleActiveIcon}
        title={translate("Your recording is ready!")}
        text={translate("Transcript and summary created")}
        state={state}
      >
        <MainButton onClick={open}>{translate("View Transcript")}</MainButton>
      </Screen>
    );
  }
  if (state.status === "failure") {
    // The names of all recorded files, so that a new attempt is handed the whole recording and not
    // just the sound that came last.
    const names = recordedFilesOf(recording).map(({ name }) => name);
    return (
      <Screen
        icon={AlertTriangleIcon}
        title={translate("Recording processing failed")}
        text={translate("Try again to finish processing your recording.")}
        state={state}
      >
        {/* A new failure shows here. */}
        <MainButton
          onClick={() =>
            void recordingWords()
              .writeDown?.(recording, names)
              ?.catch(() => {})
          }
        >
          {translate("Try Again")}
        </MainButton>
        <Button size="large" className="w-full" onClick={open}>
          {translate("Proceed without transcription")}
        </Button>
      </Screen>
    );
  }
  // Any other status ends here. Title and text are chosen apart: a page for a recording that
  // already has a transcript gets the title for additional audio, while its text still speaks of a
  // screen, since that depends on closeSheet alone.
  return (
    <Screen
      icon={RecorderCloudIcon}
      title={
        closeSheet || hasTranscript(recording)
          ? translate("Processing additional audio")
          : translate("Processing your recording")
      }
      text={
        closeSheet
          ? translate("You can close this sheet. We'll let you know when the additional audio is ready.")
          : translate("You can close this screen, we'll notify you when it's ready")
      }
      state={state}
    >
      <p className="mb-1 text-center zq-clr-content-secondary">{remainingTime(state)}</p>
      {closeSheet ? (
        <MainButton onClick={closeSheet}>{translate("Close")}</MainButton>
      ) : (
        <MainButton onClick={() => phoneScreens().goHome?.()}>{translate("Run in Background")}</MainButton>
      )}
    </Screen>
  );
}

/** One without any sound goes by itself. */
const MissingRecording = ({ documentId }: { documentId: string }) => (
  <EmptyState
    icon={RecordLectureIcon}
    title={translate("This recording is no longer there")}
    action={
      <>
        <Button onClick={() => pages().open("Trash", {}, { zibId: documentId })}>
          {translate("Look in the trash")}
        </Button>
        <Button onClick={() => pages().open("Notes", {})}>{translate("All notes")}</Button>
      </>
    }
    className="pt-32"
  >
    {translate("It was deleted, or nothing could be heard in it.")}
  </EmptyState>
);

/**
 * The property is compared as text: only the string "true" counts, and a missing or different
 * value gives false.
 */
export const hasTranscript = (recording: ZibObject) =>
  recording.getPowerupProperty(BuiltInPowerupCode.AudioRecording, PowerupSlotCodes.AudioRecording.HasTranscript) ===
  "true";

function remainingTime(state: RecordingProcessingState): string {
  const minutes = estimateRemainingProcessingMinutes(state);
  // Only exactly 1 takes the singular. An estimate of 4 gives "About 4 minutes remaining".
  return minutes === 1
    ? translate("About 1 minute remaining")
    : translate("About {{minutes,number}} minutes remaining", { minutes });
}

/**
 * Picks closeSheet from the props of the whole screen, so that its type cannot drift apart from
 * the one there.
 */
interface OfflineSavedProps extends Pick<RecordingProcessingProps, "closeSheet"> {
  state: RecordingProcessingState;
  onOpen(): void;
}

/**
 * The lower button closes the sheet if there is one and otherwise goes home. Its label repeats the
 * same test, so action and label have to be changed together.
 */
function OfflineSaved({ closeSheet, state, onOpen }: OfflineSavedProps): ReactElement {
  return (
    <Screen
      icon={OfflineIcon}
      title={translate("You're offline")}
      text={translate("Your recording is safe. Any pending uploads will resume automatically when you're back online.")}
      state={state}
      isOffline
    >
      <p className="mb-1 text-center zq-clr-content-secondary">
        {translate("You can keep using Kessaro, or open your recording to listen offline.")}
      </p>
      <MainButton onClick={onOpen}>{translate("Open recording")}</MainButton>
      <Button size="large" className="w-full" onClick={closeSheet ?? (() => phoneScreens().goHome?.())}>
        {closeSheet ? translate("Close sheet") : translate("Return home")}
      </Button>
    </Screen>
  );
}

interface ScreenProps {
  icon: Icon;
  title: string;
  text: string;
  state: RecordingProcessingState;
  /**
   * Adds the card with the length of the recording, and is handed on to the step list too.
   */
  isOffline?: boolean;
  /** Below everything else, within reach of the thumb. */
  children: ReactNode;
}

/**
 * The icon is renamed because JSX takes a tag with a small first letter for a plain HTML element.
 * The automatic top margin pushes the buttons to the bottom edge; when the content is taller than
 * the screen, the whole column scrolls.
 */
function Screen({ icon: ScreenIcon, title, text, state, isOffline, children }: ScreenProps): ReactElement {
  return (
    <div className="flex h-full flex-col overflow-y-auto px-6 pt-10 pb-6 text-ui">
      <span className="mx-auto mb-4 grid size-14 place-items-center rounded-full zq-clr-background-accent zq-clr-content-accent">
        <ScreenIcon size={26} />
      </span>
      <h1 className="text-balance text-center font-semibold text-lg">{title}</h1>
      <p className="mt-1 mb-7 text-balance text-center zq-clr-content-secondary">{text}</p>
      {isOffline && (
        <div className="mb-6 flex items-center gap-3 rounded-md border zq-clr-border p-3">
          <RecordLectureIcon size={20} />
          <span>
            <span className="block font-medium">{translate("Lecture recording")}</span>
            <span className="text-sm zq-clr-content-tertiary">
              {formatRecordingClock(state.recordingDurationSeconds)} · {translate("Saved on this device")}
            </span>
          </span>
        </div>
      )}
      <div className="mx-auto">
        <RecordingProcessingStepList state={state} isOffline={isOffline} />
      </div>
      <div className="mt-auto flex flex-col gap-2 pt-8">{children}</div>
    </div>
  );
}

const MainButton = ({ onClick, children }: { onClick(): void; children: ReactNode }) => (
  <Button kind="primary" size="large" className="w-full" onClick={onClick}>
    {children}
  </Button>
);
