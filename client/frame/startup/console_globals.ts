/*
 * Puts helpers on the global object for use in the console: lookups, search, checks and repairs of
 * the graph, the panes and tabs, and one function for each listed upgrade. Several modules are
 * imported only when their helper is called. The list of upgrade names drives both the globals and
 * their types.
 */
import { parkOrphans } from "#client/model/repairs/orphans.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { rebuildTinyGraph, recreateTinyGraph } from "#client/storage/tinygraph/graph_rebuild.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";

const notes = () => getZibCollection(CURRENT_KNOWLEDGE_BASE);

/** For people who look into a window from its console. */
export function defineConsoleGlobals(): void {
  // The upgrade list and upgradeByHand are constants further down, so this may run only after the
  // whole module has been evaluated; a call before that would throw.
  Object.assign(globalThis, {
    Zib: getZibCollection,
    q: (id: string) => notes().findOne(id),
    qa: (id: string) => notes().findOneAsync(id),
    graph: getTinygraphForCurrentKB,
    isTinyGraphLoaded: (knowledgeBaseId?: string) => getTinygraphForCurrentKB(knowledgeBaseId).hasLoaded.triggered,
    async checkTinyGraph() {
      toast.info("Checking in progress...");
      return (await import("#client/storage/tinygraph/check_graph.ts")).checkTinyGraph();
    },
    checkOrphansInBackground: () => parkOrphans(currentKnowledgeBaseId()),
    // Fills in the reason and the knowledge base at the time of the call, while rebuildTinyGraph
    // goes in as it is and takes its own arguments.
    recreateTinyGraph: () => recreateTinyGraph("console", currentKnowledgeBaseId()),
    rebuildTinyGraph,
    // The parameters come from a type-only import, which loads nothing until the helper runs.
    async search(...query: Parameters<typeof import("#client/search/search.ts").search>) {
      return (await import("#client/search/search.ts")).search(...query);
    },
    panes,
    tabs,
    ...Object.fromEntries(upgrades.map((name) => [name, upgradeByHand(name)])),
  });
}

/**
 * The literal types let the compiler check each name against upgradesByHand.
 */
const upgrades = [
  "dailyDocTimestampMigration",
  "dontShowAutomaticSearchPortals",
  "editLaterCreationDate",
  "fixDuplicateDrawingItems",
  "mergeDupeUserDataItems",
  "migrateAutoTemplateToNewSystem",
  "migrateClozeHintsPlugin",
  "migrateHiddenColumnsToBeASearchPortalProperty",
  "migrateOldTagListsToFlatListsAndTemplates",
  "migrateOldTemplatesToTags",
  "migrateRepetitionDateStringsToEpoch",
  "migrateTemplates",
  "migrateToAnkiSM2",
  "multipleChoiceCardsMigration",
  "pdfPageMigration",
  "removeClozeHintsPowerup",
  "removeExamDates",
  "setCardMasteryLevelMigration",
] as const;

/** For the knowledge base in the window, or another one. */
const upgradeByHand =
  (name: (typeof upgrades)[number]) =>
  async (of: string | { knowledgeBaseId: string } = currentKnowledgeBaseId(), isForced = false) => {
    const { upgradesByHand } = await import("#client/model/upgrades/by_hand.ts");
    // A bare id is wrapped and an object passes unchanged: "abc" becomes { knowledgeBaseId: "abc"
    // }. With no argument the id is read anew at each call.
    return upgradesByHand[name](typeof of === "string" ? { knowledgeBaseId: of } : of, isForced);
  };
