/*
 * Registers rows for the Queue settings pane, whose module is imported only on load.
 */
import { addSettings } from "#client/ui/registries/settings_rows.ts";

/** For windows, once at start-up. */
export function provideSchedules(): void {
  addSettings({
    pane: "Queue",
    order: 10,
    load: async () => (await import("./scheduler_settings.tsx")).schedulerSettings(),
  });
}
