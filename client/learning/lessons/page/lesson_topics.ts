import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { getHeaderLevel, getLearnPdfOutlineBulletText, titleOfHeader } from "../../plan/outline/outline_lines.ts";
import { wordsOf } from "../../plan/source_text/words.ts";
import {
  bulletKeyOf,
  isUnderPath,
  listOutlineBullets,
  listOutlineLines,
  skippedBulletsOf,
} from "../../plan/state/topic_tree.ts";

/** A section that the student has learnt. */
export interface KnownSection {
  sectionId: string;
  title: string;
  outlineText: readonly string[];
}

/** Part of a section that can be left out of its lesson. */
export interface LessonTopic<Known extends KnownSection = KnownSection> {
  /** The title. A second one of the same name has that of the heading above it in front. */
  key: string;
  title: string;
  /** Of the section's outline. */
  lines: readonly string[];
  /** How much of it the plan leaves out, or other sections have taught. */
  coverage: "none" | "partly" | "known";
  /** Those that have. */
  sources: readonly Known[];
}

type Outlined = Pick<LearnPdfSection, "outlineText" | "topicProgressTree">;

/** The headings of the outline that have something of their own to say, or its bullets where it has no headings. */
export function buildLessonTopics<Known extends KnownSection>(
  section: Outlined,
  knownSections: readonly Known[] = [],
): LessonTopic<Known>[] {
  const { outlineText } = section;
  const skipped = skippedBulletsOf(section);
  const known = knownSections.map((each) => ({
    each,
    bullets: new Set(each.outlineText.flatMap(plainBullet)),
    words: each.outlineText.flatMap(wordsOfBullet),
  }));
  const hasHeadings = outlineText.some((line) => getHeaderLevel(line.trim()) > 0);
  const topics: { path: string[]; lines: string[]; bullets: { number: number; line: string }[] }[] = [];
  let path: string[] = [];
  let number = 0;
  for (const line of outlineText) {
    const level = getHeaderLevel(line.trim());
    const bullet = level === 0 ? getLearnPdfOutlineBulletText(line) : null;
    if (level > 0) path = [...path.slice(0, level - 1), titleOfHeader(line)];
    if (level > 0 || (!hasHeadings && bullet)) topics.push({ path: bullet ? [bullet] : path, lines: [], bullets: [] });
    topics.at(-1)?.lines.push(line);
    if (bullet) topics.at(-1)?.bullets.push({ number: ++number, line });
  }
  const keys = new Set<string>();
  return topics
    .filter(({ bullets }) => bullets.length > 0)
    .map((topic) => {
      const title = topic.path.at(-1)!;
      const key = keys.has(title) ? topic.path.slice(-2).join(" › ") : title;
      keys.add(key);
      const teaches = ({ bullets }: (typeof known)[number], line: string) =>
        plainBullet(line).some((each) => bullets.has(each));
      const isKnown = (bullet: (typeof topic.bullets)[number]) =>
        skipped.has(bullet.number) || known.some((taught) => teaches(taught, bullet.line));
      const count = topic.bullets.filter(isKnown).length;
      const sources = known
        .filter((taught) => topic.bullets.some(({ line }) => teaches(taught, line) || isLikeOneOf(line, taught.words)))
        .map(({ each }) => each);
      const coverage = count === 0 ? "none" : count === topic.bullets.length ? "known" : "partly";
      return { key, title, lines: topic.lines, coverage, sources };
    });
}

const SHARED = 0.8;

/** A model writes the same in other words each time. What means the opposite may have the same words, so it is not left out for that. */
function isLikeOneOf(line: string, others: readonly ReadonlySet<string>[]): boolean {
  const [words] = wordsOfBullet(line);
  if (!words) return false;
  return others.some((other) => {
    const shared = [...words].filter((word) => other.has(word)).length;
    return shared >= SHARED * Math.max(words.size, other.size);
  });
}

function wordsOfBullet(line: string): ReadonlySet<string>[] {
  const words = wordsOf(getLearnPdfOutlineBulletText(line) ?? "");
  return words.size > 0 ? [words] : [];
}

/** What the outline says of some topics, with their titles. */
export const linesOfTopics = ({ outlineText }: Outlined, paths: ReadonlySet<string>): string[] =>
  listOutlineLines(outlineText).flatMap(({ line, topicPath }) => (isUnderPath(topicPath, paths) ? line : []));

/** The lines of the topics that a lesson can leave out without losing any of `paths`. */
export function linesBesides(section: Outlined, paths: ReadonlySet<string>): string[] {
  const wanted = new Set(
    listOutlineBullets(section.outlineText).flatMap(({ text, topicPath }) =>
      isUnderPath(topicPath, paths) ? bulletKeyOf(text) : [],
    ),
  );
  const isWanted = (line: string) => wanted.has(bulletKeyOf(getLearnPdfOutlineBulletText(line) ?? ""));
  return buildLessonTopics(section).flatMap(({ lines }) => (lines.some(isWanted) ? [] : lines));
}

/** Without its signs. None for what is no bullet. */
function plainBullet(line: string): string[] {
  const bullet = getLearnPdfOutlineBulletText(line);
  const text = bullet
    ?.toLowerCase()
    .match(/[\p{L}\p{N}]+/gu)
    ?.join(" ");
  return text ? [text] : [];
}
