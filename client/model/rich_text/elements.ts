import {
  type AudioElement,
  type DrawingElement,
  type ImageElement,
  type RichText,
  type RichTextElement,
  RichTextElementKind,
  type RichTextItem,
  type TextElement,
  type ZibElement,
} from "#client/records/rich_text.ts";

type MaybeItem = RichTextItem | null | undefined;
const hasKind = (item: MaybeItem, kind: RichTextElementKind) => typeof item === "object" && item?.i === kind;

/** True for a text element, not for a plain string. */
export const isRichTextTextItem = (item: MaybeItem): item is TextElement => hasKind(item, RichTextElementKind.TEXT);
export const isRichTextImageItem = (item: MaybeItem): item is ImageElement => hasKind(item, RichTextElementKind.IMAGE);
export const isRichTextAudioItem = (item: MaybeItem): item is AudioElement => hasKind(item, RichTextElementKind.AUDIO);
export const isRichTextDrawingItem = (item: MaybeItem): item is DrawingElement =>
  hasKind(item, RichTextElementKind.DRAWING);
export const isRichTextZibReferenceItem = (item: MaybeItem): item is ZibElement =>
  hasKind(item, RichTextElementKind.ZIB);
export const isRichTextElementItem = (item: MaybeItem): item is RichTextElement =>
  typeof item === "object" && item !== null;

/** The characters of a string or text element; nothing for what counts as one character itself. */
export function textOfItem(item: MaybeItem): string | undefined {
  return typeof item === "string" ? item : isRichTextTextItem(item) ? item.text : undefined;
}

/** The same item, marks included, with another text. */
export function withText(item: RichTextItem, text: string): RichTextItem {
  return typeof item === "string" ? text : ({ ...item, text } as TextElement);
}

export const richTextFromString = (text: string): RichText => (text ? [text] : []);
export const strToRichText = richTextFromString;

export const createRichTextWithSingleReference = (zib: { _id: string }): RichText =>
  createRichTextWithSingleReferenceFromId(zib._id);

export const createRichTextWithSingleReferenceFromId = (_id: string): RichText => [{ i: RichTextElementKind.ZIB, _id }];

export const createRichTextWithSingleImage = (url: string, fields: Partial<ImageElement> = {}): RichText => [
  { ...fields, i: RichTextElementKind.IMAGE, url },
];

export const filterOutRichTextImageItems = (richText: RichText): RichText =>
  richText.filter((item) => !isRichTextImageItem(item));

/** Gives the address to the placeholder of a recording, or to a new element at the end. */
export function addOrReplaceAudioElement(richText: RichText, url: string): RichText {
  const audio: AudioElement = { i: RichTextElementKind.AUDIO, url };
  const placeholder = richText.findIndex((item) => isRichTextAudioItem(item) && !item.url);
  return placeholder < 0 ? [...richText, audio] : richText.with(placeholder, audio);
}

/** The words of a hint. One that was begun and left empty holds a sign that nobody sees. */
export const wordsOfHint = ({ text = "" }: TextElement): string => text.replace(/^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu, "");
