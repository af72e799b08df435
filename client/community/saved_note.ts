import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { studyFolder } from "./study_decks/study_folder.ts";

const { SavedSharedArticleStudy, SavedSharedLearningOutline, SavedStudyDeck } = BuiltInPowerupCode;

/** What the note remembers of where it comes from. */
const slots = {
  [SavedSharedArticleStudy]: {
    id: PowerupSlotCodes.SavedSharedArticleStudy.ArticleId,
    title: PowerupSlotCodes.SavedSharedArticleStudy.ArticleTitle,
  },
  [SavedSharedLearningOutline]: {
    id: PowerupSlotCodes.SavedSharedLearningOutline.OutlineId,
    title: PowerupSlotCodes.SavedSharedLearningOutline.OutlineTitle,
  },
  [SavedStudyDeck]: {
    id: PowerupSlotCodes.SavedStudyDeck.StudyDeckId,
    title: PowerupSlotCodes.SavedStudyDeck.StudyDeckTitle,
  },
} as const;
export type SavedKind = keyof typeof slots;

export const idOfSaved = (zib: ZibObject, kind: SavedKind): string | undefined =>
  zib.getPowerupProperty(kind, slots[kind].id);

interface SavedThing {
  id: string;
  title: string;
  /** Its note, when it was saved before. */
  known: ZibObject | undefined;
  /** Without one a new note goes to the folder for such things, and a known one stays where it is. */
  folder?: ZibObject;
}

/** Takes what others have made into the notes. Its name there is the user's own as soon as they have changed it. */
export async function saveAsNote(kind: SavedKind, { folder, id, known, title }: SavedThing): Promise<ZibObject> {
  const place = folder ?? (known ? undefined : await studyFolder());
  return writeGuarantee("saveAsNote", async () => {
    const fields = { [ZibFieldKeys.KEY]: [title] };
    const zib = known ?? (await createDocument(currentKnowledgeBaseId(), { folder: place, fields }));
    const isStillNamed = known?.getPowerupProperty(kind, slots[kind].title) === known?.getKeyAsString();
    if (known && isStillNamed) await zib.update(fields);
    await zib.addPowerupByCode(kind);
    await zib.setPowerupPropertyAsEnum(kind, slots[kind].id, id);
    await zib.setPowerupPropertyAsEnum(kind, slots[kind].title, title);
    if (known && place && known.parent !== place._id) await zib.setParent(place);
    return zib;
  });
}
