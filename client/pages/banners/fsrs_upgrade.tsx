/*
 * Leads users from a plugin's schedulers to the built-in FSRS. The banner and its popup both read
 * useSchedulersOfRetiredPlugin, so each updated scheduler leaves the list by itself. Once the list
 * is empty, the popup offers to uninstall the plugin.
 */
import { type ReactElement, useEffect, useReducer, useState } from "react";
import {
  type SpacedRepetitionScheduler,
  SpacedRepetitionSchedulerCollection,
} from "#client/cards/schedulers/scheduler_collection.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LayersIcon } from "#client/ui/icons/icons.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { plugins } from "#client/window/needs.ts";
import { NewsBanner } from "./news_banners.tsx";

/** It scheduled cards by FSRS before that was built in. */
const RETIRED_PLUGIN_ID = "fsrs";

/** Nothing until they have loaded. */
function useSchedulersOfRetiredPlugin(): SpacedRepetitionScheduler[] | undefined {
  const collection = SpacedRepetitionSchedulerCollection(currentKnowledgeBaseId());
  const hasLoaded = useReactive(() => collection.hasLoadedReactiveStore(), [collection], "schedulersHaveLoaded");
  const [, drawAgain] = useReducer((times: number) => times + 1, 0);
  // The search below is done anew in each render, so each change in the store has to cause one.
  // What addListener returns is handed to React as the cleanup of the effect.
  useEffect(() => collection.ReactiveStore.changes.addListener(() => drawAgain()), [collection]);
  // Undefined means not loaded yet and an empty array means none left. The popup needs the
  // difference, or it would report success while still loading.
  return hasLoaded ? collection.find({ pluginId: RETIRED_PLUGIN_ID }).fetch() : undefined;
}

export function FsrsUpgradeBanner(): ReactElement | null {
  const isNeeded = Boolean(useSchedulersOfRetiredPlugin()?.length);
  // Lasts only as long as the component is mounted, so the banner comes back later while
  // schedulers are left to update.
  const [isClosed, setClosed] = useState(false);
  if (!isNeeded || isClosed) return null;
  const title = translate("Update your schedulers");
  return (
    <NewsBanner
      icon={LayersIcon}
      text={translate("Some of your cards are scheduled by a plugin that is now built in.")}
      action={
        <Button size="small" onClick={() => setPopupContent(<FsrsUpgradeAssistant />, { title, size: "sm" })}>
          {title}
        </Button>
      }
      onClose={() => setClosed(true)}
    />
  );
}

function FsrsUpgradeAssistant(): ReactElement {
  const schedulers = useSchedulersOfRetiredPlugin();
  if (!schedulers) return <p className="text-ui">{translate("Just a moment...")}</p>;
  if (schedulers.length === 0) {
    return (
      <div className="flex flex-col items-start gap-3 text-ui">
        <p className="font-semibold">{translate("All schedulers have been updated!")}</p>
        <PluginRow />
      </div>
    );
  }
  // Clearing pluginId is what takes a scheduler out of the search above, so its row goes after the
  // update. The last one to go brings up the message that all are done.
  const builtIn = { pluginId: null, pluginName: null, schedulerType: SchedulerType.FSRS };
  return (
    <ul className="flex flex-col gap-2 text-ui">
      {schedulers.map((scheduler) => (
        <li key={scheduler._id} className="flex items-center gap-3">
          <span className="min-w-0 flex-1 truncate">{scheduler.getDisplayName()}</span>
          <Button onClick={() => void scheduler.update(builtIn)}>{translate("Migrate to FSRSv4")}</Button>
        </li>
      ))}
    </ul>
  );
}

function PluginRow(): ReactElement | null {
  const plugin = useReactive(() => plugins().installed(RETIRED_PLUGIN_ID), [], "retiredPlugin");
  // Keeps the state of the first render. A plugin that was there and has gone since gets the
  // message below, and one that was never there shows nothing.
  const [wasInstalled] = useState(plugin !== undefined);
  if (plugin) return <Button onClick={() => void plugin.uninstall()}>{translate("Uninstall FSRSv3")}</Button>;
  if (!wasInstalled) return null;
  return <p className="font-semibold">{translate("FSRS plugin has been successfully uninstalled.")}</p>;
}
