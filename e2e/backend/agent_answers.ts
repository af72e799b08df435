/*
 * Plays the agent of the tutor chat for the tests, without any model. Tests queue steps and spoken
 * sentences, and requests and sound take them from the front, one at a time. Chats are kept as
 * sessions: a turn finds or begins one, writes what came in into its events, then stores and sends
 * the next step. A tool call is stored as pending; a later turn brings its result, or a new
 * message of the user marks it as failed. Spoken replies take their steps from the same queue as
 * written turns.
 */
import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import type { StreamEvent } from "#client/storage/backend/event_stream.ts";
import { type Answer, type Answers, type Call, textEvents } from "./answers.ts";
import { silenceFor } from "./speech_answers.ts";
import type { TestBackend } from "./test_backend.ts";

/** A text, the tools that the model calls with their arguments, or events of the stream as they are. */
type Step = string | Record<string, unknown> | { events: StreamEvent[] };

/**
 * `load_session` sends this object as it is, so the field names are part of what the app reads.
 */
interface Session {
  sessionId: string;
  userId?: string;
  title: string;
  events: any[];
  /**
   * Stays 0 until the first written turn, also in a chat begun by a local action.
   */
  updatedAtMs: number;
  /**
   * Replaced whole by each turn, not merged with what was there.
   */
  aiAgentZibIdToZibId: Record<string, string>;
  allowAdminSupportAccess?: boolean;
}

/** Where a tutor's microphone sends its sound. */
export const TUTOR_VOICE_PATH = "/tutor_voice";

/**
 * Has the form of a failed result, so a call that was never run reads like one that went wrong.
 */
const STOPPED = { ok: false, error: "Stopped by the user before it ran." };

/**
 * The keys are names of tools, so one step can call several tools but each of them once. Arguments
 * given as text are passed on unchanged, which lets a test send something that isn't valid JSON.
 */
const toolCallsOf = (step: Record<string, unknown>) =>
  Object.entries(step).map(([name, args]) => ({
    id: randomUUID(),
    name,
    arguments: typeof args === "string" ? args : JSON.stringify(args),
  }));

/** The agent of the tutor chat. It does what a test tells it, whatever it is asked, and keeps its chats as long as it lives. */
export class AgentAnswers {
  /**
   * A Map keeps the order of insertion, which the list of chats relies on when it is reversed to
   * put the newest first.
   */
  private readonly sessions = new Map<string, Session>();
  private readonly steps: Step[] = [];
  private readonly sentences: string[] = [];

  constructor(private readonly backend: TestBackend) {}

  /** One request after the other gets these. Without any it says "Hello." */
  says(...steps: Step[]): void {
    this.steps.push(...steps);
  }

  /** What it understands, one sentence after the other, as soon as a microphone sends sound. */
  hears(...sentences: string[]): void {
    this.sentences.push(...sentences);
  }

  listen(socket: WebSocket): void {
    // Each connection has its own state, while the sentences are shared by all of them.
    let isReady = false;
    let turn_order = 0;
    socket.on("message", (_, isBinary) => {
      if (!isReady && !isBinary) {
        isReady = true;
        socket.send(JSON.stringify({ type: "ready" }));
      }
      // `shift` runs for sound alone, so a text message uses up no sentence. Sound without a
      // sentence left gets no reply.
      const text = isBinary && this.sentences.shift();
      if (!text) return;
      // A sentence goes out twice under the same number, first as unfinished and then as the end
      // of the turn.
      for (const end_of_turn of [false, true]) {
        socket.send(JSON.stringify({ type: "turn", transcript: text, turn_order, end_of_turn }));
      }
      turn_order++;
    });
  }

  /**
   * Arrow functions keep `this`, so a handler also works when it is called apart from this object.
   */
  readonly answers: Answers = {
    "/ai_agent/voice_token": () => ({
      body: { token: "voice", url: this.backend.url.replace("http", "ws") + TUTOR_VOICE_PATH, sampleRate: 16_000 },
    }),
    "/ai_agent/voice_reply": () => {
      const step = this.steps.shift() ?? "Hello.";
      if (typeof step !== "string") {
        return { events: [{ t: "toolCalls", toolCalls: toolCallsOf(step) }, { t: "done" }] };
      }
      // Only the sound is taken over; the text and the closing event are written here, so they
      // would otherwise risk coming twice.
      const sound = [...silenceFor(step)].filter(({ t }) => t === "audio");
      return { events: [{ t: "text", text: step }, ...sound, { t: "done" }] };
    },
    "/ai_agent/run_turn": (call) => this.runTurn(call),
    "/ai_agent/list_sessions": ({ userId }) => ({
      body: {
        sessions: [...this.sessions.values()]
          .filter((session) => session.userId === userId)
          .map(({ sessionId, title, updatedAtMs }) => ({ sessionId, title, updatedAtMs }))
          .reverse(),
      },
    }),
    "/ai_agent/load_session": (call) => this.withSession(call, (session) => ({ body: session })),
    "/ai_agent/delete_session": (call) =>
      this.withSession(call, ({ sessionId }) => {
        this.sessions.delete(sessionId);
        return { body: {} };
      }),
    "/ai_agent/share_support_access": (call) =>
      this.withSession(call, (session) => {
        session.allowAdminSupportAccess = true;
        return { body: { allowAdminSupportAccess: true, sessionId: session.sessionId } };
      }),
    // Support reads chats of others, once they are shared.
    "/ai_agent/load_support_session": ({ body }) => {
      // Looked up directly, since `withSession` refuses whoever isn't the owner.
      const session = this.sessions.get(body.sessionId);
      return session?.allowAdminSupportAccess ? { body: session } : { refuse: "NOT_FOUND" };
    },
    "/intercom/list_help_articles": () => ({
      body: { ok: true, total_articles: 1, articles: [{ article_id: "h1", title: "Flashcards", description: "How" }] },
    }),
    "/intercom/get_help_articles": ({ body }) => ({
      body: {
        ok: true,
        articles: body.ids.map((article_id: string) => {
          const texts = { title: "Flashcards", summary: "How to make them", content: "Type >> between both sides." };
          return { article_id, ...texts, url: "https://help.example/flashcards" };
        }),
      },
    }),
    "/ai_agent/append_local_action": (call) =>
      this.withSession(call, (session) => {
        const { kind, toolName, modelResult, userMessage, assistantMessage, toolCall, toolResult } = call.body;
        // The user's words are stored before the reply, as a chat is read in the order of its
        // events.
        if (userMessage) {
          const texts = { displayText: userMessage, modelText: userMessage };
          session.events.push({ id: randomUUID(), type: "user", ...texts });
        }
        if (assistantMessage) session.events.push({ id: randomUUID(), type: "assistant", text: assistantMessage });
        if (kind === "voice_tool_result") {
          // The call already has an id from the voice reply, and it is kept so that call and
          // result stay together.
          const { id: toolCallId, name, arguments: argsText } = toolCall;
          const done = { toolName: name, argsText, status: "completed", modelResult: toolResult.modelResult };
          session.events.push({ id: randomUUID(), type: "tool", toolCallId, ...done, fromLiveVoice: true });
        }
        // For other kinds everything is stored by now; the rest is for a tool that the app ran by
        // itself.
        if (kind !== "completed_tool_result") return { body: { sessionId: session.sessionId } };
        // No model asked for this call, so it has no id yet and gets one here.
        const toolCallId = `local-tool-call-${randomUUID()}`;
        const event = { type: "tool", toolCallId, toolName, argsText: "{}", status: "completed", modelResult };
        session.events.push({ id: randomUUID(), ...event });
        return { body: { sessionId: session.sessionId } };
      }),
  };

  private withSession(call: Call, answer: (session: Session) => Answer): Answer {
    const { sessionId } = call.body;
    // A call without an id begins a chat, whichever path it came by. An id that is unknown
    // doesn't, and is refused.
    const session = sessionId === undefined ? this.begin(call) : this.sessions.get(sessionId);
    // A chat of somebody else is refused in the same way as one that doesn't exist.
    return session && session.userId === call.userId ? answer(session) : { refuse: "NOT_FOUND" };
  }

  private begin({ userId, body }: Call): Session {
    // What the user saw comes first, since the message itself also holds the context for the
    // model. A chat begun without either gets an empty title.
    const title = String(body.userMessageDisplayText ?? body.userMessage ?? "");
    const session = { sessionId: randomUUID(), userId, title, events: [], updatedAtMs: 0, aiAgentZibIdToZibId: {} };
    this.sessions.set(session.sessionId, session);
    return session;
  }

  private runTurn(call: Call): Answer {
    return this.withSession(call, (session) => {
      const { turnId, userMessage, userMessageDisplayText, toolResults, aiAgentZibIdToZibId } = call.body;
      Object.assign(session, { aiAgentZibIdToZibId, updatedAtMs: Date.now() });
      // Results come before the new message is handled, so a call that is answered in the same
      // request is no longer pending when the rest are marked as stopped.
      for (const { toolCallId, modelResult } of toolResults ?? []) {
        const asked = session.events.find((event) => event.toolCallId === toolCallId);
        // Results earlier in the list stay stored even if a later one is refused.
        if (!asked) return { refuse: "LONG_POLLING_JOB_BUSY", message: "Unknown tool call" };
        // Only an `ok` that is exactly false counts as failed; a result without that field is
        // completed.
        Object.assign(asked, { modelResult, status: modelResult.ok === false ? "failed" : "completed" });
      }
      // A turn that merely brings results has no `turnId` and adds no message.
      if (turnId) {
        const before = session.events.findIndex((event) => event.turnId === turnId);
        // The same `turnId` again means a retry: the old message and all that followed it go, and
        // the message is added anew below. It therefore stands in the chat once.
        if (before >= 0) session.events.splice(before);
        // The user has gone on without waiting, so calls that still lack a result will not get
        // one.
        for (const event of session.events) {
          if (event.status === "pending") Object.assign(event, { status: "failed", modelResult: STOPPED });
        }
        const texts = { displayText: userMessageDisplayText, modelText: userMessage };
        session.events.push({ id: turnId, turnId, type: "user", ...texts });
      }
      // The id of the session comes first, since the app can't know it when the chat has just
      // begun.
      return { events: [{ t: "session", sessionId: session.sessionId }, ...this.nextStep(session)] };
    });
  }

  /** It is stored before anybody has heard it: who goes away finds it later. */
  private nextStep(session: Session): StreamEvent[] {
    const step = this.steps.shift() ?? "Hello.";
    if (typeof step === "string") {
      session.events.push({ id: randomUUID(), type: "assistant", text: step });
      return [...textEvents(step)];
    }
    // Raw events go out as they are and leave nothing in the stored chat.
    if (Array.isArray(step.events)) return step.events;
    const toolCalls = toolCallsOf(step);
    for (const { id: toolCallId, name: toolName, arguments: argsText } of toolCalls) {
      session.events.push({ id: randomUUID(), type: "tool", toolCallId, toolName, argsText, status: "pending" });
    }
    // The stream ends here although the tools have yet to run; their results come with another
    // request.
    return [{ t: "toolCalls", toolCalls }, { t: "done" }];
  }
}
