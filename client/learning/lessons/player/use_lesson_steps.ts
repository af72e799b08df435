/*
 * Moves the student through the slides that `useSlides` holds and records what has been read on
 * the way. `next` and `goOnTo` meet in `leave`, which writes the progress first and then either
 * selects a slide or runs `finish`. Two refs are handed out empty for the slide on screen to fill,
 * and `next` asks them before it leaves. `changeFormat` stands apart: it may move the student
 * before it stores the format.
 */
import { useRef } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey, getPracticeSlideKey, getReadSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { isDoneByReading } from "../slides/exercises.tsx";
import { findLessonResumePoint, nextIndex } from "./lesson_flow.ts";
import { type AnswerFieldInUse, type LessonInPlay, withCompleted } from "./lesson_in_play.tsx";
import { type LessonFormat, lessonPreferences } from "./lesson_settings.ts";
import { playLessonSound } from "./lesson_sounds.ts";
import type { useSlides } from "./use_slides.ts";

interface LessonOptions {
  format: LessonFormat;
  /** Told once, when the student has come to the end. */
  onEnded(): void;
  onClose(): void;
}

/** The ways through a lesson. Whoever leaves a slide has read it. */
export function useLessonSteps(
  { noteActivity, progress, setProgress }: LessonInPlay,
  { index, isLast, isWhole, select, slide, slides }: ReturnType<typeof useSlides>,
  { format, onClose, onEnded }: LessonOptions,
) {
  // Returns true when it has used the press itself, and `next` then stays on the slide. Unset or
  // false lets the student leave.
  const takeNext = useRef<(() => boolean) | undefined>(undefined);
  const answerField = useRef<AnswerFieldInUse | undefined>(undefined);
  const isFinishing = useRef(false);

  const finish = () => {
    if (isFinishing.current) return;
    // In a whole lesson the first call goes on to the end below, and a later one, with `ended`
    // set, closes. A narrowed list of slides closes at once and isn't recorded as ended.
    if (progress.ended || !isWhole) return onClose();
    isFinishing.current = true;
    setProgress((before) => ({ ...before, ended: true }));
    playLessonSound("lessonDone");
    onEnded();
    // A second press that was meant for the same end must not lead out of the lesson.
    requestAnimationFrame(() =>
      setTimeout(() => {
        isFinishing.current = false;
      }),
    );
  };
  const leave = (left: LessonSlide, to: number) => {
    noteActivity();
    const key = getLessonSlideKey(left);
    setProgress(withCompleted(getReadSlideKey(key)));
    if (isDoneByReading(left)) setProgress(withCompleted(getPracticeSlideKey(key)));
    if (isLast) finish();
    else select(to);
  };
  return {
    ...{ answerField, takeNext },
    next(): void {
      const answer = answerField.current;
      // One that is being judged stays on screen until it has its result.
      if (answer?.value.trim()) answer.check();
      else if (slide && !takeNext.current?.()) leave(slide, nextIndex(slides, progress, index));
    },
    // On the first slide this asks for index -1, which `select` ignores.
    back: () => select(index - 1),
    goOnTo(blockId: string): void {
      // An unknown block gives -1, and the student goes to the following slide instead.
      const to = slides.findIndex((each) => each.blockId === blockId);
      if (slide) leave(slide, to < 0 ? index + 1 : to);
    },
    async changeFormat(chosen: LessonFormat): Promise<void> {
      if (chosen === "whiteboard" && format !== chosen && slide?.kind !== "intro") {
        const place = await askWhereToStart(slides, findLessonResumePoint(slides, progress, 0), index);
        if (place !== index) select(place);
      }
      // Waits for the answer to the question above. Staying on the slide still changes the format.
      lessonPreferences.set("format", chosen);
    },
  };
}

/** The whiteboard teaches in order. Who has jumped ahead may want to go back first. */
async function askWhereToStart(
  slides: readonly LessonSlide[],
  { resumeIndex, unfinishedIndex }: ReturnType<typeof findLessonResumePoint>,
  index: number,
): Promise<number> {
  const target = slides[resumeIndex] as LessonSlide | undefined;
  // With the resume point at 2 and the unfinished slide at 5, a student on 3 is on the way and
  // isn't asked. From 7 they are offered the way back to 2, from 1 the way forward to it.
  if (!target || unfinishedIndex === undefined || (index >= resumeIndex && index <= unfinishedIndex)) return index;
  const title = plainTextOf(target.title, true);
  const isBefore = resumeIndex < index;
  const isAccepted = await confirmUser(
    isBefore
      ? translate(
          "You skipped over parts of this lesson that are not done yet. Go back and learn it all from there, or stay on this slide?",
        )
      : translate("The lesson picks up further on. Go there, or stay on this slide?"),
    {
      title: translate("Where should the whiteboard start?"),
      acceptButtonLabel: isBefore
        ? translate("Go back to “{{title}}”", { title })
        : translate("Go to “{{title}}”", { title }),
      cancelButtonLabel: translate("Stay on this slide"),
    },
  );
  return isAccepted ? resumeIndex : index;
}
