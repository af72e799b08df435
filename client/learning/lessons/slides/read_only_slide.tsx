/*
 * Renders a slide for reading only: its text, figure, card content, confusion answer and source
 * pages, with no answering or progress. The second component puts that view under a title and a
 * close button, in a box that scrolls by itself, and leaves to its caller which slide is shown and
 * when it goes away.
 */
import type { ReactElement } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { InlineCardContent } from "./card_content.tsx";
import { cardDataOf } from "./card_fields.ts";
import { ConfusionAnswer } from "./exercises.tsx";
import { LessonText } from "./lesson_text.tsx";
import { SlideFigure } from "./slide_figure.tsx";
import { SourcePages } from "./source_pages.tsx";

/** What a slide teaches, without its questions. */
export function LessonSlideReadOnlyView({ slide }: { slide: LessonSlide }): ReactElement {
  // Slides without source pages get an empty list, so SourcePages needs no case of its own. The
  // card content below gets a fixed test state, phase "reading" with no results, in place of the
  // live one that a running card test would supply.
  const { confusionData, markdown, sourcePageNumbers = [] } = slide;
  return (
    <article className="flex flex-col gap-5" data-test="Interactive Learn Read Only Slide">
      <LessonText className="text-base">{markdown}</LessonText>
      <SlideFigure slide={slide} />
      <InlineCardContent data={cardDataOf(slide)} test={{ phase: "reading", resultsByFieldId: {} }} />
      {confusionData && <ConfusionAnswer data={confusionData} slideText={markdown} />}
      <SourcePages pages={sourcePageNumbers} />
    </article>
  );
}

/** Another slide, which the tutor speaks of. */
export function SlideBeside({ slide, onClose }: { slide: LessonSlide; onClose(): void }): ReactElement {
  return (
    <section className="mx-auto mb-3 max-h-[36vh] max-w-[720px] overflow-y-auto rounded-lg border px-6 py-4 zq-clr-background-elevated">
      <header className="mb-3 flex items-start gap-2">
        <h2 className="flex-1 font-semibold text-lg">
          <LessonText inline>{slide.title}</LessonText>
        </h2>
        <IconButton size="small" icon={CloseIcon} label={translate("Close")} onClick={onClose} />
      </header>
      <LessonSlideReadOnlyView slide={slide} />
    </section>
  );
}
