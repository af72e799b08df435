/*
 * Moves the tabs that an installed plugin kept into this window's own tabs, if the user agrees.
 * offerTabMigration leads: it collects the stored layouts as JSON strings, asks, and then either
 * records the refusal or makes a tab of each readable layout and uninstalls the plugin. The
 * layouts are looked up only after the plugin has been activated, so a job polls for that first.
 */
import { findExistingZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { sleep } from "#client/runtime/sleep.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Env } from "#libs/shared/env.ts";
import { type InstalledPlugin, plugins } from "../needs.ts";
import { legacyLayoutToWindowString } from "./legacy_layout.ts";
import { tabs } from "./window_tabs.ts";

/* Before windows had tabs a plugin gave them some, and kept each as a note. */
const LEGACY_PLUGIN_ID = "tabs";
const POWERUP_CODE = "workspace";

const hasDeclinedPluginTabsMigration = createSetting({
  key: "hasDeclinedPluginTabsMigration",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** Once after the start. Who takes the tabs over loses the plugin, so that nobody is asked twice. */
export async function offerTabMigration(): Promise<void> {
  const plugin = plugins().installed(LEGACY_PLUGIN_ID);
  // The stored answer is read last, so without the plugin there is no database read. An earlier
  // refusal ends it here, before any waiting.
  if (!plugin || Env.app.isAutomatedRun || (await hasDeclinedPluginTabsMigration.getFromDb())) return;
  const layouts = await getLegacyTabs(plugin);
  if (layouts.length === 0) return;
  const isWanted = await confirmUser(translate("Tabs are now part of Kessaro. Take over those of the tabs plugin?"), {
    acceptButtonLabel: translate("Take them over"),
  });
  // map goes through all the layouts, where some() would stop at the first success and leave the
  // rest behind. One tab taken over is enough to uninstall; with none, the plugin stays.
  if (!isWanted) await hasDeclinedPluginTabsMigration.set(true, NOT_FOR_UNDO);
  else if (layouts.map(migrateLegacyTab).includes(true)) await plugin.uninstall();
}

async function getLegacyTabs(plugin: InstalledPlugin): Promise<string[]> {
  try {
    await waitForLegacyTabsPlugin(plugin);
    const tagged = (await (await findExistingZibForPowerup(POWERUP_CODE))?.typeChildrenZibAsync()) ?? [];
    // A missing or empty layout becomes an empty list, which flatMap drops: "a", "" and undefined
    // give just ["a"].
    return tagged.flatMap((zib) => zib.getPowerupProperty(POWERUP_CODE, "windowTree") || []);
  } catch (error) {
    console.error("[TabMigration] Failed to retrieve legacy tab state:", error);
    throw new Error("Failed to access legacy tabs data", { cause: error });
  }
}

const LONGEST_WAIT_S = 60;

/** Its powerup is known only once it runs. */
function waitForLegacyTabsPlugin(plugin: InstalledPlugin): Promise<void> {
  const name = "Waiting for legacy tabs plugin to activate";
  return runJob("waitForTabsPluginToActivate", name, { dontSetDatabaseErrors: true }, async () => {
    // Activation is checked before the first sleep, so a plugin that already runs costs only the
    // one second after the loop.
    for (let seconds = 0; !plugin.isActivated(); seconds++) {
      if (seconds > LONGEST_WAIT_S) throw new Error("Legacy tabs plugin failed to activate within 60s");
      await sleep(1000);
    }
    await sleep(1000);
  });
}

/** One that cannot be read keeps none of the others back. */
function migrateLegacyTab(json: string, index: number): boolean {
  const windowString = legacyLayoutToWindowString(json);
  // The warning counts from 1, so index 0 is reported as tab 1, with at most 200 characters of its
  // JSON.
  if (windowString) tabs.createTab({ windowString });
  else console.warn(`[TabMigration] Failed to migrate tab ${index + 1}: ${json.slice(0, 200)}...`);
  return windowString !== undefined;
}
