import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { compareOrderKeys, DEFAULT_ORDER_KEY } from "../core/forest.ts";
import type { Graph } from "../core/graph.ts";
import { type KindTest, ZibMark } from "../core/zib_kinds.ts";
import { KeptSlot } from "../zib_document.ts";
import {
  hasMark,
  hasPowerup,
  isDocument,
  isExplicitFolder,
  isLearningSource,
  isPortal,
  isPowerup,
  isTable,
  isUsedAsTag,
  showsSearchResults,
} from "./kind_tests.ts";
import { nearestAncestor } from "./tree.ts";

/** A document in the sidebar. Only an open folder has children there. */
export interface SidebarEntry {
  zib_number_id: number;
  children: SidebarEntry[];
  toggled_open: boolean;
  zib_type: number;
  parent_document_number_id: number;
  sidebar_sort_index: string | undefined;
  is_folder: boolean;
  is_explicit_folder: boolean;
  is_table_view: boolean;
  is_finished: boolean;
}

export interface SidebarSection {
  section_key: "pinned" | "documents";
  children: SidebarEntry[];
  /** The documents at the top of the section, and all that it lists. */
  main_documents_length: number;
  documents_length: number;
}

const isPinned: KindTest = (kind) => isDocument(kind) && kind.slotValues[KeptSlot.DOCUMENT_STATUS] === "Pinned";

export function isFolder(graph: Graph, zib: number): boolean {
  const kind = graph.kind(zib);
  if (hasPowerup(kind, BuiltInPowerupCode.UploadedFile)) return false;
  return isExplicitFolder(kind) || graph.forest.unorderedChildren(zib).some((child) => isDocument(graph.kind(child)));
}

/** Pinned documents, then the documents at the top level with what lies in open folders. */
export function documentSidebar(graph: Graph): SidebarSection[] {
  const section = (section_key: SidebarSection["section_key"], documents: readonly number[]): SidebarSection => {
    const children = documents.map((document) => sidebarEntry(graph, document, new Set()));
    const count = (entries: SidebarEntry[]): number =>
      entries.reduce((sum, entry) => sum + 1 + count(entry.children), 0);
    return { section_key, children, main_documents_length: children.length, documents_length: count(children) };
  };
  return [section("pinned", graph.zibsOfKind(isPinned)), section("documents", topLevelDocuments(graph))];
}

export function topLevelDocuments(graph: Graph): number[] {
  const key = (zib: number) => graph.forest.orderKeyOf(zib) ?? DEFAULT_ORDER_KEY;
  return graph
    .zibsOfKind(isDocument)
    .filter((zib) => graph.forest.parent[zib] === 0)
    .sort(
      (one, other) =>
        compareOrderKeys(key(one), key(other)) ||
        graph.createdMinutes[one]! - graph.createdMinutes[other]! ||
        one - other,
    );
}

/** `above`: documents that were each moved into the other, on two devices, would list each other without end. */
function sidebarEntry(graph: Graph, zib: number, above: ReadonlySet<number>): SidebarEntry {
  const kind = graph.kind(zib);
  const path = new Set([...above, zib]);
  const isOpen = hasMark(kind, ZibMark.FOLDER_OPEN);
  const documentsBelow = isOpen
    ? graph.forest.orderedChildren(zib).filter((child) => isDocument(graph.kind(child)) && !path.has(child))
    : [];
  return {
    zib_number_id: zib,
    children: documentsBelow.map((child) => sidebarEntry(graph, child, path)),
    toggled_open: isOpen,
    zib_type: kind.type,
    parent_document_number_id: nearestAncestor(graph, zib, (ancestor) => isDocument(graph.kind(ancestor))),
    sidebar_sort_index: graph.forest.orderKeyOf(zib),
    is_folder: isFolder(graph, zib),
    is_explicit_folder: isExplicitFolder(kind),
    is_table_view: isTable(kind),
    is_finished: kind.slotValues[KeptSlot.DOCUMENT_STATUS] === "Finished",
  };
}

/** The documents in which something was written between two times in minutes, both included. */
export function documentsEditedBetween(graph: Graph, start: number, end: number): number[] {
  const pages = pagesOf(graph);
  const documents = new Set<number>();
  for (let zib = 1; zib <= graph.zibs.last; zib++) {
    const updated = graph.updatedMinutes[zib]!;
    if (updated < start || updated > end || !graph.zibs.isPresent(zib)) continue;
    if (isDocument(graph.kind(pages[zib]!))) documents.add(pages[zib]!);
  }
  return [...documents];
}

/** When each Zib was last written to, in minutes by number id. What is written in a document counts for it. */
export function lastEdits(graph: Graph): Uint32Array {
  const pages = pagesOf(graph);
  const latest = graph.updatedMinutes.slice();
  // They are written to when somebody only looks at them.
  const areResults = graph.kinds.select(showsSearchResults);
  for (let zib = 1; zib <= graph.zibs.last; zib++) {
    if (areResults[graph.kindOf[zib]!] === 1) continue;
    const page = pages[zib]!;
    if (graph.updatedMinutes[zib]! > latest[page]!) latest[page] = graph.updatedMinutes[zib]!;
  }
  return latest;
}

/** For every Zib the document that it lies in, itself included, or the Zib at the top where there is none. */
function pagesOf(graph: Graph): Uint32Array {
  const { parent } = graph.forest;
  const isPage = graph.kinds.select(isDocument);
  const pages = new Uint32Array(graph.zibs.last + 1);
  for (let zib = 1; zib <= graph.zibs.last; zib++) {
    let page = zib;
    while (pages[page] === 0) {
      // Also ends the way where parents form a ring.
      pages[page] = page;
      if (isPage[graph.kindOf[page]!] === 1 || parent[page] === 0) break;
      page = parent[page]!;
    }
    for (let passed = zib; passed !== page; passed = parent[passed]!) pages[passed] = pages[page]!;
  }
  return pages;
}

/** What lists of notes show and filter by. Lines inside documents are no notes. */
export interface NoteRecord {
  number_id: number;
  /** In milliseconds, to the minute. */
  created_at_estimate: number;
  updated_at_estimate: number;
  is_daily_doc: boolean;
  is_folder: boolean;
  is_document: boolean;
  is_concept: boolean;
  is_pdf: boolean;
  is_audio_recording: boolean;
  is_video: boolean;
  is_link: boolean;
  is_top_level: boolean;
  is_empty: boolean;
  is_tag: boolean;
  is_pinned: boolean;
}

const isNoteAnywhere: KindTest = (kind) =>
  isDocument(kind) || isUsedAsTag(kind) || isLearningSource(kind) || kind.type === ZibType.CONCEPT;
const isNoteAtTop: KindTest = (kind) => !isPortal(kind) && !hasMark(kind, ZibMark.NOT_SHOWN_IN_EDITOR);

export function allNotes(graph: Graph): number[] {
  const anywhere = graph.kinds.select(isNoteAnywhere);
  const atTop = graph.kinds.select(isNoteAtTop);
  const notes: number[] = [];
  for (let zib = 1; zib <= graph.zibs.last; zib++) {
    const kind = graph.kindOf[zib]!;
    const isNote = anywhere[kind] === 1 || (graph.forest.parent[zib] === 0 && atTop[kind] === 1);
    if (isNote && graph.zibs.isPresent(zib)) notes.push(zib);
  }
  return notes;
}

/** What a list of documents holds: also what lies at the top without being one. */
export function documentsAndTopLevel(graph: Graph): number[] {
  const documents = graph.kinds.select(isDocument);
  const powerups = graph.kinds.select(isPowerup);
  return allNotes(graph).filter((zib) => {
    const kind = graph.kindOf[zib]!;
    return powerups[kind] !== 1 && (graph.forest.parent[zib] === 0 || documents[kind] === 1);
  });
}

/** The page of a day has such a line as soon as somebody has opened it. */
function isBlank(graph: Graph, line: number): boolean {
  const { marks, powerups, type } = graph.kind(line);
  const isPlain = type === ZibType.DEFAULT_TYPE && powerups.length === 0;
  return isPlain && marks === ZibMark.EMPTY && !graph.forest.hasChildren(line);
}

export function noteRecord(graph: Graph, zib: number, editedMinutes: ArrayLike<number>): NoteRecord {
  const kind = graph.kind(zib);
  const has = (code: string) => hasPowerup(kind, code);
  const isDay = has(BuiltInPowerupCode.DailyDocument);
  return {
    number_id: zib,
    created_at_estimate: graph.createdMinutes[zib]! * 60_000,
    updated_at_estimate: editedMinutes[zib]! * 60_000,
    is_daily_doc: isDay,
    is_folder: isFolder(graph, zib),
    is_document: isDocument(kind),
    is_concept: kind.type === ZibType.CONCEPT,
    is_pdf: has(BuiltInPowerupCode.UploadedFile),
    is_audio_recording: has(BuiltInPowerupCode.AudioRecording),
    is_video: has(BuiltInPowerupCode.Video),
    is_link: has(BuiltInPowerupCode.Link),
    is_top_level: graph.forest.parent[zib] === 0,
    // The title of a day's page is nothing that somebody has written.
    is_empty: (isDay || hasMark(kind, ZibMark.EMPTY)) && !graph.forest.someChild(zib, (line) => !isBlank(graph, line)),
    is_tag: isUsedAsTag(kind),
    is_pinned: isPinned(kind),
  };
}

/** Zibs whose parent is not here, plain lines that hang under a portal, and one Zib of each circle of parents. */
export function orphans(graph: Graph): number[] {
  const found = circlesOfParents(graph);
  for (let zib = 1; zib <= graph.zibs.last; zib++) {
    const parent = graph.forest.parent[zib]!;
    if (parent === 0 || !graph.zibs.isPresent(zib)) continue;
    if (!graph.zibs.isPresent(parent)) found.push(zib);
    else if (isPortal(graph.kind(parent)) && mayNotStandInPortal(graph, zib)) found.push(zib);
  }
  return found;
}

/** Two devices can move Zibs below each other at the same time. */
function circlesOfParents(graph: Graph): number[] {
  const found: number[] = [];
  /** From which Zib the way up has led here first. */
  const metFrom = new Uint32Array(graph.zibs.last + 1);
  for (let start = 1; start <= graph.zibs.last; start++) {
    let zib = start;
    for (; zib !== 0 && metFrom[zib] === 0; zib = graph.forest.parent[zib] ?? 0) metFrom[zib] = start;
    if (zib !== 0 && metFrom[zib] === start) found.push(zib);
  }
  return found;
}

function mayNotStandInPortal(graph: Graph, zib: number): boolean {
  const kind = graph.kind(zib);
  // The tag of a table may live inside the table.
  return !isPortal(kind) && !isUsedAsTag(kind) && !hasMark(kind, ZibMark.POWERUP_PROPERTY | ZibMark.TRANSIENT_PORTAL);
}
