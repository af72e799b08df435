import "@fontsource/patrick-hand/latin-400.css";
import "@fontsource/patrick-hand/latin-ext-400.css";
import "./whiteboard.css";
import { type ReactElement, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { Env } from "#libs/shared/env.ts";
import { getLessonSlideVisualStatus } from "../player/lesson_flow.ts";
import { useLessonInPlay, usePlayer } from "../player/lesson_in_play.tsx";
import { describeBoardColumns } from "../player/lesson_text_for_tutor.ts";
import { SkippedTag } from "../slides/skipped_tag.tsx";
import { SlideActivity } from "../slides/slide_view.tsx";
import { WritingPlaceholder } from "../slides/writing_placeholder.tsx";
import { BoardColumn } from "./board_column.tsx";
import { BoardStatus } from "./board_status.tsx";
import type { DrawnSlide } from "./drawn_slide.ts";
import type { NarrationClock } from "./narration_clock.ts";
import { PhoneActivity } from "./phone_activity.tsx";
import { beatsOf, stopsOf } from "./stops.ts";
import { WhiteboardCamera } from "./whiteboard_camera.ts";

/** Boards stand side by side on one surface, the present one at the end. */
const COLUMN_GAP = 160;
const NARROW_BELOW = 860;
const BOARD_WIDTH = 680;
const MARGINS = 80;
/** Earlier ones are there for whoever looks back. */
const MOST_COLUMNS = 5;

export function LessonWhiteboardView({
  slides,
  index,
  clock,
  speed,
}: {
  slides: readonly LessonSlide[];
  index: number;
  clock: NarrationClock;
  speed: number;
}): ReactElement {
  const { lesson, isFinished } = useLessonInPlay();
  const viewport = useRef<HTMLDivElement>(null);
  const surface = useRef<HTMLDivElement>(null);
  const active = useRef<HTMLDivElement>(null);
  const camera = useRef<WhiteboardCamera>(undefined);
  const [isFollowing, setFollowing] = useState(true);
  const [isNarrow, setNarrow] = useState(false);
  const [boardWidth, setBoardWidth] = useState(BOARD_WIDTH);
  const stops = useMemo(() => stopsOf(slides), [slides]);
  const place = stops.findIndex(({ memberIndexes }) => memberIndexes.includes(index));
  const shown = stops.slice(Math.max(0, place + 1 - MOST_COLUMNS), place + 1);

  // Before the first paint, so that nothing moves aside when a lesson is opened again.
  useLayoutEffect(() => {
    const measure = () => {
      const width = viewport.current!.clientWidth;
      if (width === 0) return;
      setNarrow(width < NARROW_BELOW);
      setBoardWidth(Math.min(BOARD_WIDTH, width - MARGINS));
    };
    measure();
    const resizes = new ResizeObserver(measure);
    resizes.observe(viewport.current!);
    return () => resizes.disconnect();
  }, []);
  useEffect(() => {
    camera.current = new WhiteboardCamera(viewport.current!, surface.current!, setFollowing);
    return () => camera.current?.dispose();
  }, []);
  useEffect(() => {
    camera.current!.speed = speed;
  }, [speed]);
  const drawn = useRef<DrawnSlide>(undefined);
  const boardInUse = usePlayer()?.board;
  const columns = useLatestRef({
    heads: shown.map(({ index: head }) => slides[head]),
    first: stops.indexOf(shown[0]) + 1,
  });
  useEffect(() => {
    if (!boardInUse) return;
    boardInUse.current = {
      draw: async (action) => (await drawn.current?.add(action)) ?? false,
      items: () => drawn.current?.board.listItems() ?? [],
      describe() {
        const { first, heads } = columns.current;
        const texts = heads.map((head) => {
          const text = beatsOf(lesson, head, isFinished).map(({ say }) => say);
          return { title: head.title, text: text.join(" "), figureSvg: head.svg };
        });
        return describeBoardColumns(texts, first);
      },
      lookAt(column) {
        const { first, heads } = columns.current;
        if (column === undefined) {
          camera.current?.follow();
          return true;
        }
        const head = heads[column - first];
        if (head) camera.current?.lookAt(getLessonSlideKey(head));
        return head !== undefined;
      },
    };
    return () => {
      boardInUse.current = undefined;
    };
  }, [boardInUse, columns, lesson, isFinished]);
  const isFirst = useRef(true);
  const activeKey = getLessonSlideKey(slides[stops[place].index]);
  useEffect(() => {
    camera.current!.comeTo(activeKey, isFirst.current);
    isFirst.current = false;
  }, [activeKey]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with them the boards change
  useEffect(() => camera.current!.fitAgain(), [isNarrow, boardWidth]);

  return (
    <div
      ref={viewport}
      className="interactive-learn-whiteboard relative h-full touch-none overflow-clip"
      data-test="Interactive Learn Whiteboard"
    >
      <div ref={surface} className="absolute flex w-max origin-top-left items-start" style={{ gap: COLUMN_GAP }}>
        {shown.map((stop) => {
          const head = slides[stop.index];
          const isActive = stop === stops[place];
          const status = getLessonSlideVisualStatus(head, lesson.figureRequestsByBlockId, {
            mainVisualsSettled: isFinished,
          });
          return (
            <div
              key={getLessonSlideKey(head)}
              ref={isActive ? active : undefined}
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
                  beats={beatsOf(lesson, head, isFinished)}
                  clock={isActive && stop.index === index ? clock : undefined}
                  drawnRef={isActive ? drawn : undefined}
                  speed={speed}
                  width={boardWidth}
                  // At the end nothing is drawn that something could stand beside.
                  isNarrow={isNarrow || head.kind === "lesson-complete"}
                  status={status !== "ready" && <BoardStatus isDrawing={status === "drawing"} />}
                  onItemAdded={(item, blocks, isForStudent) => {
                    // Something may still be drawn while the lesson is being closed.
                    if (!active.current) return;
                    const { offsetLeft, offsetTop } = active.current;
                    const onSurface = (rect: typeof item) => ({
                      ...rect,
                      x: rect.x + offsetLeft,
                      y: rect.y + offsetTop,
                    });
                    if (isActive) camera.current!.onItemAdded(onSurface(item), blocks.map(onSurface), isForStudent);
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
          onClick={() => camera.current!.follow()}
        >
          {translate("Follow")}
        </Button>
      )}
    </div>
  );
}
