import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";

const notes = () => getZibCollection(CURRENT_KNOWLEDGE_BASE);

/** For people who look into a window from its console. */
export function defineConsoleGlobals(): void {
  Object.assign(globalThis, {
    Zib: getZibCollection,
    q: (id: string) => notes().findOne(id),
    qa: (id: string) => notes().findOneAsync(id),
    graph: getTinygraphForCurrentKB,
    panes,
    tabs,
  });
}
