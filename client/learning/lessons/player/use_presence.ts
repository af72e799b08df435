import { useEffect } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { failures } from "#client/runtime/needs.ts";
import { getInlineCardFigureWindow } from "./lesson_flow.ts";
import { useLessonInPlay } from "./lesson_in_play.tsx";
import type { LessonFormat } from "./lesson_settings.ts";

/** While a lesson is written, its backend hears at which page the student is: it may draw these figures first, or only these. */
export function usePresence(slides: readonly LessonSlide[], index: number, format: LessonFormat): void {
  const { isFinished, lesson, trigger } = useLessonInPlay();
  const { isMissing, slideIds } = getInlineCardFigureWindow(slides, index, lesson.figureRequestsByBlockId);
  const names = !isFinished && isMissing ? [index, ...slideIds].join() : "";
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each page and format
  useEffect(() => {
    if (names) trigger?.("present", { format, slideIds }).catch((error) => failures().report(error, "Lesson presence"));
  }, [names, format]);
}
