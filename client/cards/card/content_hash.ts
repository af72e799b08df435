import type { RichText } from "#client/records/rich_text.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";

type Content = string | [kind: string, key: string];

/** Tells whether a side of a card still says the same. Formatting, sizes and how the text is cut into items don't count. */
export function hashRichTextContent(richText: RichText | null | undefined): string {
  const contents: Content[] = [];
  for (const content of (richText ?? []).map(contentOf)) {
    const last = contents.at(-1);
    if (typeof content === "string" && typeof last === "string") contents[contents.length - 1] = last + content;
    else if (content) contents.push(content);
  }
  return murmurHash3(JSON.stringify(contents)).toString(16);
}

function contentOf(item: RichText[number]): Content | undefined {
  if (typeof item === "string") return item;
  switch (item?.i) {
    case "m":
      return item.text;
    case "x":
      return [item.i, item.text];
    case "q":
      return [item.i, item._id];
    case "r":
      return [item.i, item.imgId];
    case "i":
    case "a":
    case "p":
    case "u":
      return [item.i, item.url ?? ""];
    default:
      return undefined;
  }
}
