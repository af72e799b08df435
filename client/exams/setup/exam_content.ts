import { createChildZib } from "#client/model/zib/new_zib.ts";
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
}

/** Those that lie in the folder and have cards. */
export async function findExamDocuments(folder: ZibObject): Promise<ExamDocument[]> {
  await folder.getTinyGraphAsync();
  const children = await getZibCollection(folder.owner).findManyFromNumberIdsAsync(folder.childrenZibNumberIds());
  const documents = children.filter((zib) => zib.isTaggedAsDocument() && !zib.isExamCollectionOfDocuments());
  const counted = await Promise.all(
    documents.map(async (zib) => ({
      id: zib._id,
      title: zib.getKeyAsString().trim() || translate("Untitled"),
      cards: await zib.allCramItemsCount({ onlyDueCards: false, includeNeedToLearnCards: true }),
    })),
  );
  return counted.filter(({ cards }) => cards > 0);
}

/** What an exam on some documents is called unless the user has a better name. */
export function defaultExamName(folder: ZibObject): string {
  const exams = folder.childrenZibLazy().filter((zib) => zib.getExamDate()).length;
  return translate("{{folderName}} Exam {{examNumber, number}}", {
    folderName: folder.getKeyAsString().trim(),
    examNumber: exams + 1,
  }).trim();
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
