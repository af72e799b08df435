import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CheckOf } from "#client/records/lessons/lesson_check.ts";
import { quizCheckFor } from "#client/records/lessons/quiz_checks.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { learnPdfPageGetSectionById } from "../../plan/state/plan_sections.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";

/** What the lesson that has left this card can ask with options. Nothing once that lesson is another one. */
export async function findExtraCheck(question: ZibObject): Promise<CheckOf<"multiple_choice"> | undefined> {
  const { sectionId, nodeId = "" } = question[ZibFieldKeys.INTERACTIVE_LEARN_SAVED_CARD] ?? {};
  const source = sectionId && (await findSource(question, sectionId));
  if (!source) return undefined;
  const { completed } = await Tracker.nonreactive(() => InteractiveLearnLessonStorage.open(source, sectionId));
  if (!completed || !nodeId.startsWith(`question:${completed.generationId}:`)) return undefined;
  const text = question.getKeyAsString();
  const answer = richTextToString(question.value);
  // The card may have the name of its topic in front, as in "Nucleus: What does it hold?".
  const [, unnamed] = /^.*?: (.+)$/s.exec(text) ?? [];
  return (
    quizCheckFor(completed, { question: text, answer }) ??
    (unnamed ? quizCheckFor(completed, { question: unnamed, answer }) : undefined)
  );
}

/** The deck of a section stands below its source, or below the notes on it. */
async function findSource(question: ZibObject, sectionId: string): Promise<ZibObject | undefined> {
  for (const above of (await question.getAncestorsAsync()).toReversed()) {
    for (const source of [above, ...(await above.getSourcesAsync())]) {
      if (await learnPdfPageGetSectionById(source._id, sectionId)) return source;
    }
  }
  return undefined;
}
