import { recordUsage } from "./record_usage.ts";
import { Trackables } from "./trackables.ts";

/** By the name that the table of keys gives the shortcut. Tips that teach a key go once it was used. */
const trackablesByShortcut: Record<string, readonly string[] | undefined> = {
  Undo: [Trackables.activateUndo, Trackables.PressedCtrlZToUndo],
  Redo: [Trackables.activateRedo],
  OpenCreateMenu: [Trackables.OpenCreateMenu],
};

export function recordShortcutUsage(shortcut: string): void {
  for (const event of trackablesByShortcut[shortcut] ?? []) {
    void recordUsage(event, { triggeredBy: "shortcut" }, { onlyRecordOnce: true });
  }
}
