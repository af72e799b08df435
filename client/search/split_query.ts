import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";

export interface SplitQueryText {
  /** Everything typed outside quotes. */
  text: string;
  /** What stood in double quotes: it must occur as it is. */
  phrases: string[];
  /** Only notes that refer to all of these. */
  referencedZibIds: string[];
}

const quoted = /["“”„]([^"“”„]*)["“”„]/g;

export function splitQueryText(query: string | RichText | RichTextItem): SplitQueryText {
  const items = typeof query === "string" || !Array.isArray(query) ? [query as RichTextItem] : (query as RichText);
  const references = items.filter(RichTextStore.isRichTextZibReferenceItem);
  const typed = RichTextStore.toString(items.filter((item) => !RichTextStore.isRichTextZibReferenceItem(item)));
  const phrases = [...typed.matchAll(quoted)].map(([, phrase]) => phrase.trim()).filter(Boolean);
  // A quote that is still open belongs to a phrase that is being typed.
  const text = typed.replace(quoted, " ").replace(/["“”„]/g, " ");
  return { text: text.trim(), phrases, referencedZibIds: references.map(({ _id }) => _id) };
}
