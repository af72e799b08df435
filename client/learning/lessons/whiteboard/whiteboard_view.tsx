/*
 * Lays out the boards of a lesson in a row and puts the activity of the present slide on the
 * active one. `useBoards` turns the slides, the index and the speed into stops, and this component
 * hands its refs to the viewport, the surface, the active board and its drawing. Each shown stop
 * becomes a placeholder or a column, depending on how far its slide has come. When the view no
 * longer follows, a button gives control back through `boards.follow`.
 */
import "@fontsource/patrick-hand/latin-400.css";
import "@fontsource/patrick-hand/latin-ext-400.css";
import "./whiteboard.css";
import type { ReactElement } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Env } from "#libs/shared/env.ts";
import { getLessonSlideVisualStatus } from "../player/lesson_flow.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { SkippedTag } from "../slides/skipped_tag.tsx";
import { SlideActivity } from "../slides/slide_view.tsx";
import { WritingPlaceholder } from "../slides/writing_placeholder.tsx";
import { BoardColumn } from "./board_column.tsx";
import { BoardStatus } from "./board_status.tsx";
import type { NarrationClock } from "./narration_clock.ts";
import { PhoneActivity } from "./phone_activity.tsx";
import { beatsOf } from "./stops.ts";
import { useBoards } from "./use_boards.ts";

/** Boards stand side by side on one surface, the present one at the end. */
const COLUMN_GAP = 160;

export function LessonWhiteboardView({
  slides,
  index,
  clock,
  speed,
}: {
  slides: readonly LessonSlide[];
  /**
   * Points into `slides`, not into the boards. It can differ from the index of the active stop:
   * with a stop at 4 and an index of 5, the board is drawn and keyed from slide 4, while the tag
   * and the activity come from slide 5.
   */
  index: number;
  clock: NarrationClock;
  speed: number;
}): ReactElement {
  const { lesson, isFinished } = useLessonInPlay();
  const boards = useBoards(slides, index, speed);
  const { activeStop, boardWidth, isFollowing, isNarrow, shown, stops } = boards;

  return (
    <div
      ref={boards.viewport}
      className="interactive-learn-whiteboard relative h-full touch-none overflow-clip"
      data-test="Interactive Learn Whiteboard"
    >
      <div ref={boards.surface} className="absolute flex w-max origin-top-left items-start" style={{ gap: COLUMN_GAP }}>
        {shown.map((stop) => {
          const head = slides[stop.index];
          // Compared by identity, so `activeStop` has to be the very object that is in `shown`.
          // With an equal copy no board would get the refs or the activity.
          const isActive = stop === activeStop;
          // The clock belongs to the present slide, so it is passed on while that slide is also
          // the head of its board. Otherwise the column has no clock and its beats come from
          // `beatsOf`.
          const spoken = isActive && stop.index === index ? clock : undefined;
          // "writing" replaces the whole column, so even the active board has no activity until
          // that is over. Other states draw the column, and all but "ready" add a status to it.
          const status = getLessonSlideVisualStatus(head, lesson.figureRequestsByBlockId, {
            mainVisualsSettled: isFinished,
          });
          return (
            <div
              key={getLessonSlideKey(head)}
              ref={isActive ? boards.active : undefined}
              data-board-key={getLessonSlideKey(head)}
              data-test={`Interactive Learn Whiteboard Column ${stops.indexOf(stop) + 1}`}
            >
              {status === "writing" ? (
                <div style={{ width: boardWidth }}>
                  <WritingPlaceholder label={translate("Writing this page…")} stage="slides" />
                </div>
              ) : (
                <BoardColumn
                  slide={head}
                  beats={spoken?.beats ?? beatsOf(lesson, head, isFinished)}
                  clock={spoken}
                  drawnRef={isActive ? boards.drawn : undefined}
                  speed={speed}
                  width={boardWidth}
                  // At the end nothing is drawn that something could stand beside.
                  isNarrow={isNarrow || head.kind === "lesson-complete"}
                  status={status !== "ready" && <BoardStatus isDrawing={status === "drawing"} />}
                  onItemAdded={(...added) => {
                    // Boards that are not active may report new items too; those reports end here
                    // and do not reach `lookAtItem`.
                    if (isActive) boards.lookAtItem(...added);
                  }}
                >
                  <SkippedTag slide={isActive ? slides[index] : head} />
                  {isActive &&
                    (Env.mobile.mode.isPhone ? (
                      <PhoneActivity key={getLessonSlideKey(slides[index])} slide={slides[index]} />
                    ) : (
                      <SlideActivity key={getLessonSlideKey(slides[index])} slide={slides[index]} isActive />
                    ))}
                </BoardColumn>
              )}
            </div>
          );
        })}
      </div>
      {!isFollowing && (
        <Button
          className="absolute bottom-4 left-1/2 -translate-x-1/2 shadow-10"
          data-test="Interactive Learn Follow"
          onClick={boards.follow}
        >
          {translate("Follow")}
        </Button>
      )}
    </div>
  );
}
