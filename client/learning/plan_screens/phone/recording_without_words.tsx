/*
 * Leads a recording without a transcript to one of three ends: it gets words, it is kept without
 * them, or it is deleted. The local state goes from untouched to transcribing and on to no speech
 * or an error, while success leaves through `onWords` and the parent takes over. The connection is
 * watched apart from that state, so the offline notice can stand there before anything was tried.
 * Deleting is offered only after no speech was found, and leads home when it works.
 */
import { type ReactElement, useRef, useState } from "react";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { OfflineIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { sourceReading } from "../../needs.ts";
import { classifyMobileLearnFailure, type MobileLearnFailure } from "./mobile_learn_failure.ts";
import { learningPhone } from "./needs.ts";

/**
 * The error of a failed deletion belongs to `no_speech`, so the person sees the reason beside the
 * same question and can choose again.
 */
type RecordingState =
  | { kind: "untouched" }
  | { kind: "transcribing" }
  | { kind: "no_speech"; deleteError?: string }
  | { kind: "error"; failure: MobileLearnFailure };

interface RecordingProps {
  recording: ZibObject;
  /** What was opened: the recording, or its notes. */
  zibId: string;
  onWords(): void;
  /** It stays, without anything to learn from. */
  onKeep(): void;
}

/** A server has to write down what was said before there is anything to learn from. */
export function RecordingWithoutWords({ recording, zibId, onWords, onKeep }: RecordingProps): ReactElement {
  const [state, setState] = useState<RecordingState>({ kind: "untouched" });
  // The number of the latest attempt. It is a ref because attempts that are still running must
  // read the current value, and a change needs no new render.
  const lastAttempt = useRef(0);
  const isOnline = useReactive(isBackendInReach, [], "isBackendInReach");

  const transcribe = async () => {
    const attempt = ++lastAttempt.current;
    // Drops what an outdated attempt brings. If the first ends after the second has begun, 1 is
    // compared with 2 and the view stays as the second set it.
    const show = (next: RecordingState) => {
      if (attempt === lastAttempt.current) setState(next);
    };
    const fail = (failure: unknown) => {
      const told = classifyMobileLearnFailure(failure, "server-transcription");
      // A source without text means here that nobody spoke, so it leads to the question about
      // deleting and not to an error.
      show(told.isSourceEmpty ? { kind: "no_speech" } : { kind: "error", failure: told });
    };
    // Asked anew on each call. `isOnline` holds the value of the render in which the attempt
    // began, which may be outdated after a long wait.
    const isReachable = () => Tracker.nonreactive(isBackendInReach);
    if (!isReachable()) return fail({ type: "offline" });
    show({ kind: "transcribing" });
    // Not awaited, so that counting the use doesn't hold up the transcription. It comes after the
    // check above, so attempts made offline aren't counted.
    void recordUsage("AudioViewerGeneratedTranscript");
    try {
      await learningPhone().transcribe?.(recording);
      // Success is judged by the words that can be read back, not by the call above having
      // returned. An empty or absent transcript counts as no speech.
      const words = (await sourceReading().readTranscript?.(recording)) ?? [];
      // `show` guards the state by itself, but the vibration and `onWords` don't go through it, so
      // an outdated attempt has to stop here.
      if (attempt !== lastAttempt.current) return;
      if (words.length === 0) return show({ kind: "no_speech" });
      learningPhone().vibrateSuccess();
      onWords();
    } catch (error) {
      if (attempt !== lastAttempt.current) return;
      reportErrorToSentry("Mobile recording transcription retry failed", { extra: { zibId } });
      // The connection may have been lost on the way. Then the offline text replaces whatever
      // error came out of it.
      fail(isReachable() ? error : { type: "offline" });
    }
  };
  const remove = async () => {
    try {
      await deleteRecordingWithoutSpeech(recording, zibId);
      learningPhone().goHome();
    } catch (error) {
      reportErrorToSentry("Mobile recording deletion failed", { extra: { zibId } });
      const usual = translate("We couldn't delete the recording. Please try again.");
      // Set directly, since no attempt at transcribing is involved. With `||` an empty message
      // falls back to the usual words too.
      setState({ kind: "no_speech", deleteError: (error as Error).message || usual });
    }
  };

  if (state.kind === "transcribing") return <CenteredSpinner />;
  if (state.kind === "no_speech") {
    return <MobileLearnNoSpeechState deleteError={state.deleteError} onKeep={onKeep} onDelete={remove} />;
  }
  const failure = state.kind === "error" ? state.failure : undefined;
  // A failure from being offline keeps this notice even when the connection is back, and its
  // button can then be pressed. If the connection goes after some other failure, the notice shows
  // the message of that failure.
  if (failure?.isOffline || !isOnline) {
    const description =
      failure?.message ?? classifyMobileLearnFailure({ type: "offline" }, "server-transcription").message;
    return <MobileLearnOfflineNotice description={description} onRetry={() => void transcribe()} />;
  }
  return (
    <EmptyState
      icon={RecordLectureIcon}
      title={failure?.message ?? translate("This recording has no transcript yet")}
      action={
        <Button kind="primary" size="large" onClick={() => void transcribe()}>
          {failure ? translate("Try Again") : translate("Transcribe it")}
        </Button>
      }
    >
      {!failure && translate("Then it can be summarized, and becomes flashcards and quizzes.")}
    </EmptyState>
  );
}

/** With its notes, when it was opened through them and they are empty. */
async function deleteRecordingWithoutSpeech(recording: ZibObject, zibId: string): Promise<void> {
  // When the recording itself was opened there are no notes to think of. Otherwise only the notes
  // that were opened can go with it; its other documents stay.
  const documents = recording._id === zibId ? [] : await recording.documentsThisIsASourceOfAsync();
  const notes = documents.find(({ _id }) => _id === zibId);
  // Not all of its lines are in memory.
  const isEmpty = notes && !notes.anyChildrenThatAreVisibleInEditor();
  // The notes are looked up and checked before this, while the recording is still there to lead to
  // them.
  await recording.remove(RemoveReason.NO_AUDIO_DETECTED);
  if (isEmpty) await notes.remove(RemoveReason.NO_AUDIO_DETECTED);
}

interface OfflineNoticeProps {
  description: string;
  onRetry(): void;
}

function MobileLearnOfflineNotice({ description, onRetry }: OfflineNoticeProps): ReactElement {
  // Watched here so that the button wakes up when the connection returns. A try without it would
  // only end in this notice again.
  const isOnline = useReactive(isBackendInReach, [], "isBackendInReach");
  return (
    <EmptyState
      icon={OfflineIcon}
      title={translate("You're offline")}
      action={
        <Button size="large" disabled={!isOnline} onClick={onRetry}>
          {translate("Try Again")}
        </Button>
      }
    >
      {description}
    </EmptyState>
  );
}

interface NoSpeechProps {
  deleteError?: string;
  onKeep(): void;
  onDelete(): Promise<void>;
}

function MobileLearnNoSpeechState({ deleteError, onKeep, onDelete }: NoSpeechProps): ReactElement {
  // `onDelete` has to return its promise, so that the button can show that it is busy until the
  // deletion has ended.
  const { isLoading, run } = useAsyncAction(onDelete);
  return (
    <EmptyState
      icon={RecordLectureIcon}
      title={translate("No speech detected. Delete recording?")}
      action={
        <div className="flex gap-2">
          <Button size="large" onClick={onKeep}>
            {translate("Keep")}
          </Button>
          <Button kind="danger" size="large" isLoading={isLoading} onClick={() => void run()}>
            {translate("Delete")}
          </Button>
        </div>
      }
    >
      {deleteError && <span role="alert">{deleteError}</span>}
    </EmptyState>
  );
}
