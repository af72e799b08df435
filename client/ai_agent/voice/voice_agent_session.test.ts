/*
 * Runs a voice session on fake devices, with each step given by hand. `startSession` keeps the
 * callbacks that the session hands to its devices: `say` brings in heard words, `reply` plays out
 * the oldest open request and `fallSilent` reports that the sound has ended. The outcome is read
 * from `told`, the callbacks in order, and `sent`, the request bodies. The helpers wait for a
 * timer after each step, so that chained promises have settled before anything is compared.
 */
import { expect, test } from "vitest";
import type { StreamEvent } from "#client/storage/backend/event_stream.ts";
import { type VoiceAgentCallbacks, VoiceAgentSession } from "./voice_agent_session.ts";
import type { LineListener } from "./voice_input.ts";

const loud = new Int16Array(2000).fill(9000);

/** A session whose replies a test gives one by one. */
async function startSession(callbacks: Partial<VoiceAgentCallbacks> = {}) {
  const told: unknown[] = [];
  const sent: any[] = [];
  const replies: ((...events: StreamEvent[]) => void)[] = [];
  // Set when the session opens its line; `say` fails before that, which is why sound is fed in and
  // awaited before a test begins.
  let line!: LineListener;
  let listen = (_: Int16Array<ArrayBuffer>) => {};
  let fallSilent = () => {};
  let openMicrophones = 0;
  const session = new VoiceAgentSession(
    {
      onState: (state, text) => void told.push(text ? [state, text] : state),
      onTranscript: (role, text) => void told.push(`${role}: ${text}`),
      onInputTranscript: ({ claimed }) => claimed && told.push("claimed"),
      onTurnComplete: () => void told.push("complete"),
      onTurnUnanswered: () => void told.push("unanswered"),
      onToolCall: async ({ name }) => name,
      requestFields: () => ({ sessionId: "s" }),
      languageIso: async () => "en",
      ...callbacks,
    },
    {
      openMicrophone: async ({ onSamples }) => {
        listen = onSamples;
        openMicrophones++;
        return { setPaused() {}, close: () => void openMicrophones-- };
      },
      openSpeaker: (onSilent) => {
        fallSilent = onSilent;
        return { play() {}, interrupt() {}, setVolume() {}, close() {} };
      },
      openLine: async (listener) => {
        line = listener;
        return { bufferedAmount: 0, send() {}, endUtterance() {}, close() {} };
      },
      streamReply: (data, { signal, onEvent }) => {
        sent.push(data);
        return new Promise<void>((resolve, reject) => {
          // Ends an interrupted request with a rejection, which the session ignores because its
          // own signal is aborted.
          signal.addEventListener("abort", () => reject(signal.reason));
          replies.push((...events) => {
            events.forEach(onEvent);
            resolve();
          });
        });
      },
    },
  );
  await session.start({ context: "A card" });
  listen(loud);
  // A timer runs after the promise callbacks that are already queued, also those that queue
  // further ones.
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  await settle();
  const say = async (text: string, final = true) => {
    line.onWords({ id: text, text, final });
    await settle();
  };
  const reply = async (...events: StreamEvent[]) => {
    // An interrupted request stays in this queue, so a later `reply` would still take that one
    // first.
    replies.shift()!(...events);
    await settle();
  };
  const now = { openMicrophones: () => openMicrophones, parts: () => partsOf(sent.at(-1)) };
  return { session, told, sent, say, reply, fallSilent: () => fallSilent(), ...now };
}

const partsOf = ({ exchanges }: any) => exchanges.flat().flatMap(({ parts }: any) => parts);
const text = (words: string): StreamEvent => ({ t: "text", text: words });
const call = (id: string, name = id): StreamEvent => ({
  t: "toolCalls",
  toolCalls: [{ id, name, arguments: "{}" }],
});
const audio: StreamEvent = { t: "audio", data: "AAAA", sampleRate: 24_000 };

test("a spoken turn is answered, and its tools run before the tutor goes on", async () => {
  const { told, sent, say, reply, fallSilent, parts } = await startSession();
  await say("What is a cell?");
  expect(sent[0]).toMatchObject({ sessionId: "s", context: "A card", exchanges: [[{ role: "user" }]] });
  await reply(text("Let me see."), call("1", "search_docs"), call("2", "read_docs"));
  // The first part, the question, is cut off. The text stands before the calls because it is moved
  // into the exchange when they arrive. The results carry quotes because the fake tool returns its
  // name and the session writes it as JSON.
  expect(parts().slice(1)).toEqual([
    { text: "Let me see." },
    { functionCall: { id: "1", name: "search_docs", args: {} } },
    { functionCall: { id: "2", name: "read_docs", args: {} } },
    { functionResponse: { id: "1", response: { output: '"search_docs"' } } },
    { functionResponse: { id: "2", response: { output: '"read_docs"' } } },
  ]);
  await reply(text("A room."), audio);
  // The reply has ended, but the turn is complete only when its sound has been heard too.
  fallSilent();
  expect(told).toEqual([
    ...["connecting", "listening", "user: What is a cell?", "model: Let me see.", "model: A room."],
    ...["speaking", "listening", "complete"],
  ]);
});

test("whoever speaks over the tutor silences it, but not its own echo", async () => {
  const { told, sent, say, reply, parts } = await startSession();
  await say("What is a cell?");
  await reply(text("A cell is the smallest room of life."), audio);
  // All four words occur in this order in what the tutor said, so they count as echo and the state
  // stays "speaking".
  await say("is the smallest room", false);
  expect(told.at(-1)).toBe("speaking");
  // Neither word was spoken by the tutor, so this interrupts it and, being final, sends a second
  // request.
  await say("Wait, why?");
  expect(told.slice(-3)).toEqual(["listening", "complete", "user: Wait, why?"]);
  expect(sent).toHaveLength(2);
  // The interrupted text stays in the conversation, just before the new question.
  expect(parts().at(-2)).toEqual({ text: "A cell is the smallest room of life." });
});

test("a text that is typed while a tool runs waits for its result", async () => {
  let finish = (_: unknown) => {};
  const onToolCall = () => new Promise((resolve) => (finish = resolve));
  const { session, sent, say, reply, parts } = await startSession({ onToolCall });
  await say("Go on");
  await reply(call("1"));
  expect(session.sendText("Stop", "On slide 2")).toBe(true);
  // The open call holds the request back; the tool asks once it has finished, so there is one
  // request for both.
  expect(sent).toHaveLength(1);
  finish(undefined);
  await new Promise((resolve) => setTimeout(resolve));
  expect(sent).toHaveLength(2);
  expect(parts().slice(2)).toEqual([
    { functionResponse: { id: "1", response: { output: "null" } } },
    { text: "On slide 2\n\nStop" },
  ]);
});

test("what the application has done itself is told, and answered only when that is wanted", async () => {
  const routeTurn = async ({ text }: { text: string }) => ({ note: "Turned the page.", replyNow: text !== "Next" });
  const { told, sent, say, parts } = await startSession({ routeTurn });
  await say("Next");
  // The claim is told before the transcript, and "unanswered" follows as no reply is wanted.
  expect(told.slice(2)).toEqual(["claimed", "user: Next", "unanswered"]);
  expect(sent).toEqual([]);
  await say("Next, and why?");
  // The first turn sent no request, yet its words and note were kept and now lead the second
  // turn's request.
  expect(parts()[0].text).toBe(
    "Next\n\n(The app already handled this without you: Turned the page. Do not do it again.)",
  );
  expect(sent).toHaveLength(1);
});

// The limits are passed by one each: 129 calls against 128, and 79,999 letters that become 80,001
// characters with their JSON quotes, against 80,000.
test.each([
  ["too many calls", Array.from({ length: 129 }, (_, i) => call(`${i}`)), "The tutor requested too many actions."],
  ["two calls of one id", [call("1"), call("1")], "The tutor requested too many actions."],
  ["a long result", [call("1", "x".repeat(79_999))], "Voice tool result is too long."],
])("%s ends the session", async (_, events, message) => {
  const { told, say, reply } = await startSession();
  await say("Go on");
  await reply(...events);
  expect(told.at(-1)).toEqual(["error", message]);
});

test("only short texts and small pictures are taken", async () => {
  const { session, told } = await startSession();
  // Blank text with blank context is refused without ending the session, so the next line can
  // still succeed.
  expect(session.sendText(" ", "")).toBe(false);
  // Exactly 20,000 characters are still allowed.
  expect(session.sendText("a".repeat(20_000), "", { picture: "data:image/jpeg;base64,AAA=" })).toBe(true);
  expect(session.sendText("Look", "", { picture: "data:image/png;base64,AAA=" })).toBe(false);
  expect(told.at(-1)).toEqual(["error", "The voice message is too long or contains an invalid image."]);
  // The refused picture has ended the session, so even a plain text is no longer taken.
  expect(session.sendText("Hello")).toBe(false);
});

test("a microphone that is switched off lets the tutor finish", async () => {
  const { session, told, say, reply, fallSilent } = await startSession();
  // Words that are not final mark the student as still speaking, so switching off waits for the
  // rest of the turn.
  await say("What is", false);
  session.stopListening();
  expect(session.ready).toBe(true);
  // The final words end that wait, but the request they cause keeps the session until its sound
  // has been heard.
  await say("What is a cell?");
  await reply(text("A room."), audio);
  expect(session.ready).toBe(true);
  fallSilent();
  expect([session.ready, told.at(-1)]).toEqual([false, "idle"]);
});

test("no microphone stays open that was switched off before it had opened", async () => {
  const { session, say, openMicrophones } = await startSession();
  // Its answer keeps the session.
  await say("What is a cell?");
  session.stopListening();
  const resumed = session.resumeListening();
  // The microphone asked for by `resumeListening` has not arrived yet. This aborts the wish for
  // it, so it is closed on arrival and the count returns to 0.
  session.stopListening();
  await resumed;
  expect([session.ready, openMicrophones()]).toEqual([true, 0]);

  // The start waits for a context that comes only after `stop`, so it returns before it asks for a
  // microphone.
  let see = (_: { context: string }) => {};
  const started = session.start(new Promise((resolve) => (see = resolve)));
  session.stop();
  see({ context: "A card" });
  await started;
  expect([session.ready, openMicrophones()]).toEqual([false, 0]);
});
