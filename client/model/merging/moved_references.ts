import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { openLines } from "../lines/needs.ts";
import { loadReferencedZibs } from "../rich_text/plain_text.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { fieldPath } from "../zib/field_path.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { wordsOfReference } from "./reference_words.ts";

const { KEY, POWERUP_SLOTS, VALUE } = ZibFieldKeys;

/**
 * Whatever names one of the merged Zibs, in a text or in a powerup's slot, names the survivor afterwards. Each referring
 * Zib is written once for all of them: a second write would bring back what the first one replaced.
 */
export async function moveReferences(
  survivor: ZibObject,
  merged: readonly ZibObject[],
  aliasId: string | undefined,
): Promise<void> {
  const remap = (text: RichText) =>
    merged.reduce((rest, zib) => RichTextStore.replaceZibWithOtherZib(rest, zib._id, aliasId, survivor._id), text);
  const referring = await Promise.all(
    merged.flatMap((zib) => [zib.referenceZibsAsync(), zib.powerupSlotReferenceZibsAsync()]),
  );
  const mergedIds = new Set(merged.map(({ _id }) => _id));
  for (const zib of new Set(referring.flat())) {
    const changes: ChangeSet = {};
    if (zib === survivor) await nameInWords(survivor, mergedIds);
    else {
      if (zib.key) changes[KEY] = remap(zib.key);
      if (zib.value) changes[VALUE] = remap(zib.value);
    }
    for (const [slotKey, entry] of Object.entries(zib[POWERUP_SLOTS] ?? {})) {
      const value = entry?.v?.v;
      const isConcerned = RichTextStore.getZibIdsFromRichText(value).some((id) => mergedIds.has(id));
      if (value && isConcerned) changes[fieldPath(POWERUP_SLOTS, slotKey, "v")] = { ...entry.v, v: remap(value) };
    }
    await zib.update(changes);
  }
}

/** What names the second Zib in the texts of the first ones names the third. A name that it shows there goes along. */
export async function leadReferences(referring: readonly ZibObject[], from: ZibObject, to: ZibObject): Promise<void> {
  const textsOf = ({ key, value }: ZibObject) => [...(key ?? []), ...(value ?? [])];
  const references = RichTextStore.getZibAndAliasIdsFromRichText(referring.flatMap(textsOf));
  const shown = new Set(references.flatMap(({ _id, aliasId }) => (_id === from._id && aliasId) || []));
  const aliases = from.getAliases().filter(({ aliasId }) => shown.has(aliasId));
  if (aliases.length > 0) await to.setAliases([...to.getAliases(), ...aliases]);
  const remap = (text: RichText) => RichTextStore.replaceZibWithOtherZib(text, from._id, undefined, to._id);
  for (const zib of referring) {
    await zib.update({ ...(zib.key && { [KEY]: remap(zib.key) }), ...(zib.value && { [VALUE]: remap(zib.value) }) });
  }
}

/** The survivor's own texts would lead to itself, and say all of its words there. */
async function nameInWords(survivor: ZibObject, mergedIds: ReadonlySet<string>): Promise<void> {
  // Names within their names, too.
  await loadReferencedZibs(survivor.getText(), survivor.owner);
  const inWords = (text: RichText) =>
    RichTextStore.remapZibReferencesAndInlineLinks(text, (element) => {
      if (RichTextStore.isRichTextZibReferenceItem(element))
        return mergedIds.has(element._id) ? wordsOfReference(element, survivor.owner) : element;
      const { [RichTextMark.INLINE_LINK]: link, ...unlinked } = element;
      return mergedIds.has(link ?? "") ? unlinked : element;
    });
  // Somebody may be typing in it.
  await openLines().rewrite(survivor, ({ key, value }) => ({
    key: inWords(key),
    ...(value && { value: inWords(value) }),
  }));
}
