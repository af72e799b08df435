/*
 * Has a file written down while it is still being recorded, and decides afterwards whether those
 * words are enough. `listenToSegment` starts `stayConnected`, which fills a `LiveTurns` and copies
 * its turns and gaps to `liveFiles` for the screen. One abort signal ends the line, the pauses
 * between attempts and the loop. The words are stored only when `segmentStored` names the file:
 * `finishWords` then keeps them and either drops the queued transcription or leaves it to fill the
 * gaps.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import { aboutRecording, isPrivateRecording, isShownAsPrivate, whyUnheard } from "../recording/private_recordings.ts";
import { GlobalAudioRecordingController } from "../recording/recording_controller.ts";
import { recordingQueue } from "../recording/recording_queue.ts";
import { LectureRecordingSession as session } from "../recording/recording_session.ts";
import { getRecordingLanguageCode } from "../recording/recording_settings.ts";
import { openListeningLine } from "./listening_line.ts";
import { LiveOutliner, NO_OUTLINE } from "./live_outline.ts";
import { changeLiveFile, LiveTurns, liveFileName, liveFiles } from "./live_turns.ts";
import { plainBullets } from "./outline.ts";
import { keepWords, markAsWritten, outlineOf } from "./written_words.ts";

interface RecordedSegment {
  stream: MediaStream;
  /**
   * The live entry, the `segmentStored` event and the queued transcription are all matched by this
   * name.
   */
  audioFileName: string;
}

/**
 * Pauses after failed attempts in a row: 1, 2, 4 and 8 seconds, then 8 seconds each time.
 */
const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000];
/**
 * One id for the warning, so that a new connection or `stop` can take it away. It doesn't close by
 * itself.
 */
const TOAST = "streaming-transcription-interrupted";

/**
 * Sends the sound to a service that writes it down at once. Whatever becomes of the connection, the recording goes on: a file that
 * was not heard as a whole is written down once it has ended.
 */
export function listenToSegment({ audioFileName, stream }: RecordedSegment): { stop(): Promise<void> } {
  const startedAt = performance.now();
  // Gaps are measured on the monotonic clock, which a change of the system time doesn't move.
  const elapsed = () => performance.now() - startedAt;
  const turns = new LiveTurns(Date.now());
  const end = new AbortController();
  // The last words get their outline when the session is over.
  const recordingId = session.getAudioRecordingDocumentId() ?? "";
  beginLiveFile(audioFileName, recordingId);
  const outliner = new LiveOutliner(
    () => turns.all,
    async (said) => {
      const recording = await findRecording(recordingId);
      return recording ? outlineOf(recording, said) : plainBullets(said);
    },
    (outline) => changeLiveFile(audioFileName, { outline }),
  );
  const listen = async () => {
    const recording = await findRecording(recordingId);
    // `stop` may have been called during the lookup. Then no line is opened.
    if (!recording || end.signal.aborted) return;
    const endFor = (reason: string) => {
      // Only the first reason counts: later calls find the signal aborted and show no second
      // message.
      if (end.signal.aborted) return;
      // Should that change until the recording has ended, the file is written down as a whole.
      turns.disconnected(elapsed());
      // `stayConnected` notes no gap once this signal is aborted, which is why the gap is noted
      // here beforehand.
      end.abort();
      outliner.stop();
      GlobalAudioRecordingController.stopTranscription();
      toast.info(reason);
    };
    const endForPrivacy = () =>
      endFor(
        translate(
          "These notes are private now. Your recording goes on. It is written down only if you open them again.",
        ),
      );
    // Asked before a line is opened, so no sound of private notes is sent. The watch below takes
    // care of later changes.
    if (await isPrivateRecording(recording)) return endForPrivacy();
    const watch = Tracker.autorun(() => {
      if (isShownAsPrivate(recording)) endForPrivacy();
      else if (!enableAIFeatures(AiFeature.LectureRecorder))
        endFor(translate("AI is off now. Your recording goes on. It is written down only if you switch it on again."));
    }, "listenToSegment");
    // Returns only once the signal is aborted, so the watch lasts as long as the listening.
    await stayConnected({ stream, audioFileName }, recording, turns, elapsed, end.signal);
    watch.stop();
  };
  // Not awaited, so that the caller has `stop` at once, even while the recording is still being
  // looked up.
  const listening = listen();
  // Outlives `stop`, because the file may be stored only after the listening has ended. Files of
  // other segments are passed over, and the listener removes itself at its own.
  const forget = session.segmentStored.addListener(({ fileName, zibId }) => {
    if (fileName !== audioFileName) return;
    forget();
    // Keeps the file in `liveFiles` when the next recording begins before these words are stored.
    changeLiveFile(audioFileName, { isEnding: true });
    // The lock has the id of the recording in its name, so its files are finished one after
    // another, also across windows.
    void navigator.locks
      .request(`recordingWords:${zibId}`, () => finishWords(zibId, audioFileName, turns, outliner))
      .catch((error) => {
        // The words remain on screen for now, but `beginLiveFile` no longer keeps them for this
        // reason alone.
        changeLiveFile(audioFileName, { isEnding: false });
        reportAudioError("live-words", error);
      });
  });
  return {
    async stop() {
      // The abort has to come before the wait: `listening` settles only once the line and the loop
      // have ended.
      end.abort();
      outliner.stop();
      await listening;
      toast.dismiss(TOAST);
    },
  };
}

/** Those of an earlier recording are shown until their words are stored. */
function beginLiveFile(fileName: string, recordingId: string): void {
  const recorded = session.recordingTimelineSegments.getNonReactive();
  const files = liveFiles
    .getNonReactive()
    .filter((file) => file.isEnding || recorded.some((each) => each.fileName === file.fileName));
  liveFiles.set([...files, { recordingId, fileName, turns: [], gaps: [], outline: NO_OUTLINE }]);
  liveFileName.set(fileName);
}

const findRecording = (id: string) => getZibCollection(currentKnowledgeBaseId()).findOneAsync(id);

async function finishWords(
  recordingId: string,
  audioFileName: string,
  turns: LiveTurns,
  outliner: LiveOutliner,
): Promise<void> {
  const recording = await findRecording(recordingId);
  if (!recording) return;
  logRecordingEvent("liveWords.finish", { audioFileName, gaps: turns.gaps, turnCount: turns.all.length });
  // The server listens to such a file once the recording has ended. Where it may not, this is all there is.
  const isPartial = !turns.isWhole() && !(await whyUnheard(recording));
  const hasWords = turns.all.length > 0;
  if (hasWords) await keepWords(recording, audioFileName, turns.all, await outliner.finish(), isPartial);
  // The player has them now.
  liveFiles.set(liveFiles.getNonReactive().filter(({ fileName }) => fileName !== audioFileName));
  if (isPartial) return;
  if (hasWords) await markAsWritten(recording, turns.all);
  // Also reached without any words: a file heard as a whole in which nobody spoke needs no second
  // listening.
  await recordingQueue.dropTranscription(audioFileName);
}

async function stayConnected(
  { audioFileName, stream }: RecordedSegment,
  recording: ZibObject,
  turns: LiveTurns,
  elapsed: () => number,
  end: AbortSignal,
): Promise<void> {
  // `onReady` sets `attempt` back to 0. A line that breaks after a good connection is therefore
  // tried again after 1 second, however many attempts came before.
  for (let attempt = 0; !end.aborted; attempt++) {
    try {
      // Read at each attempt, so a changed language holds from the next connection on.
      const languageCode = Tracker.nonreactive(getRecordingLanguageCode) ?? "en";
      await openListeningLine(stream, await aboutRecording(recording), languageCode, end, {
        onReady() {
          attempt = 0;
          turns.connected(elapsed());
          changeLiveFile(audioFileName, { gaps: turns.closedGaps });
          session.liveTranscriptionStatus.set("ready");
          toast.dismiss(TOAST);
        },
        onTurn(turn) {
          turns.add(turn);
          changeLiveFile(audioFileName, { turns: turns.all });
        },
      });
    } catch (error) {
      // An error and a line that simply closes are treated alike: both go on below as an
      // interruption, unless the end has come.
      reportAudioError("live-transcription", error, {}, false);
    }
    // What comes after the end is no gap: words with one are written down once more.
    if (end.aborted) break;
    turns.disconnected(elapsed());
    session.liveTranscriptionStatus.set("interrupted");
    toast.warning(
      translate(
        "Live transcription is interrupted. Your recording goes on, and what is missing will be added afterwards.",
      ),
      { id: TOAST, autoClose: false },
    );
    // The end of the recording ends the pause too.
    await sleep(RETRY_DELAYS_MS[attempt] ?? RETRY_DELAYS_MS.at(-1)!, end).catch(() => {});
  }
  session.liveTranscriptionStatus.set("disabled");
}
