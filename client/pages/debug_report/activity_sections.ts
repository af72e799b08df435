/*
 * Gathers the report's lines on work under way, such as upgrades, AI calls, lessons and uploads,
 * and on connected gamepads. Each function takes a snapshot when called and changes nothing. Some
 * answer with a list of lines and others with one JSON string, as DebugLines allows both. The
 * modules for lessons and uploads are imported only when their section is asked for.
 */
import { runningAiCalls } from "#client/ai_calls/calls/call_records.ts";
import type { DebugLines } from "#client/diagnostics/debug_report/report_format.ts";
import { GLOBAL_UPGRADE_VERSION } from "#client/model/upgrades/upgrade_runner.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { SettingSyncType, storesLoadState } from "#client/storage/documents/settings_stores.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";

/* What the program is busy with: names and states, never a text. */

export function upgrading(owner: KnowledgeBaseId): DebugLines {
  const { migrationPageProgress, powerupMigrationPageProgress, runningMigration } = TabSyncedSession;
  const { numZibToUpgrade, progress } = runningMigration;
  // The flag belongs to one knowledge base, so the owner is passed along, and it is read without
  // subscribing to it.
  const isDone = UserDataStore.hasRunGlobalMigrationUpToVersion(GLOBAL_UPGRADE_VERSION).getNonReactive({ owner });
  // Numbers that are not set count as 0, so the line for the notes reads "0 / 0" when no upgrade
  // has filled them in.
  return [
    `Global Version: ${GLOBAL_UPGRADE_VERSION}`,
    // Each device does it for itself.
    "Should upgrade on device: true",
    `Done Upgrading=${isDone}`,
    `LoadedLocalUserDataStore=${storesLoadState.hasLoaded({ stores: [SettingSyncType.LocalKB] })}`,
    `LoadedAllUserDataStore=${storesLoadState.hasLoaded()}`,
    `Zib: ${progress.get() ?? 0} / ${numZibToUpgrade.get() ?? 0}`,
    `TG Migration: ${migrationPageProgress.get()}`,
    `Powerup Migration: ${powerupMigrationPageProgress.get()}`,
  ];
}

export function aiCommands(): DebugLines {
  const calls = runningAiCalls().map(({ promptName, seconds }) => `${promptName} for ${seconds} seconds`);
  // An explicit "None" tells an idle program from a section that has no answer.
  return calls.length > 0 ? calls : ["None"];
}

export async function lessons(): Promise<DebugLines> {
  const { describeOpenedLessons } = await import("#client/learning/lessons/page/opened_lesson.ts");
  return JSON.stringify(describeOpenedLessons());
}

export async function uploads(): Promise<DebugLines> {
  const { filesWaitingForUpload } = await import("#client/import_export/uploads/background_uploads.ts");
  const names = await filesWaitingForUpload();
  // The count covers all names but the list stops at 50: with 120 waiting, it says 120 and names
  // the first 50.
  return [`Recordings and files that wait for their upload: ${names.length}`, names.slice(0, 50)];
}

export function gamepads(): DebugLines {
  // The browser may leave null in the slots of absent gamepads, and the empty array drops those.
  // Of buttons and axes only the number is told, not their state.
  const found = [...navigator.getGamepads()].flatMap((pad) =>
    pad ? { id: pad.id, mapping: pad.mapping, buttons: pad.buttons.length, axes: pad.axes.length } : [],
  );
  return JSON.stringify(found);
}
