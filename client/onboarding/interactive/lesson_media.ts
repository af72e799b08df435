import { lessonVoice } from "#client/learning/lessons/needs.ts";
import { beatsOf } from "#client/learning/lessons/whiteboard/stops.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import type { SampleLesson } from "./sample_lessons.ts";

/** The voices keep only the last ones. */
const MOST_LINES = 8;
const AT_ONCE = 2;
const asked = new Set<string>();

/** Fetches the first words and the pictures of a lesson while the survey goes on, each once. */
export async function prefetchLessonMedia({
  lesson,
  pageImages,
}: Pick<SampleLesson, "lesson" | "pageImages">): Promise<void> {
  const isNew = (name: string) => !asked.has(name) && asked.add(name);
  for (const address of Object.values(pageImages).filter(isNew)) new Image().src = address;
  const { prepare } = lessonVoice();
  if (!prepare) return;
  const spoken = lesson.slides.flatMap((slide) => beatsOf(lesson, slide, true).map(({ say }) => say));
  const lines = spoken.slice(0, MOST_LINES).filter(isNew);
  // What is missing is made when its slide comes.
  await someAtOnce(AT_ONCE, lines, (line) => prepare(line, "no note").catch(() => {}));
}
