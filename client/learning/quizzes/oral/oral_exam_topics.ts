/*
 * Links oral exams with the topics of a study plan in both directions: which bullets belong to
 * topics left out, and how graded answers change a topic's mastery. Both sides meet in the key
 * that `bulletKeyOf` makes from a bullet's text. `withOralAnswers` only computes the new section,
 * and `changeSection` is what applies it.
 */
import type { LearnPdfSection, TopicMastery } from "#client/records/learning_source.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { changeSection, learnPdfPageGetSectionsInOrder } from "../../plan/state/plan_sections.ts";
import {
  bulletKeyOf,
  changeTopics,
  listOutlineBullets,
  skippedBulletsOf,
  topicTreeOf,
} from "../../plan/state/topic_tree.ts";
import type { AskedOralQuestion, OralExamGrade, OralExamMaterial } from "./oral_exam_calls.ts";

type Verdict = OralExamGrade["questions"][number]["verdict"];

/** What is half known stays as it was. */
const masteryOf: Record<Verdict, TopicMastery | undefined> = {
  strong: "got_right",
  partial: undefined,
  weak: "got_wrong",
};

/** The keys of the bullets of all topics that are left out now. */
export async function findUnwantedBullets({ sources }: Pick<OralExamMaterial, "sources">): Promise<Set<string>> {
  const sections = await Promise.all(sources.map(({ _id }) => learnPdfPageGetSectionsInOrder(_id)));
  return new Set(
    sections.flatMap((ofSource = []) =>
      ofSource.flatMap((section) => {
        // Holds bullet numbers of this one outline, so they are turned into keys before the
        // sections are merged.
        const skipped = skippedBulletsOf(section);
        return listOutlineBullets(section.outlineText).flatMap(({ number, text }) =>
          skipped.has(number) ? bulletKeyOf(text) : [],
        );
      }),
    ),
  );
}

/** The topics of the sections learn how the exam went, as from a quiz. */
export async function takeOralExamIntoTopics(
  { sections }: Pick<OralExamMaterial, "sections">,
  questions: readonly AskedOralQuestion[],
  grade: OralExamGrade,
): Promise<void> {
  for (const { sectionId, sourceId } of sections) {
    await changeSection(sourceId, sectionId, (section) => withOralAnswers(section, questions, grade, currentTimeMs()));
  }
}

/** One weak answer is enough for a topic to come again. */
export function withOralAnswers(
  section: LearnPdfSection,
  questions: readonly Pick<AskedOralQuestion, "bulletKeys">[],
  grade: Pick<OralExamGrade, "questions">,
  now: number,
): LearnPdfSection {
  // Keys of bullets in other sections are not found here and count for nothing.
  const pathByKey = new Map(
    listOutlineBullets(section.outlineText).map(({ text, topicPath }) => [bulletKeyOf(text), topicPath]),
  );
  const counts = new Map<string, { right: number; wrong: number }>();
  for (const { index, verdict } of grade.questions) {
    const mastery = masteryOf[verdict];
    if (!mastery) continue;
    // The grade counts questions from 1: index 1 reads `questions[0]`.
    const keys = questions[index - 1]?.bulletKeys ?? [];
    // A question on two bullets of one topic counts once for it.
    for (const path of new Set(keys.flatMap((key) => pathByKey.get(key) ?? []))) {
      const count = counts.get(path) ?? { right: 0, wrong: 0 };
      count[mastery === "got_right" ? "right" : "wrong"]++;
      counts.set(path, count);
    }
  }
  if (counts.size === 0) return section;
  const topicProgressTree = changeTopics(topicTreeOf(section), (topic, path) => {
    const count = counts.get(path);
    if (!count) return topic;
    // Two strong answers and one weak give right 2, wrong 1, and so "got_wrong".
    const quiz_mastery = count.wrong > 0 ? "got_wrong" : "got_right";
    return { ...topic, quiz_mastery, quiz_history: [...topic.quiz_history, { at: now, ...count }] };
  });
  return { ...section, topicProgressTree };
}
