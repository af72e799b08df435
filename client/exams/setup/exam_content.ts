import { atNextDayStartHour, getStartOfDay } from "#client/cards/learning_days.ts";
import { takesNoNotes } from "#client/model/documents/sources.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { nameToPublish } from "#client/model/zib/shared_text.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

/** An exam can be on some documents of a folder. Then it is a deck of its own, with these as its sources. */

export interface ExamDocument {
  id: string;
  title: string;
  cards: number;
  /** Of a lecture: its documents. */
  materialIds?: readonly string[];
}

/** All cards, those without an answer, and those due before today. */
export interface ExamCards {
  allCards: number;
  newCards: number;
  overdueCards: number;
}

/** What somebody who sets up an exam can choose from, with the cards of the deck. */
export interface ExamContent extends ExamCards {
  documents: readonly ExamDocument[];
  lectures: readonly ExamDocument[];
  /** Of an exam on some documents. */
  sourceIds: readonly string[];
}

export async function findExamContent(deck: ZibObject): Promise<ExamContent> {
  const isCollection = deck.isExamCollectionOfDocuments();
  const folder = isCollection ? ((await deck.parentZibAsync()) ?? deck) : deck;
  const [content, sources, cards] = await Promise.all([
    findExamDocuments(folder),
    isCollection ? deck.getSourcesAsync() : [],
    countCardsFor([deck]),
  ]);
  return { ...content, ...cards, sourceIds: sources.map(({ _id }) => _id) };
}

export async function countCardsFor(decks: readonly ZibObject[]): Promise<ExamCards> {
  const start = atNextDayStartHour(getStartOfDay()).getTime();
  const sumOf = async (options: Parameters<ZibObject["allCramItemsCount"]>[0]) =>
    (await Promise.all(decks.map((deck) => deck.allCramItemsCount(options)))).reduce((sum, count) => sum + count, 0);
  const [allCards, practisedCards, overdueCards] = await Promise.all([
    sumOf({ onlyDueCards: false }),
    sumOf({ onlyDueCards: false, ignoreNewCards: true }),
    sumOf({ queueCutoffDate: start, nowSeconds: start / 1000, ignoreNewCards: true }),
  ]);
  return { allCards, newCards: allCards - practisedCards, overdueCards };
}

/** Those that lie in the folder. Documents without cards are of no use; lectures and files may get theirs later. */
async function findExamDocuments(folder: ZibObject): Promise<Pick<ExamContent, "documents" | "lectures">> {
  await folder.getTinyGraphAsync();
  const children = await getZibCollection(folder.owner).findManyFromNumberIdsAsync(folder.childrenZibNumberIds());
  const { Lecture } = BuiltInPowerupCode;
  const isLecture = (zib: ZibObject) => zib.hasPowerup(Lecture);
  const describe = async (zib: ZibObject): Promise<ExamDocument> => ({
    id: zib._id,
    title: titleOrUntitled(zib),
    cards: await zib.allCramItemsCount({ onlyDueCards: false, includeNeedToLearnCards: true }),
  });
  const candidates = children.filter((zib) => zib.isTaggedAsDocument() && !zib.isExamCollectionOfDocuments());
  const arePassed = await Promise.all(candidates.map((zib) => isPassedExamOn(folder, zib)));
  const documents = candidates.filter((_, place) => !arePassed[place]);
  const files = new Set(documents.flatMap((zib) => (zib.isLearningSourceFile() ? zib._id : [])));
  const [described, lectures] = await Promise.all([
    Promise.all(documents.filter((zib) => !isLecture(zib)).map(describe)),
    Promise.all(
      children.filter(isLecture).map(async (zib) => ({
        ...(await describe(zib)),
        materialIds: zib.getPowerupPropertyReferencedZibIds(Lecture, PowerupSlotCodes.Lecture.Materials),
      })),
    ),
  ]);
  // Those of a lecture are chosen with it.
  for (const id of lectures.flatMap(({ materialIds }) => materialIds)) files.delete(id);
  return { documents: described.filter(({ cards, id }) => cards > 0 || files.has(id)), lectures };
}

/** An exam on some documents that is over is only an empty deck, with these as its sources. A quiz may have cards of its own. */
async function isPassedExamOn(folder: ZibObject, zib: ZibObject): Promise<boolean> {
  const isEmpty = takesNoNotes(zib) && zib.childrenZibNumberIds().length === 0;
  const sources = isEmpty ? await zib.getSourcesAsync() : [];
  return sources.length > 0 && sources.every(({ parent }) => parent === folder._id);
}

/** Lectures stand for their materials too. */
export function sourceIdsOf(chosenIds: readonly string[], lectures: readonly ExamDocument[]): string[] {
  return [
    ...new Set(chosenIds.flatMap((id) => [id, ...(lectures.find((lecture) => lecture.id === id)?.materialIds ?? [])])),
  ];
}

/** The other way round: what stands as chosen for an exam on these sources. */
export function chosenIdsOf(sourceIds: readonly string[], lectures: readonly ExamDocument[]): string[] {
  const chosen = lectures.filter(({ id }) => sourceIds.includes(id));
  const materialIds = chosen.flatMap((lecture) => lecture.materialIds ?? []);
  return sourceIds.filter((id) => !materialIds.includes(id));
}

/**
 * What an exam is called unless the user has a better name. As plain words it may go to AI: names of private notes would no longer be known
 * as such.
 */
export function defaultExamName(folder: ZibObject, isOnSomeDocuments: boolean): string {
  const folderName = nameToPublish(folder).trim();
  const exams = [folder, ...folder.childrenZibLazy()].filter((zib) => zib.getExamDate()).length;
  const name = isOnSomeDocuments
    ? translate("{{folderName}} Exam {{examNumber, number}}", { folderName, examNumber: exams + 1 })
    : exams === 0
      ? translate("{{folderName}} Final Exam", { folderName })
      : translate("{{folderName}} Exam", { folderName });
  return name.trim();
}

/** Only once the user has confirmed: an exam that is given up leaves nothing behind. */
export async function createExamCollectionDeck(
  folder: ZibObject,
  name: string,
  sourceIds: readonly string[],
): Promise<ZibObject> {
  const sources = await getZibCollection(folder.owner).findManyAsync([...sourceIds]);
  const reason = "examSchedulerCreateCollectionDeckOnConfirm";
  const deck = await writeGuarantee(reason, { pauseUndoRedo: true }, async () => {
    const created = await createChildZib(folder, { key: [name] });
    await created.setIsDocument(true);
    await created.setSources(sources);
    const { Deck } = PowerupSlotCodes;
    await created.setPowerupPropertyAsEnum(BuiltInPowerupCode.Deck, Deck.ExamSchedulerCollection, "true");
    return created;
  });
  // Before that the graph index knows nothing of its sources.
  await waitUntilFinishedAllWriteGuarantees(reason);
  return deck;
}
