/*
 * Works out which slides a lesson shows and which of them is on screen. The list is derived:
 * written slides with the added ones, without the skipped ones, then narrowed to the points in
 * focus or, for a finished lesson with pages, passed through `insertPdfCoverageSlides`. The place
 * is held as a slide's key and the index follows from it, so the student stays on the same slide
 * when others come or go before it.
 */
import { type RefObject, useMemo, useState } from "react";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { lessonFocus } from "../open_lesson.ts";
import { slidesAbout, taughtPagesByPart } from "./coverage.ts";
import {
  buildLessonSlides,
  insertPdfCoverageSlides,
  makeAddedSlide,
  withAddedSlides,
  withSkipped,
} from "./lesson_flow.ts";
import type { LessonInPlay } from "./lesson_in_play.tsx";
import type { LessonAtHand } from "./lesson_tools.ts";

/** The slides in their order, the one on screen, and the ways from there to others. `page` scrolls to its top then. */
export function useSlides(inPlay: LessonInPlay, page: RefObject<HTMLElement | null>) {
  const { isFinished, lesson: written, progress, setProgress, source } = inPlay;
  const { addedSlides, skippedSlideIds } = progress;
  const lesson = useMemo(() => ({ slides: withAddedSlides(written.slides, addedSlides) }), [written, addedSlides]);
  const hasPages = source.zib.hasPowerup(BuiltInPowerupCode.UploadedFile);
  const focus = useReactive(() => lessonFocus.get(), [], "lessonFocus");
  // Points set for another section leave this lesson whole.
  const points = focus?.sectionId === source.section.sectionId ? focus.points : undefined;
  const { slides, isWhole } = useMemo(() => {
    const built = buildLessonSlides(lesson, { skippedIds: new Set(skippedSlideIds) }).slides;
    const asked = slidesAbout(points ?? [], built);
    if (asked.length > 0) return { slides: asked, isWhole: false };
    const all = hasPages && isFinished ? insertPdfCoverageSlides(built, [...taughtPagesByPart(built).keys()]) : built;
    return { slides: all, isWhole: true };
  }, [lesson, points, skippedSlideIds, hasPages, isFinished]);
  // Where nothing is found of what somebody wants to see, the lesson begins anew.
  const [shownKey, setShownKey] = useState(points ? undefined : progress.position?.slideId);
  // An undefined or vanished key gives -1 and so the first slide. With no slides at all, `slide`
  // is undefined.
  const index = Math.max(
    0,
    slides.findIndex((slide) => getLessonSlideKey(slide) === shownKey),
  );
  const slide = slides[index] as LessonSlide | undefined;
  const isLast = isWhole ? slide?.kind === "lesson-complete" : index === slides.length - 1;

  const select = (next: number) => {
    const key = slides[next] && getLessonSlideKey(slides[next]);
    if (!key) return;
    setShownKey(key);
    // Stored only for the whole lesson, so a visit to a few slides in focus doesn't move the place
    // where the student resumes.
    if (isWhole) setProgress((before) => ({ ...before, position: { slideId: key } }));
    page.current?.scrollTo({ top: 0 });
  };
  const insert: LessonAtHand["insert"] = (content, place) => {
    const made = makeAddedSlide(slides, place, { ...content, id: generateId(), madeAt: currentTimeMs() });
    const { added, key } = made;
    const position = place === index ? { slideId: key } : progress.position;
    setProgress((before) => ({ ...before, position, addedSlides: [...before.addedSlides, added] }));
    if (place === index) {
      // It has to be among the slides before it can be turned to.
      Tracker.flush();
      // A narrowed list need not hold the new slide, and a key that isn't found would show the
      // first one.
      lessonFocus.set(undefined);
      setShownKey(key);
    }
    return made.index;
  };
  /** Around the slide on screen. */
  const showWhole = () => {
    // The shown key may still be undefined while the first slide in focus is on screen. Setting it
    // here lets the whole lesson open at that slide and not at its beginning.
    setShownKey(slide && getLessonSlideKey(slide));
    lessonFocus.set(undefined);
  };
  const skip = (place: number) => {
    setProgress((before) => withSkipped(lesson, before, getLessonSlideKey(slides[place]), true));
    // `slides` is still the list with the skipped slide in it, so the following one is at index +
    // 1.
    if (place === index) select(index + 1);
  };
  // All keys go through one update, each step building on the one before.
  const restore = (keys: readonly string[]) =>
    setProgress((before) => keys.reduce((each, key) => withSkipped(lesson, each, key, false), before));
  return { slides, slide, index, isLast, isWhole, select, insert, showWhole, skip, restore };
}
