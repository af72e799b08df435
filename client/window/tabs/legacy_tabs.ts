/*
 * Turns the layouts that the old tabs plugin stored into tabs of the window, once the user agrees.
 * `offerTabMigration` is the way in: it checks whether to ask at all, waits until the plugin runs,
 * reads the layouts, asks, and makes a tab of each one that can be converted. `progress` holds for
 * this session only, while a refusal is kept as a setting.
 */
import { findExistingZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Env } from "#libs/shared/env.ts";
import { type InstalledPlugin, plugins } from "../needs.ts";
import { legacyLayoutToWindowString } from "./legacy_layout.ts";
import { tabs } from "./window_tabs.ts";

/* Before windows had tabs a plugin gave them some, and kept each as a note. */
const LEGACY_PLUGIN_ID = "demo-tabs";
const POWERUP_CODE = "workspace";

const hasDeclinedPluginTabsMigration = createSetting({
  key: "hasDeclinedPluginTabsMigration",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

let progress: "not started" | "in progress" | "completed" = "not started";

const log = (text: string) => console.log(`[TabMigration] ${text}`);

/** After the start. Who takes the tabs over loses the plugin, so that nobody is asked twice. */
export async function offerTabMigration(): Promise<void> {
  const plugin = plugins().installed(LEGACY_PLUGIN_ID);
  if (!plugin || !(await shouldRunTabMigration())) return;
  progress = "in progress";
  try {
    const layouts = await getLegacyTabs(plugin);
    if (layouts.length === 0) return;
    const isWanted = await confirmUser(translate("Tabs are now part of Kessaro. Take over those of the tabs plugin?"), {
      acceptButtonLabel: translate("Take them over"),
    });
    // `map` goes through all layouts before `includes` looks at the results; `some` would stop at
    // the first success and skip the rest. Without any success the plugin stays and no refusal is
    // stored, so a later session can ask again.
    if (!isWanted) await hasDeclinedPluginTabsMigration.set(true, NOT_FOR_UNDO);
    else if (layouts.map(migrateLegacyTab).includes(true)) await plugin.uninstall();
  } finally {
    // Also reached after an empty list, a refusal or an error: a later call in this session then
    // stops in `shouldRunTabMigration`. The error itself still goes on to the caller.
    progress = "completed";
  }
}

async function shouldRunTabMigration(): Promise<boolean> {
  if (Env.app.isAutomatedRun) return false;
  // The state of the session comes first, so the setting is read only when nothing has run yet.
  if (progress === "completed") log("Migration already completed this session - skipping");
  else if (progress === "in progress") log("Migration already in progress - skipping");
  else if (await hasDeclinedPluginTabsMigration.getFromDb()) log("User has declined migration previously, skipping");
  else return true;
  return false;
}

async function getLegacyTabs(plugin: InstalledPlugin): Promise<string[]> {
  try {
    await waitForLegacyTabsPlugin(plugin);
    const tagged = (await (await findExistingZibForPowerup(POWERUP_CODE))?.typeChildrenZibAsync()) ?? [];
    // An empty array adds nothing in `flatMap`, so a note without a layout is left out: "x", ""
    // and "y" give two.
    const layouts = tagged.flatMap((zib) => zib.getPowerupProperty(POWERUP_CODE, "windowTree") || []);
    log(`Found ${layouts.length} legacy tabs to migrate`);
    return layouts;
  } catch (error) {
    console.error("[TabMigration] Failed to retrieve legacy tab state:", error);
    throw new Error("Failed to access legacy tabs data", { cause: error });
  }
}

const LONGEST_WAIT_S = 60;
const TELL_EVERY_S = 10;

/** Its powerup is known only once it runs. */
function waitForLegacyTabsPlugin(plugin: InstalledPlugin): Promise<void> {
  const name = "Waiting for legacy tabs plugin to activate";
  return runJob("waitForTabsPluginToActivate", name, { dontSetDatabaseErrors: true }, async () => {
    // Counts the pauses of a second. Progress is logged at 10, 20 and so on up to 60; the check at
    // 61 gives up.
    for (let seconds = 0; !plugin.isActivated(); seconds++) {
      if (seconds > LONGEST_WAIT_S) throw new Error("Legacy tabs plugin failed to activate within 60s");
      if (seconds > 0 && seconds % TELL_EVERY_S === 0) {
        log(`Still waiting for plugin activation... (${seconds}s elapsed)`);
      }
      await sleep(1000);
    }
    await sleep(1000);
    log("Legacy tabs plugin is now activated");
  });
}

/** One that cannot be read keeps none of the others back. */
function migrateLegacyTab(json: string, index: number): boolean {
  const tab = `tab ${index + 1}`;
  try {
    // Converted before `createTab` is called, so a layout that throws adds no tab.
    tabs.createTab({ windowString: legacyLayoutToWindowString(json) });
    log(`Successfully migrated ${tab}`);
    return true;
  } catch (error) {
    console.warn(`[TabMigration] Failed to migrate ${tab}:`, error, `${json.slice(0, 200)}...`);
    return false;
  }
}
