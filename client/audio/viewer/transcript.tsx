/*
 * Shows the words of a recording, with a menu that picks their view, copies them or sets their
 * look. `Transcript` turns the player's words and timeline into blocks; without blocks it falls
 * back to live text or to `WithoutTranscript`, which tells what is going on or offers to have the
 * files written down. The chosen view lives in `FastSession`, so menu and text agree without
 * handing it to each other. Once the recording's state says that new words were stored,
 * `useWordsOfOthers` has the player load them again.
 */
import { Fragment, type ReactElement, useEffect, useRef, useState } from "react";
import { privateNotesRefusal } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { isBackendInReach, noServerText } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  AiSummaryIcon,
  AlignJustifyIcon,
  ChevronDownIcon,
  ListIcon,
  OriginalTextIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { recordingWords, transcriptHighlights } from "../needs.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { isShownAsPrivate } from "../recording/private_recordings.ts";
import { recordedFilesOf } from "../recording/recording_document.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { liveFiles } from "../transcripts/live_turns.ts";
import { followProcessing, isBeingProcessed, processingStateOf } from "../transcripts/processing.ts";
import { RecordingProcessingStepList } from "../transcripts/processing_steps.tsx";
import { VoiceFollower } from "./follow_voice.ts";
import { isHeardLive, LiveText } from "./live_text.tsx";
import { askToDeleteSilent, isKnownAsSilent } from "./silent_recording.ts";
import { useShownSlides } from "./slides.tsx";
import { appearanceOfTranscript, Block, typeOfTranscript } from "./transcript_block.tsx";
import { blocksOfRecording, copyOfBlocks, type TranscriptView, transcriptViews } from "./transcript_text.ts";

const { AudioRecording } = BuiltInPowerupCode;
const { HasTranscript } = PowerupSlotCodes.AudioRecording;

/**
 * Keyed by the view's type, so a new view doesn't compile until it has an icon here.
 */
const iconsByView: Record<TranscriptView, Icon> = {
  transcript: AlignJustifyIcon,
  paragraphs: OriginalTextIcon,
  notes: ListIcon,
};

/**
 * A function and not a constant: the labels are translated at each call instead of once at load.
 */
const labelOf = (view: TranscriptView) =>
  ({ transcript: translate("Transcript"), paragraphs: translate("Paragraphs"), notes: translate("Outline") })[view];

/** Reactive. All recordings of this page are shown in the same way. */
function chosenView(): TranscriptView {
  // The stored value is looked up in the list, so an unset or unknown one falls back to the first
  // view, the transcript.
  const chosen = FastSession.audioViewerTranscriptType.get();
  return transcriptViews.find((view) => view === chosen) ?? transcriptViews[0];
}

/** Nothing while there are no words to look at. */
export function TranscriptViewMenu({ recording, player }: TranscriptProps): ReactElement | null {
  const view = useReactive(chosenView, [], "TranscriptViewMenu");
  // Counts the files of words, not the text in them: where all are blank the menu still shows, and
  // its Copy entry answers that there is no text.
  const hasWords = useReactive(
    () => player.readWords().files.length > 0 || isHeardLive(recording._id),
    [recording, player],
    "TranscriptViewMenu.words",
  );
  // Stands after the hooks, since React needs the same hooks to run at each render.
  if (!hasWords) return null;
  const choose = (next: TranscriptView) => {
    // Counted even when the view that is already shown gets picked again.
    void recordUsage("AudioViewerSwitchedTranscriptView");
    FastSession.audioViewerTranscriptType.set(next);
  };
  return (
    <Menu
      options={() => [
        ...transcriptViews.map((each) => ({
          label: labelOf(each),
          artwork: iconsByView[each],
          isSelected: each === view,
          action: () => choose(each),
        })),
        "divider",
        { label: translate("Copy"), action: () => void copy(player, view) },
        { label: translate("Appearance"), options: appearanceOfTranscript(recording) },
      ]}
    >
      <Button
        kind="quiet"
        startEnhancer={iconsByView[view]}
        endEnhancer={ChevronDownIcon}
        aria-label={translate("Transcript view: {{view}}", { view: labelOf(view) })}
      >
        {labelOf(view)}
      </Button>
    </Menu>
  );
}

async function copy(player: AudioPlayerController, view: TranscriptView): Promise<void> {
  // Built afresh at the click, from the player and not from what is drawn. Silent stretches are
  // left out by `copyOfBlocks`.
  const { text, html } = copyOfBlocks(blocksOfRecording(player.readWords(), player.timeline, view));
  // Can be empty although the recording has words: a file with an outline but no running text
  // gives no blocks in the paragraphs view.
  if (!text) {
    toast.error(translate("There is no text to copy."));
    return;
  }
  // One item holds both forms, and the place of the paste picks: a rich editor can take headings
  // and lists, a plain field takes the text.
  const item = new ClipboardItem({ "text/plain": text, "text/html": html });
  try {
    // When the rich form is refused, plain text is tried. The catch below is reached only if that
    // fails too, or if there is no clipboard object at all.
    await navigator.clipboard.write([item]).catch(() => navigator.clipboard.writeText(text));
    toast.success(translate("Copied"));
  } catch {
    toast.error(translate("The text could not be copied."));
  }
}

interface TranscriptProps {
  recording: ZibObject;
  player: AudioPlayerController;
}

/** What was said, with its times. A click on one plays from there. */
export function Transcript({
  recording,
  player,
  focusId,
}: TranscriptProps & { focusId: FocusId }): ReactElement | null {
  // State and not a ref, because the follower and the highlights need another render once the
  // element exists.
  const [text, setText] = useState<HTMLElement | null>(null);
  const view = useReactive(chosenView, [], "Transcript.view");
  // A silent stretch keeps its place and its times even if all its files are still running; just
  // the names that can be written down shrink.
  const blocks = useReactive(
    () =>
      blocksOfRecording(player.readWords(), player.timeline, view).map((block) =>
        block.kind === "silent" ? { ...block, audioFileNames: withoutRunning(block.audioFileNames) } : block,
      ),
    [player, view],
    "Transcript.blocks",
  );
  // Answers by index into `blocks`, so the list below has to be drawn from the same array, in the
  // same order.
  const slideBefore = useShownSlides(recording, blocks);
  const isLoaded = useReactive(() => player.hasLoadedFlag.getReactive(), [player], "Transcript.loaded");
  const hasText = blocks.length > 0;
  useEffect(() => {
    if (!text) return;
    // A follower is bound to one element. The key on the text makes a new element for each view,
    // so a switch disposes of the old follower and starts another.
    const follower = new VoiceFollower(text, player);
    return () => follower.dispose();
  }, [text, player]);
  const isLive = useReactive(() => isHeardLive(recording._id), [recording], "Transcript.live");
  const isWriting = useReactive(() => isBeingProcessed(recording._id), [recording], "Transcript.writing");
  const isPrivate = useReactive(() => isShownAsPrivate(recording), [recording], "Transcript.private");
  // The recording is looked up again and may be gone. `typeOfTranscript` then reads empty values
  // and gives no styles.
  const type = useReactive(() => typeOfTranscript(recording.refind()), [recording], "Transcript.type");
  // Stands before the early returns, so processing is followed while there is no text too. What
  // the call returns becomes the effect's cleanup.
  useEffect(() => followProcessing(recording._id), [recording]);
  // Whole means text without a single gap. A file that was only partly heard leaves a silent block
  // behind it, so its full words are still fetched when they are ready.
  const isLoadingWords = useWordsOfOthers(
    { recording, player },
    hasText && !blocks.some(({ kind }) => kind === "silent"),
  );
  // Comes first, or a recording that is being heard right now would get the panel for missing
  // words. Once there are stored blocks, the live text goes below them.
  if (isLive && !hasText) return <LiveText recordingId={recording._id} view={view} player={player} />;
  if (!hasText) {
    // Until the player has loaded, nothing is drawn: an offer to generate could otherwise flash up
    // before a transcript that is about to appear.
    return isLoaded ? <WithoutTranscript recording={recording} player={player} isLoading={isLoadingWords} /> : null;
  }
  // Playing waits for the seek to finish, so nothing is heard from the old position.
  const play = (seconds: number) => void player.seekTo(seconds, true).then(() => player.play());
  const { View: Highlights } = transcriptHighlights();
  // For a private recording `writeDown` is undefined, hence `write` is too, and `Block` leaves its
  // button out.
  const { writeDown } = isPrivate ? {} : recordingWords();
  // The reason is taken from the processing state, not from the rejection. It needs a toast
  // because no panel for failures is drawn beside existing text.
  const tellOfFailure = () => toast.error(processingStateOf(recording._id).failure?.reason ?? "");
  const write = writeDown && ((names: readonly string[]) => void writeDown(recording, names).catch(tellOfFailure));
  // The highlights know the outline as undefined, the view calls it "notes". The two are
  // translated in both directions: undefined coming back through `onShow` selects "notes".
  return (
    <div className="relative pb-16">
      {text && Highlights && (
        <Highlights
          source={recording}
          text={text}
          focusId={focusId}
          representation={view === "notes" ? undefined : view}
          onShow={(representation) => FastSession.audioViewerTranscriptType.set(representation ?? "notes")}
        />
      )}
      {/* Each view has highlights of its own. */}
      <div key={view} ref={setText} className="select-text" style={type}>
        {blocks.map((block, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a text has nothing else that tells its parts apart
          <Fragment key={index}>
            {slideBefore(index)}
            <Block block={block} isWriting={isWriting} onPlay={play} onWrite={write} />
          </Fragment>
        ))}
      </div>
      {isLive && <LiveText recordingId={recording._id} view={view} player={player} />}
    </div>
  );
}

/** Reactive. What belongs to the recording that runs can be written down once that has ended and its words are stored. */
function withoutRunning(audioFileNames: readonly string[]): string[] {
  const ending = liveFiles.get().filter(({ isEnding }) => isEnding);
  // A name in either list is dropped. Of a, b and c, where b is ending and c is a segment of the
  // running timeline, only a remains.
  const running = [...LectureRecordingSession.recordingTimelineSegments.get(), ...ending];
  return audioFileNames.filter((name) => !running.some(({ fileName }) => fileName === name));
}

/**
 * Another window, or another device, may have it written down: whoever is offered that here would pay a second time. Answers
 * whether the words are on their way.
 */
function useWordsOfOthers({ recording, player }: TranscriptProps, isWhole: boolean): boolean {
  const [isLoading, setLoading] = useState(false);
  const { isWritten, wasProcessed } = useReactive(
    () => ({
      isWritten: recording.refind()?.getPowerupProperty(AudioRecording, HasTranscript) === "true",
      wasProcessed: processingStateOf(recording._id).status === "success",
    }),
    [recording],
    "useWordsOfOthers",
  );
  // Starts with the values of the first render, so opening a recording that was written down long
  // ago doesn't load its words twice.
  const known = useRef({ isWritten, wasProcessed });
  useEffect(() => {
    // Only a change from false to true counts. The two flags may turn at different times, and each
    // turn can load once; turning together they load once.
    const isNew = (isWritten && !known.current.isWritten) || (wasProcessed && !known.current.wasProcessed);
    // Noted before the return below. A change seen while the text is whole is thereby used up, and
    // doesn't cause a load when `isWhole` changes later.
    known.current = { isWritten, wasProcessed };
    if (!isNew || isWhole) return;
    setLoading(true);
    void player.reloadTranscripts().then(() => setLoading(false));
  }, [isWritten, wasProcessed, isWhole, player]);
  return isLoading;
}

/**
 * The cases are tried in order and the first that fits is drawn: no server, private, waiting or
 * working, failed to load, nothing to write down, and last the offer.
 */
function WithoutTranscript(props: TranscriptProps & { isLoading: boolean }): ReactElement | null {
  const { isLoading, player, recording } = props;
  // Read together, so that all cases are decided on values of the same moment. If the recording
  // can't be found again, the one passed in still names its files.
  const { audioFileNames, isOnline, isPrivate, isSilent, isWritten, state } = useReactive(
    () => ({
      audioFileNames: withoutRunning(recordedFilesOf(recording.refind() ?? recording).map(({ name }) => name)),
      isOnline: isBackendInReach(),
      isPrivate: isShownAsPrivate(recording),
      isSilent: isKnownAsSilent(recording),
      isWritten: recording.refind()?.getPowerupProperty(AudioRecording, HasTranscript) === "true",
      state: processingStateOf(recording._id),
    }),
    [recording],
    "WithoutTranscript",
  );
  const { writeDown } = recordingWords();
  // Also narrows `writeDown`, which the offer at the end calls without a further check.
  if (!backendBaseUrl || !writeDown) {
    return (
      <p className="mt-6 text-ui zq-clr-content-tertiary">
        {translate("Transcript")}: {noServerText()}
      </p>
    );
  }
  // Decided before any state of processing is looked at, so a private recording doesn't get as far
  // as the offer.
  if (isPrivate) {
    return (
      <p className="mt-6 text-ui zq-clr-content-tertiary">
        {translate("Transcript")}: {privateNotesRefusal()}
      </p>
    );
  }
  // Both are needed. Being out of reach while nothing waits for a connection falls through to the
  // later cases.
  const isOffline = !isOnline && state.status === "waiting-for-connection";
  // `isLoading` keeps the steps on screen between the end of processing and the arrival of the
  // words; without it the offer would show up in between.
  if (isOffline || isLoading || state.status === "processing") {
    return (
      <section className="mt-6 rounded-md border zq-clr-border p-4 text-ui">
        {isOffline && (
          <p className="mb-3">
            {translate(
              "Your recording is safe. Any pending uploads will resume automatically when you're back online.",
            )}
          </p>
        )}
        <RecordingProcessingStepList state={state} isOffline={isOffline} />
      </section>
    );
  }
  // Where the server gave no answer to the recording itself, there is nothing to load yet.
  if (player.transcriptLoadError && (isWritten || !state.failure)) {
    // Trying again goes through the player, and as soon as words arrive `Transcript` draws them in
    // place of all this.
    return (
      <div role="alert" className="mt-6 text-ui">
        <p className="mb-3 zq-clr-content-danger">{translate("The transcript could not be loaded.")}</p>
        <Button onClick={() => void player.reloadTranscripts()}>{translate("Try again")}</Button>
      </div>
    );
  }
  // Empty when the recording has no files or all of them are still running, so there is nothing
  // that could be sent.
  if (audioFileNames.length === 0) return null;
  // The reason of a failure is shown here.
  const write = () => void writeDown(recording, audioFileNames).catch(() => {});
  // After a failure the same button serves as the retry, with the reason above it. Deleting is
  // offered only where the recording is known as silent.
  return (
    <section className="mt-6 flex flex-col items-start gap-3 rounded-md border zq-clr-border p-4 text-ui">
      <h2 className="flex items-center gap-2 font-semibold text-md">
        <AiSummaryIcon size={18} />
        {translate("Generate AI Transcript with Summary")}
      </h2>
      {state.failure && (
        <p role="alert" className="zq-clr-content-danger">
          {state.failure.reason}
        </p>
      )}
      <div className="flex flex-wrap gap-2">
        <Button kind="primary" onClick={write}>
          {translate("Generate Transcript")}
        </Button>
        {isSilent && <Button onClick={() => void askToDeleteSilent(recording)}>{translate("Delete…")}</Button>}
      </div>
    </section>
  );
}
