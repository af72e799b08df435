/*
 * Keeps the account's record of installed plugins: reads it, adds to it, takes from it and brings
 * manifests up to date. A plugin counts as installed when both its flag in `currentlyInstalled`
 * and its record in `pluginData` are there. A downloaded manifest has to pass the schema before it
 * is stored, and records are filtered again when they are read. Downloads run before the lock of
 * the plugin is taken; installing and changing then read the records anew inside it. Expected
 * failures come back as `errors` for the caller to show.
 */
import { gt, valid } from "semver";
import { z } from "zod";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { type ScopeDescriptor, scopeDescriptor } from "./scope_descriptor.ts";

/**
 * Both are keyed by plugin id: one holds `true` for what is installed, the other the whole record.
 */
const { currentlyInstalled, pluginData } = UserDataStore.installedPlugins;
const LONGEST_ANSWER_MS = 30_000;
/**
 * `URL.hostname` keeps the brackets of an IPv6 address, so they have to stand here too.
 */
const hostsOfThisComputer = ["localhost", "127.0.0.1", "[::1]"];
/** It begins the names of all that the plugin stores: a dot or a stroke in it would reach into what another one has. */
const PLUGIN_ID = /^(?!constructor$|prototype$|__proto__$)[A-Za-z0-9][\w-]{0,63}$/;

/**
 * For fields that nothing depends on: `author: 5` becomes `undefined` and doesn't make the whole
 * manifest fail.
 */
const text = z.string().optional().catch(undefined);
/**
 * Fields not named here are dropped. `requiredScopes` may be missing, but a single malformed scope
 * in it fails the manifest, as it has no `catch`.
 */
const pluginManifest = z.object({
  id: z.string().regex(PLUGIN_ID, "The id may have up to 64 letters, digits, “-” and “_”."),
  name: z.string().min(1),
  version: z.string().refine((version) => valid(version) !== null, "The version has to look like 1.0.0."),
  author: text,
  description: text,
  repoUrl: text,
  readme: text,
  theme: z.array(z.string()).optional().catch(undefined),
  enableOnMobile: z.boolean().optional().catch(undefined),
  /** The file of the widget that registers all others. */
  index: z.string().default("index"),
  requiredAppVersion: text,
  requiredScopes: z.array(scopeDescriptor).default([]),
});
export type PluginManifest = z.infer<typeof pluginManifest>;

/** As it is stored with the account, so that other devices have the plugin too. */
export interface InstalledPlugin {
  /**
   * The key of both stored entries. It has to equal `manifest.id`, or the record is left out when
   * read.
   */
  pluginId: string;
  manifest: PluginManifest;
  enabled: boolean;
  /** What of the manifest's `requiredScopes` the user has allowed. */
  userScopes: ScopeDescriptor[];
  /**
   * Missing counts as on: `reasonToSkip` takes `true` for it.
   */
  autoUpdate?: boolean;
  canUpdateTo?: string;
  /** Served from this computer, by whoever writes it. */
  isLocal: boolean;
  /** Ends in "/". */
  baseUrl: string;
  isNative: boolean;
}

/**
 * "latest" stands both for a plugin that was just updated and for one that had nothing to fetch.
 */
export type PluginStatus = "checking" | "skipped" | "error" | "latest";
const updateStatuses = new ReactiveMap<string, PluginStatus>("pluginUpdateStatuses");
const setPluginUpdateStatus = (id: string, status: PluginStatus): void => void updateStatuses.set(id, status);
export const getPluginUpdateStatus = (id: string): PluginStatus | undefined => updateStatuses.get(id);

/** Reactive. Records come from other devices, too: what is none is left out. */
export function getInstalledPlugins(): Record<string, InstalledPlugin> {
  const installed = currentlyInstalled.getNestedDict() ?? {};
  // A record stored under "a" whose manifest says "b" is dropped, as is one whose flag is missing
  // or whose address isn't http or https.
  const records = Object.entries(pluginData.getNestedDict() ?? {}).filter(
    ([id, { v }]) =>
      installed[id]?.v === true && v?.manifest?.id === id && PLUGIN_ID.test(id) && isWebAddress(v.baseUrl),
  );
  return Object.fromEntries(records.map(([id, { v }]) => [id, v as InstalledPlugin]));
}

/**
 * For callers that only want the present state: read reactively inside an autorun, the records
 * would make it run again with each change.
 */
const installedNow = () => Tracker.nonreactive(getInstalledPlugins);

export async function fetchPluginManifest(
  baseUrl: string,
): Promise<{ manifest: PluginManifest; errors?: undefined } | { errors: string[] }> {
  // Any other text would be taken for a place on the page's own server.
  if (!isWebAddress(baseUrl)) return { errors: ["The address has to begin with http:// or https://."] };
  const address = `${withSlash(baseUrl)}manifest.json`;
  let response: Response;
  let json: string;
  try {
    // The limit holds for the body as well as for the connection, since both are awaited in this
    // `try`.
    const signal = AbortSignal.timeout(LONGEST_ANSWER_MS);
    // "reload" goes past the browser's HTTP cache, or a new version could stay unseen. No cookies
    // are sent along.
    response = await fetch(address, { cache: "reload", credentials: "omit", signal });
    json = await response.text();
  } catch (error) {
    console.log("Error while fetching manifest.");
    const reason = messageOf(error);
    return { errors: [`While connecting to server: ${reason}. (Did you mistype the hostname or port?)`] };
  }
  const { status, statusText } = response;
  if (status === 200) return parsePluginManifest(json);
  console.error("Failed to download plugin.");
  // `statusText` can be empty, as over HTTP/2: the trim takes away the space left at the end.
  return { errors: [`Failed to download plugin from URL ${address}: HTTP ${status} ${statusText}`.trim()] };
}

export function parsePluginManifest(
  json: string,
): { manifest: PluginManifest; errors?: undefined } | { errors: string[] } {
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch {
    return { errors: ["The manifest is no JSON text."] };
  }
  const { success, data, error } = pluginManifest.safeParse(value);
  if (success) return { manifest: data };
  // A wrong scope reads like "requiredScopes.0.type: …". A value that is no object at all has an
  // empty path, so "manifest" stands in front.
  return { errors: error.issues.map(({ path, message }) => `${path.join(".") || "manifest"}: ${message}`) };
}

/** Only the address is given: all else, its id too, is what the manifest there says. */
export async function installPluginFromUrl(
  address: string,
): Promise<{ plugin: InstalledPlugin; errors?: undefined } | { errors: string[] }> {
  const fetched = await fetchPluginManifest(address);
  if (fetched.errors) return fetched;
  const { manifest } = fetched;
  const { id } = manifest;
  return withLock(lockOf(id), async () => {
    // Asked inside the lock, so that two installs of the same id at the same time can't both get
    // past it.
    if (installedNow()[id]) return { errors: [`A plugin with the ID '${id}' is already installed.`] };
    const baseUrl = withSlash(address);
    // `userScopes` begins empty whatever the manifest requires: allowing is a step of its own.
    const plugin: InstalledPlugin = {
      pluginId: id,
      manifest,
      enabled: true,
      userScopes: [],
      autoUpdate: true,
      isLocal: isLocalAddress(baseUrl),
      baseUrl,
      isNative: false,
    };
    if (!isCompatibleWithAppVersion(plugin))
      return { errors: [`Can't install ${id} because it requires a newer version of Kessaro.`] };
    // The record goes first and the flag second. Readers need both, so the plugin appears only
    // once its record is complete.
    await store(plugin);
    await currentlyInstalled.setNested(id, true, NOT_FOR_UNDO);
    warnOfOtherMode(manifest);
    return { plugin };
  });
}

function warnOfOtherMode({ theme = [] }: PluginManifest): void {
  const mode = Tracker.nonreactive(isDarkMode) ? "dark" : "light";
  // A manifest with no `theme`, or an empty one, fits both modes.
  if (theme.length === 0 || theme.includes(mode)) return;
  toast.warning(`This theme requires dark mode to be toggled ${mode === "dark" ? "off" : "on"}`);
}

const isWebAddress = (address: string) => /^https?:\/\//i.test(address) && URL.canParse(address);

/**
 * Compares the whole host name: "localhost.example.org" only begins like a local one and is none.
 */
export function isLocalAddress(baseUrl: string): boolean {
  return URL.canParse(baseUrl) && hostsOfThisComputer.includes(new URL(baseUrl).hostname);
}

/**
 * The required version itself is enough: 1.2.0 runs on 1.2.0, as `gt` is strict. No requirement
 * counts as 0.0.0, and text that is no version asks for nothing.
 */
export function isCompatibleWithAppVersion({ manifest }: Pick<InstalledPlugin, "manifest">): boolean {
  const required = valid(manifest.requiredAppVersion ?? "0.0.0");
  return required === null || !gt(required, AppVersion);
}

export function uninstallPlugin(id: string): Promise<void> {
  return withLock(lockOf(id), async () => {
    // The reverse of installing: without its flag the plugin is gone for readers before its record
    // is.
    await currentlyInstalled.setNested(id, null, NOT_FOR_UNDO);
    await pluginData.setNested(id, null, NOT_FOR_UNDO);
  });
}

/** The manager starts the plugin anew when something has changed. */
export function updateInstalledPluginInfo(id: string, changes: Partial<InstalledPlugin>): Promise<void> {
  return withLock(lockOf(id), async () => {
    const plugin = installedNow()[id];
    // Compares by identity, so a freshly parsed manifest counts as changed even with the same
    // content.
    const hasChanged = Object.entries(changes).some(([key, value]) => plugin?.[key as keyof InstalledPlugin] !== value);
    // Without a record nothing is written: an update that finishes after an uninstall doesn't
    // bring the plugin back. The changes are laid over the record as read in the lock, which keeps
    // what was changed during a download.
    if (plugin && hasChanged) await store({ ...plugin, ...changes });
  });
}

/** Takes what is served now. What the user has allowed never grows by it. */
async function updatePlugin(id: string): Promise<{ notes?: string; errors?: string[]; reasonToSkip?: string }> {
  const plugin = installedNow()[id];
  if (!plugin) return { errors: [`There is no plugin '${id}'.`] };
  const fetched = await fetchPluginManifest(plugin.baseUrl);
  if (fetched.errors) return fetched;
  const { manifest } = fetched;
  // The id is the key of all that is stored, so a manifest with another one can't go into this
  // record.
  if (manifest.id !== id) return { errors: [`The address now serves another plugin, '${manifest.id}'.`] };
  if (!isCompatibleWithAppVersion({ manifest }))
    return { reasonToSkip: "next version requires a newer version of Kessaro" };
  // Asks only whether the version differs, not which is higher: a server that goes from 1.2.0 back
  // to 1.1.0 is followed.
  if (manifest.version === plugin.manifest.version) return { notes: `${id} is up to date.` };
  await updateInstalledPluginInfo(id, { manifest });
  return { notes: `${id}: ${plugin.manifest.version} → ${manifest.version}` };
}

/**
 * One after the other, so that a slow address holds up nothing but the rest of the updates. Answers the names of those that could
 * not be updated.
 */
export async function autoUpdateAllPlugins(): Promise<string[]> {
  const plugins = Object.values(installedNow());
  const failed: string[] = [];
  // Marks all before the first download, so that those still waiting show it too.
  for (const { pluginId } of plugins) setPluginUpdateStatus(pluginId, "checking");
  for (const plugin of plugins) {
    const { pluginId } = plugin;
    const reason = reasonToSkip(plugin);
    // The list was read at the start, but `updatePlugin` reads the record again: a plugin removed
    // meanwhile ends as an error here.
    const { errors, notes, reasonToSkip: skipped } = reason ? { reasonToSkip: reason } : await updatePlugin(pluginId);
    if (skipped) {
      console.log(`Skipping update of ${pluginId} because ${skipped}.`);
      setPluginUpdateStatus(pluginId, "skipped");
      continue;
    }
    if (errors) {
      console.error(`Automatic update of the plugin ${plugin.manifest.name} failed.`, errors);
      failed.push(plugin.manifest.name);
    } else console.log("[Plugin update]", notes);
    setPluginUpdateStatus(pluginId, errors ? "error" : "latest");
  }
  return failed;
}

function reasonToSkip({ autoUpdate = true, enabled, isLocal }: InstalledPlugin): string | undefined {
  if (!autoUpdate) return "autoUpdate is disabled";
  if (!enabled) return "it is disabled";
  return isLocal ? "it is local and does not require updates" : undefined;
}

const store = (plugin: InstalledPlugin) => pluginData.setNested(plugin.pluginId, plugin, NOT_FOR_UNDO);
/**
 * Installing, changing and uninstalling share this name and so wait for each other, while other
 * plugins go on.
 */
const lockOf = (id: string) => `plugin.${id}`;
const withSlash = (address: string) => (address.endsWith("/") ? address : `${address}/`);
