import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { searchRows } from "#client/search/search.ts";
import { keepImageData } from "../images/stored_images.ts";
import type { LineText } from "../line/needs.ts";
import type { LineKind } from "./line_kind.ts";
import type { NamedReference } from "./markdown.ts";
import { isUnsettledText } from "./unsettled_text.ts";

const { Code, Divider, List, MultiLineCard } = BuiltInPowerupCode;

/** Finds or makes the notes that a pasted text names, and keeps its images as files. To be called in a write. */
export async function settleLineText({ key, value }: LineText, knowledgeBaseId: string): Promise<LineText> {
  const settled = await settleText(key, knowledgeBaseId);
  return value ? { key: settled, value: await settleText(value, knowledgeBaseId) } : { key: settled };
}

export async function settleText(richText: RichText, knowledgeBaseId: string): Promise<RichText> {
  if (!isUnsettledText(richText)) return richText;
  const settled: RichTextItem[] = [];
  for (const item of richText) settled.push(await settleItem(item, knowledgeBaseId));
  return settled;
}

async function settleItem(item: RichTextItem, knowledgeBaseId: string): Promise<RichTextItem> {
  if (typeof item === "string") return item;
  if (item.i === RichTextElementKind.IMAGE) return keepImageData(item, knowledgeBaseId);
  if (!("refersTo" in item)) return item;
  const { refersTo, text: _, [RichTextMark.INLINE_LINK]: __, ...marks } = item as NamedReference;
  const zib = await getOrCreateZibByText(refersTo, knowledgeBaseId);
  return { ...marks, i: RichTextElementKind.ZIB, _id: zib._id };
}

/** What the names of the latest paste stand for. */
let foundByName = new Map<string, ZibObject>();

/** Looks the notes up that a paste names, wherever they stand. To be called before the write, which must not wait for it. */
export async function findNamedNotes(names: readonly string[], knowledgeBaseId: string): Promise<void> {
  foundByName = new Map();
  const collection = getZibCollection(knowledgeBaseId);
  for (const name of new Set(names)) {
    const hits = await searchRows(name, { knowledgeBaseId, numResults: 10, prepareCache: async () => {} });
    const isMeant = (text: string) => text.trim().toLowerCase() === name.toLowerCase();
    const hit = hits.find((each) => each.type === "zib" && isMeant(each.text));
    const zib = hit?.type === "zib" ? await collection.findOneAsync(hit.zibId) : undefined;
    if (zib) foundByName.set(name, zib);
  }
}

async function getOrCreateZibByText(name: string, knowledgeBaseId: string): Promise<ZibObject> {
  const zib = foundByName.get(name) ?? (await asyncGetOrCreateZibWithKey([name], undefined, knowledgeBaseId));
  foundByName.set(name, zib);
  return zib;
}

/** Makes of a new line what it was where it comes from. */
export async function applyLineKind(zib: ZibObject, kind: LineKind): Promise<void> {
  if (kind.todo) await zib.setTodoStatus(kind.todo === "done" ? "Finished" : "Unfinished");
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
  for (const { id, name } of kind.tags ?? []) {
    const tag = id ? await getZibCollection(zib.owner).findOneAsync(id) : undefined;
    await zib.addTypeParent(tag ?? (await getOrCreateZibByText(name, zib.owner)));
  }
}
