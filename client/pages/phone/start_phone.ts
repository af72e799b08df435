/*
 * Connects the page with the phone shell. On loading it replaces one function each in the folder
 * and queue services, and it leaves the rest until the application has started. Then it counts the
 * session, hands the shell its named handlers, and begins the reactive work that asks about
 * notifications and keeps the shell's numbers and next cards up to date.
 */
import { readQueueCount } from "#client/queue/goal/queue_count.ts";
import { nativeQueue } from "#client/queue/practice/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { countSession, getSignificantHistory } from "#client/settings/usage/significant_events.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { folderQuestions } from "#client/ui/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { maybeAskForNotifications } from "./push_permission.ts";
import { runNativeBridgeCall } from "./shell/bridge_calls.ts";
import { getPracticeReminderSettings, quickCaptureToTarget } from "./shell/calls_of_shell.ts";
import { recordingBarAction } from "./shell/recording_bar.ts";
import { phoneShell } from "./shell/shell.ts";
import { getFlashcardHomeTodayData, pushFlashcardHomeTodayData } from "./shell/today_data.ts";

/**
 * The property names are the names by which the shell calls, so renaming one of these functions
 * changes what the shell can ask for.
 */
const handlers = { getFlashcardHomeTodayData, getPracticeReminderSettings, quickCaptureToTarget, recordingBarAction };
type Handler = (...args: any[]) => Promise<unknown>;

provide(folderQuestions, {
  ...folderQuestions(),
  ofUpload: async (upload) => (await import("./add_to_folder.tsx")).openAddToFolderPopup(upload),
});

provide(nativeQueue, {
  ...nativeQueue(),
  keepNextCards: (cards) => phoneShell().pushToNative("nextCards", { cards, kbId: currentKnowledgeBaseId() }),
});

onAppStarted(() => {
  countSession();
  void recordUsage("OpenedMobile");
  Tracker.runOnDepsChange(getSignificantHistory, () => void maybeAskForNotifications(), "maybeAskForNotifications");
  const answers = Object.entries<Handler>(handlers).map(([name, handler]): [string, Handler] => [
    name,
    (...args) => runNativeBridgeCall(name, () => handler(...args)),
  ]);
  phoneShell().answer(Object.fromEntries(answers));
  Tracker.autorun(() => {
    // This read is reactive, so the run starts again once a shell connects.
    if (!phoneShell().isConnected()) return;
    // The result is dropped: reading the count makes this run again when the count changes.
    readQueueCount();
    void pushFlashcardHomeTodayData();
    void import("#client/queue/card_cache/next_cards.ts").then((cache) => cache.cacheNextCardsForNativeDebounced());
  }, "pushFlashcardHomeTodayData");
});
