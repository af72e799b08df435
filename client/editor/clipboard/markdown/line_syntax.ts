import { textOfItem, withText } from "#client/model/rich_text/elements.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import type { CopiedLine } from "../copied_lines.ts";
import type { LineKind } from "../line_kind.ts";
import { readMarkdown } from "./markdown.ts";
import { Findings, type ReadingOptions } from "./reading.ts";

/** Makes a line of its text. Signs at its start make a to-do of it, a delimiter a card: "Front >> Back". */
export function lineOf(text: RichText, given: LineKind = {}, options: ReadingOptions = {}): CopiedLine {
  const [first, ...rest] = text;
  const sign = typeof first === "string" ? todoSigns.exec(first) : null;
  const read = pieceOf(sign ? [(first as string).slice(sign[0].length), ...rest] : text, options);
  const todo = given.todo ?? (sign ? (sign[1] ? "done" : "open") : undefined);
  const line = cardOf(trimmed(read.key), { ...given, ...(todo && { todo }), ...read.kind }, options);
  if (Object.keys(line.kind!).length === 0) delete line.kind;
  return line;
}

/** Reads what is marked within a text that is no line of its own. */
export function pieceOf(text: RichText, options: ReadingOptions = {}): { key: RichText; kind: LineKind } {
  const findings = new Findings();
  const key = text.flatMap((item): RichText => {
    if (typeof item === "string") return readMarkdown(item, options, { findings });
    if (item.i !== RichTextElementKind.TEXT || item[RichTextMark.INLINE_CODE] || item[RichTextMark.CODE]) return [item];
    const { i: _, text: words, ...marks } = item;
    return readMarkdown(words, options, { marks, findings });
  });
  const { tags, powerupCodes, footnotes } = findings;
  const found = Object.entries({ tags, powerupCodes, footnotes }).filter(([, list]) => list.length > 0);
  return { key, kind: Object.fromEntries(found) };
}

const todoSigns = /^\s*(?:(\[[xX]\]|\[COMPLETE\]|\{\{\[\[DONE\]\]\}\}|[☑☒])|\[ ?\]|\{\{\[\[TODO\]\]\}\}|☐)(?=\s|$)\s*/;

/** Signs of programs, such as "std::vector", have no blank behind them. Neither are the brackets of "list<list<int>>" one, nor ":::". */
export const delimiter =
  /(?:(?<=\s)|(?<!<\w[^<>]{0,40}))>>|(?:(?<!:)::|;;)(?=\s|$|[<>=;]$|1\.$|A\)$)|(?<=\s)(?:<<|<>)(?=\s|$|[<>=;]$)/;

function cardOf(richText: RichText, kind: LineKind, { isPasted }: ReadingOptions): CopiedLine {
  const sides = splitAtSign(richText, delimiter);
  if (!sides || (isPasted && isStreamed(richText, sides))) return { key: richText, kind, children: [] };
  return { key: sides.key, value: sides.value, kind: { ...kind, cardDelimiter: sides.sign }, children: [] };
}

/** `std::cout << "Name: ";`, `cin >> name;` and `while (std::cin >> n) {` are rows of a program. */
function isStreamed(richText: RichText, { key, sign }: { key: RichText; sign: string }): boolean {
  const before = textOfItem(key.at(-1)) ?? "";
  if (/\((?:std::)?cin$/.test(before)) return true;
  const isStatement = textOfItem(richText.at(-1))?.trimEnd().endsWith(";");
  return isStatement === true && (sign === "<<" || (key.length === 1 && /^(?:std::)?cin$/.test(before)));
}

/** At the first one that has something before it. Code, clozes, links and names keep their signs. */
export function splitAtSign(
  richText: RichText,
  sign: RegExp,
): { key: RichText; value: RichText; sign: string } | undefined {
  for (const [index, item] of richText.entries()) {
    const text = hasOwnSigns(item) ? "" : (textOfItem(item) ?? "");
    const found = sign.exec(text);
    if (!found || (index === 0 && text.slice(0, found.index).trim() === "")) continue;
    const part = (words: string): RichText => (words ? [withText(item, words)] : []);
    return {
      key: trimmed([...richText.slice(0, index), ...part(text.slice(0, found.index))]),
      value: trimmed([...part(text.slice(found.index + found[0].length)), ...richText.slice(index + 1)]),
      sign: found[0],
    };
  }
  return undefined;
}

function hasOwnSigns(item: RichTextItem): boolean {
  const { CLOZE, CODE, INLINE_CODE, INLINE_LINK_URL } = RichTextMark;
  return typeof item !== "string" && [CLOZE, CODE, INLINE_CODE, INLINE_LINK_URL, "refersTo"].some((own) => own in item);
}

const signsIn = (item: RichTextItem | undefined) => (item && !hasOwnSigns(item) ? textOfItem(item) : undefined);

/** A back that is only one of these signs says that the lines below are the answers. */
const answersBySign = new Map<string, LineKind>([
  ...["<", ">", "=", ";"].map((sign): [string, LineKind] => [sign, { isCardItem: true }]),
  ["1.", { isCardItem: true, isListItem: true }],
  ["A)", { isCardItem: true, isChoice: true }],
]);

/** What the lines below are when this is the back of a card. */
export function answersOfSign(value: RichText | null | undefined): LineKind | undefined {
  const sign = value?.length === 1 ? signsIn(value[0]) : undefined;
  return sign === undefined ? undefined : answersBySign.get(sign);
}

/** Of "Question >>> answer", where the answer is the first of several: what stands behind the third sign. */
export function inlineAnswerOf(value: RichText | null | undefined): RichText | undefined {
  const [first, ...rest] = value ?? [];
  const text = signsIn(first);
  const answer = text?.startsWith(">") ? trimmed([withText(first, text.slice(1)), ...rest]) : [];
  return answer.length > 0 ? answer : undefined;
}

/** To be called when the lines below it are known. */
export function takeAnswersFromBelow(line: CopiedLine): void {
  const first = line.kind?.cardDelimiter === ">>" ? inlineAnswerOf(line.value) : undefined;
  const answer = first ? { isCardItem: true } : answersOfSign(line.value);
  if (!answer) return;
  if (first) line.children.unshift({ key: first, children: [] });
  delete line.value;
  if (answer.isChoice) line.kind = { ...line.kind, hasChoices: true };
  for (const child of line.children) {
    const isDetail = child.kind?.powerupCodes?.includes(BuiltInPowerupCode.ExtraCardDetail);
    if (child.key.length > 0 && !isDetail) child.kind = { ...child.kind, ...answer };
  }
  if (answer.isChoice) takeRightChoices(line.children);
}

/** The ticked options. Where none is, the first one is right. */
function takeRightChoices(lines: readonly CopiedLine[]): void {
  const choices = lines.flatMap(({ kind }) => (kind?.isChoice ? [kind] : []));
  if (!choices.some(({ todo }) => todo === "done")) return;
  for (const choice of choices) {
    choice.isRightChoice = choice.todo === "done";
    delete choice.todo;
    // It is decided already which ones are right.
    delete choice.isChoice;
  }
}

/** Without white space at both ends, also where it is spread over several elements. */
export function trimmed(richText: RichText): RichText {
  const items = [...richText];
  for (const index of [0, -1]) {
    for (let text = textOfItem(items.at(index)); text !== undefined; text = textOfItem(items.at(index))) {
      const kept = index === 0 ? text.trimStart() : text.trimEnd();
      items.splice(index, 1, ...(kept ? [withText(items.at(index)!, kept)] : []));
      if (kept) break;
    }
  }
  return items;
}
