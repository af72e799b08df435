import type { PluginScheduler } from "#client/cards/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { WidgetInstance } from "./widget_instance.ts";

/** One thing that a plugin has registered. Its id is the plugin's own. */
export interface Contribution {
  pluginId: string;
  widgetInstance: WidgetInstance;
  id: string;
}

interface Action extends Contribution {
  name: string;
  /** Runs what the widget has registered. Tells the user of a failure. */
  action(argument?: unknown): Promise<void>;
}

export interface ContributionKinds {
  Command: Action & { quickCode?: string; keyboardShortcut?: string };
  SettingButton: Action;
  SidebarButton: Action;
  ZibMenuItem: Action;
  MenuItem: Action & { location: string };
  CSS: Contribution & { css: string };
  StatusBarItem: Contribution & { html: string };
  Scheduler: Contribution & Pick<PluginScheduler, "name" | "parameters">;
}
export type ContributionKind = keyof ContributionKinds;

const MOST_OF_A_PLUGIN = 200;

/** More would only be there to slow the page down: each of them is listed somewhere. */
export function demandRoom(existing: Iterable<{ pluginId: string }>, pluginId: string): void {
  const own = [...existing].filter((each) => each.pluginId === pluginId);
  if (own.length >= MOST_OF_A_PLUGIN)
    throw new Error(`A plugin can register up to ${MOST_OF_A_PLUGIN} things of a kind`);
}

/** All things of one kind, of all plugins, in the order in which they came. */
class ContributionPoint<Record extends Contribution> {
  private readonly records: ReactiveVar<readonly Record[]>;

  constructor(readonly contributionName: string) {
    this.records = new ReactiveVar<readonly Record[]>([], Object.is, `plugins.${contributionName}`);
  }

  /** In place of what had the same id. */
  register(record: Record): void {
    const others = this.records.getNonReactive().filter((other) => contributionId(other) !== contributionId(record));
    demandRoom(others, record.pluginId);
    this.records.set([...others, record]);
  }

  /** Reactive, like `getById`. */
  getAll(): readonly Record[] {
    return this.records.get();
  }

  getById(id: string): Record | undefined {
    return this.records.get().find((record) => contributionId(record) === id);
  }

  removeAllOf(instance: WidgetInstance): void {
    const kept = this.records.getNonReactive().filter(({ widgetInstance }) => widgetInstance !== instance);
    if (kept.length < this.records.getNonReactive().length) this.records.set(kept);
  }
}

const point = <Kind extends ContributionKind>(kind: Kind) => new ContributionPoint<ContributionKinds[Kind]>(kind);

export const contributionPoints = {
  Command: point("Command"),
  SettingButton: point("SettingButton"),
  SidebarButton: point("SidebarButton"),
  ZibMenuItem: point("ZibMenuItem"),
  MenuItem: point("MenuItem"),
  CSS: point("CSS"),
  StatusBarItem: point("StatusBarItem"),
  Scheduler: point("Scheduler"),
};

/** Ids of plugins have no dot. */
export const contributionId = ({ pluginId, id }: Pick<Contribution, "pluginId" | "id">): string => `${pluginId}.${id}`;

/** For the user's own keys: never change it. */
export const getPluginCommandId = (pluginId: string, id: string): string =>
  `pluginCommand.${contributionId({ pluginId, id })}`;

export function useContributions<Kind extends ContributionKind>(kind: Kind): readonly ContributionKinds[Kind][] {
  return useReactive(() => contributionPoints[kind].getAll() as readonly ContributionKinds[Kind][], [kind], kind);
}
