import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { descendantsInOrder } from "#client/storage/tinygraph/queries/tree.ts";
import { getSearchEngine } from "./search_engine.ts";
import { SearchInfoReader, shownText } from "./stored_rows.ts";

export interface LineBelow {
  zibId: string;
  /** Key and value. */
  text: string;
  /** The notes that it stands in, the top one first. */
  aboveIds: readonly string[];
}

/** Every note with a text below another one, as the index has it: none of them is loaded. */
export async function readLinesBelow(zibId: string, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): Promise<LineBelow[]> {
  const [engine, graph] = await Promise.all([getSearchEngine(knowledgeBaseId), getTinyGraphAsync(knowledgeBaseId)]);
  const number = await graph.zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId);
  if (number === undefined) return [];
  const numbers = descendantsInOrder(graph.graph, number);
  const { hits, rows } = await engine.bestRows(numbers.length, numbers);
  const reader = new SearchInfoReader(rows);
  return hits.map((row) => ({
    zibId: row.zib,
    text: shownText(`${row.key} ${row.value}`),
    aboveIds: reader.below(row.parent).path.map((above) => above.zibId),
  }));
}
