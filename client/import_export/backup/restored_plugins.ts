import type { StoredDocument } from "#client/records/document_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";

type Plugins = Record<string, { v?: { baseUrl?: string; manifest?: { name?: string } } | null }>;

/**
 * A backup may be somebody else's, and a plugin that may read and write all notes would do so at once. Rights come from the person
 * at this computer alone: until then, plugins of a backup are off. One that is here already, from the same address, stays as it is.
 */
export async function withoutRightsOfPlugins(settings: readonly StoredDocument[]): Promise<{
  settings: StoredDocument[];
  /** The names of those that are off now. */
  plugins: string[];
}> {
  const { currentlyInstalled, pluginData } = UserDataStore.installedPlugins;
  const here = ((await pluginData.getFromDb()) || {}) as Plugins;
  const isInstalled = (await currentlyInstalled.getFromDb()) || {};
  const names: string[] = [];
  const restored = (plugins: Plugins): Plugins =>
    Object.fromEntries(
      Object.entries(plugins).map(([id, plugin]) => {
        if (!plugin?.v) return [id, plugin];
        const own = here[id];
        if (own && isInstalled[id]?.v && own.v?.baseUrl === plugin.v.baseUrl) return [id, own];
        names.push(plugin.v.manifest?.name ?? id);
        return [id, { ...plugin, v: { ...plugin.v, enabled: false, userScopes: [] } }];
      }),
    );
  return {
    settings: settings.map((setting) =>
      setting.key === pluginData.keyInDb ? { ...setting, value: restored(setting.value ?? {}) } : setting,
    ),
    plugins: names,
  };
}
