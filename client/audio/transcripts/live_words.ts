import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { sleep } from "#client/runtime/sleep.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { readHeardSamples } from "#client/ui/sound/heard_samples.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import { recordingQueue } from "../recording/recording_queue.ts";
import { LectureRecordingSession as session } from "../recording/recording_session.ts";
import { getRecordingLanguageCode } from "../recording/recording_settings.ts";
import { LiveOutliner } from "./live_outline.ts";
import { LiveTurns, liveTurns } from "./live_turns.ts";
import { plainBullets } from "./outline.ts";
import { keepWords, markAsWritten, outlineOf } from "./written_words.ts";

interface ListeningPlace {
  url: string;
  token: string;
  sampleRate: number;
}

interface RecordedSegment {
  stream: MediaStream;
  audioFileName: string;
}

const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000];
const PIECE_MS = 50;
const TOAST = "streaming-transcription-interrupted";

/**
 * Sends the sound to a service that writes it down at once. Whatever becomes of the connection, the recording goes on: a file that
 * was not heard as a whole is written down once it has ended.
 */
export function listenToSegment({ audioFileName, stream }: RecordedSegment): { stop(): Promise<void> } {
  const startedAt = performance.now();
  const elapsed = () => performance.now() - startedAt;
  const turns = new LiveTurns(Date.now());
  const end = new AbortController();
  liveTurns.set([]);
  const outliner = new LiveOutliner(
    () => turns.all,
    async (said) => {
      const recording = await findRecording(session.getAudioRecordingDocumentId() ?? "");
      return recording ? outlineOf(recording, said) : plainBullets(said);
    },
  );
  const listening = stayConnected(stream, turns, elapsed, end.signal);
  const forget = session.segmentStored.addListener(({ fileName, zibId }) => {
    if (fileName !== audioFileName) return;
    forget();
    void navigator.locks
      .request(`recordingWords:${zibId}`, () => finishWords(zibId, audioFileName, turns, outliner))
      .catch((error) => reportAudioError("live-words", error));
  });
  return {
    async stop() {
      end.abort();
      outliner.stop();
      await listening;
      toast.dismiss(TOAST);
    },
  };
}

const findRecording = (id: string) => getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(id);

async function finishWords(
  recordingId: string,
  audioFileName: string,
  turns: LiveTurns,
  outliner: LiveOutliner,
): Promise<void> {
  const recording = await findRecording(recordingId);
  if (!recording) return;
  logRecordingEvent("liveWords.finish", { audioFileName, gaps: turns.gaps, turnCount: turns.all.length });
  // Else the server listens to the file once the recording has ended.
  if (!turns.isWhole()) return;
  if (turns.all.length > 0) {
    await keepWords(recording, audioFileName, turns.all, await outliner.finish());
    await markAsWritten(recording, turns.all);
  }
  await recordingQueue.dropTranscription(audioFileName);
}

async function stayConnected(
  stream: MediaStream,
  turns: LiveTurns,
  elapsed: () => number,
  end: AbortSignal,
): Promise<void> {
  for (let attempt = 0; !end.aborted; attempt++) {
    try {
      await listenOnce(stream, turns, elapsed, end, () => {
        attempt = 0;
        session.liveTranscriptionStatus.set("ready");
        toast.dismiss(TOAST);
      });
    } catch (error) {
      reportAudioError("live-transcription", error, {}, false);
    }
    turns.disconnected(elapsed());
    if (end.aborted) break;
    session.liveTranscriptionStatus.set("interrupted");
    toast.warning(
      translate(
        "Live transcription is interrupted. Your recording goes on, and what is missing will be added afterwards.",
      ),
      { id: TOAST, autoClose: false },
    );
    await sleep(RETRY_DELAYS_MS[attempt] ?? RETRY_DELAYS_MS.at(-1)!, end).catch(() => {});
  }
  session.liveTranscriptionStatus.set("disabled");
}

/** Resolves when the connection has ended, after the last turn. */
async function listenOnce(
  stream: MediaStream,
  turns: LiveTurns,
  elapsed: () => number,
  end: AbortSignal,
  onReady: () => void,
): Promise<void> {
  const languageCode = Tracker.nonreactive(getRecordingLanguageCode) ?? "en";
  const { url, token, sampleRate } = await callServerApi<ListeningPlace>("/ai_agent/transcription_token", {
    method: "POST",
    data: { languageCode, useMultilingual: languageCode !== "en" },
    signal: end,
  });
  const socket = new WebSocket(url);
  const stopSending = new AbortController();
  await new Promise<void>((resolve, reject) => {
    const finish = () => {
      stopSending.abort();
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify({ type: "end" }));
      else socket.close();
    };
    end.addEventListener("abort", finish, { once: true });
    socket.onopen = () => socket.send(JSON.stringify({ token }));
    socket.onclose = () => resolve();
    socket.onerror = () => reject(new Error("The connection for live words has failed"));
    socket.onmessage = ({ data }) => {
      const message = JSON.parse(String(data));
      if (message.type === "error") {
        reject(new Error(String(message.error)));
        socket.close();
      } else if (message.type === "ready") {
        turns.connected(elapsed());
        onReady();
        void sendSound(stream, socket, sampleRate, stopSending.signal).catch(reject);
      } else if (message.type === "turn") {
        turns.add(message);
        liveTurns.set(turns.all);
      }
    };
  }).finally(() => stopSending.abort());
}

async function sendSound(stream: MediaStream, socket: WebSocket, rate: number, stop: AbortSignal): Promise<void> {
  let piece: number[] = [];
  for await (const samples of readHeardSamples(stream, rate, stop)) {
    piece.push(...samples);
    if (piece.length < (rate * PIECE_MS) / 1000 || socket.readyState !== WebSocket.OPEN) continue;
    socket.send(Int16Array.from(piece));
    piece = [];
  }
}
