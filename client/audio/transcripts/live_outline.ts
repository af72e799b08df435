import type { TranscriptTurn } from "../player/recorded_words.ts";
import { beforeLastSection, finalTurns } from "./outline.ts";

/** What a model has made of a lecture so far: sections with bullets that name their turns, as "[3]". */
export interface LiveOutline {
  text: string;
  /** Of the last turn that it knows. */
  highestTurn: number;
}

export const NO_OUTLINE: LiveOutline = { text: "", highestTurn: -1 };

const UPDATE_MS = 60_000;

/** Writes the outline while somebody speaks, a part each minute, and the rest when asked for it. */
export class LiveOutliner {
  private outline = NO_OUTLINE;
  private work: Promise<unknown> = Promise.resolve();
  private readonly timer: ReturnType<typeof setInterval>;

  constructor(
    private readonly getTurns: () => readonly TranscriptTurn[],
    private readonly write: (turns: readonly TranscriptTurn[]) => Promise<string>,
    private readonly show: (outline: LiveOutline) => void,
  ) {
    this.timer = setInterval(() => void this.update(), UPDATE_MS);
  }

  stop(): void {
    clearInterval(this.timer);
  }

  async finish(): Promise<string> {
    this.stop();
    await this.update();
    return this.outline.text;
  }

  private update(): Promise<unknown> {
    this.work = this.work.then(async () => {
      this.outline = await extendOutline(this.outline, this.getTurns(), this.write);
      this.show(this.outline);
    });
    return this.work;
  }
}

/** The last section is written anew from its first turn on: more has been said about it. */
export async function extendOutline(
  outline: LiveOutline,
  turns: readonly TranscriptTurn[],
  write: (turns: readonly TranscriptTurn[]) => Promise<string>,
): Promise<LiveOutline> {
  const final = finalTurns(turns);
  const highestTurn = Math.max(outline.highestTurn, ...final.map(({ turn_order = 0 }) => turn_order));
  if (highestTurn === outline.highestTurn) return outline;
  const { before, firstTurn } = beforeLastSection(outline.text, final);
  const isNew = ({ turn_order = 0 }: TranscriptTurn) =>
    firstTurn === undefined ? turn_order > outline.highestTurn : turn_order >= firstTurn;
  const added = await write(final.filter(isNew));
  return { text: [before, added].filter(Boolean).join("\n"), highestTurn };
}
