import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { GraphQuestion } from "#client/window/documents/use_graph_answer.ts";

export type NoteSummary = ReturnType<TinyGraph["getNoteRecords"]>[number];

/** Documents, and what else stands at the top level. */
export const noteSummaries: GraphQuestion<NoteSummary[]> = {
  // Times of editing are shown in minutes.
  delayMs: 1000,
  ask: (graph) => graph.getNoteRecords(graph.getDocumentAndTopLevelNumberIds()),
  isConcernedBy: () => true,
  // The row of a removed note has nothing to show.
  isUrgent: ({ isRemoved }) => isRemoved === true,
};

/** Among the notes that the user sees as such. Days that were only named in a text or a table have pages, too. */
export function isListed({ is_daily_doc, is_document, is_empty, is_top_level }: NoteSummary): boolean {
  return (is_document || is_top_level) && !(is_daily_doc && is_empty);
}
