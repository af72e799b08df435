import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { keepCopiedDrawings } from "../payloads/copied_drawings.ts";
import { imageSlotOfImagePowerup } from "../payloads/pictures.ts";
import { isNamedAnywhere } from "../removal/leaving_zibs.ts";
import { removeZibs } from "../removal/removal.ts";
import { clozeIdentifiersInText } from "../rich_text/clozes.ts";
import { trim } from "../rich_text/tidying.ts";
import { createChildZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/*
 * A cell holds either words or a list of lines. A line becomes words only where nothing else is lost with it: its card, its look, its
 * tags and what refers to it need a line.
 */

const { GENERATE_CARDS_FOR_COLUMN, IS_NOT_SHOWN_IN_EDITOR, KEY, VALUE } = ZibFieldKeys;

interface LineText {
  key: RichText;
  value?: RichText | null;
}

interface LineOnItsWay extends LineText {
  /** What it is besides its text. */
  kind?: object;
  children: readonly unknown[];
}

/**
 * The card of the column asks for any line of its cells, and where lines have bullets is no matter of one of them. The source of a
 * quotation stands behind its words.
 */
const sharedLooks: ReadonlySet<string> = new Set(["isCardItem", "hasNoBullet", "passageId"]);

/** Whether the text of a cell holds all that a copied line has. */
export function isOnlyWords({ key, value, kind = {}, children }: LineOnItsWay): boolean {
  const isLook = ([name, look]: [string, unknown]) =>
    look !== undefined && look !== false && !sharedLooks.has(name) && !(Array.isArray(look) && look.length === 0);
  return !value && children.length === 0 && !hasClozes(key) && !Object.entries(kind).some(isLook);
}

const hasClozes = (text: RichText | null | undefined) => clozeIdentifiersInText(text ?? []).length > 0;

/** The same of a line that is stored, with none below it. `ignoredLook`: the code of one that doesn't count. */
export function hasOnlyWords(line: ZibObject, ignoredLook?: string): boolean {
  const looks = line.getAppliedPowerupCodes().filter((code) => code !== ignoredLook);
  const isPlain = (line.type ?? ZibType.DEFAULT_TYPE) === ZibType.DEFAULT_TYPE;
  return !line.value && !hasClozes(line.key) && looks.length === 0 && isPlain && !isNeededElsewhere(line);
}

const isNeededElsewhere = (line: ZibObject) =>
  isNamedAnywhere(line) || line.typeParentIds().length > 0 || line.getAliases().length > 0;

/** Both halves of a card, where there can be no card. */
export const wordsOfLine = ({ key, value }: LineText): RichText =>
  value?.length ? [...trim(key), " → ", ...trim(value)] : key;

/**
 * The text of a cell becomes its first lines: what stands before the caret, and what stands behind it. Answers the second. Lines that
 * are there already stay below them.
 */
export function turnCellIntoList(cell: ZibObject, before: RichText, after: RichText): Promise<ZibObject> {
  return writeGuarantee("turnTableCellIntoList", async () => {
    await cell.update({ [VALUE]: [] });
    const first = before.length > 0 ? [await createChildZib(cell, { [KEY]: before }, 0)] : [];
    const second = await createChildZib(cell, { [KEY]: after }, first.length);
    for (const line of [...first, second]) {
      await cardUpkeep().moveCards(cell, line);
      await keepCopiedDrawings(line);
    }
    await askForLines(cell, [...first, second]);
    return second;
  });
}

/** Lines that have come into a cell whose column makes cards: its card asks for them from now on. */
export async function askForLines(cell: ZibObject, lines: readonly ZibObject[]): Promise<void> {
  const column = await cell.getSlotThisRepresentsAsync();
  if (!column?.[GENERATE_CARDS_FOR_COLUMN]) return;
  for (const line of lines)
    if (!line[IS_NOT_SHOWN_IN_EDITOR]) await line.setIsCardItem(true, { dontAllowMoveZib: true });
}

/**
 * The only line of a cell becomes a part of its text, with both halves of a card. One that has tags or others below it, or that notes
 * refer to, stays. Answers whether the cell is a text now.
 */
export function turnListIntoText(cell: ZibObject): Promise<boolean> {
  return writeGuarantee("turnListCellToText", async () => {
    const line = await onlyLineOf(cell);
    if (!line || isNeededElsewhere(line)) return false;
    const words = wordsOfLine({ key: line.key ?? [], value: line.value });
    const picture = imageSlotOfImagePowerup(line) ?? [];
    await cell.update({ [VALUE]: [...(cell.value ?? []), ...words, ...picture] });
    // What the template has put there was an empty cell: it would be removed with these words.
    await cell.markTemplateInstanceAsChangedAfterCreation();
    const clozeIds = clozeIdentifiersInText(words);
    if (clozeIds.length > 0) {
      // What was learnt of them goes along, once the line has them no longer.
      await line.update({ [KEY]: [], [VALUE]: undefined });
      await cardUpkeep().moveCards(line, cell, false, clozeIds);
    }
    await removeZibs([line], RemoveReason.CLEAR_TABLE_CELL, { skipLargeDeletionConfirmation: true });
    return true;
  });
}

/** Of several lines one is left: that is no list any longer, unless it is more than words. Answers whether the cell is a text now. */
export async function endListOfOne(cell: ZibObject): Promise<boolean> {
  const line = cell.value?.length ? undefined : await onlyLineOf(cell);
  return !!line && hasOnlyWords(line, BuiltInPowerupCode.MultiLineCard) && turnListIntoText(cell);
}

async function onlyLineOf(cell: ZibObject): Promise<ZibObject | undefined> {
  const [line, ...others] = (await cell.childrenZibAsync()).filter((each) => !each[IS_NOT_SHOWN_IN_EDITOR]);
  return !line || others.length > 0 || line.hasChildren() || line.isPortal() ? undefined : line;
}
