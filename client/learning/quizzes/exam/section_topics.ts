import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import {
  bulletKeyOf,
  getSkippedPaths,
  isUnderPath,
  listOutlineBullets,
  listTopics,
  type TopicEntry,
  topicTreeOf,
} from "../../plan/state/topic_tree.ts";

/** What a quiz has to know of the outline on which its questions were written. Nothing of it without a section. */
export interface QuizTopics {
  /** By the number of the bullet. */
  topicsByBullet: ReadonlyMap<number, TopicEntry>;
  skippedBullets: ReadonlySet<number>;
}

type OutlineOfExam = Pick<PracticeExam, "bulletKeysByNumber" | "sourceSectionIdByBulletNumber">;

/**
 * The bullets that questions cite are those of the outline on which they were written. It may have been a part of the section's, or
 * one of several sections: then the exam knows which bullets they are.
 */
export function quizTopicsOf(section: LearnPdfSection | undefined, exam: OutlineOfExam = {}): QuizTopics {
  if (!section) return { topicsByBullet: new Map(), skippedBullets: new Set() };
  const tree = topicTreeOf(section);
  const topics = new Map(listTopics(tree, { withSkipped: true }).map((entry) => [entry.path, entry]));
  const bullets = listOutlineBullets(section.outlineText);
  const { bulletKeysByNumber, sourceSectionIdByBulletNumber } = exam;
  const pathsByKey = new Map(bullets.map(({ text, topicPath }) => [bulletKeyOf(text), topicPath]));
  const isOfSection = (number: string) =>
    !sourceSectionIdByBulletNumber || sourceSectionIdByBulletNumber[number] === section.sectionId;
  const pathsByNumber = bulletKeysByNumber
    ? Object.entries(bulletKeysByNumber).flatMap(([number, key]): [number, string][] => {
        const path = isOfSection(number) ? pathsByKey.get(key) : undefined;
        return path === undefined ? [] : [[Number(number), path]];
      })
    : bullets.map(({ number, topicPath }): [number, string] => [number, topicPath]);
  const skipped = getSkippedPaths(tree);
  return {
    topicsByBullet: new Map(
      pathsByNumber.flatMap(([number, path]) => {
        const topic = topics.get(path);
        return topic ? [[number, topic]] : [];
      }),
    ),
    skippedBullets: new Set(pathsByNumber.flatMap(([number, path]) => (isUnderPath(path, skipped) ? number : []))),
  };
}

/** The same of a quiz on several sections, to be looked at only: paths have the section's id in front. */
export function quizTopicsOfSections(sections: readonly LearnPdfSection[], exam: OutlineOfExam): QuizTopics {
  const all = sections.map((section) => {
    const { skippedBullets, topicsByBullet } = quizTopicsOf(section, exam);
    const topics = new Map(
      [...new Set(topicsByBullet.values())].map((entry) => [
        entry,
        { ...entry, path: `${section.sectionId} ${entry.path}` },
      ]),
    );
    return {
      skippedBullets,
      topics: [...topicsByBullet].map(([bullet, entry]) => [bullet, topics.get(entry)!] as const),
    };
  });
  return {
    topicsByBullet: new Map(all.flatMap(({ topics }) => topics)),
    skippedBullets: new Set(all.flatMap(({ skippedBullets }) => [...skippedBullets])),
  };
}

/** What the question asks about, each topic once. */
export function topicsOfQuestion(
  { outlineBulletNumbers = [] }: PracticeExamQuestion,
  { topicsByBullet }: QuizTopics,
): TopicEntry[] {
  return [...new Set(outlineBulletNumbers.flatMap((bullet) => topicsByBullet.get(bullet) ?? []))];
}
