import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";

/** Among the notes that people see as such. */
export async function holdsNotes(knowledgeBaseId: string): Promise<boolean> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const notes = graph.getNoteRecords(graph.getDocumentAndTopLevelNumberIds());
  return notes.some((note) => note.is_document || note.is_top_level);
}
