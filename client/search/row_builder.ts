/*
 * Turns stored notes into the rows of the search index: one for the note itself and one for each
 * alias that isn't blank. `rowsOf` gathers a note's facts from the graph and its texts, asks
 * `below` for what the ancestors hand down, and passes each row through `withWords`, which adds
 * the index words and the bucket. What ancestors hand down is kept per builder and not refreshed,
 * so a builder mustn't outlive a change to the tree or the texts it has read.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import type { Graph } from "#client/storage/tinygraph/core/graph.ts";
import { type ZibKind, ZibMark } from "#client/storage/tinygraph/core/zib_kinds.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import {
  hasMark,
  hasPowerup,
  isDocument,
  isSearchPortal,
  isTemplate,
} from "#client/storage/tinygraph/queries/kind_tests.ts";
import { isFolder } from "#client/storage/tinygraph/queries/listed_documents.ts";
import { isPowerupProperty } from "#client/storage/tinygraph/queries/tree.ts";
import { beginsTitle, hasTitleWords, IS_TITLED, wordsHandedDown } from "./candidate_lists.ts";
import type { NoteTexts, StoredNote } from "./note_texts.ts";
import { decayedRecencyCount, isTitled } from "./ranking.ts";
import { bucketOf, searchRowNumber } from "./search_tables.ts";
import { indexWords } from "./search_words.ts";
import { SearchFlag, type StoredRow, shownText, staticCostOf } from "./stored_rows.ts";

/** A row, and the words under which the index lists it. */
export interface IndexedRow extends StoredRow {
  /**
   * Joined by blanks: markers for titled entries, then the row's own words, then those from above.
   * Empty if the row has no words of its own.
   */
  words: string;
}

export type Recency = Pick<StoredRow, "freq" | "freq_time">;

/** What all notes directly below one have of their ancestors. */
interface Above {
  depth: number;
  /**
   * Once true it stays true for everything further down.
   */
  isInTemplate: boolean;
  words: ReadonlySet<string>;
  /** The same as the index takes them, and as a number. */
  text: string;
  hash: number;
}

/**
 * Shared by all builders. `extend` makes a new object each time and leaves this one as it is.
 */
const atTop: Above = { depth: 0, isInTemplate: false, words: new Set(), text: "", hash: 0 };

/** Makes the rows of one batch of notes. The tree is read from the graph, the texts from `texts`. */
export class RowBuilder {
  private readonly aboveByParent = new Map<number, Above>();

  constructor(
    private readonly graph: Graph,
    private readonly texts: NoteTexts,
  ) {}

  /** The note's own, and one for each alias. */
  rowsOf(note: StoredNote, recency: Recency): IndexedRow[] {
    const { graph, texts } = this;
    const above = this.below(graph.forest.parent[note.x]);
    const kind = graph.kind(note.x);
    const isHidden = hasMark(kind, ZibMark.NOT_SHOWN_IN_EDITOR) || isPowerupProperty(graph, note.x);
    const isInTemplate = above.isInTemplate || isTemplate(kind);
    const flags =
      (isDocument(kind) ? SearchFlag.DOCUMENT : 0) |
      (isFolder(graph, note.x) ? SearchFlag.FOLDER : 0) |
      (hasPowerup(kind, BuiltInPowerupCode.Website) ? SearchFlag.WEBSITE : 0) |
      (hasPowerup(kind, BuiltInPowerupCode.Link) ? SearchFlag.WEBSITE_LINK : 0) |
      (isInTemplate ? SearchFlag.IN_TEMPLATE : 0) |
      (isHidden ? SearchFlag.NOT_VISIBLE : 0);
    // An alias may already be a plain string. Anything else is looked up and reduced to its shown
    // text.
    const plain = (text: StoredNote["key"] | string) =>
      typeof text === "string" ? text : shownText(texts.textOf(text));
    const aliases = note.aliases.map(({ aliasId, alias }) => ({ aliasId, text: plain(alias) }));
    // The alias rows copy this object, so they share its flags, counts and place in the tree.
    // Hidden names join the aliases here but get no row of their own. In a template the number for
    // `above` is inverted (5 becomes -6), so it changes when a note enters or leaves a template,
    // even if the words above stay the same.
    const own = {
      x: note.x,
      zib: note.id,
      alias: null,
      parent: graph.forest.parent[note.x],
      type: (kind.type || ZibType.DEFAULT_TYPE) as ZibType,
      powerup: kind.representsPowerup || null,
      flags,
      depth: above.depth,
      created: note.created,
      ...countLinksTo(note.x, graph),
      ...recency,
      key: canBeFound(kind) ? texts.textOf(note.key) : "",
      value: texts.textOf(note.value),
      aliases: [...aliases.map(({ text }) => text), ...note.hiddenNames.map(plain)].join("\n") || null,
      above: isInTemplate ? ~above.hash : above.hash,
    };
    // Blank aliases are dropped before numbering, so "Bio", "", "Life" get places 1 and 2.
    return [
      withWords(own, above),
      ...aliases
        .filter(({ text }) => text.trim() !== "")
        .map(({ aliasId, text }, place) =>
          withWords(
            { ...own, x: searchRowNumber(note.x, place + 1), alias: aliasId, key: text, value: "", aliases: text },
            above,
          ),
        ),
    ];
  }

  private below(parent: number): Above {
    const known = this.aboveByParent.get(parent);
    if (known) return known;
    let above = atTop;
    // Relies on the path running from the top down to `parent` itself: each step builds on the one
    // before, and the last is the result. Every step is kept, so siblings and cousins in the batch
    // reuse the shared part.
    for (const each of this.graph.forest.path(parent)) {
      above = this.aboveByParent.get(each) ?? this.extend(above, each);
      this.aboveByParent.set(each, above);
    }
    return above;
  }

  private extend(above: Above, by: number): Above {
    const words = new Set([...above.words, ...wordsHandedDown(this.texts.keyOf(by))]);
    const text = [...words].join(" ");
    const depth = above.depth + 1;
    const isInTemplate = above.isInTemplate || isTemplate(this.graph.kind(by));
    // Depth is added so that the number also changes when a note moves below an ancestor that
    // hands down no new words.
    return { depth, isInTemplate, words, text, hash: hashOf(text) + depth };
  }
}

/**
 * The links from keys and from values are counted separately, so a note in both lists counts twice
 * in `refs`.
 */
export function countLinksTo(x: number, graph: Graph): Pick<StoredRow, "refs" | "tagged"> {
  const count = (type: number) => graph.linkedZibs(x, type).length;
  return {
    refs: count(LinkType.BACK_KEY_REFERENCE) + count(LinkType.BACK_VALUE_REFERENCE),
    tagged: count(LinkType.TAGGED_WITH_THIS),
  };
}

function withWords(row: Omit<StoredRow, "bucket">, above: Above): IndexedRow {
  const title = indexWords(shownText(row.key));
  const others = row.value || row.aliases ? indexWords(`${shownText(row.value)}\n${row.aliases ?? ""}`) : [];
  const own = [...title, ...others];
  // Inherited words alone don't get a row listed: without words of its own it has neither bucket
  // nor words.
  if (own.length === 0) return { ...row, bucket: null, words: "" };
  const isName = isTitled({ TYPE: row.type, IS_DOCUMENT: (row.flags & SearchFlag.DOCUMENT) !== 0 });
  const [first] = title;
  // A titled row whose key gives two words gets three markers: that it is titled, its first word,
  // and the count 2. If only its value or aliases have words, the first marker stands alone.
  const asTitle = isName ? [IS_TITLED, ...(first ? [beginsTitle(first), hasTitleWords(title.size)] : [])] : [];
  const words = [...asTitle, ...own, above.text].join(" ");
  const recency = decayedRecencyCount(row.freq, row.freq_time, Date.now());
  // Use lowers the cost behind the bucket: 4 uses just now take off 1000 · √4 = 2000. The fading
  // is reckoned at the time of building, so a stored bucket doesn't follow it by itself.
  return { ...row, bucket: bucketOf(staticCostOf(row) - 1000 * Math.sqrt(recency)), words };
}

/** The index keeps it: another one would have all notes indexed anew. */
function hashOf(text: string): number {
  let hash = 0;
  // `Math.imul` and `| 0` keep each step a signed 32-bit integer, so long texts wrap around
  // instead of losing digits. "ab" gives 97 · 31 + 98 = 3105.
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  return hash;
}

/** The text of a search portal is its query. */
function canBeFound(kind: ZibKind): boolean {
  return !isSearchPortal(kind);
}
