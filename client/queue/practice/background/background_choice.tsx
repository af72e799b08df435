/*
 * Draws a radio group of round swatches, one for each background theme, painted as the theme looks
 * in the present light or dark mode. The marked swatch follows the reactive background choice, and
 * a press sets a new choice and saves it at once.
 */
import type { ReactElement } from "react";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  type BackgroundThemeId,
  backgroundOfTheme,
  backgroundThemes,
  getThemeColorName,
} from "#client/ui/theme/background_themes.ts";
import { useIsDarkMode } from "#client/ui/theme/dark_mode.ts";
import {
  getBackgroundChoice,
  paintOf,
  savePendingBackground,
  setPendingBeautifulQueueBackground,
} from "./page_background.ts";

/**
 * Object.keys is typed as plain strings, hence the cast.
 */
const ids = Object.keys(backgroundThemes) as BackgroundThemeId[];

/** One swatch for each background. */
export function BackgroundPresetPicker({ titleId }: { titleId?: string }): ReactElement {
  const mode = useIsDarkMode() ? "dark" : "light";
  const chosen = useReactive(() => getBackgroundChoice(), [], "useBeautifulQueueBackgroundSetting");
  const choose = (preset: BackgroundThemeId) => {
    // This must come first: saving takes no argument and works on the pending choice.
    setPendingBeautifulQueueBackground({ preset });
    void savePendingBackground();
  };
  return (
    <div role="radiogroup" aria-labelledby={titleId} className="flex max-w-[232px] flex-wrap justify-end gap-2">
      {ids.map((id) => {
        // A choice need not have a preset. The check narrows the type, and without a preset no
        // swatch is marked.
        const isChosen = "preset" in chosen && chosen.preset === id;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a swatch
          <button
            key={id}
            type="button"
            role="radio"
            aria-checked={isChosen}
            aria-label={getThemeColorName(id)}
            title={getThemeColorName(id)}
            style={paintOf(backgroundOfTheme(id, mode))}
            className={`size-7 rounded-full border ${isChosen ? "outline-2 outline-(--content-accent) outline-offset-2" : ""}`}
            onClick={() => choose(id)}
          />
        );
      })}
    </div>
  );
}
