import { translate } from "#client/runtime/translate.ts";
import { SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

/** For windows, once at start-up. */
export function provideAi(): void {
  addSettings({
    pane: "AI",
    paneLook: { name: translate("AI"), icon: SparklesOneIcon, order: 50 },
    isShown: () => backendBaseUrl !== "",
    load: async () => (await import("./switches/ai_settings.ts")).aiSettings(),
  });
}
