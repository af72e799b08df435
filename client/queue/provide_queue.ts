import { translate } from "#client/runtime/translate.ts";
import { LabsFlaskIcon, LayersIcon } from "#client/ui/icons/icons.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { provideQueueCount } from "./queue_count.ts";

/** For windows, once at start-up. */
export function provideQueue(): void {
  provideQueueCount();
  addSettings({
    pane: "Queue",
    paneLook: {
      name: translate("Practice"),
      icon: LayersIcon,
      order: 40,
    },
    load: async () => (await import("./practice_settings.tsx")).practiceSettings(),
  });
  addSettings({
    pane: "Labs",
    paneLook: {
      name: translate("Labs"),
      icon: LabsFlaskIcon,
      order: 70,
    },
    load: async () => (await import("./look_settings.ts")).practiceLookSettings(),
  });
}
