import type { NoteSummary } from "#client/import_export/backup/listed_notes.ts";
import type { GraphQuestion } from "#client/window/documents/use_graph_answer.ts";

/** Documents, and what else stands at the top level. */
export const noteSummaries: GraphQuestion<NoteSummary[]> = {
  // Times of editing are shown in minutes.
  delayMs: 1000,
  ask: (graph) => graph.getNoteRecords(graph.getDocumentAndTopLevelNumberIds()),
  isConcernedBy: () => true,
  // The row of a removed note has nothing to show.
  isUrgent: ({ isRemoved }) => isRemoved === true,
};
