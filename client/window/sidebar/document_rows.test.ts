/*
 * Checks which rows rowsOf lists and where dropPlaceAt lets a dragged document land. The sidebar
 * helper turns an indented outline into the pinned and the full section, and most cases share the
 * rows of one outline. Positions count in these: 0 Pinned, 1 list*, 2 Documents, 3 biology, 4
 * cells, 5 genes, 6 history.
 */
import { expect, test } from "vitest";
import { dropPlaceAt, rowsOf, type SidebarDocument } from "./document_rows.ts";
import type { DocumentSidebarData } from "./document_sections.ts";

/** Documents by indentation; a pinned one ends in "*". */
function sidebar(outline: string): DocumentSidebarData {
  const path: { indent: number; document: SidebarDocument }[] = [];
  const top: SidebarDocument[] = [];
  const all: SidebarDocument[] = [];
  for (const line of outline.split("\n").filter((text) => text.trim())) {
    const indent = line.search(/\S/);
    // Takes off whatever is as deep as this line or deeper, so that the last entry left is its
    // parent. At "genes" this removes "cells" and leaves "biology".
    while (path.length > 0 && path.at(-1)!.indent >= indent) path.pop();
    const parent = path.at(-1)?.document;
    const document = {
      zibId: line.trim(),
      children: [],
      parentDocumentId: parent?.zibId,
    } as unknown as SidebarDocument;
    (parent?.children ?? top).push(document);
    all.push(document);
    path.push({ indent, document });
  }
  // Pinned entries are copies without children, while the originals stay in the tree under the
  // same id. That lets the first test see that rowsOf does not list "list*" twice.
  const pinned = all.filter(({ zibId }) => zibId.endsWith("*")).map((document) => ({ ...document, children: [] }));
  const section = (sectionKey: string, children: SidebarDocument[]) => ({ sectionKey, children });
  return { sections: [section("pinned", pinned), section("documents", top)], documentIds: [] } as any;
}

const rows = rowsOf(
  sidebar(`
    list*
    biology
      cells
      genes
    history
  `),
);

test("pinned documents stand above only", () => {
  const texts = rows.map((row) => ("heading" in row ? row.heading : "  ".repeat(row.depth) + row.document.zibId));
  expect(texts).toEqual(["Pinned", "list*", "Documents", "biology", "  cells", "  genes", "history"]);
});

test("finished documents stand apart where people want that, and what is dropped above them stays above", () => {
  const data = sidebar("a\nb\nc\nd");
  for (const document of data.sections[1]!.children) document.isFinished = "bd".includes(document.zibId);
  const apart = rowsOf(data, "draft_finished_pinned");
  const texts = apart.map((row) => ("heading" in row ? row.heading : row.document.zibId));
  expect(texts).toEqual(["Drafts", "a", "c", "Finished", "b", "d"]);
  // Row 2 is "c", and 2.9 is its lower edge. The rows behind it are a heading and finished
  // documents, which count as pinned, so there is nothing to land before and "a" goes to the end.
  expect(dropPlaceAt(apart, "a", 2.9)).toMatchObject({ beforeId: undefined, isInto: false });
  expect(dropPlaceAt(apart, "a", 4.5)).toBeUndefined();
});

// The fraction chooses the case: up to 0.3 is before the row, the middle is into it, and the rest
// is behind it. At 3.9 that is behind "biology", which has children, so the place is before its
// first one. Position 9 is held to the last row, 6, and counts as behind it.
test.each<[name: string, dragged: string, position: number, place: string | undefined]>([
  ["before the first", "history", 3.1, "top before biology"],
  ["into a folder", "history", 3.5, "biology before cells"],
  ["under an open folder", "history", 3.9, "biology before cells"],
  ["between two in a folder", "history", 4.9, "biology before genes"],
  ["after the last in a folder", "history", 5.9, "biology at the end"],
  ["into a plain document", "cells", 6.5, "history at the end"],
  ["at the very end", "cells", 9, "top at the end"],
  ["into itself", "biology", 3.5, undefined],
  ["into what it holds", "biology", 5.5, undefined],
  ["among the pinned ones", "history", 1.5, undefined],
  ["on a heading", "history", 2.5, undefined],
])("a document dropped %s", (_, dragged, position, expected) => {
  const place = dropPlaceAt(rows, dragged, position);
  const text = place && `${place.folderId ?? "top"} ${place.beforeId ? `before ${place.beforeId}` : "at the end"}`;
  expect(text).toBe(expected);
});
