import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import {
  listOutlineBullets,
  listTopics,
  skippedBulletsOf,
  type TopicEntry,
  topicTreeOf,
} from "../../state/topic_tree.ts";

/** What a quiz has to know of the outline on which its questions were written. Nothing of it without a section. */
export interface QuizTopics {
  /** By the number of the bullet. */
  topicsByBullet: ReadonlyMap<number, TopicEntry>;
  skippedBullets: ReadonlySet<number>;
}

export function quizTopicsOf(section: LearnPdfSection | undefined): QuizTopics {
  if (!section) return { topicsByBullet: new Map(), skippedBullets: new Set() };
  const topics = new Map(listTopics(topicTreeOf(section), { withSkipped: true }).map((entry) => [entry.path, entry]));
  const topicsByBullet = new Map(
    listOutlineBullets(section.outlineText).flatMap(({ number, topicPath }) => {
      const topic = topics.get(topicPath);
      return topic ? [[number, topic]] : [];
    }),
  );
  return { topicsByBullet, skippedBullets: skippedBulletsOf(section) };
}

/** What the question asks about, each topic once. */
export function topicsOfQuestion(
  { outlineBulletNumbers = [] }: PracticeExamQuestion,
  { topicsByBullet }: QuizTopics,
): TopicEntry[] {
  return [...new Set(outlineBulletNumbers.flatMap((bullet) => topicsByBullet.get(bullet) ?? []))];
}
