import type { CSSProperties } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { toast } from "#client/ui/popups/toast.ts";
import {
  type BackgroundChoice,
  backgroundOfChoice,
  backgroundStyleVariables,
  defaultBackgroundChoice,
  isBackgroundChoice,
  normalizeBackground,
  type ThemeBackground,
  themeOfBackground,
} from "#client/ui/theme/background_themes.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import { lookOnBackground } from "#client/ui/theme/look_on_background.ts";
import { isBeautifulQueueDisplayMode } from "../../display_mode.ts";

export const beautifulQueueBackground = createSetting<BackgroundChoice>({
  key: "beautifulQueueBackground",
  syncType: SettingSyncType.Sync,
  validateFn: isBackgroundChoice,
});

/** What the user has chosen a moment ago, and what is not written yet. */
const pendingBackground = new ReactiveVar<BackgroundChoice | null>(null, Object.is, "pendingQueueBackground");

/** Reactive. */
export function getBackgroundChoice(): BackgroundChoice {
  return pendingBackground.get() ?? beautifulQueueBackground.get() ?? legacyChoice() ?? defaultBackgroundChoice;
}

/** The choice was kept on each device once. */
function legacyChoice(): BackgroundChoice | undefined {
  const custom = LocalReactiveDataStore.queue.legacyBeautifulBackgrounds.get()?.light as ThemeBackground | undefined;
  if (!isBackgroundChoice({ custom })) return undefined;
  const preset = themeOfBackground(custom!, "light");
  return preset ? { preset } : { custom: custom! };
}

/** Shows without being kept. */
export function setPendingBeautifulQueueBackground(choice: BackgroundChoice | null): void {
  pendingBackground.set(choice);
}

export const hasPendingBackground = (): boolean => pendingBackground.getNonReactive() !== null;

/** Keeps what shows. */
export async function savePendingBackground(): Promise<void> {
  const pending = pendingBackground.getNonReactive();
  try {
    if (pending) await saveBeautifulQueueBackground(pending);
  } catch {
    toast.error(translate("The background could not be saved."));
  }
}

/** Shows at once. When it cannot be saved, the one before is back. */
async function saveBeautifulQueueBackground(choice: BackgroundChoice): Promise<void> {
  pendingBackground.set(choice);
  try {
    const stored = "custom" in choice ? { custom: normalizeBackground(choice.custom) } : choice;
    await beautifulQueueBackground.set(stored, NOT_FOR_UNDO);
  } finally {
    if (pendingBackground.getNonReactive() === choice) pendingBackground.set(null);
  }
}

export interface PageLook {
  /** Texts are light, whatever the theme of the window. */
  isDark: boolean;
  style: CSSProperties;
}

/** Nothing where practice stands on the window's own ground. Reactive. */
export function getPageLook({ isPreview = false } = {}): PageLook | undefined {
  if (!isPreview && !isBeautifulQueueDisplayMode()) return undefined;
  const chosen = backgroundOfChoice(getBackgroundChoice(), isDarkMode() ? "dark" : "light");
  const { colorMode } = lookOnBackground({ isDarkMode: isDarkMode(), chosen });
  const style = paintOf(chosen);
  // What covers the page, such as a picture in the whole window, stands on the same.
  const ground = { "--queue-page-ground": style.background };
  return { isDark: colorMode === "dark", style: { ...style, ...ground } };
}

export function paintOf(background: ThemeBackground): CSSProperties {
  const [color] = background.colors;
  const image = background.type === "solid" ? color : "var(--beautiful-queue-page-background)";
  return { ...backgroundStyleVariables(background), background: image };
}
