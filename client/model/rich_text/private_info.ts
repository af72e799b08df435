import { type RichText, type RichTextElement, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";

const PLACEHOLDER_TEXT = "Lorem Ipsum";
const PLACEHOLDER_LINK = "https://example.com";
/** A grey square, so that an export needs no address of anybody's. */
const PLACEHOLDER_IMAGE =
  "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 8 8'%3E%3Cpath fill='%23ccc' d='M0 0h8v8H0z'/%3E%3C/svg%3E";

/** The shape of the text without its words and addresses. References, formulas and audio stay. */
export function remapStringsAndRemovePrivateInfo(richText: RichText): RichText;
export function remapStringsAndRemovePrivateInfo(richText: RichText | null | undefined): RichText | undefined;
export function remapStringsAndRemovePrivateInfo(richText: RichText | null | undefined): RichText | undefined {
  return richText?.map((item) => (typeof item === "string" ? PLACEHOLDER_TEXT : withoutWords(item)));
}

function withoutWords(element: RichTextElement): RichTextElement {
  switch (element.i) {
    case RichTextElementKind.TEXT: {
      const text = { ...element, text: PLACEHOLDER_TEXT };
      if (text[RichTextMark.INLINE_LINK_URL]) text[RichTextMark.INLINE_LINK_URL] = PLACEHOLDER_LINK;
      if (text.url) text.url = PLACEHOLDER_LINK;
      return text;
    }
    case RichTextElementKind.ZIB: {
      const { textOfDeletedZib, ...reference } = element;
      return textOfDeletedZib ? { ...reference, textOfDeletedZib: [PLACEHOLDER_TEXT] } : reference;
    }
    case RichTextElementKind.URL:
      return { i: element.i, url: PLACEHOLDER_LINK, title: PLACEHOLDER_TEXT, description: PLACEHOLDER_TEXT };
    case RichTextElementKind.IMAGE:
      return { ...withoutWordsInside(element), url: PLACEHOLDER_IMAGE };
    case RichTextElementKind.DRAWING:
      return withoutWordsInside(element);
    default:
      return element;
  }
}

/** The fields of images, drawings and their items that hold words, recognised text or addresses. */
const MEDIA_WORDS = new Set([
  "text",
  "textData",
  "title",
  "label",
  "frontLabel",
  "detectedText",
  "url",
  "uploadDevice",
  "attributionUrl",
  "attributionLicenseSourcePageURL",
]);

/** Works on any part of a drawing. */
export function withoutWordsInside<T>(value: T): T {
  if (Array.isArray(value)) return value.map((inner) => withoutWordsInside(inner)) as T;
  if (!value || typeof value !== "object") return value;
  const kept = Object.entries(value).filter(([field]) => !MEDIA_WORDS.has(field));
  return Object.fromEntries(kept.map(([field, inner]) => [field, withoutWordsInside(inner)])) as T;
}
