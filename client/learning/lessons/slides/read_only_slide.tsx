import type { ReactElement } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { InlineCardContent } from "./card_content.tsx";
import { ConfusionAnswer } from "./exercises.tsx";
import { LessonText } from "./lesson_text.tsx";
import { SlideFigure } from "./slide_figure.tsx";
import { SourcePages } from "./source_pages.tsx";

/** Whether there is something to read on it. */
export const isTeaching = ({ kind, isPending }: LessonSlide): boolean => kind === "inline-card" && !isPending;

/** What a slide teaches, without its questions. */
export function LessonSlideReadOnlyView({ slide }: { slide: LessonSlide }): ReactElement {
  const { confusionData, inlineCardData, markdown, sourcePageNumbers = [] } = slide;
  return (
    <article className="flex flex-col gap-5" data-test="Interactive Learn Read Only Slide">
      <LessonText className="text-base">{markdown}</LessonText>
      <SlideFigure slide={slide} />
      {inlineCardData && <InlineCardContent data={inlineCardData} test={{ phase: "reading", resultsByFieldId: {} }} />}
      {confusionData && <ConfusionAnswer data={confusionData} />}
      <SourcePages pages={sourcePageNumbers} />
    </article>
  );
}
