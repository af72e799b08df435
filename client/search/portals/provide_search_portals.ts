import { searchEngine } from "#client/model/search_portals/needs.ts";
import { isSearchPortalQueryWatched } from "#client/model/search_portals/watching.ts";
import { askGraph } from "#client/model/zib/zib_lookup.ts";
import { isWorker } from "#client/storage/locks/storage_mode.ts";
import { provide } from "#libs/shared/service.ts";
import { mayBeListed } from "./listed_notes.ts";

const load = () => import("./portal_engine.ts");

/** Queries and search portals, which load with the first of them. */
export function provideSearchPortals(): void {
  provide(searchEngine, {
    findMatches: async (query, portal) => (await load()).queryAnswers.findMatches(query, portal),
    matches: async (zib, query) => (await load()).queryAnswers.matches(zib, query),
    search: async (text, options) => (await load()).queryAnswers.search(text, options),
    mayBeShown: (zib, portal) => askGraph(zib, true, (graph, id) => mayBeListed(graph, id, portal)),
    async run(portal, options) {
      // What the heavy worker imports gets its rows in the first window that shows it.
      const isWanted = options.forceRun || isSearchPortalQueryWatched(portal);
      if (isWanted && !isWorker) await (await load()).runPortal(portal, options);
    },
  });
}
