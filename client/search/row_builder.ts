import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { type ZibKind, ZibMark } from "#client/storage/tinygraph/core/zib_kinds.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { isFolder } from "#client/storage/tinygraph/queries/documents.ts";
import {
  hasMark,
  hasPowerup,
  isDocument,
  isSearchPortal,
  isTemplate,
} from "#client/storage/tinygraph/queries/kind_tests.ts";
import { isPowerupProperty } from "#client/storage/tinygraph/queries/tree.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { beginsTitle, IS_TITLED, isAbove } from "./candidate_lists.ts";
import type { NoteTexts, StoredNote } from "./note_texts.ts";
import { decayedRecencyCount, isTitled } from "./ranking.ts";
import { bucketOf, searchRowNumber } from "./search_tables.ts";
import { indexWords } from "./search_words.ts";
import { SearchFlag, type StoredRow, shownText, staticCostOf } from "./stored_rows.ts";

/** A row, and the words under which the index lists it. */
export interface IndexedRow extends StoredRow {
  words: string;
}

export type Recency = Pick<StoredRow, "freq" | "freq_time">;

/** More of an ancestor's text would only repeat it below, in thousands of notes. */
const LONGEST_NAME_ABOVE = 200;

/** The rows of a note: its own, and one for each alias. The tree is read from the graph, the texts from `texts`. */
export function rowsOfNote(note: StoredNote, { graph }: TinyGraph, texts: NoteTexts, recency: Recency): IndexedRow[] {
  const path = graph.forest.path(note.x).slice(0, -1);
  const kind = graph.kind(note.x);
  const isHidden = hasMark(kind, ZibMark.NOT_SHOWN_IN_EDITOR) || isPowerupProperty(graph, note.x);
  const isInTemplate = [...path, note.x].some((each) => isTemplate(graph.kind(each)));
  const flags =
    (isDocument(kind) ? SearchFlag.DOCUMENT : 0) |
    (isFolder(graph, note.x) ? SearchFlag.FOLDER : 0) |
    (hasPowerup(kind, BuiltInPowerupCode.Website) ? SearchFlag.WEBSITE : 0) |
    (hasPowerup(kind, BuiltInPowerupCode.Link) ? SearchFlag.WEBSITE_LINK : 0) |
    (isInTemplate ? SearchFlag.IN_TEMPLATE : 0) |
    (isHidden ? SearchFlag.NOT_VISIBLE : 0);
  const numLinks = (...types: number[]) => types.reduce((sum, type) => sum + graph.linkedZibs(note.x, type).length, 0);
  const plain = (text: StoredNote["key"] | string) => (typeof text === "string" ? text : shownText(texts.textOf(text)));
  const aliases = note.aliases.map(({ aliasId, alias }) => ({ aliasId, text: plain(alias) }));
  const wordsAbove = path.flatMap((each) => [...indexWords(shownText(texts.keyOf(each)).slice(0, LONGEST_NAME_ABOVE))]);
  const own = {
    x: note.x,
    zib: note.id,
    alias: null,
    parent: graph.forest.parent[note.x],
    type: (kind.type || ZibType.DEFAULT_TYPE) as ZibType,
    powerup: kind.representsPowerup || null,
    flags,
    depth: path.length,
    created: note.created,
    refs: numLinks(LinkType.BACK_KEY_REFERENCE, LinkType.BACK_VALUE_REFERENCE),
    tagged: numLinks(LinkType.TAGGED_WITH_THIS),
    ...recency,
    key: canBeFound(kind) ? texts.textOf(note.key) : "",
    value: texts.textOf(note.value),
    aliases: [...aliases.map(({ text }) => text), ...note.hiddenNames.map(plain)].join("\n") || null,
    above: hashOf([isInTemplate, path.length, ...wordsAbove].join(" ")),
  };
  return [
    withWords(own, wordsAbove),
    ...aliases
      .filter(({ text }) => text.trim() !== "")
      .map(({ aliasId, text }, place) =>
        withWords(
          { ...own, x: searchRowNumber(note.x, place + 1), alias: aliasId, key: text, value: "", aliases: text },
          wordsAbove,
        ),
      ),
  ];
}

function withWords(row: Omit<StoredRow, "bucket">, wordsAbove: readonly string[]): IndexedRow {
  const title = indexWords(shownText(row.key));
  const own = [...title, ...indexWords(`${shownText(row.value)}\n${row.aliases ?? ""}`)];
  if (own.length === 0) return { ...row, bucket: null, words: "" };
  const isName = isTitled({ TYPE: row.type, IS_DOCUMENT: (row.flags & SearchFlag.DOCUMENT) !== 0 });
  const [first] = title;
  const asTitle = isName ? [IS_TITLED, ...(first ? [beginsTitle(first)] : [])] : [];
  const words = new Set([...asTitle, ...own, ...wordsAbove.map(isAbove)]);
  const recency = decayedRecencyCount(row.freq, row.freq_time, Date.now());
  return { ...row, bucket: bucketOf(staticCostOf(row) - 1000 * Math.sqrt(recency)), words: [...words].join(" ") };
}

function hashOf(text: string): number {
  let hash = 0;
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  return hash;
}

/** The text of a search portal is its query. */
function canBeFound(kind: ZibKind): boolean {
  return !isSearchPortal(kind);
}
