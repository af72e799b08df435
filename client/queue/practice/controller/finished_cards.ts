import { isPassingScore } from "#client/records/repetition_scores.ts";
import { createSetting, NOT_FOR_UNDO, type SettingDefinition } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { queueFilteredFinishedCardIdsKey } from "../../filtered_queue.ts";
import type { QueueItem } from "../../queue_items.ts";
import type { LeftCard, QueueControllerPlugin } from "./queue_ports.ts";
import type { QueueProps } from "./queue_props.ts";

/**
 * A run through cards that need not be due cannot tell by their times where it was left. So it keeps which ones it is done
 * with, until it reaches its end or the user begins anew.
 */
export class FinishedCards implements QueueControllerPlugin {
  private constructor(private readonly setting: SettingDefinition<readonly string[]>) {}

  /** For a chosen list, and for a deck in its order. Others begin anew each time. */
  static of({ cardIds, noSRS, showInOrder, subQueueAllMode, subQueueId }: QueueProps): FinishedCards | undefined {
    if (!subQueueAllMode || !(cardIds || showInOrder)) return undefined;
    const key = cardIds ? queueFilteredFinishedCardIdsKey(cardIds) : `finishedCards.${subQueueId}`;
    return new FinishedCards(
      // Who has only tried cards out still has to practise them.
      createSetting<readonly string[]>({
        key: noSRS ? `${key}.noSRS` : key,
        syncType: SettingSyncType.Sync,
        defaultValue: [],
      }),
    );
  }

  get cardIds(): readonly string[] {
    return this.setting.getNonReactive();
  }

  clear(): Promise<void> {
    return this.setting.set([], NOT_FOR_UNDO);
  }

  onLeaveCard({ currentCard: { cardId }, extraBackData, isMovedToBack }: LeftCard): Promise<void> {
    const added = isPassingScore(extraBackData.score) && !isMovedToBack ? [cardId] : [];
    return this.setting.set((ids) => [...ids.filter((id) => id !== cardId), ...added], NOT_FOR_UNDO);
  }

  async onCurrentCardChanged(item: QueueItem | undefined): Promise<void> {
    if (!item) await this.clear();
  }
}
