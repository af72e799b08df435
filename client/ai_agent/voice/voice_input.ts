import { translate } from "#client/runtime/translate.ts";

/** The way to a service that writes down at once what it hears. */
export interface TranscriptionLine {
  /** Bytes that wait in this computer. */
  readonly bufferedAmount: number;
  send(sound: Int16Array<ArrayBuffer>): void;
  /** The student has stopped: what was heard last is a whole turn now. */
  endUtterance(): void;
  close(): void;
}

export interface HeardWords {
  /** One for each turn of the student. */
  id: string;
  text: string;
  final: boolean;
}

export interface LineListener {
  onWords(words: HeardWords): void;
  onClosed(error?: Error): void;
}

export type OpenLine = (listener: LineListener, signal: AbortSignal) => Promise<TranscriptionLine>;

/** A piece is longer than the time between two: what gathers while the line opens is made up for so. */
export const PIECE_MS = 125;
const SEND_EVERY_MS = 100;
const MOST_BEFORE_LINE = 5;
const MOST_BUFFERED = 32_000;
/** A line costs money while it is open. */
const IDLE_MS = 20_000;

/**
 * Takes the sound of the microphone to the service. The line opens with the first words, and closes when nobody has spoken for a while.
 * It runs by the sound that comes, without a timer: those slow down in a hidden window.
 */
export class VoiceInput {
  private queue: Int16Array<ArrayBuffer>[] = [];
  private line?: TranscriptionLine;
  private opening?: AbortController;
  private lastSentAt = Number.NEGATIVE_INFINITY;
  private lastVoiceAt = Number.NEGATIVE_INFINITY;
  private piecesBeforeEnd = 0;

  constructor(
    private readonly openLine: OpenLine,
    private readonly listener: { onWords(words: HeardWords): void; onFailed(error: Error): void },
    private readonly now = () => performance.now(),
  ) {}

  sendAudio(piece: Int16Array<ArrayBuffer>, isVoiced: boolean): void {
    if (isVoiced) this.lastVoiceAt = this.now();
    const isOpen = this.line !== undefined;
    // Silence only makes late what was said.
    if (!isOpen || isVoiced || this.queue.length === 0) this.queue.push(piece);
    if (!isOpen && !this.opening) {
      this.queue = this.queue.slice(-MOST_BEFORE_LINE);
      if (isVoiced) void this.open();
    }
    this.flushAudioQueue();
  }

  /** To be called often. */
  flushAudioQueue(): void {
    const { line } = this;
    if (!line || this.now() - this.lastSentAt < SEND_EVERY_MS) return;
    if (line.bufferedAmount > MOST_BUFFERED) {
      this.fail(new Error(translate("The connection is too slow for live voice. Please try again.")));
      return;
    }
    const piece = this.queue.shift();
    if (piece) {
      line.send(piece);
      this.lastSentAt = this.now();
      if (this.piecesBeforeEnd > 0 && --this.piecesBeforeEnd === 0) line.endUtterance();
    } else if (this.now() - this.lastVoiceAt > IDLE_MS) this.closeTranscription();
  }

  /** The microphone is off: after what still waits, and a moment of silence, the turn is over. */
  endUtterance(): void {
    if (this.line || this.opening) this.piecesBeforeEnd = this.queue.length + MOST_BEFORE_LINE;
  }

  closeTranscription(): void {
    this.opening?.abort();
    this.line?.close();
    this.opening = this.line = undefined;
    this.queue = [];
    this.piecesBeforeEnd = 0;
  }

  private async open(): Promise<void> {
    const opening = new AbortController();
    this.opening = opening;
    const { signal } = opening;
    try {
      const line = await this.openLine(
        {
          onWords: (words) => !signal.aborted && this.listener.onWords(words),
          onClosed: (error) => {
            if (signal.aborted) return;
            this.closeTranscription();
            if (error) this.listener.onFailed(error);
          },
        },
        signal,
      );
      if (signal.aborted) return line.close();
      this.line = line;
      this.flushAudioQueue();
    } catch (error) {
      if (!signal.aborted) this.fail(error instanceof Error ? error : new Error(String(error)));
    }
  }

  private fail(error: Error): void {
    this.closeTranscription();
    this.listener.onFailed(error);
  }
}
