/*
 * Turns each reference that shows one particular alias of a Zib into plain text holding that
 * alias's words, linked inline to the same Zib, so that sentences read as before once the alias is
 * gone. The words are looked up from the alias itself, so this has to run while it still exists; a
 * blank alias leaves the references untouched.
 */
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isRichTextZibReferenceItem } from "../rich_text/elements.ts";
import { richTextToString } from "../rich_text/plain_text.ts";
import { remapZibReferencesAndInlineLinks } from "../rich_text/zib_references.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { KEY, VALUE } = ZibFieldKeys;

/** Before an alias goes: sentences that show it keep its words, which lead to the Zib. Properties hold Zibs, whatever these are called. */
export async function keepWordsOfAlias(zib: ZibObject, aliasId: string): Promise<void> {
  const alias = zib.getAliasById(aliasId)?.alias ?? "";
  const words = typeof alias === "string" ? alias : richTextToString(alias, { knowledgeBaseId: zib.owner });
  if (!words.trim()) return;
  const inWords = (text: RichText) =>
    remapZibReferencesAndInlineLinks(text, (element) => {
      if (!isRichTextZibReferenceItem(element) || element._id !== zib._id || element.aliasId !== aliasId)
        return element;
      // Marks carry over to the text, while the id, the alias and the element's kind are taken out
      // and set anew.
      const { _id, aliasId: _, i: __, pin, textOfDeletedZib, ...marks } = element;
      return { ...marks, i: RichTextElementKind.TEXT, text: words, [RichTextMark.INLINE_LINK]: _id };
    });
  for (const line of await zib.referenceZibsAsync()) {
    if (await line.getSlotThisRepresentsAsync()) continue;
    await line.update({ [KEY]: inWords(line.key ?? []), ...(line.value && { [VALUE]: inWords(line.value) }) });
  }
}
