import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { ZibFieldKeys, type ZibFields } from "#client/records/zib_fields.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { isSelectProperty } from "../properties/property_writing.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { zibTexts } from "../rich_text/zib_texts.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { isReferredTo } from "./leaving_zibs.ts";

const { DISABLE_FORWARD_CARD, ENABLE_BACK_SR, GENERATE_CARDS_FOR_COLUMN, KEY, VALUE } = ZibFieldKeys;

type LostLinks = NonNullable<ZibFields[typeof ZibFieldKeys.LOST_LINKS]>;

/**
 * Before the Zibs are removed: references from elsewhere go on showing where they stood, links lose their target, and
 * select properties lose the options that go. `leaving`: all that goes, by number. Answers which links and options these were, by the
 * ids of the removed Zibs: they come back with them.
 */
export async function keepTextOfRemoved(
  removed: readonly ZibObject[],
  leaving: ReadonlyMap<number, string>,
): Promise<ReadonlyMap<string, LostLinks>> {
  const removedById = new Map(removed.map((zib) => [zib._id, zib]));
  const referring = new Map<string, ZibObject>();
  const textById = new Map<string, RichText>();
  const slices = new TimeSlices();
  const graph = await removed[0]?.getTinyGraphAsync();
  for (const zib of removed) {
    await slices.pause();
    if (!graph || !isReferredTo(graph, zib[X_NUMBER_ID] ?? 0, leaving)) continue;
    const others = (await zib.referenceZibsAsync()).filter((other) => !leaving.has(other[X_NUMBER_ID] ?? 0));
    if (others.length === 0) continue;
    textById.set(zib._id, await textOfPath(zib));
    for (const other of others) referring.set(other._id, other);
  }

  const lostLinks = new Map<string, LostLinks>();
  const noteLost = (removedId: string, link: LostLinks[number]) => {
    if (!lostLinks.has(removedId)) lostLinks.set(removedId, []);
    lostLinks.get(removedId)!.push(link);
  };
  const rewrite = (text: RichText, zibId: string) =>
    RichTextStore.remapZibReferencesAndInlineLinks(text, (element) => {
      if (RichTextStore.isRichTextZibReferenceItem(element)) {
        const path = textById.get(element._id);
        const alias = element.aliasId && removedById.get(element._id)?.getAliasById(element.aliasId)?.alias;
        // A sentence goes on saying what it said.
        const textOfDeletedZib = alias?.length ? (typeof alias === "string" ? [alias] : alias) : path;
        const wasPrivate = removedById.get(element._id)?.getHasAncestorWithPrivatePowerup();
        return path ? { ...element, textOfDeletedZib, ...(wasPrivate && { wasPrivate }) } : element;
      }
      const { [RichTextMark.INLINE_LINK]: link, ...unlinked } = element;
      if (!link || !textById.has(link)) return element;
      noteLost(link, { zibId, text: element.text, at: text.indexOf(element) });
      return unlinked;
    });
  for (const zib of referring.values()) {
    // One write for all that it refers to: another one would bring back what this one has replaced.
    const changes: ChangeSet = {};
    if (zib.key) changes[KEY] = rewrite(zib.key, zib._id);
    if (zib.value)
      changes[VALUE] = rewrite(await withoutRemovedOptions(zib, zib.value, removedById, noteLost), zib._id);
    // Without its column, a value would be asked like any other line with a front and a back.
    const column = await zib.getSlotThisRepresentsAsync();
    if (column && removedById.has(column._id) && !column[GENERATE_CARDS_FOR_COLUMN]) {
      Object.assign(changes, { [DISABLE_FORWARD_CARD]: true, [ENABLE_BACK_SR]: false });
    }
    await zib.update(changes);
  }
  return lostLinks;
}

async function withoutRemovedOptions(
  property: ZibObject,
  value: RichText,
  removedById: ReadonlyMap<string, ZibObject>,
  noteLost: (optionId: string, place: LostLinks[number]) => void,
): Promise<RichText> {
  const slot = await property.getSlotThisRepresentsAsync();
  // A property that goes with its options may come back with them.
  if (!slot || removedById.has(slot._id) || !isSelectProperty(slot)) return value;
  return value.filter((item, at) => {
    // Options may have others below them.
    const isRemovedOption =
      RichTextStore.isRichTextZibReferenceItem(item) && removedById.get(item._id)?.isDescendantOf(slot._id);
    if (isRemovedOption) noteLost(item._id, { zibId: property._id, text: "", at });
    return !isRemovedOption;
  });
}

async function textOfPath(zib: ZibObject): Promise<RichText> {
  const path = await zib.getAncestorsAsync();
  // What it was called in sentences: a cell may have the name of its row.
  const nameOf = ({ _id, owner, key }: ZibObject) => zibTexts().find(_id, owner)?.key ?? key ?? [];
  return path.flatMap((ancestor, i) => [...(i > 0 ? [" | "] : []), ...nameOf(ancestor)]);
}
