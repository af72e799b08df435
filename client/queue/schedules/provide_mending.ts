import { addSettings } from "#client/ui/registries/settings_rows.ts";

/** What is set right outside practice. For windows, once at start-up. */
export function provideMending(): void {
  addSettings({
    pane: "Queue",
    order: 10,
    load: async () => (await import("./scheduler_settings.tsx")).schedulerSettings(),
  });
}
