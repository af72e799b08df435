import { type ReactElement, useEffect, useRef } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import type { LessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { isLessonStopDone, stopsOf } from "../whiteboard/stops.ts";

/** The way through the lesson on a small screen: a dot for each stop, in groups as they belong together, the present one in the middle. */
export function LessonPhoneDots({
  slides,
  activeIndex,
  progress,
}: {
  slides: readonly LessonSlide[];
  activeIndex: number;
  progress: LessonProgress;
}): ReactElement {
  const current = useRef<HTMLSpanElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another dot is the present one
  useEffect(() => {
    // Newer browsers answer with a promise, which is no way to clean up.
    current.current?.scrollIntoView({ inline: "center", block: "nearest" });
  }, [activeIndex]);
  const [completed, skipped] = [new Set(progress.completedSlideKeys), new Set(progress.skippedSlideIds)];
  return (
    <div aria-hidden className="flex shrink-0 items-center gap-1.5 overflow-hidden px-4 py-2">
      {stopsOf(slides).map((stop, i, stops) => {
        const isNewGroup = i > 0 && slides[stop.index].section !== slides[stops[i - 1].index].section;
        const isCurrent = stop.memberIndexes.includes(activeIndex);
        const isDone = isLessonStopDone(stop, slides, completed, skipped);
        const look = isCurrent
          ? "w-5 bg-(--content-accent)"
          : `w-1.5 ${isDone ? "bg-(--content-accent)/50" : "bg-(--border-strong)"}`;
        return (
          <span
            key={stop.index}
            ref={isCurrent ? current : undefined}
            className={`h-1.5 shrink-0 rounded-full ${look} ${isNewGroup ? "ms-3" : ""}`}
          />
        );
      })}
    </div>
  );
}
