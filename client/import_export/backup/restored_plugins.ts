import type { StoredDocument } from "#client/records/document_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";

type Plugins = Record<string, { v?: { baseUrl?: string; manifest?: { name?: string } } | null }>;

/**
 * A backup may be somebody else's, and a plugin that may read and write all notes would do so at once. Rights come from the person
 * at this computer alone: until then, plugins of a backup are off. One that is here already, from the same address, stays as it is.
 * `keepsOwn`: so do all that are here, since other knowledge bases use them too.
 */
export async function withoutRightsOfPlugins(
  settings: readonly StoredDocument[],
  keepsOwn = false,
): Promise<{
  settings: StoredDocument[];
  /** The names of those that are off now. */
  plugins: string[];
}> {
  const { currentlyInstalled, pluginData } = UserDataStore.installedPlugins;
  const here = ((await pluginData.getFromDb()) || {}) as Plugins;
  const isInstalled = (await currentlyInstalled.getFromDb()) || {};
  const kept = keepsOwn ? Object.keys(here).filter((id) => here[id]?.v && isInstalled[id]?.v) : [];
  const names: string[] = [];
  const restored = (plugins: Plugins): Plugins =>
    Object.fromEntries(
      Object.entries(plugins).map(([id, plugin]) => {
        if (!plugin?.v) return [id, plugin];
        const own = here[id];
        const isSame = own && isInstalled[id]?.v && own.v?.baseUrl === plugin.v.baseUrl;
        if (isSame || kept.includes(id)) return [id, own];
        names.push(plugin.v.manifest?.name ?? id);
        return [id, { ...plugin, v: { ...plugin.v, enabled: false, userScopes: [] } }];
      }),
    );
  const besideKept = (value: object, own: Record<string, unknown>) => ({
    ...value,
    ...Object.fromEntries(kept.map((id) => [id, own[id]])),
  });
  return {
    settings: settings.map((setting) => {
      const { key, value } = setting;
      if (key === currentlyInstalled.keyInDb) return { ...setting, value: besideKept(value, isInstalled) };
      return key === pluginData.keyInDb ? { ...setting, value: besideKept(restored(value ?? {}), here) } : setting;
    }),
    plugins: names,
  };
}
