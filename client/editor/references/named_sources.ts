import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import { isRichTextZibReferenceItem, textOfItem } from "#client/model/rich_text/elements.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { lineTextOf } from "../line/line_text.ts";
import { passages } from "./needs.ts";
import { findReferencedZib } from "./open_note.ts";

/**
 * Behind quotations, other programs get where they are from, " (Keller 2019, Page 1)", in place of the pin. Cards stay as they are: it
 * would be a part of the answer. From memory, since a copy can't wait.
 */
export function withNamedSources(text: RichText): RichText {
  if (lineTextOf(text).value || clozeIdentifiersInText(text).length > 0) return text;
  return text.map((item, at) => {
    const source = isRichTextZibReferenceItem(item) && item.pin && nameOfSource(item._id);
    if (!source) return item;
    const hasBlank = /\s$/.test(textOfItem(text[at - 1]) ?? "");
    return `${hasBlank ? "" : " "}(${source})`;
  });
}

/** Nothing for a note that is no passage. */
function nameOfSource(passageId: string): string {
  const passage = findReferencedZib(passageId);
  const { page, sourceId } = (passage && Tracker.nonreactive(() => passages().pinOf(passage))) ?? {};
  const source = sourceId ? findReferencedZib(sourceId) : undefined;
  return [richTextToString(source?.key), page].filter(Boolean).join(", ");
}
