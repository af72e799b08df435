/*
 * Lists a document's recordings as rows that open a recording in the reader, play it on the spot
 * or take it out of the document. One player serves the whole list, so starting a second recording
 * loads it over the first. Pressing play either pauses or resumes what is loaded or runs a load,
 * during which the play and delete buttons of every row are disabled. When the list goes away the
 * player is cleaned up, also if a load ends only afterwards.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PauseThickerIcon, PlayFilledIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { reportAudioError } from "../audio_log.ts";
import { sourceReaders } from "../needs.ts";
import { AudioPlayerController } from "../player/audio_player.ts";
import { getCurrentAudioPlayer } from "../player/current_player.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";

interface RecordingHistoryListProps {
  document: ZibObject;
  audioRecordings: readonly ZibObject[];
  /**
   * Leaves only the names, which still open the reader: neither play nor delete is offered.
   */
  readOnly?: boolean;
}

/** The recordings of a document, to listen to in passing. */
export function RecordingHistoryList({ document, audioRecordings, readOnly }: RecordingHistoryListProps): ReactElement {
  // Made by an initializer function, so that rerenders keep the same player with what it has
  // loaded.
  const [player] = useState(() => new AudioPlayerController());
  const [loadingId, setLoadingId] = useState<string>();
  // A ref and not state, because `toggle` reads it after an await, when its closure may belong to
  // a list that is gone.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      player.cleanUp();
    };
  }, [player]);
  // Undefined while paused, so no row shows Pause then, not even the one still loaded.
  const playingId = player.useStateHook(({ isPlaying }) => (isPlaying ? player.zibObjectDidInitFrom?._id : undefined));

  const toggle = async (recording: ZibObject) => {
    if (loadingId) return;
    getCurrentAudioPlayer()?.pause();
    if (player.isLoaded() && player.zibObjectDidInitFrom?._id === recording._id) {
      if (player.isPlaying()) player.pause();
      else await player.play();
      return;
    }
    setLoadingId(recording._id);
    try {
      await player.initFromZibObject(recording);
      // If the list went away during the load, the cleanup on unmount ran too early for it, so
      // what it brought is released here.
      if (isShown.current) await player.play();
      else player.cleanUp();
    } catch (error) {
      reportAudioError("recording-history-playback", error, { recordingDocumentId: recording._id });
      toast.error(messageOf(error));
    } finally {
      if (isShown.current) setLoadingId(undefined);
    }
  };
  const open = (recording: ZibObject) => {
    // While a session is active, a click on a name does nothing.
    if (LectureRecordingSession.isSessionActive()) return;
    player.pause();
    void sourceReaders().openPDFOrWebOrAudioReader(recording, undefined, { fromDocumentSourcePill: document });
  };
  const remove = async (recording: ZibObject) => {
    if (!(await confirmUser(translate("Delete this recording from the document?"), { buttonKind: "danger" }))) return;
    // Either player may hold the recording, and both let go of it before it leaves the sources.
    // The recording itself is not deleted here.
    for (const each of [player, getCurrentAudioPlayer()]) {
      if (each?.zibObjectDidInitFrom?._id === recording._id) each.cleanUp();
    }
    await document.setSources((sources) => sources.filter(({ _id }) => _id !== recording._id));
  };
  return (
    <ul className="-mx-2 flex flex-col">
      {audioRecordings.map((recording, index) => (
        <li key={recording._id} className="group flex items-center rounded-sm hover:zq-clr-background-tertiary">
          <button type="button" onClick={() => open(recording)} className="min-w-0 flex-1 px-2 py-1.5 text-start">
            <RecordingName recording={recording} number={index + 1} />
          </button>
          {!readOnly && (
            <>
              <IconButton
                icon={playingId === recording._id ? PauseThickerIcon : PlayFilledIcon}
                label={playingId === recording._id ? translate("Pause") : translate("Play")}
                disabled={loadingId !== undefined}
                onClick={() => void toggle(recording)}
              />
              <IconButton
                icon={TrashIcon}
                label={translate("Delete")}
                disabled={loadingId !== undefined}
                className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100"
                onClick={() => void remove(recording)}
              />
            </>
          )}
        </li>
      ))}
    </ul>
  );
}

function RecordingName({ recording, number }: { recording: ZibObject; number: number }): ReactElement {
  // A name of blanks is trimmed to nothing and, like a missing one, gives way to the number: the
  // third row is then called audio 3.
  const title = useReactive(() => recording.refind()?.getKeyAsString().trim(), [recording], "RecordingName");
  const date = new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "medium", timeStyle: "short" });
  return (
    <>
      <span className="block truncate">{title || translate("Audio {{number, number}}", { number })}</span>
      <span className="block text-sm zq-clr-content-tertiary">{date.format(recording.createdAt ?? undefined)}</span>
    </>
  );
}
