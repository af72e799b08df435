import type { WebSocket } from "ws";
import type { Answers } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

export const LIVE_WORDS_PATH = "/live_words";
const BYTES_A_SECOND = 2 * 16_000;

/** Where a recording sends its sound while it goes on. */
export const liveWordsAnswers = (backend: TestBackend): Answers => ({
  "/ai_agent/transcription_token": () => ({
    body: { token: "live", url: backend.url.replace("http", "ws") + LIVE_WORDS_PATH, sampleRate: 16_000 },
  }),
});

/** Hears a sentence in each second of sound, and tells of it at once. */
export function hearSentences(socket: WebSocket): void {
  let isReady = false;
  let heardBytes = 0;
  let sentences = 0;
  socket.on("message", (data: Buffer, isBinary) => {
    if (isBinary) {
      heardBytes += data.length;
      if (heardBytes < (sentences + 1) * BYTES_A_SECOND) return;
      const transcript = `Sentence ${sentences + 1}.`;
      const words = [{ text: transcript, start: 1000 * sentences, end: 1000 * sentences + 900 }];
      socket.send(JSON.stringify({ type: "turn", transcript, turn_order: sentences++, end_of_turn: true, words }));
    } else if (isReady) {
      socket.close();
    } else {
      isReady = true;
      socket.send(JSON.stringify({ type: "ready" }));
    }
  });
}
