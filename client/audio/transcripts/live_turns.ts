import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { TranscriptTurn } from "../player/recorded_words.ts";
import type { LiveOutline } from "./live_outline.ts";

export interface LiveTurn extends TranscriptTurn {
  turn_order: number;
}

/** What was heard of one file while it was recorded. All times count from the beginning of the file. */
export interface LiveFile {
  recordingId: string;
  fileName: string;
  turns: readonly LiveTurn[];
  /** Those that are over. */
  gaps: readonly Required<LiveGap>[];
  outline: LiveOutline;
  /** All of it was heard, and is being stored: a model may take its time. */
  isEnding?: boolean;
}

/** In their order, each until the player has its words: one is still being stored while the next is heard. */
export const liveFiles = new ReactiveVar<readonly LiveFile[]>([], Object.is, "liveFiles");

/** Nothing where it is gone already. */
export function changeLiveFile(fileName: string, changes: Partial<LiveFile>): void {
  const files = liveFiles.getNonReactive();
  liveFiles.set(files.map((file) => (file.fileName === fileName ? { ...file, ...changes } : file)));
}

/** The file that was listened to last while it was recorded. */
export const liveFileName = new ReactiveVar<string | undefined>(undefined, Object.is, "liveFileName");

/** A stretch that nobody has listened to, in milliseconds from the beginning of the file. Without an end it still grows. */
export interface LiveGap {
  startMs: number;
  endMs?: number;
}

/** Nobody says much in a shorter one: connecting takes a moment. */
const SHORTEST_GAP_MS = 3000;

/** As the service sends it: its numbers begin anew with each connection. */
export interface SentTurn {
  transcript: string;
  turn_order: number;
  end_of_turn: boolean;
  words?: readonly { start: number; text?: string }[];
}

/** What is heard of one file while it is recorded, over however many connections. */
export class LiveTurns {
  private readonly byOrder = new Map<number, LiveTurn>();
  private firstOrder = 0;
  private connectedAtMs = 0;
  readonly gaps: LiveGap[] = [{ startMs: 0 }];

  /** `fileStartTime`: in milliseconds since the epoch. */
  constructor(private readonly fileStartTime: number) {}

  get all(): LiveTurn[] {
    return [...this.byOrder.values()].sort((a, b) => a.turn_order - b.turn_order);
  }

  connected(atMs: number): void {
    this.firstOrder = Math.max(-1, ...this.byOrder.keys()) + 1;
    this.connectedAtMs = atMs;
    const gap = this.gaps.at(-1);
    if (gap) gap.endMs ??= atMs;
  }

  disconnected(atMs: number): void {
    if (this.gaps.at(-1)?.endMs !== undefined) this.gaps.push({ startMs: atMs });
  }

  add({ transcript, turn_order, end_of_turn, words = [] }: SentTurn): void {
    const order = this.firstOrder + turn_order;
    const timed = words.map((word) => ({ ...word, start: this.connectedAtMs + word.start }));
    this.byOrder.set(order, {
      ...{ transcript, end_of_turn, turn_order: order, words: timed },
      unixTimestampOfStartOfTurn: this.fileStartTime + (timed[0]?.start ?? this.connectedAtMs),
    });
  }

  /** Worth being told of. */
  get closedGaps(): Required<LiveGap>[] {
    return this.gaps.flatMap(({ startMs, endMs = startMs }) =>
      endMs - startMs > SHORTEST_GAP_MS ? { startMs, endMs } : [],
    );
  }

  /** Whether all of it was heard. */
  isWhole(toleranceMs = SHORTEST_GAP_MS): boolean {
    return this.gaps.every(({ startMs, endMs = Number.POSITIVE_INFINITY }) => endMs - startMs <= toleranceMs);
  }
}
