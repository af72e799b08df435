import { keepImageData, keepWebImage } from "#client/model/files/stored_images.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { makeSimpleTable, type TableRowText } from "#client/model/tables/new_tables.ts";
import { copyTableInto } from "#client/model/tables/table_copies.ts";
import { fieldPath } from "#client/model/zib/field_path.ts";
import { createChildZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { LineText } from "../line/needs.ts";
import { applySettings } from "./copied_settings.ts";
import { FOOTNOTE, type Footnote, type LineKind } from "./line_kind.ts";
import { readMarkdown } from "./markdown/markdown.ts";
import { aliasNamed, getOrCreateLinkZib, getOrCreateZibByText, type Naming, tagOf } from "./named_notes.ts";
import { isNamedText, isUnsettledText } from "./unsettled_text.ts";

export { findNamedNotes } from "./named_notes.ts";

const { TYPE_PARENT_ALIAS_MAP, TYPE_PARENT_DICT } = ZibFieldKeys;
const { Callout, Code, Divider, Image, List, MultiLineCard, Todo } = BuiltInPowerupCode;

/** Finds or makes the notes that a pasted text names, and keeps its images as files. To be called in a write. */
export async function settleLineText({ key, value }: LineText, knowledgeBaseId: string): Promise<LineText> {
  const settled = await settleText(key, { knowledgeBaseId });
  return value ? { key: settled, value: await settleText(value, { knowledgeBaseId }) } : { key: settled };
}

export async function settleText(richText: RichText, naming: Naming): Promise<RichText> {
  if (!isUnsettledText(richText)) return richText;
  const settled: RichTextItem[] = [];
  for (const item of richText) settled.push(await settleItem(item, naming));
  return settled;
}

async function settleItem(item: RichTextItem, naming: Naming): Promise<RichTextItem> {
  if (typeof item === "string") return item;
  if (item.i === RichTextElementKind.IMAGE) return keepImageData(item, naming.knowledgeBaseId);
  if (!isNamedText(item)) return item;
  const { refersTo, becomes, text, [RichTextMark.INLINE_LINK]: _, ...marks } = item;
  const zib =
    becomes === "address"
      ? await getOrCreateLinkZib(refersTo, naming.knowledgeBaseId)
      : await getOrCreateZibByText(refersTo, () => settleText(readMarkdown(refersTo), naming), naming);
  if (becomes) return { ...marks, text, [RichTextMark.INLINE_LINK]: zib._id };
  const aliasId = aliasNamed(refersTo, zib);
  return { ...marks, i: RichTextElementKind.ZIB, _id: zib._id, ...(aliasId && { aliasId }) };
}

/** Makes of a new line what it was where it comes from. */
export async function applyLineKind(zib: ZibObject, kind: LineKind): Promise<void> {
  const naming = { knowledgeBaseId: zib.owner };
  if (kind.table) await makeTable(zib, kind.table, kind);
  // One that repeats would go on to its next day if somebody ticked it now.
  if (kind.todo === "done" && kind.task)
    await zib.setPowerupPropertyAsEnum(Todo, PowerupSlotCodes.Todo.Status, "Finished");
  else if (kind.todo) await zib.setTodoStatus(kind.todo === "done" ? "Finished" : "Unfinished");
  if (kind.isListItem) await zib.addPowerupByCode(List);
  if (kind.isQuote) await zib.setIsQuote(true);
  if (kind.isDivider) await zib.addPowerupByCode(Divider);
  if (kind.headingLevel) await zib.setFontSize(kind.headingLevel);
  if (kind.highlight) await zib.setHighlightColor(kind.highlight);
  if (kind.codeLanguage !== undefined) {
    await zib.addPowerupByCode(Code);
    if (kind.codeLanguage) await zib.setPowerupPropertyAsEnum(Code, PowerupSlotCodes.Code.Language, kind.codeLanguage);
  }
  if (kind.cardDelimiter) await zib.setDelimiterInfo(kind.cardDelimiter);
  if (kind.hasChoices) await zib.setIsMultiChoiceCard(true);
  if (kind.isCardItem) await zib.addPowerupByCode(MultiLineCard);
  if (kind.isChoice) await zib.setIsMultipleChoiceCorrectAnswerCardItem(false);
  if (kind.isRightChoice) await zib.update({ [ZibFieldKeys.MULTIPLE_CHOICE_CORRECT_ANSWER]: true });
  if (kind.callout !== undefined) {
    await zib.setIsCallout(true);
    if (kind.callout) await zib.setPowerupProperty(Callout, PowerupSlotCodes.Callout.BulletIcon, [kind.callout]);
  }
  if (kind.sidePicture) {
    await zib.setPowerupProperty(Image, PowerupSlotCodes.Image.Image, await settleText(kind.sidePicture, naming));
  }
  await applySettings(zib, kind);
  for (const named of kind.tags ?? []) {
    const tag = await tagOf(named, naming);
    if (named.id || named.isCopied) await tagCopy(zib, tag, aliasNamed(named.name, tag), kind);
    else await addWrittenTag(zib, tag);
  }
  for (const code of kind.powerupCodes ?? []) await zib.addPowerupByCode(code);
  await addFootnotes(zib, kind.footnotes ?? [], naming);
}

/** Of a note without text. As texts alone it would have no cards, and columns of no kind. */
export async function makeTable(zib: ZibObject, rows: readonly TableRowText[], kind: LineKind): Promise<void> {
  const original = await getZibCollection(zib.owner).findOneAsync(kind.tableId ?? "");
  const texts = await settleRows(rows, { knowledgeBaseId: zib.owner });
  if (!original?.isTableView() || !(await copyTableInto(zib, original, texts))) {
    await makeSimpleTable(zib, texts);
    return;
  }
  // The original may be an answer. Elsewhere its copy would make a card of the line above.
  if (!kind.isCardItem) await zib.removePowerupByCode(MultiLineCard);
}

/** A text that arrives keeps its tags, however many notes have them: its words don't say them a second time. */
export const addWrittenTag = (zib: ZibObject, tag: ZibObject): Promise<void> =>
  zib.addTypeParent(tag, false, undefined, Number.POSITIVE_INFINITY);

/** With the tag alone: its template and the values that it finds for a new note came along with the lines below. */
async function tagCopy(zib: ZibObject, tag: ZibObject, aliasId: string | undefined, kind: LineKind): Promise<void> {
  await zib.update({
    ...(aliasId && { [TYPE_PARENT_ALIAS_MAP]: { ...zib[TYPE_PARENT_ALIAS_MAP], [tag._id]: aliasId } }),
    [fieldPath(TYPE_PARENT_DICT, tag._id, "t")]: true,
  });
  // Only a line with a back says which way its cards go.
  if (!kind.cardDelimiter && !kind.direction && !kind.isNotAsked) await zib.setCardDirectionFromTheTypeParent(tag);
}

/** The same for the cells of a table. */
async function settleRows(rows: readonly TableRowText[], naming: Naming): Promise<TableRowText[]> {
  const settled: TableRowText[] = [];
  for (const row of rows) {
    const cells: RichText[] = [];
    for (const cell of row.cells) {
      const text = await settleText(typeof cell === "string" ? [cell] : cell, naming);
      cells.push(await Promise.all(text.map((item) => ownPicture(item, naming.knowledgeBaseId))));
    }
    settled.push({ ...row, cells });
  }
  return settled;
}

/** One of another knowledge base would go with that. */
async function ownPicture(item: RichTextItem, knowledgeBaseId: string): Promise<RichTextItem> {
  if (!isRichTextImageItem(item) || !item.url.startsWith("local:")) return item;
  return { ...item, url: (await keepWebImage(item.url, knowledgeBaseId)) ?? item.url };
}

export async function addFootnotes(zib: ZibObject, footnotes: readonly Footnote[], naming: Naming): Promise<void> {
  for (const { id, key } of footnotes) {
    const footnote = await createChildZib(zib, { _id: id, key: await settleText(key, naming) }, undefined, WITH_NEW_ID);
    await addWrittenTag(footnote, await asyncGetOrCreateZibWithKey([FOOTNOTE], undefined, zib.owner));
  }
}
