/*
 * Fills the service slots that lower folders declare with implementations from higher ones, so
 * that those folders need not import them. The plain slots are filled first, then cards, search
 * portals and built-in powerups register themselves, and the background work on derived fields is
 * switched on last. The window's start calls this before it starts its storage.
 */
import { createCardBackgroundJobManager, provideCards } from "#client/cards/provide_cards.ts";
import { reportedAccount, reportedState } from "#client/diagnostics/needs.ts";
import { dailyDocumentPowerup } from "#client/model/daily/daily_documents.ts";
import { device } from "#client/model/needs.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { createZibBackgroundJobManager, keepDerivedFieldsUpToDate } from "#client/model/zib/derived_fields.ts";
// Defines the collection of notes.
import "#client/model/zib/zib_collection.ts";
import { weekChoice } from "#client/runtime/needs.ts";
import { provideSearchPortals } from "#client/search/portals/provide_search_portals.ts";
import { Accounts, isAdministrator } from "#client/settings/account/accounts.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { chosenFirstDayOfWeek } from "#client/settings/week_setting.ts";
import { enableZibBackgroundJobManager } from "#client/storage/jobs/background_jobs.ts";
import { debugJobsAsString, getActiveJobs__SLOW__ } from "#client/storage/jobs/job_tracker.ts";
import { backgroundJobSets } from "#client/storage/jobs/needs.ts";
import { account, inMemoryKnowledgeBases, knowledgeBaseLists } from "#client/storage/needs.ts";
import { removeTinyGraphForKBFromCache } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { provide } from "#libs/shared/service.ts";

/** What windows and the heavy worker both need of higher folders, before anything is read or written. */
export function provideSharedServices(): void {
  const { knowledgeBases, localKnowledgeBases } = knowledgeBaseListSettings;
  provide(account, Accounts);
  provide(reportedAccount, { userId: Accounts.userId, isAdministrator });
  // The spread reads what the slot holds now, before provide replaces it, so the fields not named
  // here keep their values.
  provide(reportedState, {
    ...reportedState(),
    // Computed when a report asks for it, so the list and the time are those of that moment.
    activeJobs: () => debugJobsAsString(getActiveJobs__SLOW__(Date.now())),
    // Browsers word a failed import() differently. "TypeError: Failed to fetch dynamically
    // imported module" matches the first half, "Importing a module script failed." the second.
    isChunkLoadError: (error) => /dynamically imported module|Importing a module script failed/i.test(String(error)),
  });
  provide(weekChoice, { firstDay: chosenFirstDayOfWeek });
  provide(device, { getDeviceId });
  // Functions and not values: each call reads the lists as they are then.
  provide(knowledgeBaseLists, { synced: () => knowledgeBases.get(), local: () => localKnowledgeBases.get() });
  provide(inMemoryKnowledgeBases, { ...inMemoryKnowledgeBases(), removeTinyGraphForKBFromCache });
  // The factories are handed over uncalled.
  provide(backgroundJobSets, { createZibBackgroundJobManager, createCardBackgroundJobManager });
  provideCards();
  provideSearchPortals();
  registerBuiltInPowerups([dailyDocumentPowerup()]);
  enableZibBackgroundJobManager();
  keepDerivedFieldsUpToDate();
}
