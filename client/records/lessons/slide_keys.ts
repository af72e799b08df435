import type { LessonSlide } from "./lesson.ts";
import { questionOf } from "./lesson_check.ts";

/** Names a slide within its lesson, the same as long as it is not made anew. */
export function getLessonSlideKey({ kind, blockId, section, title }: LessonSlide): string {
  return `${kind}:${blockId ?? `${section ?? ""}:${title}`}`;
}

/** Questions of these kinds may read alike and ask for something else. */
const toldApartByContent = new Set(["classify_examples", "application_response", "arrange_steps", "language_practice"]);

/** Under which a question counts as answered: another question at its place is open again. */
export function getLessonCheckKey({ title, check }: LessonSlide): string {
  const key = `check:${title}::${check ? questionOf(check) : ""}`;
  return check && toldApartByContent.has(check.type) ? `${key}::${JSON.stringify(check)}` : key;
}

export const getPracticeSlideKey = (slideKey: string): string => `practice:${slideKey}`;
export const getReadSlideKey = (slideKey: string): string => `read:${slideKey}`;

/** What stands in the progress once the slide is done. */
export function getCompletionKey(slide: LessonSlide): string {
  return slide.kind === "check" ? getLessonCheckKey(slide) : getPracticeSlideKey(getLessonSlideKey(slide));
}

/** Names what is chosen for the slide's idea, such as whether it becomes cards. */
export function getLessonSlideIdeaId({ inlineCardData, blockId, title }: LessonSlide): string {
  return inlineCardData?.idea?.id ?? blockId ?? title;
}

/** Slides that ask for something. Only they decide where a lesson goes on. */
const practiceKinds = new Set(["check", "repeat-back", "inline-card", "image-occlusion", "inline-card-review"]);
export const isPracticeSlide = ({ kind }: LessonSlide): boolean => practiceKinds.has(kind);
