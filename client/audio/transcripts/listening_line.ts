/*
 * Carries sound to a transcription service over a WebSocket and hands back the turns that it
 * hears. The order is fixed: the server names a place and a token, the token goes over the socket,
 * and sound follows only after "ready". Aborting `end` stops the sound, but turns can still come
 * until the connection closes.
 */
import { type AboutNotes, isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { readHeardSamples } from "#client/ui/sound/heard_samples.ts";
import type { SentTurn } from "./live_turns.ts";

interface ListeningPlace {
  url: string;
  token: string;
  sampleRate: number;
}

interface LineListener {
  /** From now on it hears. */
  onReady?(): void;
  /** The same turn comes again while somebody speaks, until `end_of_turn`. */
  onTurn(turn: SentTurn): void;
}

const PIECE_MS = 50;

/** Sends sound to a service that writes it down at once, but never what is said for private notes. Resolves when the connection has ended, after the last turn. */
export async function openListeningLine(
  stream: MediaStream,
  about: AboutNotes,
  languageCode: string,
  end: AbortSignal,
  { onReady, onTurn }: LineListener,
): Promise<void> {
  if (isAnyPrivate(about)) throw new Error("The sound of private notes is not sent");
  const { url, token, sampleRate } = await callServerApi<ListeningPlace>("/ai_agent/transcription_token", {
    method: "POST",
    data: { languageCode, useMultilingual: languageCode !== "en" },
    signal: end,
  });
  // A listener added to a signal that is aborted already is never called, so a stop during the
  // request has to be noticed here.
  end.throwIfAborted();
  const socket = new WebSocket(url);
  const stopSending = new AbortController();
  await new Promise<void>((resolve, reject) => {
    const finish = () => {
      stopSending.abort();
      // An open socket stays open after this message, so that the last turns can arrive. One that
      // is still connecting is closed at once.
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify({ type: "end" }));
      else socket.close();
    };
    end.addEventListener("abort", finish, { once: true });
    socket.onopen = () => socket.send(JSON.stringify({ token }));
    // After an error this changes nothing, since a promise settles once.
    socket.onclose = () => resolve();
    socket.onerror = () => reject(new Error("The connection for live words has failed"));
    socket.onmessage = ({ data }) => {
      const message = JSON.parse(String(data));
      if (message.type === "error") {
        reject(new Error(String(message.error)));
        socket.close();
      } else if (message.type === "ready") {
        onReady?.();
        void sendSound(stream, socket, sampleRate, stopSending.signal).catch(reject);
      } else if (message.type === "turn") onTurn(message);
    };
  }).finally(() => stopSending.abort());
}

async function sendSound(stream: MediaStream, socket: WebSocket, rate: number, stop: AbortSignal): Promise<void> {
  let piece: number[] = [];
  for await (const samples of readHeardSamples(stream, rate, stop)) {
    piece.push(...samples);
    // At 16,000 samples a second a piece needs at least 800. Until then, or while the socket isn't
    // open, the samples are kept for the next round.
    if (piece.length < (rate * PIECE_MS) / 1000 || socket.readyState !== WebSocket.OPEN) continue;
    socket.send(Int16Array.from(piece));
    piece = [];
  }
}
