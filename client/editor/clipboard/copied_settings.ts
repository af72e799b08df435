/*
 * Carries the settings of a line through the clipboard: those of its cards, its task and its
 * document. Copying reads them off a note into a plain object that holds only what differs from an
 * ordinary line, and pasting writes that object onto another note step by step. Task data that
 * comes back from the clipboard is filtered slot by slot before use. Both directions share the
 * same slot codes, so a slot added to one side has to be known to the other.
 */
import { clozeIdsOfZib } from "#client/model/payloads/cover_clozes.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/zib_references.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { parseRecurrence } from "#client/model/todos/recurrence.ts";
import type { TaskPriority } from "#client/model/todos/tasks.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { describeTaskDates } from "../outline/badges/task_dates.ts";
import type { LineSettings } from "./line_kind.ts";

const { DailyDocument, Document, ExtraCardDetail, MultiLineCard, Todo, TypeInAnswer } = BuiltInPowerupCode;
const { BulletIcon } = PowerupSlotCodes.Document;
/**
 * Status is taken out by name so that it doesn't land among the plain slots: it is neither copied
 * with the task nor accepted from the clipboard.
 */
const { DueDate, Recurrence, StartDate, Status, ...otherSlots } = PowerupSlotCodes.Todo;
const { DueTime, Priority, StartTime } = otherSlots;
/**
 * Slots whose text is taken as it is. The two dates and the recurrence are not among them, because
 * they have to parse first.
 */
const plainSlots: ReadonlySet<string> = new Set(Object.values(otherSlots));
const {
  DISABLE_FORWARD_CARD,
  DISABLED_CLOZE_IDS,
  ENABLE_BACK_SR,
  FORGET,
  GENERATE_CARDS_FOR_COLUMN,
  HIDE_ALL_TEST_ONE,
  IS_COLLAPSED,
  TYPE,
} = ZibFieldKeys;

/** What a line says of its cards and of when it is to be done. */
export function settingsOf(zib: ZibObject): LineSettings {
  const settings: LineSettings = {};
  const clozes = clozeIdsOfZib(zib);
  // A back is either text on the line itself or children that form a multi-line card.
  const hasBack = !!zib.value?.length || zib.anyChildHasPowerup(MultiLineCard);
  const column = zib.getSlotThisRepresents();
  // Another knowledge base lacks the column, and would ask for the value as for any back.
  if (hasBack && column && !column[GENERATE_CARDS_FOR_COLUMN]) settings.direction = "none";
  else if (hasBack && (zib[ENABLE_BACK_SR] || zib[DISABLE_FORWARD_CARD])) {
    // With a back, practising backward alone needs both flags. Only the backward flag gives
    // "both", only the disabled forward card gives "none", and with neither no direction is noted
    // here.
    const other = zib[ENABLE_BACK_SR] ? "both" : "none";
    settings.direction = zib[ENABLE_BACK_SR] && zib[DISABLE_FORWARD_CARD] ? "backward" : other;
  } else if (zib.type === ZibType.CONCEPT && zib.value?.length) {
    // The sign with which it is copied would have it ask both ways.
    settings.direction = "forward";
  }
  if (zib.type === ZibType.CONCEPT) settings.type = "concept";
  if (zib.type === ZibType.DESCRIPTOR) settings.type = "descriptor";
  // Noted only where there is something to ask, a back or a cloze.
  if ((hasBack || clozes.length > 0) && zib[FORGET]) settings.isNotAsked = true;
  // Ids of clozes that the text no longer has are dropped: with clozes a and b, and b and c
  // disabled, only b is copied.
  const off = zib[DISABLED_CLOZE_IDS]?.filter((id) => clozes.includes(id)) ?? [];
  if (off.length > 0) settings.clozesOff = off;
  if (zib[HIDE_ALL_TEST_ONE]) settings.hidesAllClozes = true;
  if (zib.hasPowerup(TypeInAnswer)) settings.isTypedIn = true;
  if (zib.hasPowerup(ExtraCardDetail)) settings.isExtraDetail = true;
  if (zib.getDirectlyHasPrivatePowerup()) settings.isPrivate = true;
  if (zib.hasPowerup(Todo)) {
    // Empty slots yield no pair, so the task holds just what is filled in, and a to-do without any
    // of these slots gets no task at all.
    const values = [DueDate, StartDate, Recurrence, ...plainSlots].flatMap((slot) => {
      const value = zib.getPowerupProperty(Todo, slot);
      return value ? [[slot, value]] : [];
    });
    if (values.length > 0) settings.task = Object.fromEntries(values);
  }
  return { ...settings, ...documentSettingsOf(zib) };
}

/** Two pages of one day would be joined. */
function documentSettingsOf(zib: ZibObject): LineSettings {
  if (!zib.isTaggedAsDocument() || zib.hasPowerup(DailyDocument)) return {};
  const icon = zib.getPowerupProperty(Document, BulletIcon);
  // Sources travel as ids and are looked up again when the document is made.
  const sources = getZibIdsFromRichText(zib.getSourcesRichText());
  return {
    isDocument: true,
    ...(zib.isExplicitFolder() && { isFolder: true }),
    ...(icon && { icon }),
    ...(zib[IS_COLLAPSED] && { isFolded: true }),
    ...(sources.length > 0 && { sources }),
  };
}

/** When it is to be done, as its line says beside the words. */
export function datesOfTask(task: NonNullable<LineSettings["task"]>): string {
  const dateAt = (daySlot: string, timeSlot: string) => {
    // A time counts only together with a day that parses; without one the whole entry is
    // undefined.
    const date = parseDayText(task[daySlot]);
    return date && { date, time: task[timeSlot] };
  };
  // A missing priority becomes NaN here, which the fallback below turns into undefined.
  const priority = Number(task[Priority]) as TaskPriority;
  return describeTaskDates(
    { dueDate: dateAt(DueDate, DueTime), startDate: dateAt(StartDate, StartTime), priority: priority || undefined },
    true,
  );
}

/** The clipboard can hold anything. */
export function readTask(task: unknown): LineSettings["task"] {
  if (!isObjectLike(task)) return undefined;
  // Each slot is judged alone, so a bad one is dropped and the others stay: a valid due date
  // survives beside a priority given as a number instead of text. If none passes, the result is an
  // empty object, not undefined.
  const isKnown = ([slot, value]: [string, unknown]) => {
    if (typeof value !== "string") return false;
    if (slot === DueDate || slot === StartDate) return parseDayText(value) !== undefined;
    return slot === Recurrence ? parseRecurrence(value) !== "None" : plainSlots.has(slot);
  };
  return Object.fromEntries(Object.entries(task).filter(isKnown)) as LineSettings["task"];
}

/**
 * Only settings that are present are written; an absent one leaves the note as it is and clears
 * nothing. The writes are awaited one after another, so if one fails, the earlier ones stay and
 * the later ones don't run.
 */
export async function applySettings(zib: ZibObject, settings: LineSettings): Promise<void> {
  const { clozesOff, direction, hidesAllClozes, isExtraDetail, isNotAsked, isPrivate, isTypedIn, task, type } =
    settings;
  if (isPrivate) await zib.setIsPrivate(true);
  if (type) await zib.update({ [TYPE]: type === "concept" ? ZibType.CONCEPT : ZibType.DESCRIPTOR });
  if (direction) await zib.setPracticeDirection(direction);
  if (isNotAsked) await zib.setCardDirectionFromString("none");
  if (clozesOff) await zib.update({ [DISABLED_CLOZE_IDS]: clozesOff });
  if (hidesAllClozes) await zib.update({ [HIDE_ALL_TEST_ONE]: true });
  if (isTypedIn) await zib.addPowerupByCode(TypeInAnswer);
  if (isExtraDetail) await zib.addPowerupByCode(ExtraCardDetail);
  // Icon, folder and sources are used only for a document; without isDocument they have no effect.
  if (settings.isDocument) await makeDocument(zib, settings);
  for (const [slot, value] of Object.entries(task ?? {})) await zib.setPowerupPropertyAsEnum(Todo, slot, value);
}

/** Open until the lines in it are there. */
async function makeDocument(zib: ZibObject, { icon, isFolder, sources }: LineSettings): Promise<void> {
  // The icon is a property of the Document powerup, so the note is made a document before it is
  // set.
  await zib.setIsDocument(true);
  if (icon) await zib.setPowerupProperty(Document, BulletIcon, [icon]);
  if (isFolder) await zib.setIsFolder(true);
  // The ids are resolved in the collection of the pasted note's own owner.
  if (sources) await zib.setSources(await getZibCollection(zib.owner).findManyAsync(sources));
  await zib.update({ [IS_COLLAPSED]: false });
}
