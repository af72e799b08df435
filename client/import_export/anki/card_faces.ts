import {
  type CoveredDrawingProps,
  type CoveredPictureProps,
  type PictureCover,
  pictureEditors,
} from "#client/editor/images/needs.ts";
import { coverClozeIds } from "#client/model/payloads/cover_clozes.ts";
import { type Picture, sideImageWithCloze } from "#client/model/payloads/pictures.ts";
import {
  isRichTextDrawingItem,
  isRichTextImageItem,
  isRichTextTextItem,
  textOfItem,
  withText,
  wordsOfHint,
} from "#client/model/rich_text/elements.ts";
import { escapeHTML } from "#client/model/rich_text/html.ts";
import { replaceLatexClozes } from "#client/model/rich_text/latex_clozes.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { cellsOfRow, isDefinition, withCommas } from "#client/model/tables/table_data.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import {
  hintMarks,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { HideColumn, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { AsSeen } from "../export/seen_pictures.ts";
import { DETAILS, onlyForAnki } from "./package_parts.ts";
import type { PartOfNote } from "./package_writer.ts";

export interface CardFaces {
  front: string;
  back: string;
}

const HIDDEN = '<b style="color: lightblue;"> [ ... ] </b> ';

/**
 * What one card asks and answers, as pages. The question stands in its outline, so that it is understood alone, and the answer
 * brings the details that practice shows with it.
 */
export async function getAnkiCardFaces(
  cardType: CardType,
  zib: ZibObject,
  asSeen: AsSeen = asItIs,
): Promise<CardFaces> {
  const { front, back } = await facesOf(cardType, zib, asSeen);
  const rest = cardType === BACKWARD_CARD_TYPE ? await restOfDescribed(zib, asSeen) : "";
  return { front, back: back + (await detailsOf(zib, asSeen, rest)) };
}

const asItIs: AsSeen = async (image) => image;

async function detailsOf(zib: ZibObject, asSeen: AsSeen, restOfAnswer = ""): Promise<string> {
  const details = (await listBelow(zib, asSeen, isDetail)) + ((await restOfRow(zib, asSeen)) || restOfAnswer);
  return details && DETAILS + details;
}

/** What practice shows with the line that a descriptor asks for: how its name is read, and its other details. */
async function restOfDescribed(asked: ZibObject, asSeen: AsSeen): Promise<string> {
  const above = (await asked.getAncestorsAsync()).slice(0, -1);
  const described = above[placeOfDescribed(asked, above) ?? -1];
  if (!described) return "";
  const value = described.getType() === ZibType.CONCEPT ? "" : await toHTML(described.value, described.owner, asSeen);
  const details = await listBelow(described, asSeen, (line) => isDetail(line) && line._id !== asked._id);
  return (value && `<ul><li>${value}</li></ul>`) + details;
}

/** Practice shows the whole row of a cell, or of its name. That stands in the question already. */
async function restOfRow(asked: ZibObject, asSeen: AsSeen): Promise<string> {
  const askedColumn = await asked.getSlotThisRepresentsAsync();
  const parent = await asked.parentZibAsync();
  const row = askedColumn ? parent : asked;
  const isInTable = askedColumn || parent?.hasPowerup(BuiltInPowerupCode.UsedAsTag);
  const table = isInTable ? await (askedColumn ?? parent!).getAssociatedTableForTableCell() : undefined;
  const tag = await table?.getTagForSearchPortalAsync();
  if (!row || !table || !tag) return "";
  // Cells are known by their columns, which nobody may have looked at since the start.
  const allColumns = await tag.slotsOfThisTagAsync();
  await row.childrenZibAsync();
  const { cells } = cellsOfRow(row);
  const order = table.getTableColumnOrder();
  const hidden = table.getTableHiddenColumns().filter(({ type }) => type !== HideColumn.HIDE_IF_EMPTY);
  const leftOut = new Set([askedColumn?._id, ...hidden.map(({ zibId }) => zibId)]);
  const isAsked = (column: ZibObject) => row === asked && isDefinition(column);
  const columns = allColumns.filter((column) => !leftOut.has(column._id) && !isAsked(column));
  const placeOf = ({ _id }: ZibObject) => order[_id]?.f ?? "~";
  columns.sort((a, b) => (placeOf(a) < placeOf(b) ? -1 : placeOf(a) > placeOf(b) ? 1 : 0));
  const texts = columns.map(async (column) => {
    const cell = cells.get(column._id);
    const value = isDefinition(column) ? row.value : cell?.value;
    const text = await toHTML(withCommas(value ?? []), row.owner, asSeen);
    const shown = text + (cell ? await listBelow(cell, asSeen, isVisible) : "");
    const name = await toHTML(column.key, row.owner, asSeen);
    return shown && `<li>${name && `${name}: `}${shown}</li>`;
  });
  const list = (await Promise.all(texts)).join("");
  return list && `<ul>${list}</ul>`;
}

async function facesOf(cardType: CardType, zib: ZibObject, asSeen: AsSeen): Promise<CardFaces> {
  const above = (await zib.getAncestorsAsync()).slice(0, -1);
  const names = await Promise.all(above.map((ancestor) => toHTML(ancestor.key, zib.owner, asSeen)));
  const lineage = names.map((name, i) => (above[i]!.isTaggedAsDocument() ? onlyForAnki(name) : name));
  const key = await toHTML(zib.key, zib.owner, asSeen);
  if (cardType === FORWARD_CARD_TYPE) {
    const asked = key + hintHTML(zib, RichTextMark.CARD_HINT_FRONT) + (await optionsOf(zib, asSeen));
    const row = lineage.at(-1);
    const isWordAlone = row && !above.at(-1)!.isTaggedAsDocument() && (await isOnlyColumnAskedBothWays(zib));
    const lines = isWordAlone
      ? lineage.with(-1, row + onlyForAnki(buildAncestorListHtml([asked])))
      : [...lineage, asked];
    return { front: buildAncestorListHtml(lines), back: await answerOf(zib, asSeen) };
  }
  if (cardType === BACKWARD_CARD_TYPE) {
    const asked = placeOfDescribed(zib, above) ?? above.length;
    const shown = [...lineage, key].with(asked, HIDDEN);
    const question = `${shown.pop()}:: ${await answerOf(zib, asSeen)}${hintHTML(zib, RichTextMark.CARD_HINT_BACK)}`;
    return { front: buildAncestorListHtml([...shown, question]), back: [...names, key][asked]! };
  }
  const text = [...zib.getText(), ...sideImageWithCloze(zib, cardType)];
  const practice = { clozeId: cardType, hidesOthers: !!zib.hide_all_test_one };
  const asked = withFormulas(withCloze(text, cardType, hiddenItem), cardType);
  const sideOf = async (side: RichText, isRevealed: boolean) =>
    (await toHTML(side, zib.owner, asSeen, { ...practice, isRevealed })) +
    (await pageHTML({ ...practice, isRevealed, zib }));
  return {
    front: buildAncestorListHtml([...lineage, await sideOf(asked, false)]),
    back: await sideOf(withCloze(text, cardType, revealedItem), true),
  };
}

/** Read back here, the word is also the answer, and the name of the column would be part of it. Among several, it tells what is asked. */
async function isOnlyColumnAskedBothWays(cell: ZibObject): Promise<boolean> {
  const column = await cell.getSlotThisRepresentsAsync();
  if (!column || !cell.isCardTypeEnabledAndZibEnabled(BACKWARD_CARD_TYPE)) return false;
  const columns = (await (await column.parentZibAsync())?.slotsOfThisTagAsync()) ?? [];
  return columns.every(
    (other) => other._id === column._id || !(other.generate_cards_for_column || isDefinition(other)),
  );
}

/** No text holds this character. */
const APART = "\uFDD0";

/** Which card of its note it is, as a package knows it that is read back. Nothing for what no text can say, such as a covered picture. */
export async function partOfNote(
  cardType: CardType,
  zib: ZibObject,
  asSeen: AsSeen = asItIs,
): Promise<PartOfNote | undefined> {
  if (cardType === FORWARD_CARD_TYPE) return { of: zib._id, ord: 0 };
  if (cardType === BACKWARD_CARD_TYPE) return { of: zib._id, ord: 1 };
  const ids = RichTextStore.clozeIdentifiersInText(zib.getText());
  const hasSign = (id: string) =>
    zib.getText().some((item) => isRichTextTextItem(item) && item[RichTextMark.CLOZE] === id);
  if (!ids.includes(cardType) || !ids.every(hasSign)) return undefined;
  // Signs in the words, such as those of "std::vector", are kept apart by a comment.
  let text: RichText = zib.getText().map((item) => {
    const words = textOfItem(item);
    return words === undefined ? item : withText(item, words.replace(/(?<=:):|(?<=\})\}/g, `${APART}$&`));
  });
  for (const [i, id] of ids.entries()) {
    text = withCloze(text, id, (words, hint) => [`{{c${i + 1}::`, ...words, hint ? `::${hint}}}` : "}}"]);
  }
  const above = (await zib.getAncestorsAsync()).slice(0, -1);
  const around = above.filter((ancestor) => !ancestor.isTaggedAsDocument());
  const lines = await Promise.all(
    [...around.map(({ key }) => key), text].map((line) => toHTML(line, zib.owner, asSeen)),
  );
  return {
    of: `${zib._id} clozes`,
    ord: ids.indexOf(cardType),
    text: buildAncestorListHtml(lines).replaceAll(APART, "<!---->") + (await detailsOf(zib, asSeen)),
  };
}

/** Backwards, a descriptor asks for the line that it describes, and so does a cell of a table for its row, if that has a name. */
function placeOfDescribed(zib: ZibObject, above: readonly ZibObject[]): number | undefined {
  const isDescriptor = (line: ZibObject) => line.getType() === ZibType.DESCRIPTOR || !!line.getSlotThisRepresentsId();
  if (!isDescriptor(zib)) return undefined;
  const place = above.findLastIndex((line) => !isDescriptor(line) && !line.isEmpty() && !line.isPortal());
  return above[place]?.isTextEmpty() === false ? place : undefined;
}

/**
 * An export comes to notes that nobody has looked at: what they refer to has to be read first, or it is left out. The covered
 * parts of a picture are what its cards ask for.
 */
async function toHTML(
  text: RichText | null | undefined,
  owner: string,
  asSeen: AsSeen,
  practice?: Practice,
): Promise<string> {
  await loadReferencedZibs(text, owner);
  const shown = (text ?? []).filter((item) => !hintMarks.some((mark) => hintIn(item, mark) !== undefined));
  const parts = withFormulas(shown).map(async (item) => {
    const seen = isRichTextImageItem(item) ? await asSeen(item) : item;
    return isRichTextImageItem(seen) || isRichTextDrawingItem(seen)
      ? pictureHTML(seen, owner, practice)
      : RichTextStore.toHTML([seen], { knowledgeBaseId: owner });
  });
  return (await Promise.all(parts)).join("");
}

/** An empty one was begun, and nothing written. */
function hintIn(item: RichTextItem, mark: (typeof hintMarks)[number]): string | undefined {
  return isRichTextTextItem(item) && item[mark] ? wordsOfHint(item) : undefined;
}

/** Helps with the question, and is no part of either side. */
function hintHTML(zib: ZibObject, mark: (typeof hintMarks)[number]): string {
  const hint = zib
    .getText()
    .flatMap((item) => hintIn(item, mark) || [])
    .at(-1);
  return hint ? ` ${RichTextStore.toHTML(hiddenItem([], hint))}` : "";
}

/** With the signs by which Anki knows them. They have their clozes in their sources, and so what a card asks for. */
function withFormulas(text: RichText, askedId?: string): RichText {
  return text.map((item) => {
    if (typeof item === "string" || item.i !== RichTextElementKind.LATEX) return item;
    const source = replaceLatexClozes(item.text, ({ clozeId, answer, hint }) =>
      clozeId === askedId ? `{[${hint ? `\\text{${hint}}` : "\\ldots"}]}` : `{${answer}}`,
    ).replaceAll("\n", " ");
    return item.block ? `\\[${source}\\]` : `\\(${source}\\)`;
  });
}

type Practice = Omit<CoveredPictureProps, "image">;

async function pictureHTML(picture: Picture, owner: string, practice?: Practice): Promise<string> {
  const { coversOf, ink } = pictureEditors();
  const covers = (practice && (await coversOf?.({ ...practice, image: picture }))) ?? [];
  let shown = RichTextStore.toHTML([picture]);
  if (isRichTextDrawingItem(picture)) {
    const drawn = await (await ink?.())?.inkOfPicture(picture, owner);
    if (!drawn) return "";
    shown = `<img src="data:image/svg+xml;charset=utf-8,${encodeURIComponent(drawn)}" alt="" style="background:white">`;
  }
  return covers.length > 0 ? coveredHTML(shown, covers) : shown;
}

/** What a card of a handwritten page asks for stands on that page. */
async function pageHTML(card: CoveredDrawingProps): Promise<string> {
  if (!coverClozeIds(card.zib).includes(card.clozeId)) return "";
  const shown = await pictureEditors().coveredPage?.(card);
  if (!shown) return "";
  const page = coveredHTML(
    shown.page.replace("<svg", '<svg style="max-width:100%;height:auto;background:white"'),
    shown.covers,
  );
  // Covers may lie beyond what is seen of the page.
  return `<br><span style="display:inline-block;overflow:hidden">${page}</span>`;
}

const coveredHTML = (picture: string, covers: readonly PictureCover[]) =>
  `<span style="position:relative;display:inline-grid">${picture}${covers.map(coverHTML).join("")}</span>`;

function coverHTML({ left, top, width, height, rotation, look, label, tape }: PictureCover): string {
  const [x, y, wide, high] = [left, top, width, height].map((part) => `${Number((100 * part).toFixed(2))}%`);
  const box = `position:absolute;left:${x};top:${y};width:${wide};height:${high};rotate:${rotation}rad`;
  const words = label ? `<span style="background:#ffffffd9;color:black">${escapeHTML(label)}</span>` : "";
  const content = (tape ? tapeHTML(tape, look) : "") + words;
  return `<span style="${box};display:grid;place-items:center;${tape ? "" : looks[look]}">${content}</span>`;
}

const looks = { asked: "background:#ff8e8e", hidden: "background:#ffeba2", shown: "outline:2px solid #ff8e8e" };

/** Behind its words. */
function tapeHTML({ path, width, height }: NonNullable<PictureCover["tape"]>, look: PictureCover["look"]): string {
  const place = "position:absolute;z-index:-1;width:100%;height:100%;overflow:visible";
  const ink = `<path d="${path}" fill="${inks[look]}"></path>`;
  return `<svg viewBox="0 0 ${width} ${height}" preserveAspectRatio="none" style="${place}">${ink}</svg>`;
}

const inks = { asked: "#ff8e8e", hidden: "#ffeba2", shown: "#ff8e8e40" };

/** Each line stands in the one before. Tables, and others without words, are left out. */
function buildAncestorListHtml(lines: readonly string[]): string {
  return lines.filter((line) => line !== "").reduceRight((inner, line) => `<ul><li>${line}${inner}</li></ul>`, "");
}

async function answerOf(zib: ZibObject, asSeen: AsSeen): Promise<string> {
  const hasItems = (await zib.childrenZibAsync()).some((child) => child.getIsCardItem());
  return hasItems ? listBelow(zib, asSeen) : toHTML(zib.value, zib.owner, asSeen);
}

/** In another order than here, where the right one often stands first. */
async function optionsOf(zib: ZibObject, asSeen: AsSeen): Promise<string> {
  const items = (await zib.childrenZibAsync()).filter((child) => child.getIsCardItem());
  if (!zib.getIsMultiChoiceCard()) return "";
  const texts = await Promise.all(items.map((item) => toHTML(item.getText(), item.owner, asSeen)));
  const sorted = texts.sort((a, b) => a.localeCompare(b)).map((text) => `<li>${text}</li>`);
  // An import here has them below the question already.
  return onlyForAnki(`<ul>${sorted.join("")}</ul>`);
}

/** Seen with every answer. */
const isDetail = (line: ZibObject) =>
  (line.getIsExtraCardDetail() || line.hasPowerup(BuiltInPowerupCode.QuizExplanation)) && !line.getIsCardItem();

const isVisible = (line: ZibObject) => !line[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR];

/** The items of an answer, and below them what practice shows open. All of a detail is seen. */
async function listBelow(zib: ZibObject, asSeen: AsSeen, isShown?: (child: ZibObject) => boolean): Promise<string> {
  const isAsked = (child: ZibObject) => child.getIsCardItem() || (zib.expandedInQueue() && isVisible(child));
  const lines = (await zib.childrenZibAsync()).filter(isShown ?? isAsked).map(async (item) => {
    const text = await toHTML(item.getText(), item.owner, asSeen);
    const below = await listBelow(item, asSeen, isShown && isVisible);
    return `<li>${item.multiple_choice_correct_answer ? `<b>${text}</b>` : text}${below}</li>`;
  });
  return lines.length > 0 ? `<ul>${(await Promise.all(lines)).join("")}</ul>` : "";
}

/** The words of one cloze come as one item; its hint goes with them. */
function withCloze(text: RichText, clozeId: string, show: (words: RichTextItem[], hint: string) => RichText): RichText {
  const shown: RichTextItem[] = [];
  let covered: RichTextItem[] = [];
  let hint = "";
  const end = () => {
    if (covered.length > 0) shown.push(...show(covered, hint));
    [covered, hint] = [[], ""];
  };
  for (const item of text) {
    const words = hintIn(item, RichTextMark.CLOZE_HINT);
    // A hint may carry the id of its cloze.
    if (words !== undefined && covered.length > 0) hint = words;
    else if (typeof item === "object" && RichTextMark.CLOZE in item && item[RichTextMark.CLOZE] === clozeId)
      covered.push(item);
    else {
      end();
      shown.push(item);
    }
  }
  end();
  return shown;
}

const hiddenItem = (_: RichTextItem[], hint: string): RichText => [{ i: "m", text: `[${hint || "..."}]`, b: true }];
const revealedItem = (words: RichTextItem[]): RichText =>
  words.map((item) => (typeof item === "object" && item.i === "m" ? { ...item, b: true } : item));
