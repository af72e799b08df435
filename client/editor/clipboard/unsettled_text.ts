import { type RichText, RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import type { LineText } from "../line/needs.ts";
import type { CopiedLine } from "./copied_lines.ts";

/** Whether a pasted text names notes that must be found first, or carries whole images in their addresses. */
export function hasUnsettledParts({ key, value }: LineText): boolean {
  return key.some(isUnsettled) || value?.some(isUnsettled) === true;
}

/** The addresses of images that lie on other computers. */
export function webImagesIn({ key, value = [] }: LineText): string[] {
  return [...key, ...value].flatMap((item) =>
    typeof item !== "string" && item.i === RichTextElementKind.IMAGE && /^https?:/i.test(item.url) ? item.url : [],
  );
}

/** The notes that lines refer to and are tagged with by their names. */
export function namesIn(lines: readonly CopiedLine[]): string[] {
  return lines.flatMap(({ key, value = [], kind, children }) => [
    ...[...key, ...value].flatMap((item) =>
      typeof item !== "string" && "refersTo" in item ? String(item.refersTo) : [],
    ),
    ...(kind?.tags ?? []).flatMap(({ id, name }) => (id ? [] : name)),
    ...namesIn(children),
  ]);
}

export function isUnsettledText(richText: RichText): boolean {
  return richText.some(isUnsettled);
}

function isUnsettled(item: RichTextItem): boolean {
  if (typeof item === "string") return false;
  return "refersTo" in item || (item.i === RichTextElementKind.IMAGE && item.url.startsWith("data:"));
}
