import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

interface NoteChoice {
  /** What the user has begun with. */
  typed: string;
  /** The next keys wait until it is done. */
  use(note: ZibObject): Promise<void>;
  /** Tab leads on. */
  onTab?(direction: 1 | -1): void;
}

/** A note of any kind. What has no note yet gets one. */
export async function chooseNote(anchor: DOMRect, { use, ...choice }: NoteChoice): Promise<void> {
  await askForNote(translate("Find a note"), anchor, {
    ...choice,
    create: makeNote,
    async use(zibId) {
      const note = await find(zibId);
      if (note) await use(note);
    },
  });
}

/** Nothing when the user gives up. Any note can become a tag, and with `mayBeNew` any name. */
export async function chooseTag(anchor: DOMRect, mayBeNew = false): Promise<ZibObject | undefined> {
  const options = { wantsTag: true, create: mayBeNew ? makeNote : undefined };
  return find(await askForNote(translate("Find a tag"), anchor, options));
}

const makeNote = (name: string) =>
  writeGuarantee("createNote", () => asyncGetOrCreateZibWithKey([name], undefined, currentKnowledgeBaseId()));
const find = (zibId: string | undefined) => getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
