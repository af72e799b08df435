import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection, TopicMastery, TopicProgressNode } from "#client/records/learning_source.ts";
import { isGradeScore, isPassingScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { changeSection } from "../state/plan_sections.ts";
import { changeTopics, listOutlineBullets, topicTreeOf } from "../state/topic_tree.ts";

export interface AnsweredCard {
  /** Those of the outline that it was made of. */
  bulletNumbers: readonly number[];
  /** As it was answered last. */
  lastScore?: number;
}

/** After practice: what the answers to the cards of a section say about its topics. */
export async function updateFlashcardMastery(source: ZibObject, section: LearnPdfSection): Promise<void> {
  const deck = await getZibCollection(source.owner).findOneAsync(section.flashcardsDocZibId);
  if (!deck) return;
  const cards = await deck.allCardsInDeck({ onlyDueCards: false, includeNeedToLearnCards: true });
  // While they rest in a paused folder, what they have told stays.
  if (cards.length === 0) return;
  const answered = await Promise.all(
    cards.map(async (card): Promise<AnsweredCard> => {
      const numbers = (await card.getZibAsync())?.[ZibFieldKeys.LEARN_PDF_SOURCE_INFO]?.outlineBulletNumbers;
      const lastScore = card.history.findLast(({ score }) => isGradeScore(score))?.score;
      return { bulletNumbers: Array.isArray(numbers) ? numbers : [], lastScore };
    }),
  );
  if (!withCardMastery(section, answered)) return;
  await changeSection(source._id, section.sectionId, (old) => ({
    ...old,
    topicProgressTree: withCardMastery(old, answered) ?? old.topicProgressTree,
  }));
}

/**
 * A topic is mastered when all of its cards were answered rightly, and is not while one was forgotten last. One without cards goes with
 * the section. Nothing when that is how it stands.
 */
export function withCardMastery(
  section: Pick<LearnPdfSection, "outlineText" | "topicProgressTree">,
  cards: readonly AnsweredCard[],
): TopicProgressNode | undefined {
  const pathsByBullet = new Map(
    listOutlineBullets(section.outlineText).map(({ number, topicPath }) => [number, topicPath]),
  );
  const before = topicTreeOf(section);
  let isChanged = false;
  const tree = changeTopics(before, (topic, path) => {
    if (topic.subtopics.length > 0) return topic;
    const own = cards.filter(({ bulletNumbers }) => bulletNumbers.some((number) => pathsByBullet.get(number) === path));
    const flashcard_mastery = masteryOf(own.length > 0 ? own : cards);
    isChanged ||= flashcard_mastery !== topic.flashcard_mastery;
    return { ...topic, flashcard_mastery };
  });
  return isChanged ? tree : undefined;
}

function masteryOf(cards: readonly AnsweredCard[]): TopicMastery {
  if (cards.some(({ lastScore }) => lastScore !== undefined && !isPassingScore(lastScore))) return "got_wrong";
  return cards.length > 0 && cards.every(({ lastScore }) => lastScore !== undefined) ? "got_right" : "not_practiced";
}
