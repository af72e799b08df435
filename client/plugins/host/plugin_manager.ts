/*
 * Keeps the plugins that run in this window in step with the installed records. `startPlugins`
 * connects messages, events, styles, commands and the sidebar, then an autorun hands each new
 * state of the records to `followInstalled`, which stops and starts hosts. `started` is filled as
 * soon as a start begins, `hosts` once the plugin has a host, and `failures` when it got none.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { zibChanges } from "#client/storage/tinygraph/needs.ts";
import { focusPropsChanged } from "#client/ui/focus/focus_manager.ts";
import { provide } from "#libs/shared/service.ts";
import { runPluginMethod } from "../plugin_methods.ts";
import {
  autoUpdateAllPlugins,
  fetchPluginManifest,
  getInstalledPlugins,
  type InstalledPlugin,
} from "./installed_plugins.ts";
import { followPluginCommands } from "./plugin_commands.ts";
import { emitPluginEvent } from "./plugin_events.ts";
import { PluginHost, type PluginLoadStatus } from "./plugin_host.ts";
import { AppEvents } from "./plugin_protocol.ts";
import { followPluginStyles } from "./plugin_styles.ts";
import { followSidebarWidgets } from "./sidebar_widgets.tsx";
import { onPluginWindowMessage } from "./widget_instance.ts";

const hosts = new ReactiveMap<string, PluginHost>("pluginHosts");
/** Of those that could not be started. */
const failures = new ReactiveMap<string, string>("pluginFailures");
/**
 * The very record each plugin was started with: it shows whether a restart is due, and whether a
 * start that was waiting is still wanted.
 */
const started = new Map<string, InstalledPlugin>();

/** Reactive, as are the next two. */
export const runningPlugins = (): PluginHost[] => hosts.entries().map(([, host]) => host);
export const getPluginFailure = (id: string): string | undefined => failures.get(id);
/**
 * A local plugin whose manifest is still being fetched has no host yet, and so reads "off".
 */
export const getPluginLoadStatus = (id: string): PluginLoadStatus =>
  failures.get(id) ? "error" : (hosts.get(id)?.status.get() ?? "off");

let isStarted = false;

/** Runs the installed plugins in this window, and follows what is installed, switched and allowed in any. */
export function startPlugins(): void {
  if (isStarted) return;
  isStarted = true;
  addEventListener("message", onPluginWindowMessage);
  getZibCollection(currentKnowledgeBaseId()).ReactiveStore.changes.addListener(({ _id, isSame }) => {
    if (!isSame) emitZibChanged(_id);
  });
  provide(zibChanges, { emitZibChanged });
  focusPropsChanged.addListener(() => emitPluginEvent(AppEvents.EditorSelectionChanged));
  followPluginStyles();
  followPluginCommands();
  followSidebarWidgets(runningPlugins);
  Tracker.autorun(() => {
    const installed = getInstalledPlugins();
    // Only the installed records may be tracked. What starting and stopping reads would otherwise
    // run this again.
    Tracker.nonreactive(() => followInstalled(installed));
  }, "plugins");
  // What a newer version asks for can only be allowed once it is known.
  void autoUpdateAllPlugins();
}

function emitZibChanged(zibId: string): void {
  // The first reaches widgets that listen to this one note by its key, the second those that
  // listen to all and find the id in the data.
  emitPluginEvent(AppEvents.ZibChanged, zibId);
  emitPluginEvent(AppEvents.GlobalZibChanged, undefined, { zibId });
}

function followInstalled(installed: Record<string, InstalledPlugin>): void {
  // Stopping comes first and takes a changed plugin out of `started`, so the second loop starts it
  // again with its new record.
  for (const [id, before] of started) {
    if (!installed[id]?.enabled || hasChanged(before, installed[id])) stop(id);
  }
  for (const plugin of Object.values(installed)) {
    if (plugin.enabled && !started.has(plugin.pluginId)) void start(plugin);
  }
}

/**
 * By content, as a new read may give new objects. Any differing field restarts the plugin,
 * `userScopes` included.
 */
const hasChanged = (before: InstalledPlugin, now: InstalledPlugin) => JSON.stringify(before) !== JSON.stringify(now);

function stop(id: string): void {
  started.delete(id);
  failures.delete(id);
  hosts.get(id)?.stop();
  hosts.delete(id);
}

async function start(plugin: InstalledPlugin): Promise<void> {
  const { pluginId, baseUrl, isLocal } = plugin;
  started.set(pluginId, plugin);
  // The record came with the account. On another computer the same address may be another program's.
  const found = isLocal ? await fetchPluginManifest(baseUrl) : undefined;
  // While the manifest was fetched, the plugin may have been stopped or started with a newer
  // record. Going on would give it a host that nobody wants, or a second one.
  if (started.get(pluginId) !== plugin) return;
  if (found && (found.errors || found.manifest.id !== pluginId)) {
    // It stays in `started`, so it isn't tried again until its record changes or it is switched
    // off and on.
    failures.set(pluginId, found.errors?.join("\n") ?? "Another plugin is served there.");
    return;
  }
  try {
    hosts.set(pluginId, new PluginHost(plugin, runPluginMethod));
  } catch (error) {
    failures.set(pluginId, messageOf(error));
  }
}
