/*
 * Puts the registered sources together into the panes of the settings page. `loadSettings` fetches
 * the rows, and `settingsPanes` combines them with the sources that are shown at the moment.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import {
  type SettingsGroup,
  type SettingsPaneLook,
  type SettingsSource,
  settingsSources,
} from "#client/ui/registries/settings_rows.ts";

export interface SettingsPane extends SettingsPaneLook {
  key: string;
  /** Those that are shown now, with the rows that are. */
  groups: readonly SettingsGroup[];
}

export type LoadedGroups = ReadonlyMap<SettingsSource, readonly SettingsGroup[]>;

/** What one feature cannot bring is reported, and missing from the page. */
export async function loadSettings(): Promise<LoadedGroups> {
  const loaded = await Promise.all(
    settingsSources().map(async (source) => {
      const groups = await source.load().catch((error) => {
        captureException(error);
        return [];
      });
      return [source, groups] as const;
    }),
  );
  // Keyed by the source object itself, so `settingsPanes` has to meet the same objects in the
  // registry.
  return new Map(loaded);
}

/** Reactive. Until the rows have loaded, all panes without them. */
export function settingsPanes(loaded?: LoadedGroups): SettingsPane[] {
  const sources = settingsSources().filter(isShown);
  const panes = sources.flatMap(({ pane, paneLook }) => {
    // Only a source with a look makes a pane. If that source is hidden, its pane is missing along
    // with the rows other sources add to it.
    if (!paneLook) return [];
    // A source without an order counts as 0, so one with 100 comes behind it.
    const ofPane = sources.filter((source) => source.pane === pane).sort((a, b) => (a.order ?? 0) - (b.order ?? 0));
    const groups = ofPane.flatMap((source) => loaded?.get(source) ?? []);
    return [{ ...paneLook, key: pane, groups: shownGroups(groups) }];
  });
  // Empty panes are dropped only after loading, since before it all of them are empty.
  return panes.filter(({ groups }) => !loaded || groups.length > 0).sort((a, b) => a.order - b.order);
}

function shownGroups(groups: readonly SettingsGroup[]): SettingsGroup[] {
  return groups
    .filter(isShown)
    .map((group) => ({ ...group, options: group.options.filter(isShown) }))
    .filter(({ options }) => options.length > 0);
}

/**
 * An entry without the function counts as shown.
 */
const isShown = (entry: { isShown?(): boolean }) => entry.isShown?.() !== false;
