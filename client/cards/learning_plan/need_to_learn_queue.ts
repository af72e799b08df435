import { pages } from "#client/model/decks/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { getLearnNewSessionCapForExam } from "./exam_content.ts";
import { getLearningProjectDocumentGroups, type LearningProjectCard } from "./project_cards.ts";

/** Learning the new cards of one document for an exam. The address has all of it, so the page can be loaded anew. */
export interface NeedToLearnQueue {
  documentId: string;
  /** The document itself, where it is what the exam is on. */
  examId: string;
  order?: "in_order" | "shuffled";
  /** Only these. */
  cardIds?: readonly string[];
}

export function goToNeedToLearnQueue({ cardIds, documentId, examId, order = "in_order" }: NeedToLearnQueue): void {
  const query = cardIds && cardIds.length > 0 ? { cards: cardIds.join(",") } : undefined;
  pages().open("NeedToLearnQueue", { documentId, examId, order }, query);
}

/** Shows first what is to be learnt in a folder. */
export const goToNeedToLearnSelector = (folderId: string): void => pages().open("NeedToLearnSelector", { folderId });

export const startLearningCard = ({ cardId, documentZibId, projectZibId }: LearningProjectCard): void =>
  goToNeedToLearnQueue({ documentId: documentZibId, examId: projectZibId, cardIds: [cardId] });

/**
 * The ids of its cards, as they stand in the document. A whole document asks no more than the exam's plan has left today;
 * once that is done, it asks the rest.
 */
export async function getNeedToLearnQueueCards(
  knowledgeBaseId: string,
  { cardIds, documentId, examId }: NeedToLearnQueue,
): Promise<{ cardIds: string[]; hasMore: boolean }> {
  const [document, exam] = await Promise.all(
    [documentId, examId].map((id) => getZibCollection(knowledgeBaseId).findOneAsync(id)),
  );
  if (!document) return { cardIds: [], hasMore: false };
  const groups = await getLearningProjectDocumentGroups(exam ?? document, { includeLearnedCards: true });
  const unlearned = (groups.find(({ documentZib }) => documentZib._id === documentId)?.cards ?? [])
    .filter((card) => !card.isLearned && (cardIds?.includes(card.cardId) ?? true))
    .map((card) => card.cardId);
  const isCapped = !cardIds && exam && unlearned.length > 0;
  const precomputedAllCards = groups.flatMap(({ cards }) => cards);
  const cap = isCapped ? await getLearnNewSessionCapForExam(exam, { precomputedAllCards }) : undefined;
  const asked = unlearned.slice(0, cap);
  return { cardIds: asked, hasMore: asked.length < unlearned.length };
}
