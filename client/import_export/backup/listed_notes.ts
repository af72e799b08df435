import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";

export type NoteSummary = ReturnType<TinyGraph["getNoteRecords"]>[number];

/** Among the notes that people see as such. Days that were only looked at, or named in a text or a table, have pages, too. */
export function isListed({ is_daily_doc, is_document, is_empty, is_top_level }: NoteSummary): boolean {
  return (is_document || is_top_level) && !(is_daily_doc && is_empty);
}

export async function holdsNotes(knowledgeBaseId: string): Promise<boolean> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  return graph.getNoteRecords(graph.getDocumentAndTopLevelNumberIds()).some(isListed);
}
