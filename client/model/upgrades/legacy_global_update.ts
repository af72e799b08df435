/*
 * Runs its upgrades strictly one after another, each awaited before the next begins, so an error
 * in one keeps the later ones from running. The change for the redesign is the only one written
 * out here, and it guards itself with a stored flag.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { findExistingZibForPowerup } from "../powerups/powerup_zibs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { inCards } from "./needs.ts";
import { removeSearchPortalsOfLinks } from "./search_portals.ts";
import { migrateDarkMode } from "./settings.ts";
import type { UpgradeAction, UpgradeContext } from "./upgrade_step.ts";

const { CustomCSS, QuickAdd } = BuiltInPowerupCode;
const { KEY } = ZibFieldKeys;

/** What was changed before steps had numbers. */
export const legacyGlobalUpdate: UpgradeAction = async (context) => {
  await migrateDarkMode(context);
  await removeSearchPortalsOfLinks(context);
  await followRedesign(context);
  await inCards("setSchedulerOwners")(context);
};

/** Styles that users wrote for the former look are switched off. */
async function followRedesign({ knowledgeBaseId }: UpgradeContext): Promise<void> {
  const { disabledCustomCssAfterRedesign } = UserDataStore;
  // Without this check a later run would switch off styles that the user has turned on again
  // since.
  if (disabledCustomCssAfterRedesign.getNonReactive()) return;
  await writeGuarantee("legacyGlobalUpdate", { pauseUndoRedo: true }, async () => {
    const styles = (await (await findExistingZibForPowerup(CustomCSS, knowledgeBaseId))?.childrenZibAsync()) ?? [];
    for (const style of styles) if (!style.isEmpty()) await style.setTodoStatus("Finished");
    const quickAdd = await findExistingZibForPowerup(QuickAdd, knowledgeBaseId);
    // Only a key that still equals the former name is replaced, so a name of the user's own stays.
    if (RichTextStore.equals(quickAdd?.key, ["Thought Queue"])) await quickAdd?.update({ [KEY]: ["Quick Add"] });
  });
  // Set last: a run that fails before this point starts over next time.
  await disabledCustomCssAfterRedesign.set(true);
}
