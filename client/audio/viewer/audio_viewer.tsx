/*
 * Shows one recording in a pane and keeps its sound loaded. The outer component waits for the
 * recording and its shared player; the inner one lays out title, place, actions, transcript and
 * playback bar around that one player. Loading runs in an effect that starts again when the
 * recording's files or the segments being recorded change. What is shown follows the stored
 * recording through reactive reads, while a title being typed stays local until it is stored.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { openLines } from "#client/model/lines/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useKeysOnceOpened } from "#client/ui/focus/use_keys_once_opened.ts";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";
import { DownloadIcon, FileIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { sourceReaders } from "../needs.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { getOrCreateAudioLoadedFlag, useSharedAudioPlayer } from "../player/current_player.ts";
import { notesOf } from "../recording/open_recording.ts";
import { recordedFilesOf } from "../recording/recording_document.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { processingStateOf } from "../transcripts/processing.ts";
import { PlaybackBar } from "./playback_bar.tsx";
import { openBeside, SlidesOfRecording } from "./slides.tsx";
import { Transcript, TranscriptViewMenu } from "./transcript.tsx";

/** A recording in a pane: what was said, and what plays it. Its notes stand beside it. */
export function AudioViewer({ paneId, takesFocus, zibId }: SourceViewProps): ReactElement {
  const recording = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId),
    [zibId],
    "AudioViewer",
  );
  // Called before the early return and with a recording that may not be there yet, since hooks
  // have to run in the same order on each render.
  const player = useSharedAudioPlayer(recording);
  if (!recording || !player) return <CenteredSpinner />;
  const focusId: FocusId = [
    { type: FocusContext.WindowManager },
    { type: FocusContext.WindowPane, key: paneId },
    { type: FocusContext.AudioVideo, key: zibId },
  ];
  // The key gives another recording a fresh component, so a half-typed title or a failed load
  // doesn't carry over to it.
  return <LoadedViewer key={zibId} recording={recording} player={player} focusId={focusId} takesFocus={takesFocus} />;
}

interface LoadedViewerProps extends Pick<SourceViewProps, "takesFocus"> {
  recording: ZibObject;
  player: AudioPlayerController;
  focusId: FocusId;
}

/**
 * The scrolling element is the one that takes the keys, so it is focusable and tells FocusManager
 * when focus arrives, also from a control inside it, as React's focus events bubble. A failed load
 * adds an alert, but the transcript stays readable below it.
 */
function LoadedViewer({ recording, player, focusId, takesFocus }: LoadedViewerProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  useKeysOnceOpened(scroller, takesFocus);
  const hasFailed = useLoadedRecording(recording, player);
  return (
    <section className="relative flex h-full flex-col">
      <div
        ref={scroller}
        data-transcript-scroller
        role="document"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll it
        tabIndex={0}
        onFocus={() => FocusManager.takeFocus(focusId)}
        className="min-h-0 flex-1 overflow-y-auto px-6 pt-11 outline-none"
      >
        <div className="mx-auto max-w-[720px]">
          <h2 className="mb-1 text-sm zq-clr-content-tertiary">{translate("Document Info")}</h2>
          <Title recording={recording} />
          <PlaceOfRecording recording={recording} />
          <div className="-ml-3 mt-3 flex flex-wrap gap-1">
            <TranscriptViewMenu recording={recording} player={player} />
            <RecordMore recording={recording} focusId={focusId} />
            <Button kind="quiet" startEnhancer={DownloadIcon} onClick={() => void download(recording)}>
              {translate("Download")}
            </Button>
            <SlidesOfRecording recording={recording} player={player} />
            <NotesOfRecording recording={recording} />
          </div>
          {hasFailed && (
            <p role="alert" className="mt-6 zq-clr-content-danger">
              {translate("This recording cannot be played.")}
            </p>
          )}
          <Transcript recording={recording} player={player} focusId={focusId} />
        </div>
      </div>
      <PlaybackBar player={player} />
    </section>
  );
}

/**
 * The module is fetched at the first click, so that opening a recording doesn't have to load the
 * code for downloads.
 */
const download = async (recording: ZibObject) =>
  (await import("../player/download_recording.ts")).downloadAudioRecording(recording);

/** Loads it anew when a recording has added something. Answers whether that has failed. */
function useLoadedRecording(recording: ZibObject, player: AudioPlayerController): boolean {
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    // Set by the cleanup. A load can outlast the component or its player, and its result must then
    // touch neither the failure state nor the loaded flag.
    let isGone = false;
    const load = async () => {
      try {
        await player.initFromZibObject(recording, true);
        if (isGone) return;
        // A load that succeeds takes back an earlier failure, for instance when a new file has
        // joined since.
        setFailed(false);
        getOrCreateAudioLoadedFlag(recording._id).set(player.isLoaded());
      } catch {
        if (!isGone) setFailed(true);
      }
    };
    // Both reads below are made for the sake of tracking and their values are dropped: a change in
    // either runs this again and starts another load. The promise isn't awaited, and load catches
    // its own errors.
    const watch = Tracker.autorun(() => {
      recordedFilesOf(recording);
      // The file that is being recorded joins when it is whole.
      LectureRecordingSession.recordingTimelineSegments.get();
      void load();
    }, "AudioViewer.load");
    return () => {
      isGone = true;
      watch.stop();
    };
  }, [recording, player]);
  return hasFailed;
}

/**
 * While typed is undefined the field shows the stored title and follows changes made elsewhere.
 * From the first change on it shows the typed text, until that is stored or given up.
 */
function Title({ recording }: { recording: ZibObject }): ReactElement {
  const title = useReactive(() => recording.refind()?.getKeyAsString() ?? "", [recording], "AudioViewer.title");
  const [typed, setTyped] = useState<string>();
  const store = async () => {
    // Blurring without having typed gives undefined here, and an emptied field gives an empty
    // string. Both leave the title as it was, so a recording can't lose its title this way.
    const next = typed?.trim();
    setTyped(undefined);
    if (next && next !== title) await openLines().rewrite(recording, (text) => ({ ...text, key: [next] }));
  };
  // Gives the hook a way to tell that a typed title is pending and the function that stores it,
  // for the case that no blur comes first.
  useUnwrittenWork(() => typed !== undefined, store);
  return (
    <textarea
      rows={1}
      aria-label={translate("Title")}
      value={typed ?? title}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={store}
      onKeyDown={(event) => {
        // In Japanese or Chinese input, Enter and Escape belong to the choice of characters and
        // must not store or discard the title.
        if (event.nativeEvent.isComposing) return;
        // Goes back to the stored title but leaves the focus here. A later blur then finds nothing
        // typed and writes nothing.
        if (event.key === "Escape") setTyped(undefined);
        if (event.key !== "Enter") return;
        // Enter would put a line break into the textarea. Leaving the field instead stores the
        // title through onBlur, so there is one way of storing.
        event.preventDefault();
        event.currentTarget.blur();
      }}
      className="block w-full resize-none bg-transparent font-[650] text-2xl outline-none [field-sizing:content]"
    />
  );
}

/** Where it stands among the notes. */
function PlaceOfRecording({ recording }: { recording: ZibObject }): ReactElement {
  // Names at most two levels, the outer one first, and skips those without a title. With "Biology"
  // above "Lectures" and two tags it reads "Biology / Lectures · 2 Tags"; with no named level it
  // falls back to "All Notes". Powerups are tags as well, but aren't counted, and a count of 0 is
  // left out.
  const summary = useReactive(
    () => {
      const above = recording.refind()?.parentZib();
      const places = [above?.parentZib(), above].flatMap((each) => each?.getKeyAsString() || []);
      const count =
        recording
          .refind()
          ?.typeParentZib()
          .filter((tag) => !tag.isPowerup()).length ?? 0;
      const place = places.join(" / ") || translate("All Notes");
      return count > 0 ? `${place} · ${translate("{{count,number}} Tags", { count })}` : place;
    },
    [recording],
    "AudioViewer.place",
  );
  return <p className="mt-1 text-ui zq-clr-content-tertiary">{summary}</p>;
}

/**
 * Adds another file to this recording. The button rests while the recording is being processed,
 * and shows that it is loading from the click until the recording has started and its notes are
 * open.
 */
function RecordMore({ recording, focusId }: { recording: ZibObject; focusId: FocusId }): ReactElement {
  const [isStarting, setStarting] = useState(false);
  // One that waits for a connection may go on meanwhile.
  const isWriting = useReactive(
    () => processingStateOf(recording._id).status === "processing",
    [recording],
    "RecordMore",
  );
  const record = async () => {
    setStarting(true);
    try {
      const { continueRecording } = await import("../recording/start_recording.ts");
      const hasStarted = await continueRecording(recording._id, focusId);
      // Notes are looked for only after a start. If none has come about, or the recording has no
      // notes, the pane stays as it is.
      const notes = hasStarted && (await notesOf(recording));
      if (notes) await sourceReaders().writeBeside?.(notes);
    } catch (error) {
      toast.error(messageOf(error));
    } finally {
      // Runs after a failure too; otherwise the button would stay in its loading state and no
      // second try would be possible.
      setStarting(false);
    }
  };
  return (
    <Button
      kind="quiet"
      startEnhancer={RecordLectureIcon}
      isLoading={isStarting}
      disabled={isWriting}
      // Whoever writes in the notes beside it writes on.
      onMouseDown={keepFocus}
      // What others type until the sound comes in is meant for the notes.
      onClick={() => void (isWritingOutside(null) ? record() : holdingKeys(record))}
    >
      {translate("Record more")}
    </Button>
  );
}

/** The documents that were written from it. */
function NotesOfRecording({ recording }: { recording: ZibObject }): ReactElement {
  // Follows the stored links, so a document written from the recording while it is open gets its
  // button without a reload. With none, nothing is rendered.
  const documents = useReactive(
    () => recording.documentsThisIsASourceOfAsyncReactive(),
    [recording],
    "AudioViewer.notes",
  );
  return (
    <>
      {documents.map((document) => (
        <Button key={document._id} kind="quiet" startEnhancer={FileIcon} onClick={() => void openBeside(document)}>
          {titleOrUntitled(document)}
        </Button>
      ))}
    </>
  );
}
