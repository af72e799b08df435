import { isSelectProperty } from "#client/model/properties/property_writing.ts";
import { createRichTextWithSingleReferenceFromId } from "#client/model/rich_text/elements.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

/** A table stands for the tag whose notes are its rows, and an option for its property with this option. To be used in a write. */
export async function tagNotes(notes: readonly ZibObject[], copied: ZibObject | undefined): Promise<void> {
  const property = await copied?.parentZibAsync();
  if (copied && property?.getIsSlot() && isSelectProperty(property)) {
    for (const note of notes) await choose(note, property, copied._id);
    return;
  }
  const tag = copied?.isTableView() ? await copied.getTagForSearchPortalAsync() : copied;
  await tag?.addTypeChildren([...notes]);
}

/** Beside those that are chosen, where a note can have several. */
async function choose(note: ZibObject, property: ZibObject, optionId: string): Promise<void> {
  const hasSeveral = columnKindOf(property[ZibFieldKeys.FIELD_TYPE]).hasSeveral;
  const chosen = (hasSeveral && (await note.getSlotChildAsync(property._id))?.value) || [];
  if (getZibIdsFromRichText(chosen).includes(optionId)) return;
  await note.setSlotValue(property._id, [...chosen, ...createRichTextWithSingleReferenceFromId(optionId)]);
}
