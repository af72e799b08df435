import type { LearnPdfSection, TopicProgressNode } from "#client/records/learning_source.ts";
import type { QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { citedBulletTextOf, getHeaderLevel, isHeader } from "../../plan/outline/outline_lines.ts";
import {
  buildTopicTree,
  bulletKeyOf,
  isUnderPath,
  listOutlineBullets,
  listTopics,
  topicTreeOf,
} from "../../plan/state/topic_tree.ts";
import { normalizeQuizGenerationOptions, type QuizRequestOptions } from "./quiz_options.ts";
import type { QuizScope } from "./topic_coverage.ts";

/** What the questions of a section are to be about. */
export interface QuizOutline {
  scope: QuizScope;
  /** Of the topics that are covered. */
  text: string;
  topics: TopicProgressNode[];
  /** Where it is not all of them, in words for the writer. */
  topicScopeInstruction?: string;
}

/** Who has begun a section goes on with what is left, if nobody says otherwise. */
export function withDefaultQuizCoverage(section: LearnPdfSection, options: QuizRequestOptions): QuizGenerationOptions {
  if (options.coverage) return normalizeQuizGenerationOptions(options);
  const masteries = listTopics(topicTreeOf(section), { withSkipped: true }).map(({ topic }) => topic.quiz_mastery);
  const isWhole =
    masteries.every((mastery) => mastery === "not_practiced") || masteries.every((mastery) => mastery === "got_right");
  return normalizeQuizGenerationOptions({ ...options, coverage: isWhole ? "all_topics" : "unfinished_only" });
}

/** With these bullets only. All of it when none of them is there. */
export function restrictSectionToFocusBullets(
  section: LearnPdfSection,
  keys: readonly string[] | undefined,
): LearnPdfSection {
  if (!keys?.length) return section;
  const wanted = new Set(keys);
  const outlineText = keepBullets(section.outlineText, (text) => wanted.has(bulletKeyOf(text)));
  return outlineText.length === 0
    ? section
    : { ...section, outlineText, topicProgressTree: buildTopicTree(outlineText) };
}

/** Nothing when all topics are skipped, or there are none. */
export function buildSectionQuizOutline(
  section: LearnPdfSection,
  coverage: QuizGenerationOptions["coverage"],
): QuizOutline | undefined {
  const tree = topicTreeOf(section);
  const all = listTopics(tree);
  const unfinished = all.filter(({ topic }) => topic.quiz_mastery !== "got_right");
  const onlyUnfinished = coverage === "unfinished_only";
  const chosen = onlyUnfinished && unfinished.length > 0 ? unfinished : all;
  const topicPaths = new Set(chosen.map(({ path }) => path));
  const isChosen = listOutlineBullets(section.outlineText).map(({ topicPath }) => isUnderPath(topicPath, topicPaths));
  let count = 0;
  const text = keepBullets(section.outlineText, () => isChosen[count++]!).join("\n");
  if (!text) return undefined;
  return {
    scope: { outlineText: section.outlineText, tree, topicPaths, onlyUnfinished },
    text,
    topics: chosen.map(({ topic }) => topic),
    ...(chosen.length < all.length && {
      topicScopeInstruction: `Ask only about these topics: ${chosen.map(({ topic }) => topic.title).join("; ")}`,
    }),
  };
}

/** The bullets that pass, below their headings. */
export function keepBullets(lines: readonly string[], isKept: (text: string) => boolean): string[] {
  const kept: string[] = [];
  let headers: string[] = [];
  for (const line of lines) {
    if (isHeader(line)) {
      const level = getHeaderLevel(line.trim());
      headers = [...headers.filter((header) => getHeaderLevel(header.trim()) < level), line];
      continue;
    }
    const text = citedBulletTextOf(line);
    if (!text || !isKept(text)) continue;
    kept.push(...headers, line);
    headers = [];
  }
  return kept;
}

/** How the bullets are found again after a restart. */
export function bulletKeysByNumber(outlineText: readonly string[]): Record<string, string> {
  return Object.fromEntries(listOutlineBullets(outlineText).map(({ number, text }) => [number, bulletKeyOf(text)]));
}

export function hasSameBullets(
  outlineText: readonly string[],
  keysByNumber: Readonly<Record<string, string>>,
): boolean {
  const [own, others] = [bulletKeysByNumber(outlineText), keysByNumber].map((keys) => new Set(Object.values(keys)));
  return own!.size === others!.size && [...own!].every((key) => others!.has(key));
}

/**
 * A quiz on some bullets of a section has an outline of its own, in which topics have other places. Answers where these stand in the
 * section: those of which no bullet belongs to anything else.
 */
export function pathsOfSameTopics(
  outlineText: readonly string[],
  outlineOfQuiz: readonly string[],
  pathsInQuiz: readonly string[],
): string[] {
  const meant = listOutlineBullets(outlineOfQuiz).filter(({ topicPath }) => pathsInQuiz.includes(topicPath));
  const keys = new Set(meant.map(({ text }) => bulletKeyOf(text)));
  const bullets = listOutlineBullets(outlineText).filter(({ topicPath }) => topicPath);
  const others = new Set(bullets.flatMap(({ text, topicPath }) => (keys.has(bulletKeyOf(text)) ? [] : topicPath)));
  return [...new Set(bullets.map(({ topicPath }) => topicPath))].filter((path) => !others.has(path));
}
