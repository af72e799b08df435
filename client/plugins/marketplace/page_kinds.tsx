/*
 * Decides whether a manifest counts as a plugin or a theme, and holds the words that differ
 * between the two. The lists filter with isOfKind, so a manifest belongs to exactly one kind.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";

/** The same screen shows plugins, and those among them that only change the looks. */
export type PageKind = "plugins" | "themes";

/**
 * A theme list with at least one entry makes it a theme; a missing or empty one makes it a plugin.
 */
export const kindOf = ({ theme = [] }: { theme?: readonly string[] }): PageKind =>
  theme.length > 0 ? "themes" : "plugins";

export const isOfKind = (kind: PageKind, manifest: { theme?: readonly string[] }) => kindOf(manifest) === kind;

/**
 * Keyed by PageKind, so a new kind has to bring its texts. They are functions in order to be
 * translated at the time of display.
 */
export const textsOfKind = {
  plugins: {
    title: () => translate("Plugins"),
    none: () => translate("You haven't installed any plugins yet."),
    wayOut: () => translate("Go to the Browse tab to download some plugins."),
    whatItIs: () => translate("A plugin is a page on the web, or one that you write yourself."),
  },
  themes: {
    title: () => translate("Themes"),
    none: () => translate("You haven't installed any themes yet."),
    wayOut: () => translate("Go to the Browse tab to download some themes."),
    whatItIs: () => translate("A theme is a plugin that changes the looks. Light and dark are in the settings."),
  },
};

export function NoResultsView({ kind }: { kind: PageKind }): ReactElement {
  return (
    <EmptyState icon={SidebarSearchIcon} title={translate("No results found")}>
      {translate("We couldn't find any {{itemType}} matching your query.", { itemType: kind })}
    </EmptyState>
  );
}
