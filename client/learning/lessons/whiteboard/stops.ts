import type { InteractiveLearnLesson, LessonSlide } from "#client/records/lessons/lesson.ts";
import {
  getCompletionKey,
  getLessonSlideKey,
  getPracticeSlideKey,
  getReadSlideKey,
} from "#client/records/lessons/slide_keys.ts";
import type { VideoScript, WhiteboardBeat } from "#client/records/lessons/whiteboard_script.ts";

/** Slides that stand on one board: what is taught, and the questions about it. */
export interface LessonStop {
  /** Of the slide that is drawn. */
  index: number;
  memberIndexes: readonly number[];
}

export function stopsOf(slides: readonly LessonSlide[]): LessonStop[] {
  const stops: { index: number; memberIndexes: number[] }[] = [];
  for (const [index, { kind }] of slides.entries()) {
    const last = stops.at(-1);
    if (kind === "check" && last && slides[last.index].kind === "inline-card") last.memberIndexes.push(index);
    else stops.push({ index, memberIndexes: [index] });
  }
  return stops;
}

const exercises = new Set(["inline-card", "check", "repeat-back", "image-occlusion"]);

export function isLessonStopDone(
  { index, memberIndexes }: LessonStop,
  slides: readonly LessonSlide[],
  completed: ReadonlySet<string>,
  skipped: ReadonlySet<string> = new Set(),
): boolean {
  if (skipped.has(getLessonSlideKey(slides[index]))) return true;
  const members = memberIndexes.map((member) => slides[member]);
  const reviews = members.filter(({ kind }) => kind === "inline-card-review");
  if (reviews.length > 0) return reviews.every((slide) => completed.has(getPracticeSlideKey(getLessonSlideKey(slide))));
  const asked = members.filter(({ kind }) => exercises.has(kind));
  if (asked.length === 0) return completed.has(getReadSlideKey(getLessonSlideKey(slides[index])));
  return asked.every((slide) => skipped.has(getLessonSlideKey(slide)) || completed.has(getCompletionKey(slide)));
}

/** What the backend has written for the slide. A script that was asked for again counts first. */
export function videoScriptOf(lesson: InteractiveLearnLesson, { blockId = "" }: LessonSlide): VideoScript | undefined {
  return lesson.requestedVideoScriptsBySlideId[blockId] ?? lesson.videoScriptsBySlideId[blockId];
}

/** Nobody writes on at what was begun when the lesson's run ended. */
export const hasVideoFailed = (script: VideoScript | undefined, isFinished: boolean): boolean =>
  script !== undefined &&
  (script.status === "error" || (isFinished && script.status !== "done" && script.beats.length === 0));

/** Of an example that is worked through: what stands in the place of a video that nobody makes, or could make. */
export function summaryForVideo(
  lesson: InteractiveLearnLesson,
  slide: LessonSlide,
  isFinished: boolean,
): string | undefined {
  const { summary, writtenOnServer } = slide.inlineCardData?.workedExampleVideo ?? {};
  const script = videoScriptOf(lesson, slide);
  if (!summary || (script && script.beats.length > 0)) return undefined;
  return isFinished || writtenOnServer === false || script?.status === "error" ? summary : undefined;
}

/** What the tutor says and draws on the slide: without a script of its own, its text. */
export function beatsOf(
  lesson: InteractiveLearnLesson,
  slide: LessonSlide,
  isFinished: boolean,
): readonly WhiteboardBeat[] {
  const script = videoScriptOf(lesson, slide);
  if (script && script.beats.length > 0) return script.beats;
  const summary = plainText(summaryForVideo(lesson, slide, isFinished) ?? "");
  return [...beatsOfText(slide), ...(summary ? [{ say: summary, actions: [writeAtOnce(summary)] }] : [])];
}

const writeAtOnce = (text: string) => ({ action: { type: "write", text }, at: "", source: "the slide" });

function beatsOfText(slide: LessonSlide): WhiteboardBeat[] {
  const say = plainText(slide.markdown);
  if (!say) return [];
  const write = writeAtOnce(say);
  if (!slide.svg) return [{ say, actions: [write] }];
  const figure = { action: { type: "show", ids: ["figure"] }, at: "", source: "the slide" };
  const mentions = say.split(/(?<=[.!?])\s+/).map((sentence) => ({
    action: { type: "mention", text: sentence },
    at: sentence.split(" ").slice(0, 6).join(" "),
    source: "the slide",
  }));
  return [{ say, actions: [write, figure, ...mentions] }];
}

const plainText = (markdown: string) =>
  markdown
    .replace(/<\/?[a-z][^<>]*>/gi, "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    // A voice pauses between the points of a list.
    .replace(/([^\s.!?:;,])[^\S\n]*\n(?=\s*(?:\n|[-*+]\s|\d+\.\s))/g, "$1.\n")
    .replace(/^\s*(?:[#>]+|[-*+]|\d+\.)\s+/gm, "")
    // Those within a formula or a word are no signs of Markdown: "$x_1$", "2*3".
    .replace(/(\$[^$\n]+\$)|`+|[*_]{2,}|(?<!\w)[*_](?=\S)|(?<=\S)[*_](?!\w)/g, "$1")
    .replace(/\s+/g, " ")
    .trim();
