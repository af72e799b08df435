import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { LeftCard, QueueControllerPlugin } from "./queue_ports.ts";

export interface CheckpointEntry {
  QueueType: string;
  /** How long the card was on screen, in milliseconds. */
  elapsedTime: number;
  time: number;
}

/** A pause of this length begins another sitting. */
const CHECKPOINT_WINDOW_MS = 10 * 60_000;
/** The list is written whole with each answer. */
const MOST_ENTRIES = 200;

const syncType = SettingSyncType.Sync;
const queueCheckpointData = createSetting<readonly CheckpointEntry[]>({
  key: "queueCheckpointData",
  syncType,
  defaultValue: [],
});
const queueCheckpointLastTime = createSetting<number>({ key: "queueCheckpointLastTime", syncType, defaultValue: 0 });

/** Keeps the cards of the present sitting, over all queues and devices. */
export class QueueCheckpointTracker implements QueueControllerPlugin {
  private currentCardStartTime = 0;

  onCurrentCardChanged(): void {
    this.currentCardStartTime = currentTimeMs();
  }

  async onLeaveCard({ countAsPracticedCard, currentCard, extraBackData }: LeftCard): Promise<void> {
    if (!countAsPracticedCard || extraBackData.score === RepetitionScore.TOO_EARLY) return;
    const time = currentTimeMs();
    const entry = { QueueType: currentCard.QueueType, elapsedTime: time - this.currentCardStartTime, time };
    await extraBackData.answer;
    const goesOn = time - queueCheckpointLastTime.getNonReactive() <= CHECKPOINT_WINDOW_MS;
    await Promise.all([
      queueCheckpointLastTime.set(time, NOT_FOR_UNDO),
      queueCheckpointData.set((entries) => [...(goesOn ? entries : []), entry].slice(-MOST_ENTRIES), NOT_FOR_UNDO),
    ]);
  }
}
