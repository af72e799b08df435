import { Fragment, type ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PauseThickerIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { lengthOf } from "../player/timeline.ts";
import { recordedSecondsAt } from "../recording/recording_notes.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { NO_OUTLINE } from "../transcripts/live_outline.ts";
import { type LiveFile, type LiveGap, type LiveTurn, liveFileName, liveFiles } from "../transcripts/live_turns.ts";
import { withTimes } from "../transcripts/outline.ts";
import { Block } from "./transcript_block.tsx";
import { blocksOf, type TranscriptView } from "./transcript_text.ts";

/** Reactive. Whether this recording is written down while it goes on, also in a pause, and until its last words are stored. */
export function isHeardLive(recordingId: string): boolean {
  const { audioRecordingDocumentId, recordingTimelineSegments } = LectureRecordingSession;
  const isListenedTo = ({ fileName }: { fileName: string }) => fileName === liveFileName.get();
  if (audioRecordingDocumentId.get() === recordingId && recordingTimelineSegments.get().some(isListenedTo)) return true;
  return liveFiles.get().some((file) => file.isEnding && file.recordingId === recordingId);
}

interface LiveTextProps {
  recordingId: string;
  view: TranscriptView;
  /** Has the files that are recorded already. */
  player: AudioPlayerController;
}

/** What is being said, below what was said before. */
export function LiveText({ recordingId, view, player }: LiveTextProps): ReactElement {
  const { files, isGoingOn, isHeard, sessionStart } = useReactive(
    () => {
      const { audioRecordingDocumentId, liveTranscriptionStatus, recordingTimelineSegments } = LectureRecordingSession;
      // Another one may have begun while the last words of this one are being stored.
      const isGoingOn = audioRecordingDocumentId.get() === recordingId;
      const segments = isGoingOn ? recordingTimelineSegments.get() : [];
      // Another file may have come.
      player.readSnapshot();
      // In seconds, behind what the recording had before.
      const startInPlayer = (fileName?: string) => {
        const index = player.timeline.findIndex(({ name }) => name === fileName);
        return lengthOf(index < 0 ? player.timeline : player.timeline.slice(0, index));
      };
      const sessionStart = startInPlayer(segments[0]?.fileName);
      const ownFiles = liveFiles.get().filter((file) => file.recordingId === recordingId);
      const files = ownFiles.flatMap((file) => {
        const segment = segments.find(({ fileName }) => fileName === file.fileName);
        if (segment) return { file, start: sessionStart + recordedSecondsAt(segments, segment.startTime) };
        // The recording has ended.
        return file.isEnding ? { file, start: startInPlayer(file.fileName) } : [];
      });
      return { files, isGoingOn, isHeard: liveTranscriptionStatus.get() !== "disabled", sessionStart };
    },
    [recordingId, player],
    "LiveText",
  );
  const { elapsedSeconds, isPausedUi } = LectureRecordingSession.useRecordingState("live-text");
  const PillIcon = isPausedUi ? PauseThickerIcon : RecordLectureIcon;
  return (
    <div className="pb-16" aria-live="polite">
      {/* Paragraphs are made of the whole. */}
      {view !== "paragraphs" &&
        files.map(({ file, start }) => <FileText key={file.fileName} {...{ file, start, view }} />)}
      {isGoingOn && (isHeard || isPausedUi) && (
        <p className="flex items-center zq-clr-content-tertiary">
          <Time seconds={sessionStart + elapsedSeconds} />
          <PillIcon size={isPausedUi ? 12 : 14} className="mr-1.5" />
          {isPausedUi ? translate("Paused Recording") : translate("Listening...")}
        </p>
      )}
    </div>
  );
}

interface FileTextProps {
  file: LiveFile;
  /** Of the file, in seconds. */
  start: number;
  view: TranscriptView;
}

/** As an outline it comes a part each minute, and the latest words below it. */
function FileText({ file, start, view }: FileTextProps): ReactElement {
  const outline = view === "notes" ? file.outline : NO_OUTLINE;
  const isNew = ({ turn_order }: LiveTurn) => turn_order > outline.highestTurn;
  const turns = file.turns.filter(isNew);
  const outlinedUntil = lastTimeIn(file.turns.filter((turn) => !isNew(turn)));
  const gaps = file.gaps.filter(({ startMs }) => startMs >= outlinedUntil);
  return (
    <>
      {blocksOf(withTimes(outline.text, file.turns), start).map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a text has nothing else that tells its parts apart
        <Block key={index} block={block} />
      ))}
      {turns.map((turn, n) => {
        const { end_of_turn, transcript, turn_order } = turn;
        const from = n === 0 ? Number.NEGATIVE_INFINITY : timeOf(turns[n - 1]!);
        return (
          <Fragment key={turn_order}>
            {gaps
              .filter(({ startMs }) => startMs >= from && startMs < timeOf(turn))
              .map((gap) => (
                <Gap key={gap.startMs} gap={gap} start={start} />
              ))}
            <p className={`mb-3 flex ${end_of_turn ? "" : "zq-clr-content-secondary"}`}>
              <Time seconds={start + timeOf(turn) / 1000} />
              {transcript}
            </p>
          </Fragment>
        );
      })}
      {gaps
        .filter(({ startMs }) => startMs >= lastTimeIn(turns))
        .map((gap) => (
          <Gap key={gap.startMs} gap={gap} start={start} />
        ))}
    </>
  );
}

const timeOf = ({ words }: LiveTurn): number => words[0]?.start ?? 0;
const lastTimeIn = (turns: readonly LiveTurn[]): number => (turns.length > 0 ? timeOf(turns.at(-1)!) : 0);

/** What nobody has listened to. It is written down once the file has ended. */
function Gap({ gap: { endMs, startMs }, start }: { gap: Required<LiveGap>; start: number }): ReactElement {
  const [from, to] = [startMs, endMs].map((ms) => formatRecordingClock(start + ms / 1000));
  return (
    <p className="mb-3 flex text-ui zq-clr-content-tertiary">
      <Time seconds={start + startMs / 1000} />
      {translate("Not written down yet: {{from}} to {{to}}", { from, to })}
    </p>
  );
}

function Time({ seconds }: { seconds: number }): ReactElement {
  return (
    <time className="w-14 shrink-0 pt-0.5 text-xs tabular-nums zq-clr-content-tertiary">
      {formatRecordingClock(seconds)}
    </time>
  );
}
