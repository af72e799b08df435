import type { DocumentSidebarData } from "./document_sections.ts";

export type SidebarDocument = DocumentSidebarData["sections"][number]["children"][number];

export interface ListedDocument {
  document: SidebarDocument;
  depth: number;
  /** Pinned documents stand in the order in which they are found, and finished ones where they were. Nothing is moved there. */
  isPinned: boolean;
}

/** A line of the sidebar's lists: a heading or a document. */
export type DocumentRow = { heading: string; isPinned: boolean } | ListedDocument;

export type SidebarConfiguration = "pinned_and_unpinned" | "only_pinned" | "draft_finished_pinned";

/** The lists as they stand under each other. Pinned documents stand above only; a list without documents has no heading. */
export function rowsOf(
  data: DocumentSidebarData | undefined,
  configuration: SidebarConfiguration = "pinned_and_unpinned",
): DocumentRow[] {
  const [pinned = [], all = []] = (data?.sections ?? []).map(({ children }) => children);
  const above = rowsUnder("Pinned", pinned, true);
  if (configuration === "only_pinned") return above;
  const pinnedIds = new Set(pinned.map(({ zibId }) => zibId));
  const others = all.filter(({ zibId }) => !pinnedIds.has(zibId));
  if (configuration === "pinned_and_unpinned") return [...above, ...rowsUnder("Documents", others)];
  const ofStatus = (isFinished: boolean) => others.filter((document) => !!document.isFinished === isFinished);
  return [...above, ...rowsUnder("Drafts", ofStatus(false)), ...rowsUnder("Finished", ofStatus(true), true)];
}

function rowsUnder(heading: string, documents: readonly SidebarDocument[], isPinned = false): DocumentRow[] {
  return documents.length > 0 ? [{ heading, isPinned }, ...rowsBelow(documents, 0, isPinned)] : [];
}

function rowsBelow(documents: readonly SidebarDocument[], depth: number, isPinned: boolean): ListedDocument[] {
  return documents.flatMap((document) => [
    { document, depth, isPinned },
    ...rowsBelow(document.children, depth + 1, isPinned),
  ]);
}

/** Where a dragged document would land. */
export interface DropPlace {
  /** The document that it becomes a part of; none at the top level. */
  folderId?: string;
  /** The document before which it lands; none for the end. */
  beforeId?: string;
  /** The row that is marked: as a whole for a folder, else at its upper edge. */
  row: number;
  isInto: boolean;
  depth: number;
}

/** How much of a row at its edges stands for the place between two rows. */
const EDGE = 0.3;

/** `position` counts in rows from the top: 2.5 is the middle of the third. Nothing where it cannot land. */
export function dropPlaceAt(rows: readonly DocumentRow[], draggedId: string, position: number): DropPlace | undefined {
  const index = Math.min(Math.max(0, Math.floor(position)), rows.length - 1);
  const row = rows[index];
  if (!row || "heading" in row || row.isPinned || isInside(rows, index, draggedId)) return undefined;
  const part = position - index;
  const { document, depth } = row;
  if (part > EDGE && part < 1 - EDGE) {
    return { folderId: document.zibId, beforeId: firstBelow(document, draggedId), row: index, isInto: true, depth };
  }
  const isBelow = part >= 1 - EDGE;
  if (isBelow && document.children.length > 0) {
    const beforeId = firstBelow(document, draggedId);
    return { folderId: document.zibId, beforeId, row: index + 1, isInto: false, depth: depth + 1 };
  }
  const folderId = document.parentDocumentId;
  if (!isBelow) return { folderId, beforeId: document.zibId, row: index, isInto: false, depth };
  const next = rows.slice(index + 1).find((other) => !("heading" in other || other.isPinned) && other.depth <= depth) as
    | ListedDocument
    | undefined;
  const beforeId = next?.depth === depth ? next.document.zibId : undefined;
  return { folderId, beforeId, row: index + 1, isInto: false, depth };
}

/** Where a document stands after changing places with the one before it in its folder, or the one behind it. */
export function placeBeside(rows: readonly DocumentRow[], index: number, step: -1 | 1): DropPlace | undefined {
  const row = rows[index];
  if ("heading" in row || row.isPinned) return undefined;
  const folderId = row.document.parentDocumentId;
  const siblings = rows.flatMap((other) =>
    "heading" in other || other.isPinned || other.document.parentDocumentId !== folderId ? [] : other.document.zibId,
  );
  const at = siblings.indexOf(row.document.zibId);
  if (siblings[at + step] === undefined) return undefined;
  return { folderId, beforeId: siblings[step < 0 ? at - 1 : at + 2], row: index, isInto: false, depth: row.depth };
}

function firstBelow(folder: SidebarDocument, draggedId: string): string | undefined {
  return folder.children.find(({ zibId }) => zibId !== draggedId)?.zibId;
}

/** A document cannot become a part of itself. */
function isInside(rows: readonly DocumentRow[], index: number, draggedId: string): boolean {
  let depth = Number.POSITIVE_INFINITY;
  for (let i = index; i >= 0; i--) {
    const row = rows[i];
    if ("heading" in row) return false;
    if (row.depth >= depth) continue;
    if (row.document.zibId === draggedId) return true;
    depth = row.depth;
  }
  return false;
}
