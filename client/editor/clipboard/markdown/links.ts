import { isRichTextImageItem, textOfItem } from "#client/model/rich_text/elements.ts";
import {
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type RichTextMarks,
  type TextElement,
} from "#client/records/rich_text.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { isImageAddress } from "../../images/image_element.ts";
import { noteOfLink } from "../../references/note_links.ts";
import { isOfOtherProgram } from "../../references/web_address.ts";
import { namedText } from "../unsettled_text.ts";
import { makeImportedImageElement } from "./images.ts";
import { isWordSign, markedText, type Reading, type Rule } from "./reading.ts";

const { INLINE_LINK, INLINE_LINK_URL } = RichTextMark;

/** How a text is marked that leads to a page, or to a note of this knowledge base. Never an address that runs something. */
export function linkMarks(target: string): RichTextMarks | undefined {
  const zibId = noteOfLink(target);
  if (zibId) return { [INLINE_LINK]: zibId };
  // Files are named in exports, and mean notes there.
  const isAddress = /^(https?:\/\/|mailto:)\S+$/i.test(target) || (!/^file:/i.test(target) && isOfOtherProgram(target));
  return isAddress ? { [INLINE_LINK_URL]: target } : undefined;
}

/** "](" ends it: there, the address was that of a picture within a link. A "<" behind it may be protected. */
const address = /https?:\/\/(?:(?!\]\\?\(|\\<)[^\s<>"\u201C\u201D\u3001\u3002\uFF0C])+/y;

/** An address that stands in the text as it is. */
export const bareAddress: Rule = ({ text }, start, marks) => {
  const url = marks[INLINE_LINK_URL] || marks[INLINE_LINK] ? undefined : addressAt(text, start);
  return url ? { items: [markedText(url, { ...marks, ...linkMarks(url) })], end: start + url.length } : undefined;
};

/** The address that begins at this place. */
export function addressAt(text: string, start: number): string | undefined {
  address.lastIndex = start;
  const found = isWordSign(text[start - 1]) ? undefined : address.exec(text)?.[0];
  return found && withoutEndOfSentence(found);
}

/** A sentence may end behind an address, or a bracket around it. */
function withoutEndOfSentence(found: string): string {
  let unopened = found.split(")").length - found.split("(").length;
  let end = found.length;
  while (/[.,;:!?'*\]]/.test(found[end - 1]) || (found[end - 1] === ")" && unopened-- > 0)) end--;
  return found.slice(0, end);
}

const addressInAngles = /<((?:https?:\/\/|mailto:)[^\s<>]+)>/y;

export const angledAddress: Rule = ({ text }, start, marks) => {
  addressInAngles.lastIndex = start;
  const url = addressInAngles.exec(text)?.[1];
  return url ? { items: [markedText(url, { ...marks, ...linkMarks(url) })], end: start + url.length + 2 } : undefined;
};

type ReadLink = (label: string, target: string, marks: RichTextMarks, reading: Reading) => RichText | undefined;

/** A label in square brackets, and behind it something in round ones. */
function labelled(open: string, read: ReadLink): Rule {
  return (reading, start, marks) => {
    const { text } = reading;
    const from = start + open.length;
    if (!text.startsWith(open, start) || reading.find("](", from) < 0 || reading.find(")", from) < 0) return undefined;
    const middle = closingBracket(text, from, "[]");
    const end = text[middle + 1] === "(" && middle >= 0 ? closingBracket(text, middle + 2, "()") : -1;
    const items = end < 0 ? undefined : read(text.slice(from, middle), text.slice(middle + 2, end), marks, reading);
    return items && { items, end: end + 1 };
  };
}

/** "![title](address =100x50)" */
export const image = labelled("![", (label, inner, marks) => {
  const { target, rest } = targetOf(inner);
  if (!isImageAddress(target)) return undefined;
  const [, title, sizeInLabel] = /^(.*?)(?:\|([\d.]+(?:[x,][\d.]+)?))?$/s.exec(label)!;
  const cId = marks[RichTextMark.CLOZE];
  const element = makeImportedImageElement(title, target, sizeInLabel ?? /^=?([\d.,x ]+)$/.exec(rest)?.[1]);
  return [cId ? { ...element, cId } : element];
});

const MENTION = "?isKessaroURLMention=true";

/** "[text](target)" */
export const link = labelled("[", (written, inner, marks, reading) => {
  const { fileNameToZib, NotionMode, ReferenceTextToZibDict } = reading.options;
  const label = written.trim();
  const given = targetOf(inner).target;
  const target = given.replace(MENTION, "");
  const file = NotionMode ? fileNameToZib?.get(fileNameOf(target)) : undefined;
  if (file) return [{ i: RichTextElementKind.ZIB, _id: file._id, ...marks }];
  if (ReferenceTextToZibDict && label && outlinerDocument.test(target)) return [namedText(label, marks, label)];
  const linked = linkMarks(target);
  if (linked?.[INLINE_LINK_URL] && given !== target) return [{ i: RichTextElementKind.URL, url: target, title: label }];
  if (linked && !label) return [markedText(target, { ...marks, ...linked })];
  if (linked) return withShownPictures(reading.inner(label, { ...marks, ...linked }), target, linked);
  // A file or a place in one. "list[i](x)" is code.
  const isPlace =
    /^(?![a-z][a-z\d+.-]*:)(#.|.*(\/|\.[a-z]))/i.test(target) || /^file:/i.test(target) || /^[A-Z]{4,}$/.test(target);
  if (!isPlace) return undefined;
  const named = (item: RichTextItem): RichTextItem => {
    const { i: _, text, ...own } = typeof item === "string" ? { i: "m", text: item } : (item as TextElement);
    return text === undefined ? item : namedText(text, own, decodeUri(target), "address");
  };
  return withShownPictures(reading.inner(label || target, marks), target).map(named);
});

/** A picture leads nowhere: behind one that was the whole link, its name does. */
function withShownPictures(shown: RichText, target: string, marks: RichTextMarks = {}): RichText {
  const picture = shown.find(isRichTextImageItem);
  if (!picture || picture.url === target || shown.some((item) => textOfItem(item)?.trim())) return shown;
  return [...shown, " ", markedText(picture.title || target.replace(/^https?:\/\//, ""), marks)];
}

/** Outliners in the web link their own lines like this. */
const outlinerDocument = /^https:\/\/(workflowy\.com\/#\/|dynalist\.io\/d\/|roamresearch\.com\/#\/app\/)/;

/** "%[label](content)" */
export const footnote = labelled("%[", (label, content, marks, reading) => {
  const text = [`[^${label}]: `, ...reading.inner(content, reading.options.hasNote ? {} : marks)];
  if (!reading.options.hasNote) return text;
  const id = generateId();
  reading.findings.footnotes.push({ id, key: text });
  return [{ i: RichTextElementKind.ZIB, _id: id, pin: true }];
});

function targetOf(inner: string): { target: string; rest: string } {
  const [, inAngles, bare, rest] = /^(?:<([^>]*)>|(\S*))\s*(.*)$/s.exec(inner.trim())!;
  return { target: inAngles ?? bare, rest };
}

function fileNameOf(target: string): string {
  return decodeUri(target).split("/").at(-1)!;
}

const LONGEST_LABEL = 1000;
/** That of an image may say what it covers. */
const LONGEST_TARGET = 40_000;

/** Labels and addresses hold brackets too, in pairs. */
function closingBracket(text: string, from: number, [open, close]: string): number {
  // Only images bring their data along in their address.
  if (text.startsWith("data:", from) && close === ")") return text.indexOf(close, from);
  const end = Math.min(text.length, from + (close === "]" ? LONGEST_LABEL : LONGEST_TARGET));
  let depth = 0;
  for (let at = from; at < end && depth < 10; at++) {
    if (text[at] === "\\") at++;
    else if (text[at] === open) depth++;
    else if (text[at] === close && depth-- === 0) return at;
  }
  return -1;
}
