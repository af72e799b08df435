import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { readEventStream, type StreamEvent } from "#client/storage/backend/event_stream.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { readToolCalls } from "../controller/tool_arguments.ts";
import type { AgentToolSetName } from "../skills/tool_sets.ts";
import { answerCall, type Exchange, studentSays, unansweredCalls, type VoiceToolCall } from "./exchanges.ts";
import { InputLevelMeter } from "./input_level_meter.ts";
import { type Microphone, openMicrophone } from "./microphone.ts";
import { isSpokenTextMatch } from "./spoken_match.ts";
import { openTranscriptionLine, SAMPLE_RATE } from "./transcription_line.ts";
import { openTutorSpeaker, type TutorSpeaker } from "./tutor_speaker.ts";
import { type HeardWords, type OpenLine, PIECE_MS, VoiceInput } from "./voice_input.ts";

const AI_AGENT_VOICE_REPLY_PATH = "/ai_agent/voice_reply";

export type VoiceState = "idle" | "connecting" | "listening" | "speaking" | "error";

/** What the student sees, as the model reads it. */
export interface VoiceContext {
  context: string;
  toolSets?: readonly AgentToolSetName[];
  lessonContent?: string;
  /** The tutor says something about it by itself. */
  respondToContext?: boolean;
  /** The student's words go to the lesson, and the tutor stays silent. */
  deferTranscriptResponse?: boolean;
}

export interface TurnTiming {
  tools: { name: string; startAt: number; ms: number }[];
}

export interface VoiceAgentCallbacks {
  onState(state: VoiceState, errorText?: string, error?: unknown): void;
  /** `source`: it was typed. */
  onTranscript(role: "user" | "model", text: string, source?: "text"): void;
  /** While the student speaks. `claimed`: the application has done what they said. */
  onInputTranscript(words: HeardWords & { claimed?: boolean }): void;
  onTurnComplete(): void;
  onTurnUnanswered?(): void;
  onInputSpeaking?(isSpeaking: boolean): void;
  /** Its result goes to the model. */
  onToolCall(call: { id: string; name: string; arguments: string }, signal: AbortSignal): Promise<unknown>;
  /** Before the model gets a turn. An answer means that the application has handled it. */
  routeTurn?(turn: { id: string; text: string }, timing: TurnTiming): Promise<RoutedTurn | undefined>;
  /** Of the conversation: `sessionId`, `model` and what else goes along with each request. */
  requestFields(): Record<string, unknown>;
  languageIso(): Promise<string>;
}

export interface RoutedTurn {
  /** For the model, so that it doesn't do it again. */
  note: string;
  replyNow?: boolean;
}

/** What a session speaks and listens with. */
export interface VoiceDevices {
  openMicrophone: typeof openMicrophone;
  openSpeaker(onSilent: () => void): TutorSpeaker;
  openLine: OpenLine;
  streamReply(data: unknown, options: { signal: AbortSignal; onEvent(event: StreamEvent): void }): Promise<unknown>;
}

interface Reply {
  exchange: Exchange;
  /** Not in the exchange yet. */
  text: string;
  source: AbortController;
}

interface Drain {
  /** The student was speaking when the microphone was switched off. */
  waitsForInput: boolean;
  end(): void;
}

const LONGEST_TEXT = 20_000;
const LONGEST_CONTEXT = 100_000;
const LONGEST_RESULT = 80_000;
const MOST_CALLS = 128;
const LONGEST_DRAIN_MS = 60_000;
const LONGEST_WAIT_FOR_INPUT_MS = 5000;
const SILENCE_EVERY_MS = 100;
const JPEG = "data:image/jpeg;base64,";
const INTERRUPTED = "Interrupted by the student; do not assume this action completed.";

/**
 * A spoken conversation. The microphone's sound becomes text at a service; each turn of the student goes with all before it to the
 * backend, whose reply comes back as text, sound and calls of tools. Whoever speaks over the tutor silences it.
 */
export class VoiceAgentSession {
  readonly inputWaveform = new InputLevelMeter();
  private readonly input: VoiceInput;
  private readonly devices: VoiceDevices;
  private microphone?: Microphone;
  /** Aborted when the microphone is switched off again: it may not have opened yet. */
  private resuming?: AbortController;
  private speaker?: TutorSpeaker;
  private volume = 1;
  /** Aborted when the session ends. Whatever began before is dropped then. */
  private running?: AbortController;
  private isReady = false;
  private place: VoiceContext = { context: "" };
  private contextEpoch = 0;
  private exchanges: Exchange[] = [];
  private readonly replies = new Set<Reply>();
  private readonly pendingTools = new Map<string, AbortController>();
  private toolQueue: Promise<unknown> = Promise.resolve();
  private routings: Promise<unknown> = Promise.resolve();
  private routingCount = 0;
  private studentReplies = 0;
  private timing: TurnTiming = { tools: [] };
  private isTurnOpen = false;
  private isSpeaking = false;
  private spokenText = "";
  private inputSpeaking = false;
  private isInputPaused = false;
  private piece: number[] = [];
  private drain?: Drain;

  constructor(
    private readonly callbacks: VoiceAgentCallbacks,
    devices: Partial<VoiceDevices> = {},
  ) {
    this.devices = {
      openMicrophone,
      openSpeaker: openTutorSpeaker,
      openLine: openTranscriptionLine(() => callbacks.languageIso()),
      streamReply: (data, options) => readEventStream(AI_AGENT_VOICE_REPLY_PATH, { data, ...options }),
      ...devices,
    };
    this.input = new VoiceInput(this.devices.openLine, {
      onWords: (words) => this.hear(words),
      onFailed: (error) => this.fail(error),
    });
  }

  get ready(): boolean {
    return this.isReady;
  }

  /** A `place` that has yet to be read belongs to the start: whoever stops the session meanwhile is not listened to. */
  async start(place: VoiceContext | Promise<VoiceContext>): Promise<void> {
    this.stop();
    const running = new AbortController();
    this.running = running;
    this.callbacks.onState("connecting");
    try {
      const seen = await place;
      if (running.signal.aborted) return;
      this.place = seen;
      const microphone = await this.openMicrophone(running.signal);
      if (!microphone) return;
      this.microphone = microphone;
      this.speaker = this.devices.openSpeaker(() => this.fallSilent());
      this.speaker.setVolume(this.volume);
      this.isReady = true;
      this.callbacks.onState("listening");
    } catch (error) {
      if (!running.signal.aborted) this.fail(error);
    }
  }

  /** Nothing when it is not wanted any more. */
  private async openMicrophone(signal: AbortSignal): Promise<Microphone | undefined> {
    const microphone = await this.devices.openMicrophone({
      onSamples: (samples) => !signal.aborted && this.takeSamples(samples),
      onLost: () => !signal.aborted && this.stop(),
    });
    if (signal.aborted) {
      microphone.close();
      return undefined;
    }
    microphone.setPaused(this.isInputPaused);
    return microphone;
  }

  private takeSamples(samples: Int16Array): void {
    this.piece.push(...samples);
    if (this.piece.length >= (SAMPLE_RATE * PIECE_MS) / 1000) {
      const piece = Int16Array.from(this.piece);
      this.piece = [];
      this.inputWaveform.push(piece);
      this.input.sendAudio(piece, this.inputWaveform.speaking);
    } else this.input.flushAudioQueue();
  }

  /** What the student sees is described anew. What they are saying still gets its answer. */
  refreshContext(place: VoiceContext): void {
    this.place = place;
  }

  /** The student sees something else now, and what they have just said was about something that has gone. */
  updateContext(place: VoiceContext): void {
    this.refreshContext(place);
    this.contextEpoch++;
    if (place.respondToContext && this.isReady) this.requestReply();
  }

  setOutputVolume(volume: number): void {
    this.volume = volume;
    this.speaker?.setVolume(volume);
  }

  /** The microphone hears nothing for a while. */
  setInputPaused(isPaused: boolean): void {
    this.isInputPaused = isPaused;
    this.microphone?.setPaused(isPaused);
  }

  /** Typed in place of spoken, with `context` before it for the model alone. Answers whether it was taken. */
  sendText(text: string, context = "", { silent = false, picture = "" } = {}): boolean {
    if (!this.isReady || (text.trim() === "" && context.trim() === "")) return false;
    const isPicture = picture === "" || /^data:image\/jpeg;base64,[A-Za-z0-9+/]+=*$/.test(picture);
    if (text.length > LONGEST_TEXT || context.length > LONGEST_CONTEXT || !isPicture) {
      this.fail(new Error(translate("The voice message is too long or contains an invalid image.")));
      return false;
    }
    this.cancelSpeech();
    if (!silent && text.trim() !== "") this.callbacks.onTranscript("user", text, "text");
    const words = { text: [context, text].filter((each) => each.trim() !== "").join("\n\n") };
    const data = picture.slice(JPEG.length);
    const seen = picture ? [{ inlineData: { mimeType: "image/jpeg" as const, data } }] : [];
    this.exchanges.push(studentSays(...seen, words));
    this.requestReply();
    return true;
  }

  /** Switches the microphone off. What was said is still heard out and answered. */
  stopListening(): void {
    if (!this.isReady) this.stop();
    if (!this.isReady || this.drain) return;
    const waitsForInput = this.inputSpeaking || this.inputWaveform.speaking;
    this.resuming?.abort();
    this.microphone?.close();
    this.microphone = undefined;
    this.inputWaveform.reset();
    this.input.endUtterance();
    const silence = new Int16Array((SAMPLE_RATE * SILENCE_EVERY_MS) / 1000);
    const sending = setInterval(() => this.input.sendAudio(silence, false), SILENCE_EVERY_MS);
    const end = setTimeout(() => this.stop(), LONGEST_DRAIN_MS);
    const giveUp = setTimeout(() => {
      drain.waitsForInput = false;
      this.finishIfDone();
    }, LONGEST_WAIT_FOR_INPUT_MS);
    const drain: Drain = {
      waitsForInput,
      end: () => [sending, end, giveUp].forEach(clearTimeout),
    };
    this.drain = drain;
    this.finishIfDone();
  }

  async resumeListening(): Promise<void> {
    const { running, drain } = this;
    if (!running || !drain) return;
    drain.end();
    this.drain = undefined;
    this.resuming = new AbortController();
    const signal = AbortSignal.any([running.signal, this.resuming.signal]);
    try {
      const microphone = await this.openMicrophone(signal);
      if (microphone) this.microphone = microphone;
    } catch (error) {
      if (!signal.aborted) this.fail(error);
    }
  }

  /** The student speaks over the tutor. What it has begun to do goes on. */
  cancelSpeech(): void {
    this.speaker?.interrupt();
    for (const reply of this.replies) {
      tellText(reply);
      for (const call of unansweredCalls(reply.exchange)) {
        if (!this.pendingTools.has(call.id)) answerCall(reply.exchange, call.id, { error: INTERRUPTED });
      }
      reply.source.abort();
    }
    this.replies.clear();
    this.fallSilent();
  }

  stop(): void {
    if (this.running) this.end("idle");
  }

  private fail(error: unknown): void {
    this.end("error", error instanceof Error ? error.message : String(error), error);
  }

  private end(state: "idle" | "error", errorText?: string, error?: unknown): void {
    this.drain?.end();
    this.drain = undefined;
    for (const tool of this.pendingTools.values()) tool.abort();
    this.pendingTools.clear();
    this.isReady = false;
    this.cancelSpeech();
    this.running?.abort();
    this.running = undefined;
    this.exchanges = [];
    this.piece = [];
    this.microphone?.close();
    this.microphone = undefined;
    this.inputWaveform.reset();
    this.setInputSpeaking(false);
    this.input.closeTranscription();
    this.speaker?.close();
    this.speaker = undefined;
    this.callbacks.onState(state, errorText, error);
  }

  private setInputSpeaking(isSpeaking: boolean): void {
    if (this.inputSpeaking === isSpeaking) return;
    this.inputSpeaking = isSpeaking;
    if (!isSpeaking && this.drain) this.drain.waitsForInput = false;
    this.callbacks.onInputSpeaking?.(isSpeaking);
  }

  private hear(words: HeardWords): void {
    if (words.text.trim() === "") return;
    // The microphone hears the tutor too.
    if (this.isSpeaking && isSpokenTextMatch(words.text, this.spokenText)) return;
    if (this.isSpeaking || this.replies.size > 0) this.cancelSpeech();
    this.setInputSpeaking(!words.final);
    if (words.final) void this.routeFinishedTurn(words);
    else this.callbacks.onInputTranscript(words);
  }

  private async routeFinishedTurn({ id, text }: HeardWords): Promise<void> {
    const { running, contextEpoch, studentReplies } = this;
    const timing: TurnTiming = { tools: [] };
    const isDeferred = this.place.deferTranscriptResponse === true;
    const own = this.callbacks.routeTurn?.({ id, text }, timing).catch((error) => {
      console.warn("A spoken turn could not be offered to the application", error);
      return undefined;
    });
    this.routingCount++;
    // In the order in which they were said.
    const settled = this.routings.then(() => own);
    this.routings = settled;
    const handled = await settled;
    this.routingCount--;
    const isOver = running !== this.running;
    if (!isOver || handled)
      this.callbacks.onInputTranscript({ id, text, final: true, ...(handled && { claimed: true }) });
    if (isOver) return;
    if (!isDeferred && studentReplies !== this.studentReplies && this.isBusy()) this.cancelSpeech();
    if (handled) {
      this.callbacks.onTranscript("user", text);
      const note = `(The app already handled this without you: ${handled.note} Do not do it again.)`;
      this.exchanges.push(studentSays({ text: `${text}\n\n${note}` }));
      if (handled.replyNow) this.replyToTurn(timing);
      else this.leaveUnanswered();
    } else if (isDeferred || contextEpoch !== this.contextEpoch) this.leaveUnanswered();
    else {
      this.callbacks.onTranscript("user", text);
      this.exchanges.push(studentSays({ text }));
      this.replyToTurn(timing);
    }
  }

  private leaveUnanswered(): void {
    this.callbacks.onTurnUnanswered?.();
    this.finishIfDone();
  }

  private replyToTurn(timing: TurnTiming): void {
    this.studentReplies++;
    this.timing = timing;
    this.requestReply();
  }

  /** While tools run the last of them asks: a conversation with an open call is refused. */
  private requestReply(): void {
    this.isTurnOpen = true;
    if (this.pendingTools.size === 0) void this.reply();
  }

  private async reply(): Promise<void> {
    const exchanges = this.exchanges.filter(({ length }) => length > 0).map((exchange) => [...exchange]);
    const reply: Reply = { exchange: [], text: "", source: new AbortController() };
    const { signal } = reply.source;
    const calls: VoiceToolCall[] = [];
    this.exchanges.push(reply.exchange);
    this.replies.add(reply);
    this.spokenText = "";
    try {
      const { respondToContext: _, deferTranscriptResponse: __, ...place } = this.place;
      const data = { ...this.callbacks.requestFields(), ...place, exchanges };
      await this.devices.streamReply(data, { signal, onEvent: (event) => this.takeReply(event, reply, calls) });
    } catch (error) {
      if (!signal.aborted) this.fail(error);
      return;
    }
    if (signal.aborted) return;
    tellText(reply);
    this.replies.delete(reply);
    if (calls.length > 0) this.runTools(calls, reply.exchange);
    else if (!this.isSpeaking) this.fallSilent();
  }

  private takeReply(event: StreamEvent, reply: Reply, calls: VoiceToolCall[]): void {
    if (reply.source.signal.aborted) return;
    if (event.t === "text" && typeof event.text === "string") {
      reply.text += event.text;
      this.spokenText += event.text;
      this.callbacks.onTranscript("model", event.text);
    } else if (event.t === "audio" && typeof event.data === "string") {
      if (!this.isSpeaking) this.callbacks.onState("speaking");
      this.isSpeaking = true;
      this.speaker?.play(event.data, Number(event.sampleRate) || 24_000);
    } else if (event.t === "toolCalls" && Array.isArray(event.toolCalls)) {
      tellText(reply);
      for (const { id, name, arguments: args } of readToolCalls(event.toolCalls)) {
        const call: VoiceToolCall = { id, name, args: parseIfJson(args) ?? {} };
        reply.exchange.push({ role: "model", parts: [{ functionCall: call }] });
        calls.push(call);
      }
    }
  }

  /** One after the other, also those of several replies. */
  private runTools(calls: readonly VoiceToolCall[], exchange: Exchange): void {
    const ids = new Set(calls.map(({ id }) => id));
    if (calls.length > MOST_CALLS || ids.size < calls.length) {
      this.fail(new Error(translate("The tutor requested too many actions.")));
      return;
    }
    const { timing } = this;
    for (const call of calls) {
      const stopping = new AbortController();
      this.pendingTools.set(call.id, stopping);
      this.toolQueue = this.toolQueue.then(() => this.runTool(call, exchange, stopping.signal, timing));
    }
  }

  private async runTool(
    call: VoiceToolCall,
    exchange: Exchange,
    signal: AbortSignal,
    timing: TurnTiming,
  ): Promise<void> {
    if (signal.aborted) return;
    const { id, name, args } = call;
    const startAt = Date.now();
    try {
      const result = await this.callbacks.onToolCall({ id, name, arguments: JSON.stringify(args) }, signal);
      if (signal.aborted) return;
      timing.tools.push({ name, startAt, ms: Date.now() - startAt });
      const output = JSON.stringify(result ?? null);
      if (output.length > LONGEST_RESULT) throw new Error(translate("Voice tool result is too long."));
      answerCall(exchange, id, { output });
    } catch (error) {
      if (!signal.aborted) this.fail(error);
      return;
    }
    this.pendingTools.delete(id);
    if (this.pendingTools.size === 0) this.requestReply();
  }

  private isBusy(): boolean {
    return this.replies.size > 0 || this.pendingTools.size > 0 || this.isSpeaking;
  }

  /** All that the tutor had to say was heard, or somebody has cut it short. */
  private fallSilent(): void {
    if (this.isSpeaking && this.isReady) this.callbacks.onState("listening");
    this.isSpeaking = false;
    if (this.isBusy()) return;
    if (this.isTurnOpen) {
      this.isTurnOpen = false;
      if (this.timing.tools.length > 0) addPersistedLog("ai_agent", "voice_turn", this.timing);
      this.callbacks.onTurnComplete();
    }
    this.finishIfDone();
  }

  private finishIfDone(): void {
    if (this.drain && !this.drain.waitsForInput && !this.isBusy() && this.routingCount === 0) this.stop();
  }
}

/** What the tutor has said so far belongs to the conversation, also when it was interrupted. */
function tellText(reply: Reply): void {
  if (reply.text !== "") reply.exchange.push({ role: "model", parts: [{ text: reply.text }] });
  reply.text = "";
}
