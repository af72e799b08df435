/*
 * Shows what a running plugin has registered with the application, grouped by kind of
 * contribution. It goes through the contribution points of the host, keeps what carries the
 * plugin's id, and draws one titled group for each kind that has something.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { SectionHeading } from "#client/ui/display/text.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { type ContributionKind, contributionPoints } from "../host/contributions.ts";

/**
 * A function, so that the titles are translated when asked for and not when the module loads. Its
 * order is the order on the page, and the titles serve as React keys too, so no two kinds may
 * share one.
 */
const namesOfKinds = (): Record<ContributionKind, string> => ({
  Command: translate("Commands"),
  SettingButton: translate("Settings"),
  SidebarButton: translate("Buttons in the sidebar"),
  ZibMenuItem: translate("Entries in the menu of a line"),
  MenuItem: translate("Entries in other menus"),
  CSS: translate("Looks"),
  StatusBarItem: translate("Notes in the status bar"),
  Scheduler: translate("Schedulers for flashcards"),
});

/** What a plugin that runs has added to the application. */
export function PluginContributionInfo({ pluginId }: { pluginId: string }): ReactElement | null {
  const added = useReactive(
    () =>
      Object.entries(namesOfKinds()).flatMap(([kind, title]) => {
        const all = contributionPoints[kind as ContributionKind].getAll().filter((each) => each.pluginId === pluginId);
        // Not each kind of contribution has a name; without one, the id stands alone.
        const items = all.map((each) => ({ id: each.id, name: "name" in each ? each.name : undefined }));
        // An empty array vanishes in flatMap, so a kind without items gets no title.
        return items.length > 0 ? [{ items, title }] : [];
      }),
    [pluginId],
    "PluginContributionInfo",
  );
  if (added.length === 0) return null;
  return (
    <section className="mt-5">
      <SectionHeading>{translate("What it has added")}</SectionHeading>
      <dl className="mt-2 flex flex-col gap-2 text-ui">
        {added.map(({ items, title }) => (
          <div key={title}>
            <dt className="text-sm zq-clr-content-secondary">{title}</dt>
            {items.map(({ id, name }) => (
              <dd key={id} className="flex flex-wrap items-baseline gap-x-2">
                {name}
                <code className="text-sm zq-clr-content-tertiary">{id}</code>
              </dd>
            ))}
          </div>
        ))}
      </dl>
    </section>
  );
}
