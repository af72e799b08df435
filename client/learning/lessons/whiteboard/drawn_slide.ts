import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import type { WhiteboardAction } from "#client/records/lessons/whiteboard_script.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { LessonInPlay } from "../player/lesson_in_play.tsx";
import { LessonWhiteboard, type WhiteboardOptions } from "./lesson_whiteboard.ts";
import { type ScheduledWhiteboardAction, SPOKEN_MS_PER_CHARACTER } from "./narration.ts";
import type { NarrationClock } from "./narration_clock.ts";

/** So far behind the words nobody watches it being drawn any more. */
const LATE = 40;

/** What the board of a slide is made of. */
export const boardOptionsOf = (slide: LessonSlide, { pages, source }: LessonInPlay): WhiteboardOptions => ({
  title: slide.title,
  figureSvg: slide.svgPending ? undefined : slide.svg,
  loadPicture: (name) => pages.pictureNamed(name, source.section.pageNumbers ?? []),
});

/** The board of one slide, as far as the tutor has come with its words. */
export class DrawnSlide {
  board: LessonWhiteboard;
  private applied = 0;
  private last: Promise<unknown> = Promise.resolve();
  private speed = 1;
  private isHeld = false;

  constructor(
    private readonly root: HTMLElement,
    private readonly options: WhiteboardOptions,
    private readonly actions: readonly ScheduledWhiteboardAction[],
    /** Something was drawn while somebody watches. */
    private readonly onDrawn: (board: LessonWhiteboard, action: ScheduledWhiteboardAction["action"]) => void,
  ) {
    this.board = new LessonWhiteboard(root, options);
  }

  /** Draws as the tutor speaks, until the answered function is called. */
  follow(clock: NarrationClock): () => void {
    const following = Tracker.autorun(() => {
      const { isHeld, status, spoken } = clock.state.get();
      if (isHeld) this.showMoment(spoken, clock);
      else if (status === "done") this.finish(true);
      else this.showUpTo(spoken, true);
    }, "DrawnSlide");
    return () => following.stop();
  }

  /** As it was at that place: what was being drawn then stands there in part. */
  private showMoment(spoken: number, clock: NarrationClock): void {
    this.begin(false);
    this.isHeld = true;
    for (const { action, offset } of this.actions) {
      if (offset > spoken) continue;
      this.inTurn((board) => {
        board.motion.heldAtMs = clock.timeOf(spoken) - clock.timeOf(offset);
        return board.apply(action, true);
      }, action.type);
    }
  }

  /** Draws what belongs to the words so far. Going back begins the board anew. */
  showUpTo(spoken: number, isWatched: boolean): void {
    const count = this.actions.filter(({ offset }) => offset <= spoken).length;
    const wasHeld = this.isHeld;
    this.isHeld = false;
    if (wasHeld || count < this.applied || (this.applied === 0 && !this.hasTitle()))
      this.begin(isWatched && spoken === 0);
    for (let i = this.applied; i < count; i++) {
      const { action, offset } = this.actions[i];
      const animate = isWatched && !wasHeld && spoken - offset < LATE;
      const nextNote = this.actions.slice(i + 1).find((later) => later.action.type === "write");
      const fitWithinMs = nextNote && SPOKEN_MS_PER_CHARACTER * (nextNote.offset - offset);
      this.inTurn(async (board) => {
        await board.apply(action, animate, fitWithinMs);
        if (animate) this.onDrawn(board, action);
      }, action.type);
    }
    this.applied = count;
  }

  /** Answers when all is there. */
  async finish(isWatched: boolean): Promise<void> {
    this.showUpTo(Number.POSITIVE_INFINITY, isWatched);
    this.inTurn(async (board) => board.revealRest(isWatched), "revealRest");
    await this.last;
  }

  /** Something that the tutor adds by itself. Answers false when there is no such thing, and rejects when it cannot be drawn. */
  async add(action: WhiteboardAction): Promise<boolean> {
    await this.last;
    const isThere = await this.board.apply(action, true);
    if (isThere) this.onDrawn(this.board, action);
    return isThere;
  }

  setSpeed(speed: number): void {
    this.speed = speed;
    this.board.motion.setSpeed(speed);
  }

  private hasTitle = () => this.root.querySelector(".interactive-learn-whiteboard-title") !== null;

  private begin(isWatched: boolean): void {
    this.board = new LessonWhiteboard(this.root, this.options);
    this.board.motion.setSpeed(this.speed);
    this.applied = 0;
    const title = { type: "write", text: this.options.title, style: "title" };
    this.inTurn((board) => board.apply(title, isWatched), "title");
  }

  /** One after the other: a picture takes its time. What fails is left out, and the lesson goes on. */
  private inTurn(draw: (board: LessonWhiteboard) => Promise<unknown>, actionType: string): void {
    const { board } = this;
    this.last = this.last
      .then(() => this.board === board && draw(board))
      .catch((error) => failures().report(error, `Whiteboard action failed: ${actionType}`));
  }
}
