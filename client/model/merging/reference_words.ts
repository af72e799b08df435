import {
  type RichText,
  RichTextElementKind,
  RichTextMark,
  type TextElement,
  type ZibElement,
} from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isRichTextZibReferenceItem } from "../rich_text/elements.ts";
import { richTextToString } from "../rich_text/plain_text.ts";
import { remapZibReferencesAndInlineLinks } from "../rich_text/zib_references.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { KEY, VALUE } = ZibFieldKeys;

/** Before an alias goes: sentences that show it keep its words, which lead to the Zib. Properties hold Zibs, whatever these are called. */
export async function keepWordsOfAlias(zib: ZibObject, aliasId: string): Promise<void> {
  if (!zib.getAliasById(aliasId)?.alias.length) return;
  const inWords = (text: RichText) =>
    remapZibReferencesAndInlineLinks(text, (element) => {
      if (!isRichTextZibReferenceItem(element) || element._id !== zib._id || element.aliasId !== aliasId)
        return element;
      return { ...wordsOfReference(element, zib.owner), [RichTextMark.INLINE_LINK]: zib._id };
    });
  for (const line of await zib.referenceZibsAsync()) {
    if (await line.getSlotThisRepresentsAsync()) continue;
    await line.update({ [KEY]: inWords(line.key ?? []), ...(line.value && { [VALUE]: inWords(line.value) }) });
  }
}

/** What the reference shows, as a text with the same marks. */
export function wordsOfReference(reference: ZibElement, knowledgeBaseId: string): TextElement {
  const { _id, aliasId, pin, textOfDeletedZib, wasPrivate, ...marks } = reference;
  return { ...marks, i: RichTextElementKind.TEXT, text: richTextToString([reference], { knowledgeBaseId }) };
}
