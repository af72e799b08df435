/*
 * Works out which boards of a lesson stand on the surface and connects them with the camera and
 * the tutor. Slides are grouped into stops, and the stop holding the present slide is shown with
 * up to four before it. Effects pass changes of board, speed and size to one camera, which reports
 * back whether it is following. While mounted, the hook also gives the player a handle by which
 * the tutor draws, reads the boards and moves the view. The caller has to attach the returned
 * refs, since the effects read them as soon as they run.
 */
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useLessonInPlay, usePlayer } from "../player/lesson_in_play.tsx";
import { describeBoardColumns } from "../player/lesson_text_for_tutor.ts";
import type { DrawnSlide } from "./drawn_slide.ts";
import type { Rect } from "./rectangles.ts";
import { beatsOf, stopsOf } from "./stops.ts";
import { WhiteboardCamera } from "./whiteboard_camera.ts";

/**
 * Measured on the window of the whiteboard, not on the screen.
 */
const NARROW_BELOW = 860;
const BOARD_WIDTH = 680;
/**
 * Taken off the window's width for both sides together: a window of 700 gives a board of 620, and
 * from 760 on it stays at 680.
 */
const MARGINS = 80;
/** Earlier ones are there for whoever looks back. */
const MOST_COLUMNS = 5;

/** Which boards of a lesson are on the surface, how wide they are, and where the camera looks. */
export function useBoards(slides: readonly LessonSlide[], index: number, speed: number) {
  const viewport = useRef<HTMLDivElement>(null);
  const surface = useRef<HTMLDivElement>(null);
  const active = useRef<HTMLDivElement>(null);
  const camera = useRef<WhiteboardCamera>(undefined);
  const drawn = useRef<DrawnSlide>(undefined);
  const [isFollowing, setFollowing] = useState(true);
  const stops = useMemo(() => stopsOf(slides), [slides]);
  // `index` must be that of a slide in `slides`. Each slide belongs to exactly one stop, so one is
  // then found; the lines below rely on it.
  const place = stops.findIndex(({ memberIndexes }) => memberIndexes.includes(index));
  // At place 7 this takes stops 3 to 7; at place 2, only 0 to 2.
  const shown = stops.slice(Math.max(0, place + 1 - MOST_COLUMNS), place + 1);
  const { boardWidth, isNarrow } = useBoardSize(viewport);

  // Has to stay before the other effects that use the camera: effects of one component run in the
  // order they are written, and those take `camera.current` for granted.
  useEffect(() => {
    camera.current = new WhiteboardCamera(viewport.current!, surface.current!, setFollowing);
    return () => camera.current?.dispose();
  }, []);
  useEffect(() => {
    camera.current!.speed = speed;
  }, [speed]);
  const heads = shown.map(({ index: head }) => slides[head]);
  // Counted from 1 over the whole lesson: when stop 3 is the first one shown, its number is 4.
  useBoardsForTutor({ heads, first: stops.indexOf(shown[0]) + 1 }, camera, drawn);
  const isFirst = useRef(true);
  // Key of the drawn slide, so going from a card to its question leaves it unchanged and the
  // camera is not sent anew.
  const activeKey = getLessonSlideKey(slides[stops[place].index]);
  useEffect(() => {
    // On opening, the camera jumps to the board; later it glides there.
    camera.current!.comeTo(activeKey, isFirst.current);
    isFirst.current = false;
  }, [activeKey]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with them the boards change
  useEffect(() => camera.current!.fitAgain(), [isNarrow, boardWidth]);

  return {
    ...{ viewport, surface, active, drawn },
    ...{ stops, shown, activeStop: stops[place], boardWidth, isNarrow, isFollowing },
    follow: () => camera.current!.follow(),
    /** In places of the active board. */
    lookAtItem(item: Rect, blocks: readonly Rect[], isForStudent?: boolean): void {
      // Something may still be drawn while the lesson is being closed.
      if (!active.current) return;
      const { offsetLeft, offsetTop } = active.current;
      // The camera reckons in places of the surface, so the board's own offset is added to each
      // rectangle.
      const onSurface = (rect: Rect) => ({ ...rect, x: rect.x + offsetLeft, y: rect.y + offsetTop });
      camera.current!.onItemAdded(onSurface(item), blocks.map(onSurface), isForStudent);
    },
  };
}

function useBoardSize(viewport: RefObject<HTMLDivElement | null>) {
  const [isNarrow, setNarrow] = useState(false);
  const [boardWidth, setBoardWidth] = useState(BOARD_WIDTH);
  // Before the first paint, so that nothing moves aside when a lesson is opened again.
  useLayoutEffect(() => {
    const measure = () => {
      const width = viewport.current!.clientWidth;
      // Without a width, as when the window is hidden, the last sizes are kept.
      if (width === 0) return;
      setNarrow(width < NARROW_BELOW);
      setBoardWidth(Math.min(BOARD_WIDTH, width - MARGINS));
    };
    measure();
    const resizes = new ResizeObserver(measure);
    resizes.observe(viewport.current!);
    return () => resizes.disconnect();
  }, [viewport]);
  return { boardWidth, isNarrow };
}

interface ShownColumns {
  heads: readonly LessonSlide[];
  /** The number of the first of them. */
  first: number;
}

/** Lets the tutor draw on the present board, read all of them, and lead to one. */
function useBoardsForTutor(
  shown: ShownColumns,
  camera: RefObject<WhiteboardCamera | undefined>,
  drawn: RefObject<DrawnSlide | undefined>,
): void {
  const { lesson, isFinished } = useLessonInPlay();
  const boardInUse = usePlayer()?.board;
  // `shown` is a new object on each render. Read through a ref, it is current whenever the tutor
  // asks, and the effect need not put up a new handle each time.
  const columns = useLatestRef(shown);
  useEffect(() => {
    if (!boardInUse) return;
    boardInUse.current = {
      // False also when no slide is there to draw on.
      draw: async (action) => (await drawn.current?.add(action)) ?? false,
      items: () => drawn.current?.board.listItems() ?? [],
      describe() {
        const { first, heads } = columns.current;
        const texts = heads.map((head) => {
          // The same beats the tutor speaks from, so the description includes the text used where
          // there is no script.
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
        // `column` is the lesson-wide number: with `first` at 4, column 6 is `heads[2]`. A board
        // no longer shown, or not yet, gives undefined and the answer false.
        const head = heads[column - first];
        if (head) camera.current?.lookAt(getLessonSlideKey(head));
        return head !== undefined;
      },
    };
    // Takes the handle back, so that the player does not keep one for boards that are gone.
    return () => {
      boardInUse.current = undefined;
    };
  }, [boardInUse, columns, lesson, isFinished, camera, drawn]);
}
