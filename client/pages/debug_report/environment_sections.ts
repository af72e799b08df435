/*
 * Describes the surroundings of the program for the report: version, system and identifiers, then
 * plugins and window, then the route and its history. The functions only read shared state, from
 * the settings, the router and the tabs. Paths pass through withoutTitles before they are shown,
 * and a new line with a path has to do the same.
 */
import type { DebugLines } from "#client/diagnostics/debug_report/report_format.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { getLocalKnowledgeBaseDirectory } from "#client/storage/ids/knowledge_base_folder.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import { router } from "#client/window/routes/page_router.ts";
import { tabs } from "#client/window/tabs/window_tabs.ts";
import { AppVersion, SourceRevision } from "#libs/shared/app_version.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { withoutTitles } from "#libs/shared/redaction.ts";

const { isMac, isWindows } = Env.os;
const LATEST_PATHS = 20;

/**
 * Asynchronous only because of the device id; the other values are at hand.
 */
export async function environment(owner: KnowledgeBaseId): Promise<DebugLines> {
  // What is neither Mac nor Windows is called Linux. Missing values become empty text, so that
  // their lines keep their place.
  return [
    `Browser or OS Name: Kessaro (${isMac ? "Mac" : isWindows ? "Windows" : "Linux"})`,
    `Version: ${AppVersion}`,
    `Hash: ${SourceRevision}`,
    `KB Path: ${getLocalKnowledgeBaseDirectory(owner) ?? ""}`,
    `Backend URL: ${backendBaseUrl}`,
    `Route: ${withoutTitles(router.current().path)}`,
    `Path: ${router.current().name ?? ""}`,
    `User: ${Accounts.userId() ?? ""}`,
    `KbId: ${owner}`,
    `Device: ${await getDeviceId()}`,
    `Time: ${Date.now()}`,
    `User Agent: ${navigator.userAgent}`,
  ];
}

export function overview(): DebugLines {
  const { currentlyInstalled, pluginData } = UserDataStore.installedPlugins;
  // A plugin is listed when it has data and is marked as installed. One that is switched off still
  // appears, with "Enabled: false".
  const plugins = Object.entries(pluginData.getNestedDict() ?? {}).flatMap(([id, { v }]) =>
    v && currentlyInstalled.getNested(id) ? [`${id} - ${v.manifest?.name} - Enabled: ${v.enabled}`] : [],
  );
  return [
    "Installed Plugins",
    plugins.length > 0 ? plugins : ["None"],
    `Connected to internet: ${onlineFlag.triggered}`,
    `Visible: ${document.visibilityState}, focused: ${document.hasFocus()}`,
    `Tabs: ${tabs.tabs.length}`,
  ];
}

export function routing(): DebugLines {
  const { path, name } = router.current();
  // The list of paths behind starts with the latest, so cutting it at 20 keeps the newest. Of the
  // paths ahead only their existence is told.
  const { back, forward } = router.pathsAround;
  return [
    `Route: ${withoutTitles(path)}`,
    `Path: ${name ?? ""}`,
    "Path history, the latest first",
    back.slice(0, LATEST_PATHS).map(withoutTitles),
    `Can go forward: ${forward.length > 0}`,
  ];
}
