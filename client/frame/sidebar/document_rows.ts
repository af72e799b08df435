import type { DocumentSidebarData } from "./document_sections.ts";

type SidebarDocument = DocumentSidebarData["sections"][number]["children"][number];

/** A line of the sidebar's lists: a heading or a document. */
export type DocumentRow = { heading: string } | { document: SidebarDocument; depth: number };

const headings: Record<string, string> = { pinned: "Pinned", documents: "Documents" };

/** The lists as they stand under each other. A list without documents has no heading either. */
export function rowsOf(data: DocumentSidebarData | undefined): DocumentRow[] {
  const below = (documents: readonly SidebarDocument[], depth: number): DocumentRow[] =>
    documents.flatMap((document) => [{ document, depth }, ...below(document.children, depth + 1)]);
  return (data?.sections ?? []).flatMap(({ sectionKey, children }) =>
    children.length > 0 ? [{ heading: headings[sectionKey] }, ...below(children, 0)] : [],
  );
}
