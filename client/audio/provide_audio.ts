import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { onAppStarted } from "#client/runtime/app_start.ts";
import { getIndexedDBKeysWithPrefix } from "#client/storage/local_store/device_key_value_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { hasOpenedRecording } from "./recording_on_screen.ts";

/** Called once, at start-up. What records and plays loads on first use. */
export function provideAudio(): void {
  sourceViews.add("audio", {
    matches: (zib) => zib.hasPowerup(BuiltInPowerupCode.AudioRecording),
    View: lazyComponent(async () => (await import("./viewer/audio_viewer.tsx")).AudioViewer),
  });
  addCommands({
    audio: {
      action: {
        run: async ({ document }) => {
          if (document) await (await import("./recording/start_recording.ts")).startRecordingForDocument(document);
        },
      },
    },
  });
  outlineAdditions.add(async (outline) => {
    await hasOpenedRecording.waitUntilTrue();
    return new (await import("./viewer/note_times.ts")).NoteTimes(outline);
  });
  onAppStarted(async () => {
    // Most starts have nothing to recover, and need no code for it.
    const left = await getIndexedDBKeysWithPrefix("recordingQueue.").catch(() => []);
    const isLeft = left.length > 0 || sessionStorage.getItem("recordingUnderWay") !== null;
    if (isLeft) await (await import("./recording/recovery.ts")).recoverAndTell();
  });
}
