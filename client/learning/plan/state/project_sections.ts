import { startLearningCard } from "#client/cards/learning_plan/need_to_learn_queue.ts";
import {
  getLearningProjectDocumentGroups,
  type LearningProjectCard,
} from "#client/cards/learning_plan/project_cards.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { learningPlace } from "../../needs.ts";
import {
  findLearningSource,
  getLearnPdfSectionsInDocumentOrder,
  hasGeneratedLearnPdfContent,
  mergeLearnPdfState,
} from "./source_state.ts";

/** What is to be learnt for an exam, piece by piece: new cards of its documents, and sections of its sources. */

export interface LearningProjectSectionItem {
  id: string;
  documentZibId: string;
  title: string;
  isDone: boolean;
  /** One of these. */
  card?: LearningProjectCard;
  learnPdfSectionId?: string;
}

export interface LearningProjectSectionGroup {
  projectZibId: string;
  documentZib: ZibObject;
  /** From the project down to the document. */
  pathZibs: ZibObject[];
  title: string;
  relativePathTitle: string;
  sections: LearningProjectSectionItem[];
}

export async function buildLearningProjectSectionGroups(project: ZibObject): Promise<LearningProjectSectionGroup[]> {
  const documents = await getLearningProjectDocumentGroups(project, { includeLearnedCards: true });
  const groups = documents.map(
    ({ cards, ...group }): LearningProjectSectionGroup => ({
      ...group,
      sections: cards.map((card, index) => ({
        id: card.cardId,
        documentZibId: card.documentZibId,
        title: translate("Section {{number, number}}", { number: index + 1 }),
        isDone: card.isLearned,
        card,
      })),
    }),
  );
  for (const source of await getSourcesOfProject(project)) {
    const sections = await itemsOf(project, source);
    if (sections.length === 0) continue;
    const group = groups.find(({ documentZib }) => documentZib._id === source._id);
    if (group) group.sections.push(...sections);
    else {
      const title = titleOrUntitled(source);
      const place = { projectZibId: project._id, documentZib: source, pathZibs: [] };
      groups.push({ ...place, title, relativePathTitle: title, sections });
    }
  }
  return asInProject(project, groups);
}

/** Sources and documents with cards, mixed as one reads them. Those that belong to the project in other ways follow. */
async function asInProject(project: ZibObject, groups: readonly LearningProjectSectionGroup[]) {
  const graph = await getTinyGraphAsync(project.owner);
  const ids = groups.map(({ documentZib }) => documentZib._id);
  const ordered = await graph.getZibIdsInDocumentOrder(ids, project._id);
  const placeOf = ({ documentZib }: LearningProjectSectionGroup) => {
    const place = ordered.indexOf(documentZib._id);
    return place < 0 ? ordered.length : place;
  };
  return groups.toSorted((one, other) => placeOf(one) - placeOf(other));
}

/** Those that somebody wants to learn from. */
async function getSourcesOfProject(project: ZibObject): Promise<ZibObject[]> {
  const sources = await getAllSourcesOfProject(project);
  return sources.filter((source) => !source[ZibFieldKeys.LEARN_PDF_SKIP_LEARNING]);
}

/** Files and the like in the project, or in some documents, in the order in which they stand there. */
export async function getAllSourcesOfProject(
  project: ZibObject,
  documentIds: readonly string[] = [],
): Promise<ZibObject[]> {
  const graph = await getTinyGraphAsync(project.owner);
  const ids = await graph.getLearningProjectContentSourceZibIds(documentIds.length > 0 ? documentIds : [project._id]);
  const sources = await getZibCollection(project.owner).findManyAsync(ids);
  return sources.filter((source) => !source[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
}

/** Their ids stay when another section is left out. */
async function itemsOf(project: ZibObject, source: ZibObject): Promise<LearningProjectSectionItem[]> {
  const state = mergeLearnPdfState(source._id, source);
  if (!hasGeneratedLearnPdfContent(state)) return [];
  const sections = getLearnPdfSectionsInDocumentOrder(state, (await source.getLearningContent()).sections);
  return sections.flatMap((section, index) => {
    if (section.dontWantToLearn) return [];
    return {
      id: `${project._id}:${source._id}:learn-pdf:${index}`,
      documentZibId: source._id,
      title: section.title,
      isDone: section.progress.hasLearned,
      learnPdfSectionId: section.sectionId,
    };
  });
}

export const isLearningProjectSectionItemOpen = ({ isDone }: LearningProjectSectionItem): boolean => !isDone;

export async function openLearningProjectSectionItem(item: LearningProjectSectionItem): Promise<void> {
  if (!item.card) return learningPlace().open(item.documentZibId);
  // There is nothing left to learn of it. It stands in its notes.
  if (item.isDone) return (await findLearningSource(item.documentZibId))?.zoomIntoZib();
  startLearningCard(item.card);
}
