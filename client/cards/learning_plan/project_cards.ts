import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CardFields } from "#client/records/card_fields.ts";
import { U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import { isPassingScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { Cards } from "../card/card_collection.ts";
import { getStartOfDay } from "../learning_days.ts";

/** An exam is a learning project: it has cards that were made to be learnt first, before they are practised. */

export interface LearningProjectCard {
  cardId: string;
  projectZibId: string;
  /** The document that the card belongs to. */
  documentZibId: string;
  isLearned: boolean;
  /** The midnight of that learning day, where learned cards were asked for. */
  learnedOn?: Date;
}

export interface LearningProjectDocumentGroup {
  projectZibId: string;
  documentZib: ZibObject;
  /** From the project down to the document. */
  pathZibs: ZibObject[];
  title: string;
  relativePathTitle: string;
  cards: LearningProjectCard[];
}

export interface LearningProjectOptions {
  /** Only what lies in it. */
  contentRoot?: ZibObject;
  includeLearnedCards?: boolean;
}

/** The documents of a project that hold such cards, in the order of the graph index. */
export async function getLearningProjectDocumentGroups(
  project: ZibObject,
  { contentRoot = project, includeLearnedCards = false }: LearningProjectOptions = {},
): Promise<LearningProjectDocumentGroup[]> {
  const graph = await getTinyGraphAsync(project.owner);
  const { documents } = await graph.getLearningProjectDocuments(contentRoot._id);
  const zibIds = new Set(documents.flatMap(({ documentZibId, pathZibIds }) => [documentZibId, ...pathZibIds]));
  const zibs = await getZibCollection(project.owner).findManyAsync([...zibIds]);
  const zibById = new Map(zibs.map((zib) => [zib._id, zib]));
  const groups = documents.flatMap(({ documentZibId, pathZibIds, cards }): LearningProjectDocumentGroup[] => {
    const documentZib = zibById.get(documentZibId);
    const wanted = cards.filter((card) => includeLearnedCards || !card.isLearned);
    if (!documentZib || wanted.length === 0) return [];
    const pathZibs = pathZibIds.flatMap((id) => zibById.get(id) ?? []);
    const title = titleOrUntitled(documentZib);
    return [
      {
        projectZibId: project._id,
        documentZib,
        pathZibs,
        title,
        relativePathTitle: pathZibs.map(titleOrUntitled).join(" / ") || title,
        cards: wanted.map((card) => ({ ...card, projectZibId: project._id, documentZibId })),
      },
    ];
  });
  if (includeLearnedCards) await fillLearnedAt(project.owner, groups);
  return groups;
}

/** An exam that covers documents has their cards: they are part of its deck. */
export async function getLearningProjectCards(
  project: ZibObject,
  options?: LearningProjectOptions,
): Promise<LearningProjectCard[]> {
  return (await getLearningProjectDocumentGroups(project, options)).flatMap(({ cards }) => cards);
}

export async function hasMoreToLearn(project: ZibObject): Promise<boolean> {
  return (await getLearningProjectDocumentGroups(project)).length > 0;
}

async function fillLearnedAt(owner: string, groups: readonly LearningProjectDocumentGroup[]): Promise<void> {
  const learned = groups.flatMap(({ cards }) => cards.filter((card) => card.isLearned));
  const documents = await Cards(owner).findManyAsync(learned.map(({ cardId }) => cardId));
  const learnedAtById = new Map(documents.map((card) => [card._id, learnedAtOf(card)]));
  for (const card of learned) {
    const learnedAt = learnedAtById.get(card.cardId);
    if (learnedAt) card.learnedOn = getStartOfDay(learnedAt, owner);
  }
}

/** The first answer that was right, or that a lesson asked for. */
function learnedAtOf(card: CardFields): number | undefined {
  const history = (card.h ?? []).filter(({ score }) => score !== RepetitionScore.RESET);
  const isLearning = ({ metadata, score }: (typeof history)[number]) =>
    isPassingScore(score) || (!!metadata && "lessonReviewRepetitionId" in metadata);
  const first = history.find(isLearning) ?? history[0];
  return first?.date ?? card.lastRepetitionTime ?? card[U_LAST_UPDATE_TIME];
}
