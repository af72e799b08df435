/*
 * Fetches the plugins that can be installed, checks their shape, and tells where each has its
 * address. Before an installation it also settles the conflict between one certain plugin and the
 * built-in tabs, which may change the tabs setting. Its answer decides whether the caller goes on
 * installing.
 */
import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

/**
 * A value of the wrong type becomes undefined instead of failing the whole plugin, so a numeric
 * author merely leaves the author out.
 */
const text = z.string().optional().catch(undefined);

/** One of those that anybody can install. */
const publicPlugin = z.object({
  _id: z.string(),
  latestManifest: z.object({
    name: z.string(),
    description: text,
    author: text,
    theme: z.array(z.string()).optional().catch(undefined),
    enableOnMobile: z.boolean().optional().catch(undefined),
    unlisted: z.boolean().optional().catch(undefined),
  }),
  numInstalls: z.number().catch(0),
});
export type PublicPlugin = z.infer<typeof publicPlugin>;

/**
 * Without a string `_id` or name a single entry fails the schema of the entire array, while a
 * broken install count only becomes 0.
 */
export const fetchPublicPlugins = (): Promise<PublicPlugin[]> =>
  callServerApi("/plugins/get_plugins", { method: "POST", data: {}, schema: z.array(publicPlugin) });

/** Where the backend keeps the pages of a public plugin. */
export const addressOfPublicPlugin = (id: string): string => `${backendBaseUrl}/plugins/${encodeURIComponent(id)}/`;

/** A plugin that the application's own tabs have replaced: both at once would draw two rows of them. */
const REPLACED_BY_TABS = "demo-tabs";

/** Whether the plugin is to be installed. */
export async function confirmTabsConflictBeforeInstall(pluginId: string): Promise<boolean> {
  const { enableTabs } = UserDataStore;
  const current = enableTabs.getNonReactive();
  // With the tabs already switched off nothing is in conflict, so there is no question to ask.
  if (pluginId !== REPLACED_BY_TABS || current === false) return true;
  if (current === "auto") {
    const takesOurs = await confirmUser(
      translate(
        "This plugin has been replaced by a built-in Kessaro feature. It's currently semi-enabled, meaning it will dynamically show the tab bar if there are any tabs. Would you like to fully enable the tabs feature instead of the plugin?",
      ),
      {
        title: translate("Enable tabs feature instead?"),
        acceptButtonLabel: translate("Yes, enable built-in tabs"),
        cancelButtonLabel: translate("No, continue with plugin"),
      },
    );
    if (takesOurs) {
      // The built-in tabs take the plugin's place, hence the false below: the setting has changed,
      // but nothing is to be installed.
      await enableTabs.set(true, NOT_FOR_UNDO);
      toast.success(translate("Enabled tabs"));
      return false;
    }
  }
  // Reached when the tabs are fully on, or from “auto” after the first offer was declined. In the
  // latter case two questions follow each other.
  const goesOn = await confirmUser(
    translate(
      "The plugin conflicts with the built-in tabs feature. Would you like to disable the built-in tabs feature to proceed with the installation?",
    ),
    {
      title: translate("Disable built-in tabs?"),
      acceptButtonLabel: translate("Proceed"),
      cancelButtonLabel: translate("Cancel"),
    },
  );
  if (!goesOn) return false;
  // Awaited before the answer is given, so the installation begins only after the setting was
  // written. Another attempt then passes without questions.
  await enableTabs.set(false, NOT_FOR_UNDO);
  toast.success(translate("Disabled built-in tabs"));
  return true;
}
