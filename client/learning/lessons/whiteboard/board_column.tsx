/*
 * Lays out one board: a container that DrawnSlide draws into, the tutor's pen above it, and a
 * column with the student's part. The first effect builds the DrawnSlide, the second lets it
 * follow the clock or finishes it, the third hands on the speed and the drawnRef. Their order
 * matters, since the later two read what the first has put into `drawn`. What gets drawn comes
 * back through onDrawn, which moves the pen and reports rectangles to onItemAdded; showCard
 * reports the student's part the same way.
 */
import { type ReactElement, type ReactNode, type RefObject, useEffect, useRef } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useResizeObserver } from "#client/ui/hooks/use_resize_observer.ts";
import { TutorCursorArrow } from "#client/ui/mascot/tutor_cursor.tsx";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { BesideDrawing } from "../slides/slide_view.tsx";
import { SourcePages } from "../slides/source_pages.tsx";
import { boardOptionsOf, DrawnSlide } from "./drawn_slide.ts";
import type { LessonWhiteboard } from "./lesson_whiteboard.ts";
import { scheduleActions } from "./narration.ts";
import type { NarrationClock } from "./narration_clock.ts";
import { joined, type Rect, rectWithin } from "./rectangles.ts";
import { ReplayButton } from "./replay_button.tsx";
import { useTutorPen } from "./tutor_pen.ts";

interface BoardColumnProps {
  slide: LessonSlide;
  beats: NarrationClock["beats"];
  /** While the tutor is at this board. */
  clock: NarrationClock | undefined;
  /** Where whoever draws on it by itself finds it. */
  drawnRef?: RefObject<DrawnSlide | undefined>;
  speed: number;
  width: number;
  /**
   * Puts the student's part below the drawing and as wide as it, instead of beside it at 360
   * pixels.
   */
  isNarrow: boolean;
  /** Below the drawing: what it waits for. */
  status: ReactNode;
  /** The student's part, beside the drawing or below it. */
  children: ReactNode;
  /** In places of the drawing. */
  onItemAdded(item: Rect, blocks: readonly Rect[], isForStudent?: boolean): void;
}

/** How long the pen is over what it draws. */
const penMs: Record<string, number> = { sketch: 2500, picture: 500, show: 600, figure: 500 };

export function BoardColumn(props: BoardColumnProps): ReactElement {
  const { slide, beats, clock, drawnRef, speed, width, isNarrow, children } = props;
  const inPlay = useLessonInPlay();
  const root = useRef<HTMLDivElement>(null);
  const drawn = useRef<DrawnSlide>(undefined);
  const { pen, draw, hide } = useTutorPen();
  // The DrawnSlide calls this through `.current`, so a new onItemAdded doesn't need a new
  // DrawnSlide.
  const onDrawn = useLatestRef(
    (board: LessonWhiteboard, { type, id, ids }: { type: string; id?: string; ids?: string[] }) => {
      // Where the ids lead to no rectangle, the item added last stands in.
      const rect = board.getRect(id ?? ids?.[0] ?? "") ?? board.getLastItemRect();
      if (type === "point" && !id) hide();
      if (!rect) return;
      // Pointing adds nothing to the board, so it returns before onItemAdded.
      if (type === "point") return draw(rect, type, 0, board.motion.atSpeed);
      // A type without an entry in penMs is still reported, but the pen doesn't move for it.
      if (penMs[type]) draw(rect, type, penMs[type], board.motion.atSpeed);
      props.onItemAdded(rect, board.getLastBlockRects());
    },
  );
  // Compares the beats by content: a new array with the same beats must not build the drawing
  // again.
  const script = JSON.stringify(beats);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the script as a text says when there is another one
  useEffect(() => {
    const options = boardOptionsOf(slide, inPlay);
    const own = new DrawnSlide(root.current!, options, scheduleActions(beats), (...args) => onDrawn.current(...args));
    drawn.current = own;
  }, [script, slide.title, slide.svg, slide.svgPending]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another board begins anew
  useEffect(() => {
    // Without a clock nothing paces the drawing, so it is finished instead of followed, and the
    // pen goes away.
    if (!clock) {
      drawn.current!.finish(false);
      hide();
      return;
    }
    // What `follow` returns becomes the effect's cleanup, which React runs before the next clock
    // or drawing is followed and on unmount.
    return drawn.current!.follow(clock);
  }, [clock, script, slide.svg, slide.svgPending]);
  // Has no dependency list and so runs after each render: a DrawnSlide that was only just built
  // gets its speed and its place in drawnRef too.
  useEffect(() => {
    drawn.current!.setSpeed(speed);
    if (!drawnRef) return;
    drawnRef.current = drawn.current;
    return () => {
      drawnRef.current = undefined;
    };
  });
  // A question comes into view, also when it grows, or when the drawing above pushes it down.
  const card = useRef<HTMLDivElement>(null);
  const showCard = () => {
    const [board, own] = [root.current, card.current];
    // An empty card is hidden and has no height, so there is nothing to report.
    if (!board || !own?.offsetHeight) return;
    const rect = rectWithin(board, own);
    // The one block offered joins the whole drawing, from its corner at 0, 0, with the card;
    // `true` says that the item is for the student.
    props.onItemAdded(rect, [joined({ x: 0, y: 0, width: board.offsetWidth, height: board.offsetHeight }, rect)], true);
  };
  useResizeObserver(card, showCard);
  useResizeObserver(root, showCard);
  return (
    <div className={`flex gap-14 ${isNarrow ? "flex-col" : "items-start"}`}>
      <div className="relative shrink-0" style={{ width }}>
        <div ref={root} className="relative min-h-16" />
        {props.status}
        {pen && (
          <div
            aria-hidden
            data-test="Interactive Learn Whiteboard Tutor Pen"
            className="pointer-events-none absolute top-0 left-0"
            style={{
              transform: `translate(${pen.x - 2}px, ${pen.y - 2}px)`,
              opacity: pen.isVisible ? 1 : 0,
              transition: `transform ${pen.moveMs}ms linear, opacity 300ms`,
            }}
          >
            <TutorCursorArrow label={penLabel(pen.action)} />
          </div>
        )}
      </div>
      <div
        className={`flex flex-col gap-6 ${isNarrow ? "-mt-7" : "shrink-0"}`}
        style={{ width: isNarrow ? width : 360 }}
      >
        {/* It has its place from the beginning: nothing moves away from a hand. */}
        <div className="flex h-10 items-end">{clock && <ReplayButton clock={clock} />}</div>
        <div ref={card} data-whiteboard-card className="flex flex-col gap-6 empty:hidden">
          {children}
        </div>
        <div data-whiteboard-card className="flex flex-col items-start gap-4">
          <BesideDrawing slide={slide} />
          <SourcePages pages={slide.sourcePageNumbers ?? []} />
        </div>
      </div>
    </div>
  );
}

/**
 * Whatever is neither "point" nor "picture" counts as sketching, so "show" and "figure" do too.
 */
function penLabel(action: string): string {
  if (action === "point") return translate("Tutor");
  return action === "picture" ? translate("Tutor · pinning a figure") : translate("Tutor · sketching");
}
