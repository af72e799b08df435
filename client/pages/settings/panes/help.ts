/*
 * Builds the support group of the settings and holds what its buttons do. The group is put
 * together afresh on each call, and that is when it is decided which buttons exist. The actions
 * run only on a click, and several of them load their code at that moment with a dynamic import.
 * Actions that lead to another screen or question first wait for the settings to close.
 */
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { isInExperiment } from "#client/settings/experiments/experiments.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { contactSupport, isSupportOffered } from "#client/ui/popups/contact_support.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { router } from "#client/window/routes/page_router.ts";
import { isCurrentKnowledgeBaseSynced, showFailure } from "#client/window/trouble/repair.ts";

/**
 * Four buttons are there in any case. A synced knowledge base adds one, an offered support adds
 * two, and the reward needs both the offered support and the experiment, so the row has between
 * four and eight buttons. The conditions are plain calls made while the array is built, so a later
 * change shows only once this function has run again.
 */
export function helpSettings(): SettingsGroup[] {
  return [
    {
      key: "support",
      options: [
        {
          kind: "buttons",
          title: translate("Support Tools"),
          description: translate(
            "Please use these buttons only if a member of our support team recommends you do so, or if you fully understand what they do.",
          ),
          keywords: translate("help debug information log report problem search index drawing too large sync"),
          buttons: [
            { settingButtonName: translate("Copy debug information"), action: copyDebugInformation },
            { settingButtonName: translate("Copy the log to Downloads"), action: copyLog },
            { settingButtonName: translate("Prepare search again"), action: rebuildSearchIndex },
            { settingButtonName: translate("Fix Large Drawing Items"), action: fixLargeDrawingItems },
            ...(isCurrentKnowledgeBaseSynced()
              ? [{ settingButtonName: translate("Delete local databases"), action: deleteLocalDatabases }]
              : []),
            ...(isSupportOffered()
              ? [
                  { settingButtonName: translate("Contact support"), action: contactSupport },
                  { settingButtonName: translate("Run Support Ticket"), action: openSupportTicket },
                ]
              : []),
            ...(isSupportOffered() && isInExperiment(ExperimentKeys.Oct2026ScreenRecordingReward)
              ? [{ settingButtonName: translate("Record your screen for a reward"), action: openRewardScreen }]
              : []),
          ],
        },
        {
          kind: "switch",
          title: translate("Log the keys of a line"),
          description: translate("What you type is written to the console of this window, with the text of the line."),
          keywords: translate("debug console editor"),
          setting: editingSettings.enableZibDebuggingLogs,
        },
      ],
    },
  ];
}

/**
 * The module is fetched on the click, so opening the settings does not load it. A failed import or
 * copy rejects the returned promise, as nothing is caught here.
 */
async function copyDebugInformation(): Promise<void> {
  await (await import("../../debug_report/copy_debug_info.ts")).copyDebugInfo();
}

async function copyLog(): Promise<void> {
  await (await import("../../debug_report/copy_log.ts")).copyLogToDownloads();
}

/** All notes then come anew from the account. */
async function deleteLocalDatabases(): Promise<void> {
  // Awaited, so that the question comes up only after the settings have gone.
  await settingsPage().close();
  await (await import("#client/window/trouble/delete_local_databases.tsx")).askToDeleteLocalDatabases();
}

/** The backend refuses them as they are, and all that wait behind them. */
async function fixLargeDrawingItems(): Promise<void> {
  // Both the worker's failure and an error while reading the current id end up in the catch, so
  // this action reports its own trouble instead of rejecting.
  try {
    // The id is read at the click, not when the group was built. The success message has to wait
    // for the worker, or it would also appear before a failure.
    await heavyWorkerFunctions.fixLargeDrawingItems(currentKnowledgeBaseId());
    toast.success(translate("Large drawings are stored in smaller parts now."));
  } catch (error) {
    showFailure(error);
  }
}

async function openSupportTicket(): Promise<void> {
  // The page changes only after the popup is closed, which would otherwise still be open over the
  // new route.
  await settingsPage().close();
  router.go("RunSupportTicket");
}

async function openRewardScreen(): Promise<void> {
  await settingsPage().close();
  // Only the import is awaited. The promise of this action does not wait for what the opened
  // screen does.
  (await import("#client/support/recording/reward_screen.tsx")).openRewardScreen();
}

async function rebuildSearchIndex(): Promise<void> {
  // As with the ticket, the popup goes first and the route follows.
  await settingsPage().close();
  router.go("ReloadSearchCache");
}
