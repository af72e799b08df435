/*
 * Puts helpers for inspecting and repairing notes, cards, focus and the graph on the global
 * object, where they can be typed into the console. Most are thin wrappers that fill in the
 * knowledge base of the window or translate its placeholder into a real id. Much of the heavier
 * code is imported when a helper is called, so defining them doesn't load it. The upgrades are
 * added by name from a list, all built by the same function.
 */
import { checkOrphansInBackground } from "#client/model/repairs/orphans.ts";
import { countFetchedRelations } from "#client/model/zib/lazy_relations.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { browserFocusEvents } from "#client/runtime/window/browser_focus.ts";
import { UserDataStore, UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
// biome-ignore lint/style/noRestrictedImports: people type the placeholder, and it ends here
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { rebuildTinyGraph, recreateTinyGraph } from "#client/storage/tinygraph/graph_rebuild.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { FocusContext, type FocusStep } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { withTracker } from "#client/ui/hooks/with_tracker.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { panes, tabs } from "#client/window/tabs/window_tabs.ts";

const repairs = async () => (await import("#client/storage/worker/heavy_worker_functions.ts")).heavyWorkerFunctions;
const repairTools = () => import("#client/model/repairs/repair_tools.ts");
const debugReport = () => import("#client/pages/debug_report/debug_info.ts");
const debugCopy = () => import("#client/pages/debug_report/copy_debug_info.ts");
/**
 * The id is read at each call, so the helpers follow the window when it shows another knowledge
 * base.
 */
const notes = () => getZibCollection(currentKnowledgeBaseId());
/**
 * Without an id there is nothing to look up, and the result is undefined.
 */
const noteOrNone = (id?: string) => (id === undefined ? undefined : notes().findOne(id));
const numberIdsOf = (ids: string[]) => getTinygraphForCurrentKB().zibIdToNumberIdMapper.getPresentNumberIdsAsync(ids);

function focusedOfKind(type: FocusStep["type"]) {
  // The focused element is described by a path of steps. The last step of the kind is taken, which
  // is the innermost where notes are nested. Not every step has a key, hence the check.
  const step = FocusManager.getFocusedElementId()?.findLast((each) => each.type === type);
  return noteOrNone(step && "key" in step ? String(step.key) : undefined);
}

/** People may name the knowledge base in the window by `CURRENT_KNOWLEDGE_BASE`; notes and cards know real ids only. */
const idOf = (owner?: string) => owner && resolveKnowledgeBaseId(owner);

/** For people who look into a window from its console. */
export function defineConsoleGlobals(): void {
  // Existing globals of the same name are replaced. The functions of FocusManager are handed over
  // bare, so they have to work without it as their `this`.
  Object.assign(globalThis, {
    CURRENT_KNOWLEDGE_BASE,
    Zib: getZibCollection,
    // Answers directly, whereas qa goes through the asynchronous lookup and has to be awaited.
    q: (id: string) => notes().findOne(id),
    qa: (id: string) => notes().findOneAsync(id),
    // Wraps the id in a list, so the answer has the same form as that of gns.
    gn: (id: string) => numberIdsOf([id]),
    gns: numberIdsOf,
    currentFocusedZib: () => focusedOfKind(FocusContext.HierarchyEditorTreeZib),
    currentFocusedPortal: () => focusedOfKind(FocusContext.HierarchyEditorTreePortal),
    currentFocusedDocument: () => noteOrNone(panes.focusedPane?.zibId),
    getFocusedElementId: FocusManager.getFocusedElementId,
    setFocusedElementId: FocusManager.setFocusedElementId,
    getFocusProps: FocusManager.getFocusProps,
    setFocusedElementProps: FocusManager.setFocusedElementProps,
    isInFocusOrHasChildInFocus: FocusManager.isInFocusOrHasChildInFocus,
    sleep,
    graph: getTinygraphForCurrentKB,
    // Reads the flag as it is now and does not wait for the graph to load.
    isTinyGraphLoaded: (knowledgeBaseId?: string) => getTinygraphForCurrentKB(knowledgeBaseId).hasLoaded.triggered,
    async checkTinyGraph() {
      toast.info("Checking in progress...");
      return (await import("#client/storage/tinygraph/check_graph.ts")).checkTinyGraph();
    },
    // Without an owner, undefined is passed on, and the called function decides what that means.
    debugInfo: async (owner?: string) => (await debugReport()).debugInfo(idOf(owner)),
    copyDebugInfo: async () => (await debugCopy()).copyDebugInfo(),
    copyActiveJobsToClipboard: async () => (await debugCopy()).copyActiveJobsToClipboard(),
    jobsDebugInfo: async () => (await debugReport()).jobsDebugInfo(),
    getDebugNumChildrenLoaded: () => countFetchedRelations().numChildrenFetched,
    checkOrphansInBackground: (owner?: string) => checkOrphansInBackground(idOf(owner)),
    checkOrphan: async (skipConfirmation?: boolean) => (await repairTools()).checkOrphan(skipConfirmation),
    recoverOrphansWhoseParentReturned: async () => (await repairTools()).recoverOrphansWhoseParentReturned(),
    rewireAllZibsAndCards: async (skip?: boolean) => (await repairTools()).rewireAllZibsAndCards(skip),
    // The first argument names the console as the origin of the call.
    recreateTinyGraph: () => recreateTinyGraph("console", currentKnowledgeBaseId()),
    rebuildTinyGraph,
    writeGuarantee,
    flushAllBackgroundJobs,
    // Gives the number at this moment; a later change needs another call.
    numUnsyncedChanges: (collectionName: string) =>
      TabSyncedSession.numUnsyncedChanges(currentKnowledgeBaseId(), collectionName).get(),
    // Takes the note itself, not its id, so the result of q("...") can be passed in.
    async upgradeZib(zib: ZibObject) {
      return (await import("#client/model/upgrades/powerup_format.ts")).upgradeZib(zib);
    },
    async getZibForPowerup(code: string, owner?: string) {
      return (await import("#client/model/powerups/powerup_zibs.ts")).getZibForPowerup(code, idOf(owner));
    },
    async findExistingZibForPowerup(code: string, owner?: string) {
      return (await import("#client/model/powerups/powerup_zibs.ts")).findExistingZibForPowerup(code, idOf(owner));
    },
    // This and the next one take no owner: they work on the knowledge base in the window.
    async recomputeScheduleForAllCards() {
      return (await repairs()).recomputeScheduleForAllCards(currentKnowledgeBaseId());
    },
    async fixActiveNextTimeOnAllDecks() {
      return (await repairs()).fixActiveNextTimeOnAllDecks(currentKnowledgeBaseId());
    },
    // The parameter types are taken from the search module by a type-only import, which loads
    // nothing at runtime.
    async search(...[query, context, options]: Parameters<typeof import("#client/search/search.ts").search>) {
      const { search } = await import("#client/search/search.ts");
      // The id stands after the spread, so the resolved one replaces a placeholder in the options.
      // Without options, the spread adds nothing and the id is undefined.
      return search(query, context, { ...options, knowledgeBaseId: idOf(options?.knowledgeBaseId) });
    },
    async cacheNextCardsForNative(force?: boolean) {
      return (await import("#client/queue/card_cache/next_cards.ts")).cacheNextCardsForNativeAndEmails(force);
    },
    async selectOnboardingKind(kind: "default" | "ai_utility") {
      // Nothing is returned, so the promise resolves to undefined once the kind is selected.
      (await import("#client/onboarding/onboarding_kind.ts")).selectOnboardingKind(kind);
    },
    UserDataStore,
    UserDataStoreUtils,
    browserInFocusFlag: browserFocusEvents.flag,
    withTracker,
    panes,
    tabs,
    ...Object.fromEntries(upgrades.map((name) => [name, upgradeByHand(name)])),
  });
}

/**
 * Each name becomes a global function and is also the key under which the upgrade is looked up, so
 * both must be spelled alike. Being constant, the list gives the exact names as a type, and the
 * compiler can check that lookup. The list is read when the globals are defined, so that must
 * happen after this module has been evaluated.
 */
const upgrades = [
  "dailyDocTimestampMigration",
  "dontShowAutomaticSearchPortals",
  "editLaterCreationDate",
  "fixDuplicateDrawingItems",
  "fixKBList",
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
    // Accepts a bare id or an object that carries one, and either may hold the placeholder. For
    // example, pdfPageMigration("CURRENT_KNOWLEDGE_BASE", true) would pass the text through the
    // same resolving step as an id, then run with isForced set.
    const knowledgeBaseId = resolveKnowledgeBaseId(typeof of === "string" ? of : of.knowledgeBaseId);
    return upgradesByHand[name]({ knowledgeBaseId }, isForced);
  };
