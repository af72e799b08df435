/*
 * Evaluates a search query tree against single notes or cards and answers true, false or
 * undefined, the last meaning that something needed is not in memory yet. Boolean nodes combine
 * the answers of their children, while cell and card nodes replace the subject that the conditions
 * below them look at. Conditions on links, tags and kinds are answered from the graph; those on
 * texts and some card fields go through `read` and `readCard`, which note down what they miss. A
 * caller that gets undefined from `matches` awaits `readWanted` and asks again. Text hits, if
 * there are any, have to be in `textHits` before the asking.
 */
import { dayOfDailyDocument, today } from "#client/model/daily/daily_documents.ts";
import { isBuiltInPowerupCode, powerupSlotDefinitions, powerupSlotKey } from "#client/model/powerups/registry.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { countGradedRepetitions } from "#client/records/card_rules.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type {
  CardInfoField,
  QueryExpressionType,
  SearchQuery,
  SearchQueryExpression,
  SearchQueryExpressionOf,
} from "#client/records/search_query.ts";
import { FieldType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { nowSeconds } from "#client/runtime/waiting/app_clock.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import { CardFlag, LinkType, masteryLevels } from "#client/storage/tinygraph/graph_codes.ts";
import { practiceTimes } from "#client/storage/tinygraph/needs.ts";
import { isStale } from "#client/storage/tinygraph/queries/cards.ts";
import { hasPowerup, showsSearchResults } from "#client/storage/tinygraph/queries/kind_tests.ts";
import { PortalContext } from "#client/storage/tinygraph/queries/portal_context.ts";
import {
  countOutlineChildren,
  descendantsInOrder,
  slotOfPropertyChild,
} from "#client/storage/tinygraph/queries/tree.ts";
import { documentsIn } from "#client/storage/tinygraph/queries/visibility.ts";
import { QueryCache } from "#client/storage/tinygraph/query_cache.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { expressionTypesOfField } from "../query_expressions.ts";
import { dayMatches, numberMatches, textMatches } from "./value_tests.ts";

/** Nothing while some note or card has to be read first. */
export type Answer = boolean | undefined;

/**
 * A note that the list covers but doesn't contain fails the condition without being read. With
 * `areAll` the list covers whatever note is looked at; otherwise only the one given to `matches`,
 * so not its cells or their lines.
 */
export interface TextHits {
  zibs: ReadonlySet<number>;
  areAll: boolean;
}

/** What a condition is asked of. */
interface Subject {
  /** 0 for a row without the cell. */
  zib: number;
  /** The only card that counts. */
  card?: number;
  /** A cell: its value counts, and what it refers to itself. */
  column?: Column;
  /** A row as the cell of the column with the names: what stands above it does not count. */
  isName?: boolean;
  /** A field of a card, in place of a text. */
  cardInfo?: { value?: number | boolean; day?: string; masteryLevel?: string };
}

/**
 * Travels with the subject so that dates can come from the row and select conditions can check the
 * type. `row` equals the subject's own number for a definition column, where the row serves as its
 * own cell.
 */
interface Column {
  slot: number;
  fieldType: FieldType;
  row: number;
}

type Card = Awaited<ReturnType<ZibObject["getCards"]>>[number];
type Condition<Type extends QueryExpressionType> = SearchQueryExpressionOf<Type>;

const DEEPEST_TAG = 5;
/**
 * Only for these conditions are the lines inside a cell looked at. The others judge the cell
 * alone.
 */
const TEXT_TYPES: readonly QueryExpressionType[] = ["Text", "Reference", "Number"];

/**
 * Tests notes of one knowledge base against a query, by number. The graph index answers most conditions without the note
 * being in memory. Where it can't, the answer is open, until `readWanted` has read what was missing.
 */
export class QueryMatcher {
  /**
   * Both sets depend on keeping insertion order, because `matches` takes back its own additions by
   * position.
   */
  private readonly wantedZibs = new Set<number>();
  private readonly wantedCards = new Set<number>();
  /** Where a condition's text may be found, among all notes or only among those that are asked about. */
  readonly textHits = new Map<SearchQuery, TextHits>();
  /**
   * The note given to the latest `matches`. Text hits that don't cover all notes say something
   * about this one only.
   */
  private asked = 0;
  private readonly graph: TinyGraph["graph"];
  private readonly answers: QueryCache;

  constructor(
    private readonly index: TinyGraph,
    private readonly query: SearchQuery,
    /** A tag's own instances only, not those of its instances. */
    private readonly onlyDirectTags = false,
  ) {
    this.graph = index.graph;
    // Passed as a function, so that the cache can see the graph's version as it is at the time of
    // asking, not as it was at construction.
    this.answers = new QueryCache(() => index.graph.version);
  }

  /**
   * An open answer leaves its wants in the two sets, so several notes can be asked about before
   * one `readWanted` fetches everything together.
   */
  matches(zib: number, card?: number): Answer {
    this.asked = zib;
    const [zibs, cards] = [this.wantedZibs.size, this.wantedCards.size];
    const answer = this.test(this.query, { zib, card });
    // Another condition has decided.
    if (answer !== undefined) {
      keepFirst(this.wantedZibs, zibs);
      keepFirst(this.wantedCards, cards);
    }
    return answer;
  }

  /** The notes that the graph index doesn't exclude. */
  possibleAmong(zibs: readonly number[]): number[] {
    // An open answer counts as possible, so the result may hold notes that a later `matches`
    // rejects. The wants are dropped afterwards, including any left from earlier calls.
    const possible = zibs.filter((zib) => this.matches(zib) !== false);
    this.wantedZibs.clear();
    this.wantedCards.clear();
    return possible;
  }

  /** Brings what is wanted into memory. False when none of it is there to be read. */
  async readWanted(): Promise<boolean> {
    const { knowledgeBaseId } = this.index;
    const [zibs, cards] = [[...this.wantedZibs], [...this.wantedCards]];
    // Emptied before the waiting starts, so that what is wanted in the meantime stays for the next
    // round.
    this.wantedZibs.clear();
    this.wantedCards.clear();
    const found = await Promise.all([
      getZibCollection(knowledgeBaseId).findManyFromNumberIdsAsync(zibs),
      getCardCollection(knowledgeBaseId).findManyFromNumberIdsAsync(cards),
    ]);
    // A caller that repeats until nothing is open needs this false as its stop: if nothing was
    // found, the same answers would stay open.
    return found.flat().length > 0;
  }

  /** Also of notes that are only named. Their numbers are known once the query's ids have been looked up. */
  numberOf(zibId: string | undefined): number {
    // An id that is missing or not in the cache gives 0, which the conditions treat as no note.
    return (zibId && this.index.zibIdToNumberIdMapper.getNumberIdFromCache(zibId)) || 0;
  }

  private test(query: SearchQuery, subject: Subject): Answer {
    switch (query.exp) {
      case "And":
        // An empty "And" holds and an empty "Or" doesn't, which follows from how `every` and
        // `some` start.
        return every(query.exps, (child) => this.test(child, subject));
      case "Or":
        return some(query.exps, (child) => this.test(child, subject));
      case "Not":
        return not(this.test(query.exp1, subject));
      case "GetSlot":
        return this.testCell(query, subject);
      case "GetCardInfo":
        // One fitting card is enough, and a note without cards fails. Since each condition on a
        // card field looks for its own card, two of them joined by "And" may be met by different
        // cards of a note, unless one card was given.
        return some(this.cardsOf(subject), (card) => {
          const cardInfo = this.cardInfo(card, subject.zib, query.cardField);
          return cardInfo && this.test(query.exp1, { ...subject, cardInfo });
        });
      case "Expression":
        return this.testExpression(query, subject);
      default:
        console.warn("Invalid query type", query);
        return false;
    }
  }

  // Cells of tables

  private testCell({ slotZibId, exps }: Extract<SearchQuery, { exp: "GetSlot" }>, { zib: row }: Subject): Answer {
    if (!slotZibId) return true;
    const slot = this.numberOf(slotZibId);
    // The column's id may be a tag of the row instead of a property. Then it is the column with
    // the names, and the row itself is tested.
    if (this.isTagged(row, slot, DEEPEST_TAG)) return this.test(exps, { zib: row, isName: true });
    const slotZib = this.read(slot);
    if (slotZib === undefined) return undefined;
    // The column has been deleted since.
    if (!slotZib) return true;
    const fieldType = slotZib[ZibFieldKeys.FIELD_TYPE] ?? FieldType.TEXT;
    // The column has got another type since.
    if (exps.exp === "Expression" && !isOffered(exps.refType, fieldType)) return true;
    // What stands behind the arrow of the row itself.
    const cell = fieldType === FieldType.DEFINITION ? row : this.cellOf(row, slot);
    return this.test(exps, { zib: cell, column: { slot, fieldType, row } });
  }

  private cellOf(row: number, slot: number): number {
    const { forest } = this.graph;
    const isCell = (child: number) => slotOfPropertyChild(this.graph, child) === slot;
    // Looking through the children unordered is enough for one cell. The ordered list is asked for
    // only if several children belong to the same slot, where the first in order counts.
    const cells = forest.unorderedChildren(row).filter(isCell);
    return (cells.length > 1 ? forest.orderedChildren(row).find(isCell) : cells[0]) ?? 0;
  }

  /** A cell may hold lines of its own. Its value then counts as one of them. */
  private linesOf(cell: number): Subject[] {
    const isList = cell !== 0 && countOutlineChildren(this.graph, cell, { embeddedSearches: true, hiddenNotes: true });
    return isList ? descendantsInOrder(this.graph, cell).map((zib) => ({ zib, isName: true })) : [];
  }

  private testExpression(query: SearchQueryExpression, subject: Subject): Answer {
    const { column, zib } = subject;
    // With a definition column the subject is the row itself, whose children are not lines of a
    // cell, hence the comparison with `row`.
    const mayHaveLines = column && column.row !== zib && TEXT_TYPES.includes(query.refType);
    const lines = mayHaveLines ? this.linesOf(zib) : [];
    if (lines.length === 0) return this.testCondition(query, subject);
    // A cell with lines is no number, whatever its own value says.
    if (query.refType === "Number") return false;
    // Negative conditions must hold for the value and each line, positive ones for at least one.
    // With the lines "a" and "b", "isNot a" fails because of the first line, while "is b" holds
    // because of the second.
    const isNegative =
      query.refType === "Text" && ["isEmpty", "doesNotContain", "isNot"].includes(query.matcherType ?? "");
    return (isNegative ? every : some)([subject, ...lines], (line) => this.testCondition(query, line));
  }

  // Conditions

  private testCondition(query: SearchQueryExpression, subject: Subject): Answer {
    const { zib } = subject;
    switch (query.refType) {
      case "Reference":
        // A condition whose target hasn't been chosen holds for everything. The same goes for the
        // cases below that start with a missing id or code.
        return !query.zibId || this.refersTo(subject, this.numberOf(query.zibId));
      case "Tag":
      case "TagWithoutInheritance":
        return !query.zibId || this.hasTag(zib, this.numberOf(query.zibId), query.refType === "Tag");
      case "Portal":
        return !query.zibId || this.documentsWith(this.numberOf(query.zibId)).includes(zib);
      case "Connection": {
        if (!query.zibId) return true;
        const other = this.numberOf(query.zibId);
        return (
          this.refersTo(subject, other) || this.hasTag(zib, other, true) || this.documentsWith(other).includes(zib)
        );
      }
      case "IsDescendantOf":
        return !query.zibId || (zib !== 0 && this.graph.forest.path(zib).includes(this.numberOf(query.zibId)));
      case "InDocument":
        return !query.zibId || (zib !== 0 && this.isShownIn(zib, this.numberOf(query.zibId)));
      case "ZibType":
        // A note without a stored type counts as the default type, which is also what a query
        // without a type asks for. A missing cell has no type and fails.
        return zib !== 0 && zibTypes[query.zibType ?? "none"] === (this.graph.kind(zib).type || ZibType.DEFAULT_TYPE);
      case "HasPowerup":
        return !query.powerupCode || this.hasPowerup(zib, query.powerupCode);
      case "HasPowerupSlotValue":
        return this.testPowerupSlot(query, zib);
      case "Text":
        return this.testText(query, subject);
      case "Number":
        return this.testNumber(query, subject);
      case "Date":
        return this.testDate(query, subject);
      case "Object":
        return this.testObject(query, subject);
      case "Checkbox":
        return this.testCheckbox(query, subject);
      case "MultiSelect":
      case "SingleSelect":
      case "LegacySingleSelect":
        return this.testSelect(query, subject);
    }
  }

  /** Notes inherit the references of what stands above them. */
  private refersTo({ zib, column, isName }: Subject, target: number): boolean {
    if (target === 0 || zib === 0) return false;
    // Cells, their lines and names are judged by their own links alone; otherwise each row under a
    // note that refers to the target would match in each of its columns.
    if (column || isName) return this.namesInText(zib, target);
    return this.graph.forest.path(zib).some((each) => this.namesInText(each, target));
  }

  /** What a name refers to counts for the texts that show it. */
  private namesInText(zib: number, target: number): boolean {
    const { links } = this.graph;
    // Kept per target, so that many notes sharing the same ancestors ask about each of them once.
    const known = this.answers.get(`names ${target}`, () => new Map<number, boolean>());
    let isNamed = known.get(zib);
    if (isNamed === undefined) {
      const named = new Set<number>();
      links.forEachOut(zib, (other, type) => void (isInText(type) && named.add(other)));
      // A set also visits what is added on the way.
      for (const each of named) for (const other of links.linked(each, LinkType.KEY_REFERENCE)) named.add(other);
      isNamed = named.has(target);
      known.set(zib, isNamed);
    }
    return isNamed;
  }

  private hasTag(zib: number, tag: number, isInherited: boolean): boolean {
    if (zib === 0 || tag === 0) return false;
    const powerup = this.graph.kind(tag).representsPowerup;
    // For tags that stand for a built-in powerup the flag on the note's kind is enough. Where it
    // is absent, the tag links still decide.
    if (isBuiltInPowerupCode(powerup) && hasPowerup(this.graph.kind(zib), powerup)) return true;
    return this.isTagged(zib, tag, isInherited && !this.onlyDirectTags ? Number.POSITIVE_INFINITY : 1);
  }

  private isTagged(zib: number, tag: number, depth: number): boolean {
    const { links } = this.graph;
    const seen = new Set<number>();
    // Climbs the tags level by level. If 1 is tagged with 2 and 2 with 3, depth 1 finds only 2,
    // and depth 2 finds 3 as well. Infinity stays infinite when counted down, so then only an
    // empty level ends the loop.
    for (let level = [zib]; level.length > 0 && depth > 0; depth--) {
      const tags = level.flatMap((each) => links.linked(each, LinkType.TAG));
      if (tags.includes(tag)) return true;
      // Without this, tags that are tagged with each other would keep an unlimited search going
      // for good.
      level = tags.filter((each) => !seen.has(each));
      for (const each of level) seen.add(each);
    }
    return false;
  }

  private documentsWith(target: number): readonly number[] {
    if (!this.graph.zibs.isPresent(target)) return [];
    return this.answers.get(`documents with ${target}`, () => documentsIn(this.graph, target, false));
  }

  /** Below the document, or in one of the portals there. */
  private isShownIn(zib: number, document: number): boolean {
    const { graph } = this;
    const path = graph.forest.path(zib);
    if (path.includes(document)) return true;
    // Portals that hold an ancestor count too, as the note may be visible inside them. `shows`
    // then settles whether it really is. Portals with search results are left out, and so are
    // those outside the document.
    const portals = path.flatMap((each) => graph.linkedZibs(each, LinkType.PORTALS_WITH_THIS));
    return portals.some(
      (portal) =>
        !showsSearchResults(graph.kind(portal)) &&
        graph.forest.path(portal).includes(document) &&
        new PortalContext(graph, portal).shows(zib),
    );
  }

  private hasPowerup(zib: number, code: string): boolean {
    if (isBuiltInPowerupCode(code)) return hasPowerup(this.graph.kind(zib), code);
    const tags = this.graph.links.linked(zib, LinkType.TAG);
    // Other codes have no flag on the kind, so the note's direct tags are searched for one that
    // represents the code.
    return tags.some((tag) => this.graph.kind(tag).representsPowerup === code);
  }

  private testPowerupSlot(query: Condition<"HasPowerupSlotValue">, zib: number): Answer {
    const { powerupCode, slotCode, value } = query;
    if (!powerupCode || !slotCode) return true;
    if (zib === 0 || !this.hasPowerup(zib, powerupCode)) return false;
    if (!value) return true;
    const note = this.read(zib);
    // A note that doesn't exist fails for good; one that is merely not in memory leaves the answer
    // open.
    if (!note) return note === null ? false : undefined;
    const { defaultEnumValue } = powerupSlotDefinitions.get(powerupSlotKey(powerupCode, slotCode)) ?? {};
    // A slot that was never set counts as having its default, so asking for the default value also
    // finds those notes.
    return (note.getPowerupProperty(powerupCode, slotCode) || defaultEnumValue) === value;
  }

  private testText(query: Condition<"Text">, subject: Subject): Answer {
    const matcher = query.matcherType ?? "contains";
    // A blank search text restricts nothing, except where emptiness itself is asked about and no
    // text is needed.
    if (!query.text?.trim() && matcher !== "isEmpty" && matcher !== "isNotEmpty") return true;
    // Looked up by the query object itself, so a copy of the condition finds no hits. Hits belong
    // only to conditions that need the text to be present: for "doesNotContain" the shortcut below
    // would reject exactly the notes that fit.
    const hits = this.textHits.get(query);
    const isLookedFor = hits?.areAll || subject.zib === this.asked;
    // What was edited a moment ago is in memory.
    if (hits && isLookedFor && !hits.zibs.has(subject.zib) && !this.isInMemory(subject.zib)) return false;
    const text = this.textOf(subject.zib, !!subject.column);
    const isExactly = (wanted: string) => RichTextStore.equals(RichTextStore.trim(text), [wanted]);
    // An empty text is an empty array, which is truthy and gets tested. Only undefined, the open
    // answer, passes through here and in the similar lines below.
    return text && textMatches(query, this.toPlainText(text), isExactly);
  }

  private testNumber(query: Condition<"Number">, subject: Subject): Answer {
    const given = subject.cardInfo?.value;
    // Booleans become numbers as well, so true is compared as "1".
    if (given !== undefined) return numberMatches(query, String(Number(given)));
    const text = this.textOf(subject.zib, true);
    return text && numberMatches(query, this.toPlainText(text));
  }

  private testDate(query: Condition<"Date">, subject: Subject): Answer {
    const day = this.dayOf(subject);
    if (day === undefined) return undefined;
    const wantsEmpty = query.matcherType === "isEmpty";
    // The day alone decides unless a cell without a day is asked whether it is empty. Then its
    // text counts: for "c. 1450" "isNotEmpty" holds and "isEmpty" fails.
    if (day || !subject.column || !(wantsEmpty || query.matcherType === "isNotEmpty"))
      return dayMatches(query, day || undefined, this.todayFor(subject));
    // "c. 1450" is no day, but somebody has filled in the cell.
    const text = this.textOf(subject.zib, true);
    return text && (this.toPlainText(text).trim() === "") === wantsEmpty;
  }

  /** Empty when there is none. */
  private dayOf({ zib, column, cardInfo }: Subject): string | undefined {
    // Undefined is kept for a note that has yet to be read, so a card field without a day gives
    // the empty string.
    if (cardInfo) return cardInfo.day ?? "";
    const { graph } = this;
    if (column?.fieldType === FieldType.CREATED_AT) return dayOfMinutes(graph.createdMinutes[column.row]!);
    if (column?.fieldType === FieldType.LAST_UPDATED) return this.dayOfLastUpdate(column.row);
    // In a cell only the value can hold the date. For a note, a day mentioned in its name counts
    // too.
    const types = column ? [LinkType.VALUE_REFERENCE] : [LinkType.KEY_REFERENCE, LinkType.VALUE_REFERENCE];
    const named = zib === 0 ? [] : types.flatMap((type) => graph.linkedZibs(zib, type));
    const document = named.find((each) => hasPowerup(graph.kind(each), BuiltInPowerupCode.DailyDocument));
    if (document === undefined) return "";
    const note = this.read(document);
    return note === undefined ? undefined : ((note && dayOfDailyDocument(note)) ?? "");
  }

  /** Moments go by the calendar, as they are shown. */
  private todayFor({ cardInfo, column }: Subject): (() => Date) | undefined {
    const isMoment = column?.fieldType === FieldType.CREATED_AT || column?.fieldType === FieldType.LAST_UPDATED;
    return cardInfo || isMoment ? undefined : () => today(this.index.knowledgeBaseId);
  }

  private dayOfLastUpdate(row: number): string | undefined {
    const { forest } = this.graph;
    const cells = forest.unorderedChildren(row);
    const parts = [row, ...cells, ...cells.flatMap((cell) => forest.unorderedChildren(cell))];
    // All parts are read before the check, so that one round fetches whatever is missing instead
    // of one part per round.
    const notes = parts.map((part) => this.read(part));
    if (notes.includes(undefined)) return undefined;
    const time = notes[0]?.getTableRowLastUpdatedTime();
    return time ? toDayText(new Date(time)) : "";
  }

  private testObject({ value = "notEmpty" }: Condition<"Object">, { zib, column }: Subject): Answer {
    const text = this.textOf(zib, true);
    if (!text) return undefined;
    const isObject =
      column?.fieldType === FieldType.IMAGE ? RichTextStore.isRichTextImageItem : RichTextStore.isRichTextAudioItem;
    // An empty cell has no such item, so "notEmpty" fails and any other value holds. Columns that
    // aren't for images are searched for audio.
    return text.some(isObject) === (value === "notEmpty");
  }

  private testCheckbox({ value = "checked" }: Condition<"Checkbox">, subject: Subject): Answer {
    const given = subject.cardInfo?.value;
    if (given !== undefined) return !!given === (value === "checked");
    const text = this.textOf(subject.zib, true);
    // Only the exact word "Yes" is checked. Any other text, an empty one included, counts as
    // unchecked.
    return text && (this.toPlainText(text).trim() === "Yes") === (value === "checked");
  }

  private testSelect(
    query: Condition<"MultiSelect"> | Condition<"SingleSelect"> | Condition<"LegacySingleSelect">,
    { zib, column, cardInfo }: Subject,
  ): Answer {
    const isMulti = query.refType === "MultiSelect";
    const fieldType = isMulti ? FieldType.MULTI_SELECT : FieldType.SINGLE_SELECT;
    const level = cardInfo?.masteryLevel;
    // The mastery level of a card has no column but is asked about like a multi-select, hence the
    // exception.
    if (column?.fieldType !== fieldType && !(isMulti && level)) return false;
    const ids = query.refType === "LegacySingleSelect" ? [query.zibId] : (query.zibIds ?? []);
    const chosen = zib === 0 ? [] : this.graph.links.linked(zib, LinkType.VALUE_REFERENCE);
    // Only the first link of a single-select counts. With links to 7 and 9, a query for 9 finds
    // nothing here, but does in a multi-select.
    const selected = isMulti ? chosen : chosen.slice(0, 1);
    // For a mastery level the ids in the query are the names of levels and are compared directly,
    // not looked up as notes.
    const isSelected = (id: string) => (level ? level === id : selected.includes(this.numberOf(id)));
    const wanted = ids.filter((id) => !!id) as string[];
    switch (query.matcherType) {
      case "isEmpty":
        return !level && selected.length === 0;
      case "isNotEmpty":
        return !!level || selected.length > 0;
      case "isNot":
      case "doesNotContain":
        // Without a chosen option the condition restricts nothing, the same as in the positive
        // case. With several, none of them may be selected.
        return wanted.length === 0 || !wanted.some(isSelected);
      default:
        return wanted.length === 0 || wanted.some(isSelected);
    }
  }

  // Cards

  private cardsOf({ zib, card }: Subject): number[] {
    // A card given by the caller is taken as it is; the flag is checked only when the cards are
    // looked up from the note.
    if (card !== undefined) return [card];
    const { cards } = this.graph;
    return cards.ofZib(zib).filter((each) => cards.has(each, CardFlag.WANTED));
  }

  private cardInfo(card: number, zib: number, field: CardInfoField): Subject["cardInfo"] {
    const { cards } = this.graph;
    switch (field) {
      case "IsDue": {
        const cutoff = practiceTimes().queueCutoffSeconds();
        // Inactive cards are never due, however long ago their time has passed.
        return { value: cards.isActive(card) && cards.nextTime[card]! <= cutoff };
      }
      case "DueDate":
        // `nextTime` is in seconds, while the value is in milliseconds and the day is worked out
        // from minutes. 7200 gives 7200000 and minute 120.
        return { value: cards.nextTime[card]! * 1000, day: dayOfMinutes(cards.nextTime[card]! / 60) };
      case "CreatedAt":
        return { day: dayOfMinutes(cards.createdMinutes[card]!) };
      case "CardMasteryLevel": {
        // Staleness depends on the present moment, so it is worked out here and takes precedence
        // over the stored level. Cards not yet learned can't be stale.
        const isNowStale = !cards.has(card, CardFlag.NOT_YET_LEARNED) && isStale(this.graph, card, nowSeconds());
        return { masteryLevel: isNowStale ? "Stale" : masteryLevels[cards.mastery[card]!] };
      }
      case "IsEnabled": {
        if (cards.isActive(card)) return { value: true };
        // Both are asked for before either is checked, so that one round of reading can bring card
        // and note together. An active card needs neither.
        const [document, note] = [this.readCard(card), this.read(zib)];
        return document && note ? { value: isSwitchedOn(document, note) } : undefined;
      }
      default: {
        const document = this.readCard(card);
        if (!document) return undefined;
        return {
          value: field === "IsLeech" ? document.isLeech() : countGradedRepetitions(document).filtered,
        };
      }
    }
  }

  // What is in memory

  /** Null where there is no such note. */
  private read(zib: number): ZibObject | null | undefined {
    // Notes absent from the graph must not be wanted, since reading could never settle them. Null
    // lets callers decide at once.
    if (!this.graph.zibs.isPresent(zib)) return null;
    const note = getZibCollection(this.index.knowledgeBaseId).findOneFromNumberId(zib, { reactive: false });
    if (!note) this.wantedZibs.add(zib);
    return note;
  }

  private isInMemory(zib: number): boolean {
    // Unlike `read`, this leaves no want behind, so a note ruled out by the text hits isn't
    // fetched.
    return !!getZibCollection(this.index.knowledgeBaseId).findOneFromNumberId(zib, { reactive: false });
  }

  private readCard(card: number): Card | undefined {
    const document = getCardCollection(this.index.knowledgeBaseId).findOneFromNumberId(card, { reactive: false });
    if (!document) this.wantedCards.add(card);
    return document;
  }

  /** Only with all names in it at hand. */
  private textOf(zib: number, valueOnly: boolean): RichText | undefined {
    const note = this.read(zib);
    // A note that doesn't exist has an empty text, so "isEmpty" holds for it and the answer isn't
    // open.
    if (!note) return note === null ? [] : undefined;
    const text = valueOnly ? (note.value ?? []) : note.getText();
    // The loop below also visits ids added on the way, so names within names are covered, and
    // names that refer to each other are visited once.
    const ids = new Set(RichTextStore.getZibIdsFromRichText(text));
    let isComplete = true;
    for (const id of ids) {
      const named = this.read(this.numberOf(id));
      // The loop goes on after a missing name, so that the other missing ones are wanted in the
      // same round. What a missing name itself refers to shows only in the next.
      if (named === undefined) isComplete = false;
      else for (const next of RichTextStore.getZibIdsFromRichText(named?.key)) ids.add(next);
    }
    return isComplete ? text : undefined;
  }

  private toPlainText(text: RichText): string {
    return RichTextStore.toString(text, { knowledgeBaseId: this.index.knowledgeBaseId });
  }
}

const zibTypes = { concept: ZibType.CONCEPT, descriptor: ZibType.DESCRIPTOR, none: ZibType.DEFAULT_TYPE };

const isInText = (linkType: number) =>
  linkType === LinkType.KEY_REFERENCE || linkType === LinkType.VALUE_REFERENCE || linkType === LinkType.VALUE_TEXT_LINK;

/** The older kinds count as their successors. */
function isOffered(type: QueryExpressionType, fieldType: FieldType): boolean {
  return expressionTypesOfField(fieldType).includes(type === "LegacySingleSelect" ? "SingleSelect" : type);
}

/**
 * Disabling all cards of the note outweighs the switches for single directions. A type that is
 * neither forward nor backward is taken as the id of a cloze.
 */
function isSwitchedOn({ cardType }: Card, zib: ZibObject): boolean {
  if (zib.isEntireZibCardsDisabled()) return false;
  if (cardType === FORWARD_CARD_TYPE) return !zib.disable_forward_card;
  return cardType === BACKWARD_CARD_TYPE ? !!zib.enableBackSR : zib.isClozeIdEnabled(cardType);
}

/**
 * Zero stands for no time and gives an empty day, not the first day of 1970.
 */
const dayOfMinutes = (minutes: number) => (minutes ? toDayText(new Date(minutes * 60_000)) : "");

function every<T>(items: readonly T[], test: (item: T) => Answer): Answer {
  // Every item passes if none fails. True and open together stay open, but a false anywhere
  // decides, even after an open answer.
  return not(some(items, (item) => not(test(item))));
}

/** An open answer goes on: a later item may decide. */
function some<T>(items: readonly T[], test: (item: T) => Answer): Answer {
  let answer: Answer = false;
  for (const item of items) {
    const holds = test(item);
    if (holds) return true;
    if (holds === undefined) answer = undefined;
  }
  return answer;
}

/**
 * An open answer stays open; a plain `!` would turn it into true.
 */
const not = (answer: Answer): Answer => (answer === undefined ? undefined : !answer);

function keepFirst(set: Set<number>, count: number): void {
  if (set.size === count) return;
  // Sets iterate in the order of insertion, so what follows the first `count` items was added
  // since. Something wanted earlier keeps its old place and survives, as another note still needs
  // it.
  for (const item of [...set].slice(count)) set.delete(item);
}
