import { getSearchEngine } from "#client/search/search_engine.ts";
import { shownText } from "#client/search/stored_rows.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";

/** The names of notes, each read once, many in one go. The search index has them readable, references included. */
export class GraphTitles {
  /** Empty for notes without a text. */
  readonly nodeTitleCache = new Map<number, string>();
  private queuedTitleFetchIds = new Set<number>();
  private readonly inFlightTitleFetchIds = new Set<number>();

  constructor(
    private readonly knowledgeBaseId: KnowledgeBaseId,
    private readonly onRead: (titles: [id: number, title: string][]) => void,
  ) {}

  /** Reads what isn't known yet. */
  want(ids: Iterable<number>): void {
    for (const id of ids) this.queuedTitleFetchIds.add(id);
    this.flushTitleFetchQueue().catch((error) =>
      console.error("The names of notes in the graph cannot be read", error),
    );
  }

  private async flushTitleFetchQueue(): Promise<void> {
    const isNew = (id: number) => !this.nodeTitleCache.has(id) && !this.inFlightTitleFetchIds.has(id);
    const ids = [...this.queuedTitleFetchIds].filter(isNew);
    this.queuedTitleFetchIds = new Set();
    if (ids.length === 0) return;
    for (const id of ids) this.inFlightTitleFetchIds.add(id);
    try {
      const rows = await (await getSearchEngine(this.knowledgeBaseId)).rowsOf(ids);
      const titles = new Map(ids.map((id) => [id, ""]));
      for (const { x, key } of rows) titles.set(x, shownText(key));
      for (const [id, title] of titles) this.nodeTitleCache.set(id, title);
      this.onRead([...titles]);
    } finally {
      for (const id of ids) this.inFlightTitleFetchIds.delete(id);
    }
  }
}
