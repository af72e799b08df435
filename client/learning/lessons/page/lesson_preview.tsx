/*
 * Looks up the finished lessons of some sections, and shows one of them slide by slide in a
 * dialog. Both go by the slides that teach: a lesson without one is not found, and the dialog
 * counts its place among these alone. The slides get a lesson context whose progress is fixed and
 * whose setters do nothing, so paging through them records no progress.
 */
import { type ReactElement, useEffect, useMemo, useState } from "react";
import { type InteractiveLearnLesson, readLesson } from "#client/records/lessons/lesson.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { placeOfSlideAbout } from "../player/coverage.ts";
import { isTeaching } from "../player/lesson_flow.ts";
import { LessonContext, type LessonInPlay } from "../player/lesson_in_play.tsx";
import { readLessonStats } from "../player/session_stats.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { LessonSlideReadOnlyView } from "../slides/read_only_slide.tsx";
import { getLessonKey } from "./lesson_key.ts";
import { LessonPdfPages } from "./lesson_pdf_pages.ts";

/** The finished lessons among those of some sections, by the ids of these. */
export async function findFinishedLessons(
  sources: readonly LessonSource[],
): Promise<ReadonlyMap<string, InteractiveLearnLesson>> {
  // Each section gives a list with one pair or an empty one, so flattening leaves out those
  // without a finished lesson. One storage that fails to open fails the whole search.
  const found = await Promise.all(
    sources.map(async ({ zib, section: { sectionId } }) => {
      const storage = await InteractiveLearnLessonStorage.open(zib, sectionId);
      const lesson = readLesson(Tracker.nonreactive(() => storage.completed))?.lesson;
      return lesson?.slides.some(isTeaching) ? ([[sectionId, lesson]] as const) : [];
    }),
  );
  return new Map(found.flat());
}

/**
 * The lesson needs at least one slide that teaches, because the title is read from the current
 * slide without a check. What findFinishedLessons returns has one.
 */
interface LessonPreviewProps {
  source: LessonSource;
  lesson: InteractiveLearnLesson;
  /** It begins where most of this is taught. */
  about: string;
  onClose(): void;
}

/** What another lesson has taught, for somebody who isn't sure whether they know it. */
export function LessonPreview({ source, lesson, about, onClose }: LessonPreviewProps): ReactElement {
  const slides = lesson.slides.filter(isTeaching);
  // A negative place becomes 0, the first slide. It is worked out once, so a later change of
  // `about` doesn't turn the page.
  const [place, setPlace] = useState(() => Math.max(0, placeOfSlideAbout(about, slides)));
  const [pages] = useState(() => new LessonPdfPages(source.zib));
  // The file may be open by then, and it stays open until somebody closes it.
  useEffect(() => () => pages.close(), [pages]);
  // Kept as one object while the student turns slides, so that the context doesn't change with
  // every step. The key is built without a section and so ends in a colon.
  const inPlay = useMemo<LessonInPlay>(
    () => ({
      ...{ source, lesson, pages, isFinished: true, isPartOfTour: true },
      lessonKey: getLessonKey({ knowledgeBaseId: source.zib.owner, zibId: source.zib._id }),
      ...{ progress: noLessonProgress, async setProgress() {}, stats: readLessonStats(undefined), noteActivity() {} },
    }),
    [source, lesson, pages],
  );
  const slide = slides[place];
  return (
    <LessonContext value={inPlay}>
      <Dialog
        size="lg"
        title={plainTextOf(slide.title, true)}
        onClose={onClose}
        footer={
          <>
            <Button disabled={place === 0} onClick={() => setPlace(place - 1)}>
              {translate("Back")}
            </Button>
            <Button disabled={place === slides.length - 1} onClick={() => setPlace(place + 1)}>
              {translate("Next")}
            </Button>
          </>
        }
      >
        <LessonSlideReadOnlyView slide={slide} />
      </Dialog>
    </LessonContext>
  );
}
