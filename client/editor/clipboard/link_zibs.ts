/*
 * Splits text items at their web addresses, makes a note for each address and puts a linked item
 * in its place. Pieces are handled one after the other within one write, so the new items and the
 * list of links both keep the order of the text.
 */
import { createZib } from "#client/model/zib/new_zib.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isTextItem, type LinearItem, textItem } from "../line/items/items.ts";
import { addressAt } from "./markdown/links.ts";

interface LinkedText {
  newText: LinearItem[];
  links: { zibId: string; url: string }[];
}

/**
 * Makes a note for each address in a text and links the address to it. For text that has just come in: what stands around an
 * address loses its marks.
 */
export function createLinkZibsForUrls(items: readonly LinearItem[]): Promise<LinkedText> {
  return writeGuarantee("createLinkZibsForUrls", async () => {
    const linked: LinkedText = { newText: [], links: [] };
    for (const item of items) {
      const pieces = isTextItem(item) ? splitAtAddresses(item.text) : [];
      // An item without an address is passed on itself, with its marks.
      if (!pieces.some(({ isAddress }) => isAddress)) linked.newText.push(item);
      else
        for (const { text, isAddress } of pieces)
          linked.newText.push(isAddress ? await linkTo(text, linked) : textItem(text));
    }
    return linked;
  });
}

/**
 * An address that stands twice in the text gets two notes and two entries in `links`.
 */
async function linkTo(url: string, { links }: LinkedText): Promise<LinearItem> {
  const { _id: zibId } = await createZib(currentKnowledgeBaseId(), { key: [url] });
  links.push({ zibId, url });
  return textItem(url, { [RichTextMark.INLINE_LINK]: zibId });
}

function splitAtAddresses(text: string): { text: string; isAddress: boolean }[] {
  const pieces: { text: string; isAddress: boolean }[] = [];
  let end = 0;
  const add = (to: number, isAddress: boolean) => {
    if (to > end) pieces.push({ text: text.slice(end, to), isAddress });
    end = to;
  };
  for (const { index } of text.matchAll(/https?:\/\//g)) {
    // An address may hold another in its query; a match before `end` is part of the one just
    // taken.
    const address = index < end ? undefined : addressAt(text, index);
    if (!address) continue;
    add(index, false);
    add(index + address.length, true);
  }
  add(text.length, false);
  return pieces;
}
