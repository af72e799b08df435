import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { getSearchEngine } from "#client/search/search_engine.ts";
import { shownText } from "#client/search/stored_rows.ts";

/** The names of notes, each read once, many in one go. The search index has them readable, references included. */
export class GraphTitles {
  /** Empty for notes without a text. */
  readonly nodeTitleCache = new Map<number, string>();
  private queuedTitleFetchIds = new Set<number>();
  private readonly inFlightTitleFetchIds = new Set<number>();

  constructor(
    private readonly knowledgeBaseId: string,
    private readonly onRead: (titles: [id: number, title: string][]) => void,
  ) {}

  /** Reads what isn't known yet. */
  want(ids: Iterable<number>): void {
    for (const id of ids) this.queuedTitleFetchIds.add(id);
    this.flushTitleFetchQueue().catch((error) =>
      console.error("The names of notes in the graph cannot be read", error),
    );
  }

  /** The index is a moment behind what has just been written. */
  async renew(ids: number[]): Promise<void> {
    const known = ids.filter((id) => this.nodeTitleCache.has(id));
    const titles = await this.readNotes(known);
    for (const [id, title] of titles) this.nodeTitleCache.set(id, title);
    if (titles.length > 0) this.onRead(titles);
  }

  private async flushTitleFetchQueue(): Promise<void> {
    const isNew = (id: number) => !this.nodeTitleCache.has(id) && !this.inFlightTitleFetchIds.has(id);
    const ids = [...this.queuedTitleFetchIds].filter(isNew);
    this.queuedTitleFetchIds = new Set();
    if (ids.length === 0) return;
    for (const id of ids) this.inFlightTitleFetchIds.add(id);
    try {
      const rows = await (await getSearchEngine(this.knowledgeBaseId)).rowsOf(ids);
      const titles = new Map(rows.map(({ x, key }) => [x, shownText(key)]));
      const missing = ids.filter((id) => !titles.has(id));
      for (const [id, title] of await this.readNotes(missing)) titles.set(id, title);
      for (const [id, title] of titles) this.nodeTitleCache.set(id, title);
      this.onRead([...titles]);
    } finally {
      for (const id of ids) this.inFlightTitleFetchIds.delete(id);
    }
  }

  /** What the index does not hold yet, as after an import. */
  private async readNotes(ids: number[]): Promise<[id: number, title: string][]> {
    if (ids.length === 0) return [];
    const { zibIdToNumberIdMapper } = await getTinyGraphAsync(this.knowledgeBaseId);
    const zibIds = await zibIdToNumberIdMapper.getPresentStringIdsAsync(ids, "names in the graph");
    const zibs = await getZibCollection(this.knowledgeBaseId).findManyAsync(zibIds.filter((id) => id !== undefined));
    const namesById = new Map(zibs.map((zib) => [zib._id, zib.getKeyAsString()]));
    return ids.map((id, index) => [id, namesById.get(zibIds[index] ?? "") ?? ""]);
  }
}
