import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { openLines } from "../lines/needs.ts";
import { clozeIdsOfZib } from "../payloads/cover_clozes.ts";
import { imageSlotOfImagePowerup, picturesOf } from "../payloads/pictures.ts";
import { getPowerupDefinition, isStoredSlotKeyOfPowerup } from "../powerups/registry.ts";
import { clozeIdentifiersInText } from "../rich_text/clozes.ts";
import { isRichTextAudioItem, isRichTextDrawingItem, isRichTextImageItem } from "../rich_text/elements.ts";
import { equals } from "../rich_text/tidying.ts";
import { fieldPath } from "../zib/field_path.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { drawnOn } from "./known_duplicates.ts";
import type { MergePlan } from "./merge_plan.ts";

const {
  DISABLE_FORWARD_CARD,
  DISABLED_CLOZE_IDS,
  ENABLE_BACK_SR,
  FOLDER_OPEN,
  FORGET,
  IS_OR_WAS_NEED_TO_LEARN_CARD,
  LEARN_PDF_CLASSIFICATION,
  LEARN_PDF_GENERATION,
  LEARN_PDF_STATE,
  MULTIPLE_CHOICE_CORRECT_ANSWER,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  POWERUP_SLOTS,
  REPRESENTS_POWERUP,
  SRC_ZIB_C,
  SRC_ZIB_ID,
  TYPE,
  TYPE_PARENT_ALIAS_MAP,
  TYPE_PARENT_DICT,
} = ZibFieldKeys;
const { Calendar, DailyDocument, Deck, EditLater, MultiLineCard, SearchPortal, Sources, Todo } = BuiltInPowerupCode;
/** The other slots of these say more about what stands in this one. A merged Zib without it has only slots like any other. */
const leadingSlots = new Map<string, string>([
  [Calendar, PowerupSlotCodes.Calendar.StartDate],
  [DailyDocument, PowerupSlotCodes.DailyDocument.Date],
  [Deck, PowerupSlotCodes.Deck.ExamSchedulerDate],
  [SearchPortal, PowerupSlotCodes.SearchPortal.Query],
  ...(["AudioHighlight", "HTMLHighlight", "PDFHighlight", "VideoHighlight", "WebHighlight"] as const).map(
    (name) => [BuiltInPowerupCode[name], PowerupSlotCodes[name].Data] as const,
  ),
]);

/** With what their slots hold, as far as the survivor has nothing there. Of what is to be edited later, nothing is forgotten. */
export async function movePowerups(survivor: ZibObject, merged: readonly ZibObject[]): Promise<void> {
  const sources = (await Promise.all(merged.map((zib) => zib.getSourcesAsync()))).flat();
  if (sources.length > 0) await survivor.setSources((own) => [...own, ...sources]);
  for (const zib of merged) {
    const ofPlugins = (await zib.typeParentZibAsync()).flatMap((tag) => tag[REPRESENTS_POWERUP] || []);
    const codes = [...zib.getAppliedPowerupCodes(), ...ofPlugins].filter(
      (code) => code !== Sources && moves(code, zib, survivor),
    );
    const slots = Object.entries(zib[POWERUP_SLOTS] ?? {}).flatMap(([slotKey, entry]) => {
      const code = codes.find((each) => isStoredSlotKeyOfPowerup(each, slotKey));
      const slot = code && slotKey.slice(code.length + 1);
      if (!slot || !entry?.v?.v) return [];
      const own = survivor.getPowerupPropertyAsRichText(code, slot);
      const isOther = code === EditLater && own?.length && !equals(own, entry.v.v);
      if (isOther) return [{ code, slot, v: [...own, " ", ...entry.v.v] }];
      return isHeld(survivor, zib, code, slot) ? [] : [{ code, slot, ...entry.v }];
    });
    for (const code of codes) {
      if (!survivor.hasPowerup(code)) await survivor.addPowerupByCode(code);
    }
    for (const { code, slot, v, s } of slots) await survivor.setPowerupProperty(code, slot, v, {}, s);
  }
}

/** To-dos, events and days keep their state and their date. A time, and how often it repeats, means nothing on another day. */
function isHeld(survivor: ZibObject, merged: ZibObject, code: string, slot: string): boolean {
  // Of a note that is chosen, the text is empty.
  const holds = (zib: ZibObject, each: string) =>
    !!(zib.getPowerupProperty(code, each) || zib.getPowerupPropertyReferencedZibId(code, each));
  const has = (...slots: string[]) => slots.some((each) => holds(survivor, each));
  const leading = leadingSlots.get(code);
  if (leading) return has(leading) || (!holds(merged, leading) && has(slot));
  if (code !== Todo) return has(slot);
  const codes = PowerupSlotCodes.Todo;
  switch (slot) {
    case codes.Status:
      return survivor.hasPowerup(Todo);
    case codes.DueTime:
    case codes.DueDuration:
    case codes.DueTimeZone:
      return has(codes.DueDate);
    case codes.StartTime:
    case codes.StartDuration:
    case codes.StartTimeZone:
      return has(codes.StartDate);
    case codes.Recurrence:
    case codes.RecurrenceRule:
      return has(codes.DueDate, codes.StartDate);
    default:
      return has(slot);
  }
}

function moves(code: string, from: ZibObject, to: ZibObject): boolean {
  const definition = getPowerupDefinition(code);
  if (!definition || definition.dontChangeTagsOnMerge) return false;
  return !definition.onlyMoveTypeParentWhenMergeWithSibling || from.parent === to.parent;
}

/**
 * A line has one picture at its side. Those of the others come to the end of its text, with the cards that ask for their parts,
 * and so do those in a `name` that becomes an alias, where nobody would see them.
 */
export async function movePictures(
  survivor: ZibObject,
  merged: readonly ZibObject[],
  name: RichText = [],
): Promise<void> {
  const items = [...merged.flatMap((zib) => imageSlotOfImagePowerup(zib) ?? []), ...name];
  for (const item of items) {
    if (isRichTextImageItem(item)) {
      const isThere = picturesOf(survivor).some((picture) => isRichTextImageItem(picture) && picture.url === item.url);
      if (!item.url || (isThere && drawnOn(item).length === 0)) continue;
    } else if (!isRichTextDrawingItem(item) && !isRichTextAudioItem(item)) continue;
    await openLines().rewrite(survivor, ({ key, value }) =>
      value ? { key, value: [...value, item] } : { key: [...key, item] },
    );
  }
}

/** Lines were joined, and the upper one has a back of its own: it goes on asking what it has asked before. */
export const keepsCard = ({ textBefore }: MergePlan): boolean => !!textBefore?.value?.length;

/** What was on stays on, and what was off stays off. To be asked before anything moves. */
export function cardSettingsOf(plan: MergePlan): ChangeSet {
  const { survivor, merged, textBefore, hasTakenAnswers } = plan;
  const all = [survivor, ...merged];
  const hasBack = (zib: ZibObject) => {
    const { value } = (zib === survivor && textBefore) || zib;
    return !!value?.length || (hasTakenAnswers ? zib !== survivor : zib.anyChildHasPowerup(MultiLineCard));
  };
  const own = textBefore && clozeIdentifiersInText([...textBefore.key, ...(textBefore.value ?? [])]);
  const takenIn = own && merged.flatMap(clozeIdsOfZib).filter((id) => !own.includes(id));
  const clozesOf = (zib: ZibObject) => clozeIdsOfZib(zib).filter((id) => zib !== survivor || !takenIn?.includes(id));
  const withBacks = keepsCard(plan) ? [survivor] : all.filter(hasBack);
  const asked = all.filter((zib) => withBacks.includes(zib) || clozesOf(zib).length > 0);
  if (!merged.some((zib) => asked.includes(zib))) return {};

  const isOff = asked.every((zib) => zib[FORGET]);
  const changes: ChangeSet = { [FORGET]: isOff };
  if (merged.some((zib) => withBacks.includes(zib))) {
    changes[ENABLE_BACK_SR] = withBacks.some((zib) => zib[ENABLE_BACK_SR]);
    changes[DISABLE_FORWARD_CARD] = withBacks.every((zib) => zib[DISABLE_FORWARD_CARD]);
  }
  if (!isOff && withBacks.length > 0 && withBacks.every((zib) => zib[FORGET])) {
    changes[ENABLE_BACK_SR] = false;
    changes[DISABLE_FORWARD_CARD] = true;
  }
  const asksFor = (zib: ZibObject, id: string) =>
    clozesOf(zib).includes(id) && (isOff || !zib[FORGET]) && zib.isClozeIdEnabled(id);
  const clozes = new Set(all.flatMap((zib) => [...(zib[DISABLED_CLOZE_IDS] ?? []), ...clozesOf(zib)]));
  const areOff = [...clozes].filter((id) => !all.some((zib) => asksFor(zib, id)));
  if (areOff.length > 0 || survivor[DISABLED_CLOZE_IDS]?.length) changes[DISABLED_CLOZE_IDS] = areOff;
  return changes;
}

/** Which cards the line makes, and the like. */
export async function moveFields(plan: MergePlan, cardSettings: ChangeSet): Promise<void> {
  const { survivor, merged } = plan;
  const all = [survivor, ...merged];
  const changes: ChangeSet = { ...cardSettings };
  const isTyped = ({ type }: ZibObject) => type === ZibType.CONCEPT || type === ZibType.DESCRIPTOR;
  const isPlain = !survivor.type || survivor.type === ZibType.DEFAULT_TYPE;
  const takesKind = isPlain && !keepsCard(plan) && !survivor.getSlotThisRepresentsId();
  const typed = takesKind ? merged.find(isTyped) : undefined;
  if (typed) changes[TYPE] = typed.type;
  if (merged.some((zib) => zib[IS_OR_WAS_NEED_TO_LEARN_CARD])) changes[IS_OR_WAS_NEED_TO_LEARN_CARD] = true;
  if (all.some((zib) => zib[MULTIPLE_CHOICE_CORRECT_ANSWER])) changes[MULTIPLE_CHOICE_CORRECT_ANSWER] = true;
  if (all.some((zib) => zib[FOLDER_OPEN])) changes[FOLDER_OPEN] = true;
  const source = merged.find((zib) => zib[SRC_ZIB_ID] && zib[SRC_ZIB_C]);
  if (!survivor[SRC_ZIB_ID] && source) {
    changes[SRC_ZIB_ID] = source[SRC_ZIB_ID];
    changes[SRC_ZIB_C] = source[SRC_ZIB_C];
  }
  const planned = hasStudyPlan(survivor) ? undefined : merged.find(hasStudyPlan);
  if (planned) {
    // Its sections and quizzes come along with its children.
    for (const field of [LEARN_PDF_GENERATION, LEARN_PDF_STATE, LEARN_PDF_CLASSIFICATION]) {
      changes[field] = planned[field] ?? null;
    }
  }
  if (Object.keys(changes).length > 0) await survivor.update(changes);
}

/** Older ones stand in the record of what the person has done. */
const hasStudyPlan = (zib: ZibObject) => (zib[LEARN_PDF_GENERATION] ?? zib[LEARN_PDF_STATE])?.sectionOrder?.length > 0;

/**
 * The tags of the merged Zibs, and the Zibs that are tagged with them. Written directly: the limits for tagging by hand
 * would leave some without their tag.
 */
export async function moveTags(survivor: ZibObject, merged: readonly ZibObject[]): Promise<void> {
  const mergedIds = new Set(merged.map(({ _id }) => _id));
  const own: ChangeSet = {};
  for (const zib of merged) {
    for (const tag of await zib.typeParentZibAsync()) {
      const code = tag[REPRESENTS_POWERUP];
      const isKept = !survivor.typeParentsInclude(tag._id) && !mergedIds.has(tag._id) && tag !== survivor;
      if (isKept && (!code || moves(code, zib, survivor))) own[fieldPath(TYPE_PARENT_DICT, tag._id, "t")] = true;
    }
    for (const instance of await zib.typeChildrenZibAsync()) {
      const { [zib._id]: alias, ...aliases } = instance[TYPE_PARENT_ALIAS_MAP] ?? {};
      await instance.update({
        [fieldPath(TYPE_PARENT_DICT, zib._id, "t")]: false,
        ...(instance !== survivor && { [fieldPath(TYPE_PARENT_DICT, survivor._id, "t")]: true }),
        // The survivor has taken over the aliases too.
        ...(alias && { [TYPE_PARENT_ALIAS_MAP]: { [survivor._id]: alias, ...aliases } }),
      });
    }
  }
  if (Object.keys(own).length > 0) await survivor.update(own);
}

/** Portals that show a merged Zib show the survivor in its place. */
export async function movePlaces(survivor: ZibObject, merged: readonly ZibObject[]): Promise<void> {
  const maps = [
    [PORTAL_DIRECTLY_INCLUDED_ZIB, "d"],
    [PORTAL_EXPANDED_ZIB, "e"],
    [PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE, "h"],
  ] as const;
  for (const zib of merged) {
    for (const portal of await zib.directlyIncludedPortalsInAsync()) {
      if (portal === survivor || portal.directlyIncludedZibsIncludes(survivor._id)) continue;
      const changes: ChangeSet = {};
      for (const [field, name] of maps) {
        const entry: Record<string, unknown> | undefined = portal[field]?.[zib._id];
        if (entry) changes[fieldPath(field, survivor._id, name)] = entry[name];
      }
      await portal.update(changes);
    }
  }
  if (!survivor.isPortal()) return;
  for (const portal of merged.filter((zib) => zib.isPortal())) {
    for (const item of await portal.directlyIncludedZibSortedAsync()) {
      await item.addToPortal(survivor._id, { position: Number.POSITIVE_INFINITY, placeAmongItems: true });
    }
  }
}
