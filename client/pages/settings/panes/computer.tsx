/*
 * Builds the groups of the pane for this computer: backups, assistants and updates. The backup
 * numbers are bound straight to settings, while the update options have no `setting` and go
 * through `valueReactive` and `onChange`. The code that checks for updates and the import dialog
 * are loaded only when a button or a choice needs them.
 */
import { translate } from "#client/runtime/translate.ts";
import { sendToHost } from "#client/runtime/window/desktop_host.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { relativeWords } from "#client/ui/display/time_words.ts";
import { choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { areUpdatesAutomatic } from "#client/window/updates/follow_updates.ts";
import { type ReleaseChannel, releaseChannel } from "#client/window/updates/release_channel.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { AssistantSettings } from "../../assistant/assistant_settings.tsx";
import { BackupCopies } from "./backup_copies.tsx";

/**
 * These are the setting objects, not their values, so the rows can follow and write them after the
 * groups are built.
 */
const { daysToKeepNumber, maxDiscBackupFolderSizeInGB, weeksToKeepNumber } = settingsTable;

/**
 * Each call builds the groups anew, and with them texts that depend on the moment, such as the
 * time of the last update.
 */
export function computerSettings(): SettingsGroup[] {
  return [
    {
      key: "backups",
      title: translate("Backups"),
      options: [
        {
          kind: "number",
          title: translate("Daily copies to keep"),
          description: translate("Kessaro copies your notes on every day on which you use it."),
          keywords: translate("backup days"),
          setting: daysToKeepNumber,
          // With none of them, the copy of today would be the first to go.
          min: 1,
          max: 365,
        },
        {
          kind: "number",
          title: translate("Weekly copies to keep"),
          description: translate("The first copy of each week is kept for longer."),
          keywords: translate("backup weeks"),
          setting: weeksToKeepNumber,
          min: 1,
          max: 520,
        },
        {
          kind: "number",
          title: translate("Room for the copies"),
          description: translate("Beyond it the oldest ones go, but never the last one."),
          keywords: translate("backup size disk space gigabytes"),
          setting: maxDiscBackupFolderSizeInGB,
          min: 1,
          max: 10_000,
          unit: "GB",
        },
        {
          kind: "view",
          title: translate("Your copies"),
          keywords: translate("backup folder open restore export"),
          View: BackupCopies,
          isWide: true,
        },
        {
          kind: "buttons",
          title: translate("A copy that lies elsewhere"),
          description: translate("It comes beside your notes, or in their place."),
          keywords: translate("restore backup import earlier version"),
          buttons: [{ settingButtonName: translate("Restore…"), action: restoreCopy }],
        },
      ],
    },
    {
      key: "assistants",
      title: translate("MCP Server"),
      isFrameless: true,
      options: [
        {
          kind: "view",
          title: translate("Let AI assistants use your notes"),
          keywords: translate("mcp server assistant token bridge agent"),
          View: AssistantSettings,
          isWide: true,
        },
      ],
    },
    {
      key: "updates",
      title: translate("Updates"),
      // This hides the whole group, so the three rows in it need no check of their own for whether
      // updates are possible.
      isShown: () => launchFacts.canUpdate,
      options: [
        {
          kind: "switch",
          title: translate("Look for new versions at each start"),
          description: translate("They are only installed when you say so. Kessaro restarts when you change this."),
          keywords: translate("automatic update"),
          // With neither `setting` nor `alsoResets`, `settingsOf` finds nothing to reset in this
          // row.
          valueReactive: () => areUpdatesAutomatic.get(),
          onChange: (isOn) => {
            // The choice goes to two places. Setting the reactive value moves the switch, since
            // that is what `valueReactive` reads.
            areUpdatesAutomatic.set(isOn);
            // The host is told separately, as it takes the choice from this message; both calls
            // must get the same value.
            sendToHost("setJsUpdaterEnabled", isOn);
          },
        },
        choice<ReleaseChannel>({
          title: translate("Versions you get"),
          description: translate(
            "The next ones come early and may have faults. Kessaro restarts when you change this.",
          ),
          keywords: translate("beta alpha release channel early preview"),
          // Only this row goes on staging; the other two of the group don't depend on it.
          isShown: () => !launchFacts.isStaging,
          valueReactive: () => releaseChannel.get(),
          // The promise covers the import and what `changeReleaseChannel` returns, and
          // `changeOption` waits for both. The choice shown comes from `releaseChannel`, so it
          // changes only when that does, not by the selection itself.
          onChange: async (channel) =>
            (await import("#client/window/updates/update_check.ts")).changeReleaseChannel(channel),
          values: [
            { value: "Normal", label: translate("Finished ones") },
            { value: "Beta", label: translate("Beta") },
            { value: "Alpha", label: translate("Alpha") },
          ],
        }),
        {
          kind: "buttons",
          title: translate("Newer versions"),
          description: translate("Last updated: {{when}}", { when: lastUpdateInWords() }),
          keywords: translate("update upgrade version"),
          buttons: [
            {
              settingButtonName: translate("Check for updates"),
              // Returning the result of the check keeps the button busy until the check has
              // settled, not just until its code has loaded.
              action: async () =>
                (await import("#client/window/updates/update_check.ts")).checkForDesktopUpdateWithToasts(),
            },
          ],
        },
      ],
    },
  ];
}

async function restoreCopy(): Promise<void> {
  // The result of the call isn't awaited, so the button is busy only while the dialog's code loads
  // and not while the user looks for a file.
  (await import("#client/import_export/dialog/import_dialog.tsx")).chooseFilesToImport("backup");
}

function lastUpdateInWords(): string {
  // Read once, when the groups are built. The text in the row doesn't follow a later change until
  // the pane's groups are built again.
  const timestamp = settingsTable.lastUpdatedDesktopApp.getNonReactive()?.timestamp;
  // A missing record and a timestamp of 0 both read as "Never".
  return timestamp ? relativeWords(timestamp) : translate("Never");
}
