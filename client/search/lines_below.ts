/*
 * Lists what can be seen below a note by combining two sources. The graph gives the numbers of the
 * lines, the portals that show them and their links; the index gives texts, ids and the path
 * above. Numbers are gathered first, so that rows can be fetched in two batches, one for the lines
 * and one for what they link to.
 */
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { isPortal } from "#client/storage/tinygraph/queries/kind_tests.ts";
import { PortalContext } from "#client/storage/tinygraph/queries/portal_context.ts";
import { descendantsInOrder } from "#client/storage/tinygraph/queries/tree.ts";
import { getSearchEngine } from "./search_engine.ts";
import { SearchFlag, type StoredRow, shownText } from "./stored_rows.ts";

export interface LineBelow {
  zibId: string;
  /** Key and value. */
  text: string;
  tagIds: readonly string[];
  referenceIds: readonly string[];
  /** What shows the line there: a portal for one that lives elsewhere, else the line itself. */
  shownById: string;
  /** The notes that this stands in, the top one first. */
  aboveIds: readonly string[];
}

/** Every line below a note and in the portals there, as the index has it: none of them is loaded. */
export async function readLinesBelow(zibId: string, knowledgeBaseId = currentKnowledgeBaseId()): Promise<LineBelow[]> {
  const [engine, { graph, zibIdToNumberIdMapper }] = await Promise.all([
    getSearchEngine(knowledgeBaseId),
    getTinyGraphAsync(knowledgeBaseId),
  ]);
  const root = await zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId);
  if (root === undefined) return [];
  // A line that stands below the note is shown by itself, and keeps that entry even if a portal
  // there shows it too.
  const shownBy = new Map(descendantsInOrder(graph, root).map((line) => [line, line]));
  // The keys are copied before the loop adds to the map, so a portal met only inside another
  // portal is not opened. A line in two portals counts for the first.
  for (const portal of [...shownBy.keys()].filter((line) => isPortal(graph.kind(line)))) {
    for (const line of new PortalContext(graph, portal).inView()) if (!shownBy.has(line)) shownBy.set(line, portal);
  }
  const hits = await engine.rowsOf([...shownBy.keys()]);
  const reader = await engine.readerOf(hits);
  const rowsByNumber = new Map(hits.map((row) => [row.x, row]));

  const linksOf = ({ x }: StoredRow, ...types: number[]) => types.flatMap((type) => graph.linkedZibs(x, type));
  const tagsOf = (row: StoredRow) => linksOf(row, LinkType.TAG);
  const referencesOf = (row: StoredRow) => linksOf(row, LinkType.KEY_REFERENCE, LinkType.VALUE_REFERENCE);
  const linked = await engine.rowsOf([...new Set(hits.flatMap((row) => [...tagsOf(row), ...referencesOf(row)]))]);
  const idsByNumber = new Map(linked.map((row) => [row.x, row.zib]));
  // A note referred to in both key and value is named once; one without a row in the index is
  // dropped.
  const idsOf = (numbers: readonly number[]) => [...new Set(numbers)].flatMap((x) => idsByNumber.get(x) ?? []);

  return hits.flatMap((row) => {
    // The path starts from what shows the line, not from its home: a line of Elsewhere seen
    // through a portal in Document gets [Document]. Without a row for the portal, the line is left
    // out.
    const shown = rowsByNumber.get(shownBy.get(row.x)!);
    if (!shown || row.flags & SearchFlag.NOT_VISIBLE) return [];
    return {
      zibId: row.zib,
      text: shownText(`${row.key} ${row.value}`),
      tagIds: idsOf(tagsOf(row)),
      referenceIds: idsOf(referencesOf(row)),
      shownById: shown.zib,
      aboveIds: reader.below(shown.parent).path.map((above) => above.zibId),
    };
  });
}
