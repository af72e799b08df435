import { useEffect, useState } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  type SettingsGroup,
  type SettingsPaneLook,
  type SettingsSource,
  settingsSources,
} from "#client/ui/registries/settings_rows.ts";
import { ownPanes } from "./own_panes.ts";

export interface SettingsPane extends SettingsPaneLook {
  key: string;
  /** Those that are shown now, with the rows that are. */
  groups: readonly SettingsGroup[];
}

/** Reactive. What the page itself and all features bring. */
export const allSettingsSources = (): SettingsSource[] => [...ownPanes, ...settingsSources()];

export type LoadedGroups = ReadonlyMap<SettingsSource, readonly SettingsGroup[]>;

/** What one feature cannot bring is reported, and missing from the page. */
async function loadGroups(source: SettingsSource): Promise<readonly SettingsGroup[]> {
  try {
    return await source.load();
  } catch (error) {
    captureException(error);
    return [];
  }
}

export async function loadSettings(): Promise<LoadedGroups> {
  const sources = allSettingsSources();
  const groups = await Promise.all(sources.map(loadGroups));
  return new Map(sources.map((source, index) => [source, groups[index]]));
}

/** Those that have come so far: no pane waits for the rows of another. */
export function useSettingsGroups(): LoadedGroups {
  const sources = useReactive(allSettingsSources, [], "settingsSources");
  const [loaded, setLoaded] = useState<LoadedGroups>(new Map());
  useEffect(() => {
    for (const source of sources) {
      void loadGroups(source).then((groups) => setLoaded((before) => new Map(before).set(source, groups)));
    }
  }, [sources]);
  return loaded;
}

/** Reactive. A pane whose rows have not come yet has none. One that has none at all is left out. */
export function settingsPanes(loaded: LoadedGroups = new Map()): SettingsPane[] {
  const sources = allSettingsSources().filter(isShown);
  const panes = sources.flatMap(({ pane, paneLook }) => {
    if (!paneLook) return [];
    const ofPane = sources.filter((source) => source.pane === pane).sort((a, b) => (a.order ?? 0) - (b.order ?? 0));
    const groups = shownGroups(ofPane.flatMap((source) => loaded.get(source) ?? []));
    const isEmpty = groups.length === 0 && ofPane.every((source) => loaded.has(source));
    return isEmpty ? [] : [{ ...paneLook, key: pane, groups }];
  });
  return panes.sort((a, b) => a.order - b.order);
}

function shownGroups(groups: readonly SettingsGroup[]): SettingsGroup[] {
  return groups
    .filter(isShown)
    .map((group) => ({ ...group, options: group.options.filter(isShown) }))
    .filter(({ options }) => options.length > 0);
}

const isShown = (entry: { isShown?(): boolean }) => entry.isShown?.() !== false;
