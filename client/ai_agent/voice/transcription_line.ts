/*
 * Opens a WebSocket to a transcription service and gives back a line that takes sound. The backend
 * is asked first for the address and a token; the token is the first message on the socket, and
 * the line is handed over only after the service has said "ready". Turns then reach `onWords`,
 * while an error or an unexpected end reaches `onClosed`.
 */
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import type { OpenLine } from "./voice_input.ts";

const AI_AGENT_VOICE_TOKEN_PATH = "/ai_agent/voice_token";
/** How many samples a second the service hears. */
export const SAMPLE_RATE = 16_000;
const LONGEST_START_MS = 15_000;

/**
 * Parsed from outside without a check, hence the unknown fields: each is tested or turned into
 * text before use.
 */
interface LineMessage {
  type?: string;
  transcript?: unknown;
  turn_order?: unknown;
  end_of_turn?: unknown;
  error?: unknown;
}

/** The backend names the service, and lets this window speak to it for a while. */
export const openTranscriptionLine =
  (languageIso: () => Promise<string>): OpenLine =>
  async ({ onWords, onClosed }, signal) => {
    const place = await callServerApi<{ url: string; token: string }>(AI_AGENT_VOICE_TOKEN_PATH, {
      method: "POST",
      data: { languageIso: await languageIso(), sampleRate: SAMPLE_RATE },
      signal,
    });
    // An abort that came after the backend's answer must not open a socket.
    signal.throwIfAborted();
    const socket = new WebSocket(place.url);
    // Each line counts its turns anew.
    const lineId = crypto.randomUUID();
    const tell = (type: string) => socket.send(JSON.stringify({ type }));
    const opened = new Promise<void>((resolve, reject) => {
      const timer = setTimeout(
        () => reject(new Error("The connection for live voice did not come.")),
        LONGEST_START_MS,
      );
      // This ends only the wait for the start. Once the line is ready, its owner ends it with
      // `close`.
      signal.addEventListener("abort", () => reject(signal.reason));
      // Not in the address, which logs keep.
      socket.onopen = () => socket.send(JSON.stringify({ token: place.token }));
      // Before "ready" this both rejects the start and tells `onClosed`; afterwards the promise is
      // settled and only `onClosed` has an effect.
      const end = (reason: string) => {
        reject(new Error(reason));
        onClosed(new Error(reason));
      };
      socket.onclose = () => end("The connection for live voice has ended.");
      socket.onmessage = ({ data }) => {
        const message = parseIfJson(String(data)) as LineMessage | null;
        if (message?.type === "ready") {
          clearTimeout(timer);
          resolve();
        } else if (message?.type === "turn" && typeof message.transcript === "string") {
          const { transcript: text, turn_order, end_of_turn } = message;
          onWords({ id: `${lineId}.${turn_order}`, text, final: end_of_turn === true });
        } else if (message?.type === "error") {
          // Detached first, or the close would report a second end in place of the service's own
          // reason.
          socket.onclose = null;
          socket.close();
          end(String(message.error));
        }
      };
    });
    try {
      await opened;
    } catch (error) {
      // After a timeout or an abort the thrown error alone tells of the failure.
      socket.onclose = null;
      socket.close();
      throw error;
    }
    return {
      get bufferedAmount() {
        return socket.bufferedAmount;
      },
      send: (sound) => socket.send(sound),
      endUtterance: () => tell("endpoint"),
      close() {
        // An intended close is not reported as a loss, and words that arrive late are dropped.
        socket.onclose = socket.onmessage = null;
        socket.close();
      },
    };
  };
