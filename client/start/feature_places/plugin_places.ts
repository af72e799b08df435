/*
 * Joins plugins and the window in both directions. Plugins can answer cards, change words, bring
 * schedulers, add sidebar tabs and embed views of the app, while events of the queue and certain
 * changes to notes are passed on to them. The window in turn can ask whether a plugin is installed
 * and remove it.
 */
import { pluginSchedulers } from "#client/cards/needs.ts";
import { lendSchedulersToWorker } from "#client/cards/scheduling/schedulers_of_windows.ts";
import { pluginHost } from "#client/model/needs.ts";
import { contributionPoints } from "#client/plugins/host/contributions.ts";
import { emitPluginEvent } from "#client/plugins/host/plugin_events.ts";
import { AppEvents } from "#client/plugins/host/plugin_protocol.ts";
import { embeddedViews, lineWords, practice, sidebarTabs } from "#client/plugins/needs.ts";
import { QueuePage } from "#client/queue/lazy_queue.tsx";
import { queueEvents } from "#client/queue/needs.ts";
import { openPractices } from "#client/queue/practice/open_practices.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { registerRightSidebarTab } from "#client/ui/registries/right_sidebar_tabs.ts";
import { DocumentView } from "#client/window/documents/document_view.tsx";
import { plugins } from "#client/window/needs.ts";
import { provide } from "#libs/shared/service.ts";

/** Where the window shows what plugins bring, and what they can do in it. */
export function providePluginPlaces(): void {
  const { currentlyInstalled, pluginData } = UserDataStore.installedPlugins;
  provide(practice, {
    answerCurrentCard(score, cardId) {
      // The practice at the end of the list is the one that gets the answer. With none open, both
      // are undefined and nothing happens.
      const { card, checkpointRef } = openPractices.getNonReactive().at(-1) ?? {};
      // An answer meant for another card is dropped, so a late one does not fall on the card that
      // came next.
      if (card) return card.item.cardId === cardId ? card.answerCard(score) : undefined;
      // In place of a card, a slide asks whether to go on.
      const slide = cardId === undefined ? checkpointRef?.current : undefined;
      // A slide has no card id, so a call that names one reaches neither branch's action.
      // Otherwise GOOD or anything above goes on, and a lower score stops.
      if (score >= RepetitionScore.GOOD) slide?.onContinueLearning();
      else slide?.onStopLearning();
    },
  });
  provide(lineWords, {
    change: async (...line) => (await import("#client/ai/ask/sent_lines.ts")).changeWords(...line),
  });
  provide(pluginSchedulers, {
    // Looked up at each call, so schedulers that register later are found too.
    registered: () => contributionPoints.Scheduler.getAll(),
    getNextSpacingInfo: async (request) =>
      (await import("#client/plugins/host/plugin_schedulers.ts")).askSchedulerOfPlugin(request),
  });
  lendSchedulersToWorker();
  provide(embeddedViews, {
    Card: lazyComponent(async () => (await import("#client/queue/practice/faces/zib_card_view.tsx")).ZibCardView),
    Document: DocumentView,
    Queue: QueuePage,
  });
  provide(sidebarTabs, { add: registerRightSidebarTab });
  provide(queueEvents, { emit: (event, payload) => emitPluginEvent(AppEvents[event], undefined, { ...payload }) });
  // Keeps the functions provided before and replaces emit alone.
  provide(pluginHost, {
    ...pluginHost(),
    emit(event, subject, payload) {
      // The host of plugins hears of all other changes where they are stored.
      if (event === "PowerupSlotChanged" || event === "SetTodoStatus")
        emitPluginEvent(AppEvents[event], subject, payload);
    },
  });
  provide(plugins, {
    installed(id) {
      // Just true counts as installed, so callers must be ready for undefined.
      if (currentlyInstalled.getNested(id) !== true) return undefined;
      return {
        // Read when asked, so an object kept for a while still tells the present state. Whether
        // the plugin is installed was checked only when the object was made.
        isActivated: () => pluginData.getNested(id)?.enabled === true,
        uninstall: async () => (await import("#client/plugins/host/installed_plugins.ts")).uninstallPlugin(id),
      };
    },
  });
}
