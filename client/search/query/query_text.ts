/*
 * Turns the text of a query into a tree and a tree back into text. For reading, the rich text
 * becomes one string in which a placeholder marks each reference, while the ids wait in a list.
 * The read functions call one another along the grammar and take signs and words from that one
 * source, which only moves forward, so the order of their calls is the order of the text. The
 * write functions mirror them and share the table of signs and the rule for options. A change to
 * one side needs the same change on the other.
 */
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { isInQueryLanguage } from "#client/model/search_portals/queries.ts";
import type { RichText } from "#client/records/rich_text.ts";
import {
  CardInfoField,
  CheckboxMatcherValue,
  DateMatcherType,
  MultiSelectMatcherType,
  NumberMatcherType,
  ObjectMatcherValue,
  RelativeDateModifier,
  RelativeDatePeriod,
  RelativeDateWord,
  type SearchQuery,
  type SearchQueryExpression,
  SingleSelectMatcherType,
  TextMatcherType,
  type ZibConditionType,
  ZibTypeWord,
} from "#client/records/search_query.ts";

/**
 * The text of a query, as it is stored and as people may type it behind "query:". "or" binds tighter than "and":
 *
 *     and  = or { "and" or }
 *     or   = one { "or" one }
 *     one  = "(" and ")" | "all" "(" [and] ")" | "any" "(" [and] ")" | "not" one
 *          | "card" FIELD one | REFERENCE "slot" one | condition
 *
 * "all" and "any" are groups with one member or none, as the query builder makes them. A "~" stands for a note that
 * hasn't been chosen yet, and a quote within quotes is written twice. Throws on what can't be read.
 */
export function parseQueryTextToSearchQuery(text: RichText): SearchQuery | undefined {
  // Text that isn't a query gives undefined, as an empty query does, so callers can tell it from a
  // broken one, which throws.
  if (!isInQueryLanguage(text)) return undefined;
  // Positions in error messages therefore count from behind the prefix, with each reference as one
  // character.
  const source = new QuerySource(RichTextStore.substring(text, "query:".length));
  if (source.isAtEnd()) return undefined;
  const query = readAnd(source);
  // Reading stops where no further "and" or "or" follows. In "#{a} #{b}" that is before the second
  // "#", and without this check the rest would be dropped silently.
  if (!source.isAtEnd()) source.fail("the end");
  return query;
}

/** Without the "query:" in front. */
export function searchQueryToText(query: SearchQuery): RichText {
  return RichTextStore.clean(write(query, true));
}

// Reading

function readAnd(source: QuerySource): SearchQuery {
  // The Or chain is the member of the And chain, which makes "or" bind tighter: "a or b and c"
  // gives an And of the Or of a and b, and c.
  return readChain(source, "And", "and", () => readChain(source, "Or", "or", () => readOne(source)));
}

/**
 * Collects a flat list, so "a and b and c" is one group of three and not a pair within a pair. A
 * single member is returned without a group, since each condition passes through both chains.
 */
function readChain(source: QuerySource, exp: "And" | "Or", word: string, readMember: () => SearchQuery): SearchQuery {
  const exps = [readMember()];
  while (source.takeWord(word)) exps.push(readMember());
  return exps.length === 1 ? exps[0]! : { exp, exps };
}

/**
 * Tries the forms that begin with a bracket, a word of their own or a reference first. What is
 * left goes to `readCondition`, which takes the next word for good and would refuse "all" or
 * "not".
 */
function readOne(source: QuerySource): SearchQuery {
  if (source.take("(")) {
    const group = readAnd(source);
    source.expect(")");
    // Brackets only steer the reading and add no node of their own.
    return group;
  }
  for (const [word, exp] of [["all", "And"] as const, ["any", "Or"] as const]) {
    if (!source.takeWord(word)) continue;
    source.expect("(");
    // Checked before reading members, because `readAnd` needs at least one.
    if (source.take(")")) return { exp, exps: [] };
    const only = readAnd(source);
    source.expect(")");
    // Keeps the group around its one member. "all (a and b)" is thus an And that holds another
    // And.
    return { exp, exps: [only] };
  }
  // Takes just the next unit: "not a and b" negates a alone, and brackets are needed to negate
  // both.
  if (source.takeWord("not")) return { exp: "Not", exp1: readOne(source) };
  if (source.takeWord("card")) {
    // Properties are evaluated in the order in which they are written, so the field has to stay
    // before the expression.
    return { exp: "GetCardInfo", cardField: source.oneOf(CardInfoField), exp1: readOne(source) };
  }
  const reference = source.takeZib();
  if (reference) {
    // Whether a reference is a column or a condition shows only in the word behind it. With "slot"
    // the next unit is what is asked of that column's value.
    if (source.takeWord("slot")) return { exp: "GetSlot", ...withId("slotZibId", reference), exps: readOne(source) };
    return { exp: "Expression", refType: "Reference", ...withId("zibId", reference) };
  }
  return { exp: "Expression", ...readCondition(source) } as SearchQueryExpression;
}

/** Longer signs stand before those that they begin with. */
const conditionTypeBySign: [string, ZibConditionType][] = [
  ["!#", "TagWithoutInheritance"],
  ["#", "Tag"],
  ["@", "Portal"],
  ["*", "Connection"],
  ["^^", "IsDescendantOf"],
  ["^", "InDocument"],
];

type Fields = Record<string, unknown>;

function readCondition(source: QuerySource): Fields {
  for (const [sign, refType] of conditionTypeBySign) {
    if (source.take(sign)) return { refType, ...withId("zibId", source.zib()) };
  }
  const word = source.word();
  const read = conditionReaders[word];
  if (read) return read(source);
  // Text conditions have no word for their kind and begin with the matcher itself, as in: contains
  // "tea".
  const matcherType = Object.values(TextMatcherType).find((matcher) => matcher === word);
  return matcherType ? { refType: "Text", matcherType, text: source.quoted() } : source.fail("a condition");
}

/**
 * Keyed by the word that begins a condition. Some readers have two words; the writer uses
 * "multi_select_new" and "select", and the others are still read.
 */
const conditionReaders: Partial<Record<string, (source: QuerySource) => Fields>> = {
  zibType(source) {
    source.expect(":");
    return { refType: "ZibType", zibType: source.oneOf(ZibTypeWord) };
  },
  hasPowerup: (source) => ({ refType: "HasPowerup", ...withId("powerupCode", source.literal()) }),
  // The three values are told apart only by their order, which `writeCondition` keeps as well.
  hasPowerupSlotValue: (source) => ({
    refType: "HasPowerupSlotValue",
    ...withId("powerupCode", source.literal()),
    ...withId("slotCode", source.literal()),
    ...withId("value", source.literal()),
  }),
  number: (source) => ({ refType: "Number", matcherType: source.oneOf(NumberMatcherType), text: source.quoted() }),
  date: readDate,
  object(source) {
    source.expectWord("is");
    return { refType: "Object", value: source.oneOf(ObjectMatcherValue) };
  },
  checkbox(source) {
    source.expectWord("is");
    return { refType: "Checkbox", value: source.oneOf(CheckboxMatcherValue) };
  },
  multi_select_new: readMultiSelect,
  multi_select: readMultiSelect,
  select: readSingleSelect,
  new_single_select: readSingleSelect,
  single_select(source) {
    const matcherType = source.oneOf(SingleSelectMatcherType);
    // Holds one id in quotes or "~", not a list in brackets as the other selects do.
    const id = takesOptions(matcherType) ? source.literal() : undefined;
    return { refType: "LegacySingleSelect", matcherType, ...(id && withId("zibId", id)) };
  },
};

function readMultiSelect(source: QuerySource): Fields {
  const matcherType = source.oneOf(MultiSelectMatcherType);
  // Without options the field is left out altogether, which differs from an empty list, written as
  // "[]".
  return { refType: "MultiSelect", matcherType, ...(takesOptions(matcherType) && { zibIds: source.zibs() }) };
}

function readSingleSelect(source: QuerySource): Fields {
  const matcherType = source.oneOf(SingleSelectMatcherType);
  return { refType: "SingleSelect", matcherType, ...(takesOptions(matcherType) && { zibIds: source.zibs() }) };
}

/**
 * Reader and writer must agree here: after "isEmpty" no list is written, and a reader that
 * expected one would fail.
 */
const takesOptions = (matcherType: string) => !["isEmpty", "isNotEmpty"].includes(matcherType);

/**
 * Reads two quoted texts for a plain date and three for a relative one, such as: date
 * isRelativeToToday "past" "7" "day". A text without a value still has its quotes, so that the
 * others keep their places.
 */
function readDate(source: QuerySource): Fields {
  const matcherType = source.oneOf(DateMatcherType);
  const [first, second] = [source.quoted(), source.quoted()];
  // A word such as "yesterday" and a written date go into different fields, and an empty text sets
  // neither.
  if (matcherType !== DateMatcherType.IsRelativeToToday) {
    return {
      refType: "Date",
      matcherType,
      ...(first && { [isDateWord(first) ? "dateRelativeMatcher" : "date"]: first }),
      ...(second && { [isDateWord(second) ? "optionalDateRelativeMatcher" : "optionalDate"]: second }),
    };
  }
  // An empty text gives NaN, and the offset is then left out. An offset of 0 is kept.
  const offset = Number.parseInt(second, 10);
  const isWord = <T extends string>(words: Record<string, T>, word: string) =>
    Object.values(words).find((known) => known === word) ?? source.fail(Object.values(words).join(", "));
  return {
    refType: "Date",
    matcherType,
    relativeDateModifier: isWord(RelativeDateModifier, first),
    ...(!Number.isNaN(offset) && { relativePeriodOffset: offset }),
    relativeDatePeriod: isWord(RelativeDatePeriod, source.quoted()),
  };
}

/**
 * Ignores capitals, but the caller stores the word as it was typed.
 */
const isDateWord = (text: string) => (Object.values(RelativeDateWord) as string[]).includes(text.toLowerCase());

/** An id as it was read: an empty one for "~". */
interface ReadId {
  id: string;
}
/**
 * Leaves the field out for "~", so a note that hasn't been chosen is absent from the tree and not
 * an empty id.
 */
const withId = (field: string, { id }: ReadId): Fields & { [field: string]: string } => (id ? { [field]: id } : {});

/** Stands for a reference in the text that is read. Typed texts lose it. */
const REFERENCE = "\uFFFC";

/**
 * Holds the place up to which the text has been read. The `take` methods skip blanks and move on
 * only if they find what they look for, while `expect`, `oneOf` and the like throw instead.
 */
class QuerySource {
  private readonly text: string;
  /**
   * One id for each placeholder in the text, in the same order. Each is removed when its
   * placeholder is read, which works because the reading never goes back.
   */
  private readonly ids: string[] = [];
  private at = 0;

  constructor(query: RichText) {
    this.text = query
      .map((item) => {
        // A placeholder sign that someone typed is taken out, since it would otherwise use up the
        // id of a real reference.
        if (!RichTextStore.isRichTextZibReferenceItem(item))
          return withoutReferences(RichTextStore.textOfItem(item) ?? "");
        this.ids.push(item._id);
        return REFERENCE;
      })
      .join("");
  }

  isAtEnd(): boolean {
    this.skipBlanks();
    return this.at === this.text.length;
  }

  /**
   * Returns `never`, so that it can stand behind `??` or in a `return` where a value is expected.
   */
  fail(expected: string): never {
    const rest = this.text.slice(this.at, this.at + 20);
    throw new Error(`This query can't be read: ${expected} should stand at ${this.at}, before "${rest}"`);
  }

  /**
   * Compares only the beginning, so "^" also matches "^^". Words need `takeWord` for that reason.
   */
  take(sign: string): boolean {
    this.skipBlanks();
    if (!this.text.startsWith(sign, this.at)) return false;
    this.at += sign.length;
    return true;
  }

  expect(sign: string): void {
    if (!this.take(sign)) this.fail(`"${sign}"`);
  }

  /** Compares whole words, so that "is" isn't taken from "isNot". */
  takeWord(word: string): boolean {
    const next = this.nextWord();
    if (next !== word) return false;
    this.at += word.length;
    return true;
  }

  expectWord(word: string): void {
    if (!this.takeWord(word)) this.fail(`"${word}"`);
  }

  /**
   * Gives an empty string when a sign or the end comes next, which callers then refuse as an
   * unknown word.
   */
  word(): string {
    const word = this.nextWord();
    this.at += word.length;
    return word;
  }

  /**
   * Compares with the enum's values, not its keys, and moves on only after a match, so an error
   * points at the wrong word itself.
   */
  oneOf<T extends string>(words: Record<string, T>): T {
    const word = this.nextWord();
    const known = Object.values(words).find((each) => each === word);
    if (!known) return this.fail(`one of ${Object.values(words).join(", ")}`);
    this.at += word.length;
    return known;
  }

  /**
   * An empty id means that "~" was read, whereas undefined means that neither it nor a reference
   * stood here and nothing was taken.
   */
  takeZib(): ReadId | undefined {
    if (this.take("~")) return { id: "" };
    if (!this.take(REFERENCE)) return undefined;
    // An id is surely left, because placeholders and ids were added together and no other method
    // passes over a placeholder.
    return { id: this.ids.shift()! };
  }

  zib(): ReadId {
    return this.takeZib() ?? this.fail("a reference");
  }

  /** A code or id in quotes. */
  literal(): ReadId {
    return this.take("~") ? { id: "" } : { id: this.quoted() };
  }

  /** References one after another, or, in older queries, ids in quotes with commas between them. */
  zibs(): (string | undefined)[] {
    const ids: (string | undefined)[] = [];
    this.expect("[");
    // If the closing bracket is missing, the loop ends with an error, as `literal` finds no quote
    // at the end of the text.
    while (!this.take("]")) {
      const { id } = this.takeZib() ?? this.literal();
      // An option that hasn't been chosen stays in the list as undefined, so the others keep their
      // places.
      ids.push(id || undefined);
      this.take(",");
    }
    return ids;
  }

  quoted(): string {
    this.expect('"');
    // Two quotes in a row belong to the text, a single one ends it. The placeholder is excluded,
    // so a reference within quotes fails below instead of leaving its id behind for the next
    // reference.
    const quoted = /(?:[^"\uFFFC]|"")*/y;
    quoted.lastIndex = this.at;
    // The pattern also matches nothing at all, so there is a result even for an empty text.
    const [text] = quoted.exec(this.text)!;
    this.at += text.length;
    if (this.text[this.at] !== '"') this.fail("a quote");
    this.at++;
    return text.replaceAll('""', '"');
  }

  /**
   * Looks ahead and moves over blanks only. Digits and underscores belong to a word, so
   * "multi_select" isn't found in "multi_select_new".
   */
  private nextWord(): string {
    this.skipBlanks();
    const word = /\w*/y;
    word.lastIndex = this.at;
    return word.exec(this.text)![0];
  }

  private skipBlanks(): void {
    // Past the end the character is undefined; the empty string in its place ends the loop.
    while (/\s/.test(this.text[this.at] ?? "")) this.at++;
  }
}

const withoutReferences = (text: string) => text.replaceAll(REFERENCE, "");

// Writing

function write(query: SearchQuery, isRoot = false): RichText {
  switch (query.exp) {
    case "And":
    case "Or": {
      const isAnd = query.exp === "And";
      const [first, ...others] = query.exps;
      // Written with a word of their own, because plain brackets around one member would be read
      // as the member alone.
      if (others.length === 0) return [isAnd ? " all (" : " any (", ...(first ? write(first) : []), " )"];
      const members = [write(first!), ...others.map((member) => [isAnd ? " and" : " or", ...write(member)])].flat();
      // Inner groups have brackets even where the binding would allow none, so the tree is read
      // back with the same nesting.
      return isRoot ? members : [" (", ...members, " )"];
    }
    case "Not":
      // Needs no brackets here: a group within brings its own.
      return [" not", ...write(query.exp1)];
    case "GetCardInfo":
      return [` card ${query.cardField}`, ...write(query.exp1)];
    case "GetSlot":
      return [" ", ...reference(query.slotZibId), " slot", ...write(query.exps)];
    default:
      return [" ", ...writeCondition(query)];
  }
}

/**
 * Fills in what a tree leaves out, so a Text condition without matcher and text becomes: contains
 * "". Read back, it has both fields. The defaults have to be words that the reader knows.
 */
function writeCondition(node: SearchQueryExpression): RichText {
  switch (node.refType) {
    case "ZibType":
      return [`zibType: ${node.zibType ?? "none"}`];
    case "Text":
      return [`${node.matcherType ?? "contains"} ${quoted(node.text)}`];
    case "Number":
      // An empty number is written as "0" and comes back as that.
      return [`number ${node.matcherType ?? "is"} ${quoted(node.text || "0")}`];
    case "HasPowerup":
      return [`hasPowerup ${literal(node.powerupCode)}`];
    case "HasPowerupSlotValue":
      return [`hasPowerupSlotValue ${[node.powerupCode, node.slotCode, node.value].map(literal).join(" ")}`];
    case "Date": {
      const matcher = node.matcherType ?? "is";
      const texts =
        matcher === DateMatcherType.IsRelativeToToday
          ? [node.relativeDateModifier ?? "this", node.relativePeriodOffset, node.relativeDatePeriod ?? "day"]
          : [node.dateRelativeMatcher ?? node.date, node.optionalDateRelativeMatcher ?? node.optionalDate];
      // Missing values become empty quotes, because the reader counts on a fixed number of texts.
      return [`date ${matcher} ${texts.map((text) => quoted(text?.toString())).join(" ")}`];
    }
    case "Object":
      return [`object is ${node.value ?? "notEmpty"}`];
    case "Checkbox":
      return [`checkbox is ${node.value ?? "checked"}`];
    case "MultiSelect":
      return writeSelect("multi_select_new", node.matcherType ?? "contains", node.zibIds);
    case "SingleSelect":
      return writeSelect("select", node.matcherType ?? "is", node.zibIds);
    case "LegacySingleSelect": {
      const matcher = node.matcherType ?? "is";
      return [`single_select ${matcher} ${takesOptions(matcher) ? literal(node.zibId) : ""}`];
    }
    default: {
      // A Reference has no sign and is written as the bare reference. A Tag is "#" followed by its
      // reference, or "#~" while no note has been chosen.
      const sign = conditionTypeBySign.find(([, refType]) => refType === node.refType)?.[0] ?? "";
      return [sign, ...reference(node.zibId)];
    }
  }
}

function writeSelect(word: string, matcher: string, ids: readonly (string | undefined)[] = []): RichText {
  return takesOptions(matcher) ? [`${word} ${matcher} [`, ...ids.flatMap(reference), "]"] : [`${word} ${matcher}`];
}

const reference = (id: string | undefined): RichText =>
  id ? RichTextStore.createRichTextWithSingleReferenceFromId(id) : ["~"];
/**
 * Doubles the quotes inside, so that a text like 5" is written as "5""" and read back whole.
 */
const quoted = (text = "") => `"${withoutReferences(text).replaceAll('"', '""')}"`;
/**
 * Codes and ids lose their quotes instead of having them doubled. An empty one becomes "~", which
 * the reader turns into a missing field.
 */
const literal = (text: string | undefined) => (text ? `"${withoutReferences(text).replaceAll('"', "")}"` : "~");
