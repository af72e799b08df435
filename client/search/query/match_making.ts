/*
 * Turns the conditions of a search query into changes to one note that make the note match. The
 * query tree is walked first and gives a flat list of answers: true, false, or a function that
 * writes later. Negations flip the wanted outcome on the way down, and a condition inside a slot
 * is handed the cell of that column. Writing starts only when no answer is false, and then goes
 * one write at a time in the order of the query, since later writes may build on what earlier ones
 * left in the same text.
 */
import { getOrCreateDailyDocument, today } from "#client/model/daily/daily_documents.ts";
import { toasts } from "#client/model/needs.ts";
import { getCachedZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { isBuiltInPowerupCode, powerupSlotDefinitions, powerupSlotKey } from "#client/model/powerups/registry.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { noteOfCell, writeCell } from "#client/model/tables/table_data.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import type { SearchQuery, SearchQueryExpression, SearchQueryExpressionOf } from "#client/records/search_query.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { zibMatchesSearchQuery } from "./matching/matches.ts";
import { dayThatMatches, numberInText } from "./matching/value_tests.ts";

/** True when nothing has to be written, false when nothing that is written would help. */
type Answer = boolean | (() => Promise<unknown>);

/** The cell of a column that a condition is about. */
interface Cell {
  slot: ZibObject;
  value: RichText;
}

const cellOf = async (zib: ZibObject, slot: ZibObject): Promise<Cell> => ({
  slot,
  value: (await noteOfCell(zib, slot))?.value ?? [],
});

/**
 * Writes a note so that a query finds it: gives it tags, values, a place. Where one condition can't be met without losing
 * something of the user's, nothing is written at all.
 */
export async function makeZibMatchSearchQuery(zib: ZibObject, query: SearchQuery): Promise<void> {
  const answers = await answersFor(zib, query, true);
  // One false stops everything. The note is still untouched here, because the changes wait inside
  // the functions.
  if (answers.includes(false)) return;
  for (const write of answers) if (typeof write === "function") await write();
}

/**
 * `wanted` is the outcome the condition must have, so it is false beneath an odd number of
 * negations. `cell` is set inside a column and handed down unchanged through And, Or and Not.
 */
async function answersFor(zib: ZibObject, query: SearchQuery, wanted: boolean, cell?: Cell): Promise<Answer[]> {
  switch (query.exp) {
    case "And":
    case "Or":
      // All alternatives are written.
      if (query.exp === "Or") toasts().warning(translate("Or query not supported yet"));
      // Promise.all keeps the order of the children, so the writes stay in query order although
      // the lookups run side by side.
      return (await Promise.all(query.exps.map((child) => answersFor(zib, child, wanted, cell)))).flat();
    case "Not":
      return answersFor(zib, query.exp1, !wanted, cell);
    // How a card was practised is no matter of writing.
    case "GetCardInfo":
      return [true];
    case "GetSlot": {
      const slot = await getZibCollection(zib.owner).findOneAsync(query.slotZibId);
      // A column that can't be found asks for nothing and doesn't hold up the other conditions.
      if (!slot) return [true];
      // When the column is one of the note's own tags, the condition is about the note itself, so
      // no cell is passed on.
      if (zib.typeParentsInclude(slot._id)) return answersFor(zib, query.exps, wanted);
      return answersFor(zib, query.exps, wanted, await cellOf(zib, slot));
    }
    default: {
      // Taken out of its column, the condition would be tested against the note instead of the
      // cell, so it is wrapped again.
      const asked: SearchQuery = cell ? { exp: "GetSlot", slotZibId: cell.slot._id, exps: query } : query;
      if ((await zibMatchesSearchQuery(zib, asked)) === wanted) return [true];
      const answer = cell ? await answerForCell(zib, query, wanted, cell) : await answerForNote(zib, query, wanted);
      if (typeof answer !== "function") return [answer];
      // Tested again right before writing: an earlier write may have met this condition too, and
      // the same words or reference could be added twice.
      return [async () => (await zibMatchesSearchQuery(zib, asked)) === wanted || answer()];
    }
  }
}

async function answerForNote(zib: ZibObject, query: SearchQueryExpression, wanted: boolean): Promise<Answer> {
  const target = "zibId" in query ? await getZibCollection(zib.owner).findOneAsync(query.zibId) : undefined;
  switch (query.refType) {
    case "Reference": {
      const field = zib.value ? ZibFieldKeys.VALUE : ZibFieldKeys.KEY;
      // Without a target there is nothing to refer to, which gives true. An unwanted reference
      // gives false, since removing it would mean cutting into the user's text.
      if (!target || !wanted) return !target;
      const reference = RichTextStore.createRichTextWithSingleReference(target);
      return () => zib.update({ [field]: [...(zib[field] ?? []), ...reference] });
    }
    case "Tag":
    case "TagWithoutInheritance":
    case "Connection":
      return !target || (() => (wanted ? zib.addTypeParent(target) : zib.removeTypeParent(target)));
    case "Portal":
      if (!zib.isPortal()) return false;
      // Here `zib` is the portal and the note named by the query goes in or out of it, so it is
      // the target that changes.
      return !target || (() => (wanted ? target.addToPortal(zib._id) : target.removeFromPortal(zib._id)));
    case "ZibType":
      return () => zib.setType(typeFor(query.zibType, wanted));
    case "IsDescendantOf":
      // Unlike a missing tag, a missing parent gives false and so blocks all writing.
      return !!target && (() => zib.setParent(wanted ? target : undefined));
    case "InDocument":
      return !!target && wanted && (() => target.makeVisibleInDocumentOrCreatePortal(undefined, zib));
    case "HasPowerup":
      return answerForPowerup(zib, query.powerupCode, wanted);
    case "HasPowerupSlotValue":
      return answerForPowerupSlot(zib, query, wanted);
    case "Text":
      // Unwanted words give false, as nothing is cut out of a key. A wanted matcher that adds no
      // words gives true and leaves the key alone.
      if (!wanted || !isAddedText(query)) return wanted;
      return (
        RichTextStore.empty(zib.key) &&
        (() => zib.update({ [ZibFieldKeys.KEY]: withWords(zib.refind({ reactive: false })?.key ?? [], query) }))
      );
    default:
      return false;
  }
}

/** A cell is written only while it is empty, except where a condition asks for another choice or for none. */
async function answerForCell(
  zib: ZibObject,
  query: SearchQueryExpression,
  wanted: boolean,
  { slot, value }: Cell,
): Promise<Answer> {
  // Judged once, before any write, so a cell that two conditions are going to fill counts as empty
  // for both.
  const isEmpty = RichTextStore.empty(value);
  // What other conditions have written by then stays beside it.
  const change = (next: (now: RichText) => RichText) => async () =>
    writeCell(zib, slot, next((await cellOf(zib, slot)).value));
  const write = (text: RichText) => change(() => text);
  const matcher = "matcherType" in query ? query.matcherType : undefined;
  // This clears a filled cell too. Text conditions go on to their own case below.
  if (matcher === "isEmpty" && wanted && query.refType !== "Text") return write([]);
  switch (query.refType) {
    case "Reference": {
      const id = wanted && query.zibId;
      return !!id && change((now) => [...now, ...RichTextStore.createRichTextWithSingleReferenceFromId(id)]);
    }
    case "Text":
      if (!wanted || !isAddedText(query)) return wanted;
      return isEmpty && change((now) => withWords(now, query));
    case "Number": {
      // A filled cell keeps its number unless the matcher is `isNotEmpty`, which clears the cell
      // when it is unwanted.
      const number = isEmpty || matcher === "isNotEmpty" ? numberFor(query, wanted) : undefined;
      return number !== undefined && write(number);
    }
    case "Date": {
      const day = wanted ? dayThatMatches(query, () => today(zib.owner)) : undefined;
      return (
        !!day &&
        (async () => {
          // The day's document is fetched or created only when the write runs, so a refusal by
          // another condition doesn't leave a new one behind.
          const document = await getOrCreateDailyDocument(day, zib.owner);
          if (document) await zib.setSlotValue(slot._id, RichTextStore.createRichTextWithSingleReference(document));
        })
      );
    }
    case "Object":
      return wanted && query.value === "empty" && write([]);
    case "Checkbox":
      // For "unchecked" and wanted, the inner comparison is false, which differs from true, so
      // "No" is written. "checked" under a negation gives "No" as well.
      return write([((query.value ?? "checked") === "checked") === wanted ? "Yes" : "No"]);
    case "MultiSelect":
    case "SingleSelect":
    case "LegacySingleSelect": {
      const ids = query.refType === "LegacySingleSelect" ? [query.zibId] : (query.zibIds ?? []);
      const named = ids.filter((id) => !!id) as string[];
      return wanted && (await answerForSelect(slot, { matcher, ids: named }, change));
    }
    default:
      return false;
  }
}

async function answerForSelect(
  slot: ZibObject,
  { matcher, ids }: { matcher: string | undefined; ids: readonly string[] },
  change: (next: (now: RichText) => RichText) => Answer,
): Promise<Answer> {
  const option = (id: string): RichText => [{ i: RichTextElementKind.ZIB, _id: id, aliasId: id }];
  if (matcher === "isNotEmpty") {
    // Any option will do, so the first child that is no portal is taken. A column without options
    // blocks nothing.
    const first = (await slot.childrenZibAsync()).find((child) => !child.isPortal());
    return first ? change(() => option(first._id)) : true;
  }
  if (matcher === "isNot") return true;
  const isNamed = (item: RichText[number]) => RichTextStore.isRichTextZibReferenceItem(item) && ids.includes(item._id);
  if (matcher === "doesNotContain") return change((now) => now.filter((item) => !isNamed(item)));
  // Named options are taken out before they are appended, so none is doubled: a cell with A and B
  // that must contain B and C becomes A, B, C.
  if (matcher === "contains") return change((now) => [...now.filter((item) => !isNamed(item)), ...ids.flatMap(option)]);
  return change(() => option(ids.at(-1)!));
}

function answerForPowerup(zib: ZibObject, code: string | undefined, wanted: boolean): Answer {
  if (!code || !isKnownPowerup(code, zib.owner)) return false;
  return () => (wanted ? zib.addPowerupByCode(code) : zib.removePowerupByCode(code));
}

/** Those of plugins have notes that stand for them. */
const isKnownPowerup = (code: string, owner: string): boolean =>
  isBuiltInPowerupCode(code) || getCachedZibForPowerup(code, owner) !== undefined;

function answerForPowerupSlot(
  zib: ZibObject,
  { powerupCode = "", slotCode = "", value }: SearchQueryExpressionOf<"HasPowerupSlotValue">,
  wanted: boolean,
): Answer {
  const values = Object.values(powerupSlotDefinitions.get(powerupSlotKey(powerupCode, slotCode))?.enumValues ?? {});
  // To avoid a value, the first other one of the slot's list is taken: of a, b and c with a
  // unwanted, b is written.
  const written = wanted ? value : values.find((each) => each !== value);
  // With no value to write, the condition comes down to having the powerup or not.
  if (!written) return answerForPowerup(zib, powerupCode, wanted);
  return isKnownPowerup(powerupCode, zib.owner) && (() => zib.setPowerupPropertyAsEnum(powerupCode, slotCode, written));
}

function typeFor(word: string | undefined, wanted: boolean): ZibType {
  // Any type but the named one would do. Only "none" needs a real type here, because the default
  // is what it excludes.
  if (!wanted) return word === "none" ? ZibType.CONCEPT : ZibType.DEFAULT_TYPE;
  return word === "concept" ? ZibType.CONCEPT : word === "descriptor" ? ZibType.DESCRIPTOR : ZibType.DEFAULT_TYPE;
}

/** Behind what another condition has written, unless the text has to begin with it. */
function withWords(now: RichText, { matcherType, text }: SearchQueryExpressionOf<"Text">): RichText {
  const words = text!.trim();
  if (now.length === 0) return [words];
  // With "tea" already there, "milk" gives "tea milk", or "milk tea" for `startsWith`. The space
  // belongs to the new words, so the old items stay as they are.
  return matcherType === "startsWith" ? [`${words} `, ...now] : [...now, ` ${words}`];
}

const isAddedText = ({ matcherType = "contains" }: SearchQueryExpressionOf<"Text">) =>
  ["contains", "includes", "is", "startsWith", "endsWith"].includes(matcherType);

/** The nearest number that has the wanted outcome. */
function numberFor({ text = "", matcherType = "is" }: SearchQueryExpressionOf<"Number">, wanted: boolean) {
  if (matcherType === "isNotEmpty") return wanted ? ["1"] : [];
  // Only an unwanted `isEmpty` gets here, as `answerForCell` has already dealt with the wanted
  // one.
  if (matcherType === "isEmpty") return ["1"];
  const bound = numberInText(text);
  if (bound === undefined) return undefined;
  // Steps away from the bound, first for wanted, then for unwanted. `greaterThan` 500 gives 501
  // when wanted and 500 when not; `greaterThanOrEquals` 500 gives 500 and 499.
  const steps = {
    greaterThan: [1, 0],
    lessThan: [-1, 0],
    greaterThanOrEquals: [0, -1],
    lessThanOrEquals: [0, 1],
    is: [0, 1],
    isNot: [1, 0],
  };
  return [String(bound + steps[matcherType][wanted ? 0 : 1]!)];
}
