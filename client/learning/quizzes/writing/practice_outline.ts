import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { getLearnPdfOutlineBulletText, isHeader } from "../../plan/outline/outline_lines.ts";
import { bulletKeyOf } from "../../plan/state/topic_tree.ts";
import { buildSectionQuizOutline, keepBullets } from "./quiz_outline.ts";

/** A bullet with where it comes from: quizzes on a whole source mix those of all sections. */
interface PracticeBullet {
  line: string;
  pageNumbers: readonly number[];
  sectionId: string;
}

const TITLE = "# Practice Quiz";
const MOST_BULLETS = 25;

/** From every part of the source some, unless the user has said what it is to be about. */
export function chooseBullets(
  sections: readonly LearnPdfSection[],
  { coverage, selectedQuestionCount = 0, topicFocusText }: QuizGenerationOptions,
  focusBulletKeys: readonly string[] = [],
): PracticeBullet[] {
  const focus = new Set(focusBulletKeys);
  const all = sections.flatMap((section) => {
    const lines = buildSectionQuizOutline(section, coverage)?.text.split("\n") ?? [];
    return keepBullets(lines, () => true)
      .filter((line) => !isHeader(line))
      .map((line) => ({ line, pageNumbers: section.pageNumbers ?? [], sectionId: section.sectionId }));
  });
  const focused = all.filter(({ line }) => focus.has(bulletKeyOf(getLearnPdfOutlineBulletText(line) ?? "")));
  const candidates = focused.length > 0 ? focused : all;
  const most = Math.max(selectedQuestionCount, MOST_BULLETS);
  if (topicFocusText || candidates.length <= most) return candidates;
  return Array.from({ length: most }, (_, n) => candidates[Math.floor((n * candidates.length) / most)]!);
}

/** Their outline, and what is known of each bullet by its number there. */
export function practiceOutlineOf(bullets: readonly PracticeBullet[]) {
  return {
    outlineText: [TITLE, ...bullets.map(({ line }) => line.trim())],
    pagesByBullet: new Map(bullets.map(({ pageNumbers }, n) => [n + 1, [...pageNumbers]])),
    sectionIdByBullet: new Map(bullets.map(({ sectionId }, n) => [n + 1, sectionId])),
  };
}

/** The lines of an outline that was quizzed before, by the keys of its bullets. Nothing when one is gone. */
export function linesOfBulletKeys(
  sections: readonly LearnPdfSection[],
  keysByNumber: Readonly<Record<string, string>>,
  isPracticeQuiz: boolean,
): string[] | undefined {
  const wanted = new Set(Object.values(keysByNumber));
  const lines = sections.flatMap(({ outlineText }) =>
    keepBullets(outlineText, (text) => wanted.has(bulletKeyOf(text))),
  );
  if (!isPracticeQuiz) return lines;
  const linesByKey = new Map<string, string>();
  for (const line of lines) {
    const key = isHeader(line) ? "" : bulletKeyOf(getLearnPdfOutlineBulletText(line) ?? "");
    if (key && !linesByKey.has(key)) linesByKey.set(key, line.trim());
  }
  const numbers = Object.keys(keysByNumber).sort((one, other) => Number(one) - Number(other));
  const ordered = numbers.map((number) => linesByKey.get(keysByNumber[number]!));
  return ordered.every((line) => line !== undefined) ? [TITLE, ...ordered] : undefined;
}
