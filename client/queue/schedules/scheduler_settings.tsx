/*
 * Adds the scheduler of the present knowledge base to the settings as one wide view. The view
 * reads that scheduler reactively and hands it to the editor with a function that writes changes.
 * Until one is stored the built-in default is shown, and the first write creates the record.
 */
import type { ReactElement } from "react";
import {
  createGlobalSchedulerIfDoesntExist,
  defaultScheduler,
  SpacedRepetitionSchedulerCollection,
} from "#client/cards/schedulers/scheduler_collection.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { SchedulerEditor } from "./scheduler_editor.tsx";

export function schedulerSettings(): SettingsGroup[] {
  return [
    {
      key: "scheduler",
      title: translate("When cards come back"),
      shortTitle: translate("Scheduler"),
      // Read anew at each call, so the group follows the flashcard setting.
      isShown: () => editingSettings.enableFlashcardFeatures.get(),
      options: [
        {
          kind: "view",
          title: translate("Scheduler"),
          keywords: translate(
            "spaced repetition interval fsrs ease retention steps weights algorithm retrain optimize",
          ),
          View: GlobalScheduler,
          isWide: true,
        },
      ],
    },
  ];
}

/** Reactive. The scheduler of all notes that have chosen none. */
function readGlobalScheduler(owner: string): SchedulerConfig {
  // The id is a user setting kept for each owner, so each knowledge base can have its own
  // scheduler.
  const id = coreUserSettings.spacedRepetitionSchedulerIdKb.get({ owner });
  const stored = id ? SpacedRepetitionSchedulerCollection(owner).findOneAsyncReactive(id) : undefined;
  // Covers both a missing id and an id whose record isn't found.
  return stored ? { ...stored } : defaultScheduler;
}

function GlobalScheduler(): ReactElement {
  const { owner, scheduler } = useReactive(
    () => {
      const owner = currentKnowledgeBaseId();
      return { owner, scheduler: readGlobalScheduler(owner) };
    },
    [],
    "globalScheduler",
  );
  // Creation waits for the first change, so merely opening the settings stores nothing. The update
  // carries the changed fields alone.
  const write = async (change: SchedulerConfig) => (await createGlobalSchedulerIfDoesntExist(owner)).update(change);
  return <SchedulerEditor {...{ owner, scheduler, write }} />;
}
