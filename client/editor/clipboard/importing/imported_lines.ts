import { cardDelimiters } from "#client/model/lines/card_delimiters.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { ZibType } from "#client/records/stored_codes.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { keepWebImages } from "../../images/web_images.ts";
import { lineTextOf, richTextOfLine } from "../../line/line_text.ts";
import type { CopiedLine } from "../copied_lines.ts";
import type { ImportOptions } from "../import_options.ts";
import { addFootnotes, addWrittenTag, settleText } from "../line_writing.ts";
import { answersOfSign, inlineAnswerOf, lineOf, splitAtSign } from "../markdown/line_syntax.ts";
import { tagOf } from "../named_notes.ts";
import { webImagesIn } from "../unsettled_text.ts";

export interface ParsedLine {
  /** With the delimiter of its card, if it has one. */
  parsedRichText: RichText;
  newTypeParents: ZibObject[];
  newPowerupCodes: readonly string[];
  fontSize?: number;
  todo: boolean;
  finished: boolean;
  /** An arrow says which way the card goes, and nothing about what it is. */
  delimiterInfo?: { char: string; type: ZibType | null };
  /** "Question >>> answer": the answer is the first of several. */
  hasInlineMultilineAnswer: boolean;
}

/** Reads the Markdown of one line, and finds or makes the notes that it names. Footnotes go below `contextZib`. */
export function parseUnformattedRichTextToFormatted(
  richText: RichText,
  knowledgeBaseId = currentKnowledgeBaseId(),
  options: ImportOptions = {},
  contextZib?: ZibObject,
): Promise<ParsedLine> {
  return writeGuarantee("parseUnformattedRichTextToFormatted", async () => {
    const naming = { ...options, knowledgeBaseId, contextZib };
    const { kind = {}, ...text } = readLine(richText, options, contextZib !== undefined);
    const newTypeParents: ZibObject[] = [];
    for (const tag of kind.tags ?? []) newTypeParents.push(await tagOf(tag, naming));
    if (contextZib) await addFootnotes(contextZib, kind.footnotes ?? [], naming);
    const char = kind.cardDelimiter;
    return {
      parsedRichText: await settleText(richTextOfLine(text), naming),
      newTypeParents,
      newPowerupCodes: kind.powerupCodes ?? [],
      fontSize: kind.headingLevel,
      todo: kind.todo !== undefined,
      finished: kind.todo === "done",
      delimiterInfo: char ? { char, type: cardDelimiters.get(char)?.type ?? null } : undefined,
      hasInlineMultilineAnswer: char === ">>" && inlineAnswerOf(text.value) !== undefined,
    };
  });
}

/** As exports write delimiters. In what people paste, an arrow is an arrow. */
const delimitersByArrow: Readonly<Record<string, string>> = { "→": ">>", "←": "<<", "↔": "<>" };

function readLine([first, ...rest]: RichText, options: ImportOptions, hasNote: boolean): CopiedLine {
  const [signs, hashes] = (typeof first === "string" && /^(#{1,6})\s+/.exec(first)) || [];
  const text = first === undefined ? [] : [signs ? (first as string).slice(signs.length) : first, ...rest];
  const line = lineOf(text, hashes ? { headingLevel: hashes.length } : {}, { ...options, hasNote });
  const sides = line.value ? undefined : splitAtSign(line.key, /[→←↔]/);
  return sides
    ? { ...line, key: sides.key, value: sides.value, kind: { ...line.kind, cardDelimiter: sides.sign } }
    : line;
}

/** Makes of the note what its text said that it is. */
async function applyImportedLineFormatting(zib: ZibObject, parsed: ParsedLine): Promise<ZibObject> {
  const { delimiterInfo } = parsed;
  if (parsed.fontSize) await zib.setFontSize(parsed.fontSize);
  if (parsed.todo || parsed.finished) await zib.setTodoStatus(parsed.finished ? "Finished" : "Unfinished");
  if (delimiterInfo) {
    const { char, type } = delimiterInfo;
    await zib.setDelimiterInfo(delimitersByArrow[char] ?? char, { keepType: type === null });
  }
  for (const tag of parsed.newTypeParents) await addWrittenTag(zib, tag);
  for (const code of parsed.newPowerupCodes) await zib.addPowerupByCode(code);
  const urls = webImagesIn(lineTextOf(parsed.parsedRichText));
  if (urls.length > 0) void keepWebImages(zib._id, urls);
  return zib;
}

/** For notes that an import has made with their texts as they were written. `onProgress` hears of a part of 1. */
export async function reformatImportedZibs(
  knowledgeBaseId: string,
  zibIds: readonly string[],
  onProgress?: (done: number) => void,
  options: ImportOptions = {},
): Promise<void> {
  const slices = new TimeSlices();
  const reformatted: { zib: ZibObject; hasInlineAnswer: boolean }[] = [];
  for (const [index, zibId] of zibIds.entries()) {
    const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
    if (zib) {
      const parsed = await parseUnformattedRichTextToFormatted(zib.getText(), knowledgeBaseId, options, zib);
      await zib.updateZibProperties({ value: undefined, ...lineTextOf(parsed.parsedRichText) });
      await applyImportedLineFormatting(zib, parsed);
      reformatted.push({ zib, hasInlineAnswer: parsed.hasInlineMultilineAnswer });
    }
    onProgress?.((0.9 * index) / zibIds.length);
    await slices.pause();
  }
  // Only now do the lines below know what they are.
  for (const [index, { zib, hasInlineAnswer }] of reformatted.entries()) {
    await postCreateFormatZib(zib.refind({ reactive: false }) ?? zib, { hasInlineAnswer });
    onProgress?.(0.9 + (0.1 * (index + 1)) / reformatted.length);
    await slices.pause();
  }
}

interface AnswerOptions {
  /** The note whose back is read, when it is another one. */
  source?: ZibObject;
  /** A back that begins with ">" holds the first answer. */
  hasInlineAnswer?: boolean;
  /** Where that answer is to be seen too. */
  portalId?: string;
}

/** A back that only says what kind of answers follow makes answers of the lines below. Answers the first one if it made it. */
async function postCreateFormatZib(
  zib: ZibObject,
  { source: { value } = zib, hasInlineAnswer, portalId }: AnswerOptions = {},
): Promise<ZibObject | undefined> {
  const key = hasInlineAnswer ? inlineAnswerOf(value) : undefined;
  const first = key && (await createChildZib(zib, { key }, 0));
  if (portalId) await first?.addToPortal(portalId, { position: 0 });
  const answer = first ? { isCardItem: true } : answersOfSign(value);
  if (!answer) return undefined;
  await zib.updateZibProperties({ value: undefined });
  if (answer.isChoice) await zib.setIsMultiChoiceCard(true);
  const { ExtraCardDetail, QuizExplanation } = BuiltInPowerupCode;
  for (const child of await zib.childrenZibAsync()) {
    const isAside = child.hasPowerup(ExtraCardDetail) || child.hasPowerup(QuizExplanation);
    if (isAside || RichTextStore.empty(child.getText())) continue;
    await child.setIsCardItem(true, { dontAllowMoveZib: true });
    if (answer.isListItem) await child.setIsListItem(true);
    if (answer.isChoice) await child.setIsMultipleChoiceCorrectAnswerCardItem(false);
  }
  return first;
}
