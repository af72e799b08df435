import type { DocumentSidebarData } from "./document_sections.ts";

type SidebarDocument = DocumentSidebarData["sections"][number]["children"][number];

/** A line of the sidebar's lists: a heading or a document. */
export type DocumentRow = { heading: string } | { document: SidebarDocument; depth: number };

const headings: Record<string, string> = { pinned: "Pinned", documents: "Documents" };

/** The lists as they stand under each other. Pinned documents stand above only; a list without documents has no heading. */
export function rowsOf(data: DocumentSidebarData | undefined): DocumentRow[] {
  const below = (documents: readonly SidebarDocument[], depth: number): DocumentRow[] =>
    documents.flatMap((document) => [{ document, depth }, ...below(document.children, depth + 1)]);
  const listed = new Set<string>();
  return (data?.sections ?? []).flatMap(({ sectionKey, children }) => {
    const documents = children.filter(({ zibId }) => !listed.has(zibId));
    for (const { zibId } of documents) listed.add(zibId);
    return documents.length > 0 ? [{ heading: headings[sectionKey] }, ...below(documents, 0)] : [];
  });
}
