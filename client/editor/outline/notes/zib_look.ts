/*
 * Turns the stored state of a note into what its line in an outline shows, and the path of a
 * written field into what outlines have to bring up to date. The full look is read from one portal
 * view and builds on the format, which needs only the note. Two conversions lead from that look to
 * the clipboard's kind of line and back, without any note. A new field that affects a look needs a
 * reader here and also an entry in the table of changes or a case in the switch, or outlines are
 * not told of it.
 */
import { today } from "#client/model/daily/daily_documents.ts";
import { cardDelimiters } from "#client/model/lines/card_delimiters.ts";
import { imageSlotOfImagePowerup } from "#client/model/payloads/pictures.ts";
import { isEmbeddedQueue } from "#client/model/portals/embedded_queue.ts";
import { powerupHideTagByDefault, powerupNamesByCode } from "#client/model/powerups/registry.ts";
import { isListedBelow } from "#client/model/properties/property_places.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { taskOfZib } from "#client/model/todos/tasks.ts";
import type { PortalView, ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { LineKind } from "../../clipboard/line_kind.ts";
import { hiddenChildrenIn } from "../badges/hidden_children.ts";
import { describeTaskDates } from "../badges/task_dates.ts";
import type { CardDirection, LineLook, NoteChange } from "./notes_port.ts";

const { Callout, Divider, Document, EditLater, Header, Highlight, MultiLineCard, MultipleChoice } = BuiltInPowerupCode;
const { AudioHighlight, HTMLHighlight, Image, PDFHighlight, Quote, SingleColumn, Todo } = BuiltInPowerupCode;

/**
 * A parent with more children than this is not walked child by child: 200 are still looked at, 201
 * are not.
 */
const MOST_LOOKED_AT = 200;

/**
 * Later fields win over the spread of the format. So hasNoBullet as this view has it replaces the
 * value that formatOfZib reads from the line's own context, and the spread has to stay first.
 */
export function lookOfZib(zib: PortalView): LineLook {
  return {
    ...formatOfZib(zib),
    hasChildren: zib.anyChildrenThatAreVisibleInEditor() && !hasOnlyPropertiesElsewhere(zib),
    isCollapsed: zib.getIsCollapsed(),
    hiddenChildren: hiddenChildrenIn(zib).length || undefined,
    hasNoBullet: isWithoutBullet(zib),
    hidesBullets: zib.hideBulletsInDoc(),
    isAnsweredBelow: !zib.value && hasAnswersBelow(zib),
    isForLater: zib.isInEditLater(),
    laterMessage: laterMessageOf(zib),
    ...datesOfTask(zib),
    isPrivate: zib.getDirectlyHasPrivatePowerup(),
    isDocument: zib.hasPowerup(Document),
    isSearchPortal: zib[ZibFieldKeys.PORTAL_TYPE] === PortalType.SEARCH_PORTAL,
    isEmbeddedQueue: isEmbeddedQueue(zib),
    isTopLevelInPortal: !zib.parent && isTreePortal(zib.getPortal()),
    columnWidth: zib.hasPowerup(SingleColumn) ? columnWidthOf(zib) : undefined,
    powerups: zib[APPLIED_POWERUPS] ? shownPowerupsOf(zib) : undefined,
  };
}

/** The part of a look that is the same wherever the line stands. It is quickly read, also for hundreds of lines. */
export function formatOfZib(zib: ZibObject): Partial<LineLook> {
  // Kept in a variable because "none" must get through even without a back text, while "forward",
  // "backward" and "both" count here only if the line has a value.
  const direction = cardDirectionOf(zib);
  const format: Partial<LineLook> = {
    // A card with its answers below has another arrow, which says only whether it is asked.
    cardDirection: zib.value || direction === "none" ? direction : undefined,
    isConcept: zib.type === ZibType.CONCEPT,
    isDescriptor: zib.type === ZibType.DESCRIPTOR,
    tags: tagsOf(zib),
    hasNoBullet: isWithoutBullet(zib.portalContext(zib._id)),
  };
  // Lines without applied powerups stop here, which spares them the many lookups below. The fields
  // below are then absent from the result, not false.
  if (!zib[APPLIED_POWERUPS]) return format;
  return {
    ...format,
    todo: todoOf(zib),
    isListItem: zib.isNumbered(),
    isCardItem: zib.hasPowerup(MultiLineCard),
    hasOptions: zib.hasPowerup(MultipleChoice),
    isRightOption: isRightOption(zib),
    isCallout: zib.hasPowerup(Callout),
    calloutIcon: calloutIconOf(zib),
    sidePicture: zib.hasPowerup(Image) ? imageSlotOfImagePowerup(zib) : undefined,
    headingLevel: headingLevelOf(zib),
    isQuote: zib.hasPowerup(Quote),
    isPassage: [PDFHighlight, HTMLHighlight, AudioHighlight].some((code) => zib.hasPowerup(code)),
    isDivider: zib.hasPowerup(Divider),
    ...(zib.getIsCode() && lookOfCode(zib)),
    highlight: zib.hasPowerup(Highlight)
      ? zib.getPowerupProperty(Highlight, PowerupSlotCodes.Highlight.Color)
      : undefined,
  };
}

/** How a pasted line will look once it is written. */
export function lookOfKind(kind: LineKind): Partial<LineLook> {
  // For callout and codeLanguage it counts whether they are defined, not whether they are truthy:
  // a falsy callout still makes a callout, only without an icon, and a falsy language still makes
  // code.
  const { todo, isListItem, isQuote, isDivider, headingLevel, highlight, isCardItem, codeLanguage } = kind;
  const look: Partial<LineLook> = { todo, isListItem, isQuote, isDivider, headingLevel, highlight, isCardItem };
  // A delimiter that the map does not know leaves both undefined: the look then has no card
  // direction, and isConcept is false.
  const { type, direction } = cardDelimiters.get(kind.cardDelimiter ?? "") ?? {};
  if (kind.callout !== undefined) Object.assign(look, { isCallout: true, calloutIcon: kind.callout || undefined });
  return { ...look, isCode: codeLanguage !== undefined, isConcept: type === ZibType.CONCEPT, cardDirection: direction };
}

/** What a copied line takes along. */
export function kindOfLook(look: Partial<LineLook>): LineKind | undefined {
  const { todo, isListItem, isQuote, isDivider, headingLevel, highlight, isCardItem, isCode, cardDirection, tags } =
    look;
  const kind: LineKind = { todo, isListItem, isQuote, isDivider, headingLevel, highlight, isCardItem, tags };
  kind.hasChoices = look.hasOptions;
  kind.hasNoBullet = look.hasNoBullet;
  kind.isRightChoice = look.isRightOption;
  kind.sidePicture = look.sidePicture;
  if (look.isCallout) kind.callout = look.calloutIcon ?? "";
  if (isCode) kind.codeLanguage = look.codeLanguage ?? "";
  // Concept and descriptor come before the direction, which their delimiter does not carry: a
  // concept asked backward gives "::", while a plain card asked backward gives "<<".
  if (cardDirection && cardDirection !== "none")
    kind.cardDelimiter = look.isConcept ? "::" : look.isDescriptor ? ";;" : delimiterOf[cardDirection];
  // Code and callout are asked for by themselves, since a missing language or icon leaves a falsy
  // entry that the search through the values would pass over. A line with nothing special gives
  // undefined.
  return Object.values(kind).some(Boolean) || isCode || look.isCallout ? kind : undefined;
}

const isWithoutBullet = (zib: PortalView) => zib.renderAsNoBullet() || zib.getIsIndividualNoBullet();

/**
 * Has no entry for "none", so that has to be ruled out before the lookup.
 */
const delimiterOf = { forward: ">>", backward: "<<", both: "<>" } as const;

function lookOfCode(zib: ZibObject): Partial<LineLook> {
  // The last flag is turned around: a block that does not say dontBoundHeight is bound.
  const { language, dontWrap, dontBoundHeight } = zib.getCodeLook();
  return { isCode: true, codeLanguage: language, isUnwrapped: dontWrap, isBound: !dontBoundHeight };
}

/** Nothing would open below it. */
function hasOnlyPropertiesElsewhere(zib: PortalView): boolean {
  // False is the careful answer, because it leaves hasChildren as the view has it. Lines without a
  // tag and parents with too many children get it at once.
  if (zib.typeParentIds().length === 0 || zib.numChildren() > MOST_LOOKED_AT) return false;
  const children = zib.childrenZibLazy();
  const isOutOfSight = (child: ZibObject) => !!child[IS_NOT_SHOWN_IN_EDITOR] || !isListedBelow(child, false);
  // The lazy list has to be as long as the count. With 5 children counted and 3 in the list, the
  // other 2 might be ordinary lines, so the answer is no.
  return children.length === zib.numChildren() && children.every(isOutOfSight);
}

/** The graph index hears of changes later, and is asked only where looking at each line would take long. */
function hasAnswersBelow(zib: ZibObject): boolean {
  if (zib.numChildren() > MOST_LOOKED_AT) return zib.anyChildHasPowerup(MultiLineCard);
  return zib.childrenZibLazy().some((child) => child.hasPowerup(MultiLineCard));
}

function isRightOption(zib: ZibObject): boolean | undefined {
  const isOption = zib.hasPowerup(MultiLineCard) && zib.parentZib()?.hasPowerup(MultipleChoice);
  // Undefined means that the line is no option at all; false means an option that is not marked as
  // correct.
  return isOption ? zib[MULTIPLE_CHOICE_CORRECT_ANSWER] === true : undefined;
}

function isTreePortal(portal: ZibObject | undefined): boolean {
  // Only the flat order rules a portal out; one that has no order stored counts as a tree.
  return portal?.type === ZibType.PORTAL && portal[ZibFieldKeys.SEARCH_PORTAL_ORDER] !== SearchPortalOrder.FLAT_LIST;
}

function todoOf(zib: ZibObject): LineLook["todo"] {
  if (!zib.hasPowerup(Todo)) return undefined;
  // Any status but "Finished", also a missing one, leaves the to-do open.
  return zib.getPowerupProperty(Todo, PowerupSlotCodes.Todo.Status) === "Finished" ? "done" : "open";
}

function datesOfTask(zib: ZibObject): Partial<LineLook> {
  if (!zib.hasPowerup(Todo)) return {};
  const task = taskOfZib(zib);
  // The comparison is strict, so a task due today is not overdue yet, and one that is done never
  // is.
  const isOverdue = todoOf(zib) === "open" && task.dueDate && task.dueDate.date < today();
  return { taskDates: describeTaskDates(task) || undefined, isOverdue: isOverdue || undefined };
}

/** Notes that it names are called as they are now. */
export function laterMessageOf(zib: ZibObject): string | undefined {
  if (!zib.hasPowerup(EditLater)) return undefined;
  // An empty message ends as undefined. The line still counts as kept for later, because
  // isForLater is read on its own.
  const message = zib.getPowerupPropertyAsRichText(EditLater, PowerupSlotCodes.EditLater.Message);
  return richTextToString(message, { knowledgeBaseId: zib.owner }) || undefined;
}

/** A to-do has its box there. */
function calloutIconOf(zib: ZibObject): string | undefined {
  if (!zib.hasPowerup(Callout) || zib.hasPowerup(Todo)) return undefined;
  return zib.getPowerupProperty(Callout, PowerupSlotCodes.Callout.BulletIcon) || undefined;
}

/** "H1" to "H6"; a heading without a size is a large one. */
function headingLevelOf(zib: ZibObject): number | undefined {
  if (!zib.hasPowerup(Header)) return undefined;
  // "H3" is cut to "3" and gives 3. Without a size, Number makes NaN, which is falsy and becomes
  // 1.
  return Number(zib.getPowerupProperty(Header, PowerupSlotCodes.Header.Size)?.slice(1)) || 1;
}

function columnWidthOf(zib: ZibObject): number {
  const width = Number(zib.getPowerupProperty(SingleColumn, PowerupSlotCodes.SingleColumn.Width));
  // Text that is no number gives NaN, which fails both comparisons. Like zero, negative and
  // infinite widths it becomes 1, while 0.5 stays 0.5.
  return width > 0 && width < Number.POSITIVE_INFINITY ? width : 1;
}

function tagsOf(zib: ZibObject): LineLook["tags"] {
  if (zib.typeParentIds().length === 0) return undefined;
  // Undefined stands for a line without tags; if all its tags are hidden, the list is empty
  // instead.
  const tags = zib.typeParentZib({ reactive: false }).filter((tag) => !tag.isPowerupHiddenInEditor());
  return tags.map((tag) => ({ id: tag._id, name: aliasOfTag(zib, tag) || tag.getKeyAsString() }));
}

/** The line was tagged by this name. */
function aliasOfTag(zib: ZibObject, tag: ZibObject): string | undefined {
  // No map, no entry for this tag, or an alias that the tag no longer has: each ends in undefined,
  // and tagsOf falls back to the tag's own text.
  const aliasId = zib[TYPE_PARENT_ALIAS_MAP]?.[tag._id];
  const { alias } = (aliasId && tag.getAliasById(aliasId)) || {};
  return typeof alias === "string" ? alias : alias && richTextToString(alias, { knowledgeBaseId: zib.owner });
}

function shownPowerupsOf(zib: ZibObject): LineLook["powerups"] {
  // Compared with false itself, so a code for which the registry gives no answer stays out as
  // well.
  const codes = zib.getAppliedPowerupCodes().filter((code) => powerupHideTagByDefault(code) === false);
  return codes.length > 0 ? codes.map((code) => ({ code, name: powerupNamesByCode.get(code) ?? code })) : undefined;
}

export function cardDirectionOf(zib: ZibObject): CardDirection {
  // FORGET overrules the other two fields. Without it, a line with neither field set is "forward",
  // ENABLE_BACK_SR alone gives "both", DISABLE_FORWARD_CARD alone gives "none", and the two
  // together give "backward".
  if (zib[FORGET] || (!zib[ENABLE_BACK_SR] && zib[DISABLE_FORWARD_CARD])) return "none";
  if (!zib[ENABLE_BACK_SR]) return "forward";
  return zib[DISABLE_FORWARD_CARD] ? "backward" : "both";
}

/**
 * The table below uses these names as keys while the module loads, so they have to be declared
 * before it. The functions above read them only when they are called.
 */
const {
  APPLIED_POWERUPS,
  DISABLE_FORWARD_CARD,
  DISABLED_CLOZE_IDS,
  EMBEDDED_QUEUE_VIEW_MODE,
  ENABLE_BACK_SR,
  FIELD_LOCATION,
  FORGET,
  HIDDEN_EXPLICTLY_INCLUDED_STATE,
  IS_COLLAPSED,
  IS_NOT_SHOWN_IN_EDITOR,
  KEY,
  LEGACY_NO_BULLET,
  MULTIPLE_CHOICE_CORRECT_ANSWER,
  PARENT,
  PARENT_FRACTIONAL_INDEX,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  POWERUP_SLOTS,
  SHOW_BULLET,
  TYPE,
  TYPE_PARENT_ALIAS_MAP,
  TYPE_PARENT_DICT,
  VALUE,
  VIEW_TYPE,
} = ZibFieldKeys;

/**
 * For fields whose change concerns just the note that was written, whatever the entry. The note's
 * id is added in changesOfPath: a write to KEY on note "a" becomes { zibId: "a", text: true }.
 */
const changeByField: Readonly<Record<string, Omit<NoteChange, "zibId">>> = {
  [KEY]: { text: true },
  [VALUE]: { text: true },
  // It decides on the bullet.
  [PARENT]: { place: true, look: true },
  [PARENT_FRACTIONAL_INDEX]: { place: true },
  [TYPE]: { look: true, shown: true },
  [VIEW_TYPE]: { look: true, shown: true },
  [IS_COLLAPSED]: { look: true, shown: true },
  [PORTAL_DIRECTLY_INCLUDED_ZIB]: { shown: true },
  [EMBEDDED_QUEUE_VIEW_MODE]: { shown: true },
  [DISABLE_FORWARD_CARD]: { look: true },
  [ENABLE_BACK_SR]: { look: true },
  [FORGET]: { look: true },
  [DISABLED_CLOZE_IDS]: { look: true },
  [POWERUP_SLOTS]: { look: true },
  // Pasted lines are on screen before their note has its tag, with values that only its table shows.
  [TYPE_PARENT_DICT]: { look: true, shown: true },
  [TYPE_PARENT_ALIAS_MAP]: { look: true },
  [LEGACY_NO_BULLET]: { look: true },
  [MULTIPLE_CHOICE_CORRECT_ANSWER]: { look: true },
  [SHOW_BULLET]: { look: true },
  [FIELD_LOCATION]: { all: true },
  [LazyCacheFields.CHILDREN_LAZY_CACHE]: { children: true },
};

/** What a written path means for outlines; nothing for most. Portals say of other Zibs how they show them. */
export function changesOfPath(
  zibId: string,
  path: string,
  parentOf: (zibId: string) => string | undefined,
): readonly NoteChange[] {
  // "field.x" gives the entry "x", and anything behind a second dot is dropped. A bare field
  // stands for the written note itself, which the cases below rely on when they ask for the parent
  // of the entry.
  const [field, entry = zibId] = path.split(".");
  // Of another window's change only the field is known, not which entry in it.
  if (path === PORTAL_EXPANDED_ZIB || path === PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE)
    return [{ zibId, inside: true }];
  switch (field) {
    case PORTAL_EXPANDED_ZIB:
      // The portal was written, but it is the line named by the entry that opens or closes, so the
      // change goes to that line.
      return [{ zibId: entry, look: true, shown: true }];
    case HIDDEN_EXPLICTLY_INCLUDED_STATE:
    case IS_NOT_SHOWN_IN_EDITOR:
    case PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE: {
      // Whether a line is shown also alters what its parent shows, so both are named. If the entry
      // has no parent, only the written note is left.
      const parent = parentOf(entry);
      // It says how many of its lines a portal hides.
      const look = field === PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE;
      return [{ zibId, shown: true }, ...(parent ? [{ zibId: parent, shown: true, look }] : [])];
    }
    case APPLIED_POWERUPS: {
      // A question looks different from the line that it was before somebody answered it below.
      const around = [zibId, parentOf(zibId)].filter((id) => id !== undefined);
      return around.map((id) => ({ zibId: id, look: true }));
    }
    default:
      return changeByField[field] ? [{ zibId, ...changeByField[field] }] : [];
  }
}
