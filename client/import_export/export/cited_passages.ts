import { lineTextOf } from "#client/editor/line/line_text.ts";
import { passages } from "#client/editor/references/needs.ts";
import { createRichTextWithSingleReferenceFromId, textOfItem } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { ExportedLine } from "./tree_formatters.ts";

/**
 * What was marked in a source says in a file where it is from: " (Keller 2019, Page 1)", in place of the pin behind a quote, and at the
 * end of a marked line that was moved to other notes. In cards it would be a part of the answer, or give that away.
 */
export async function withSources(zib: ZibObject, line: ExportedLine): Promise<RichText> {
  const isCard =
    line.answerSign !== undefined ||
    line.kind?.isCardItem ||
    !!zib.value?.length ||
    !!lineTextOf(line.text).value?.length ||
    RichTextStore.clozeIdentifiersInText(line.text).length > 0;
  const text: RichText[number][] = [];
  const cite = (source: RichText) => {
    if (isCard) return;
    const hasBlank = /\s$/.test(textOfItem(text.at(-1)) ?? "");
    text.push(hasBlank ? "(" : " (", ...source, ")");
  };
  for (const item of line.text) {
    const pinned = typeof item === "object" && "pin" in item && item.pin ? item._id : undefined;
    const passage = pinned && (await getZibCollection(zib.owner).findOneAsync(pinned));
    const source = passage ? await sourceOf(passage) : undefined;
    if (source) cite(source.text);
    else text.push(item);
  }
  const own = await sourceOf(zib);
  if (own && !(await zib.getAncestorsAsync()).some(({ _id }) => _id === own.id)) cite(own.text);
  return text;
}

/** Nothing for a note that is no passage. */
async function sourceOf(passage: ZibObject): Promise<{ id?: string; text: RichText } | undefined> {
  const pin = Tracker.nonreactive(() => passages().pinOf(passage));
  if (!pin) return undefined;
  const id = pin.sourceId;
  const source = id && (await getZibCollection(passage.owner).findOneAsync(id));
  if (!source) return pin.page ? { id, text: [pin.page] } : undefined;
  const reference = createRichTextWithSingleReferenceFromId(source._id);
  await loadReferencedZibs(reference, passage.owner);
  return { id, text: pin.page ? [...reference, `, ${pin.page}`] : reference };
}
