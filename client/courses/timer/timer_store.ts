import { getUserPracticeCounter } from "#client/cards/goals/syncable_counter.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import {
  award,
  endPhase,
  noTimer,
  pause,
  resume,
  startPhase,
  stopSession,
  type TimerRecord,
  type TimerSession,
} from "./timer_record.ts";
import { interactiveLearnPomodoro } from "./timer_settings.ts";

/** The timer of the signed-in account. Every window shows the same one. */
export const studyTimer = {
  /** Reactive. */
  state: (): TimerRecord => ({ ...noTimer, ...interactiveLearnPomodoro.get() }),
  start: (phase: TimerSession["phase"] = "study") =>
    change((record) => startPhase(record, phase, currentTimeMs(), generateId())),
  pause: () => change((record) => pause(record, currentTimeMs())),
  resume: () => change((record) => resume(record, currentTimeMs())),
  stop: (id: string) => change((record) => stopSession(record, id)),
  setAlarmEnabled: (alarmEnabled: boolean) => change((record) => ({ ...record, alarmEnabled })),

  /** Counted for the day at once, by the window in which they were earned: two windows would count them twice later. */
  async awardXP(count = 1): Promise<void> {
    await UserDataStoreUtils.waitUntilLoaded();
    await Promise.all([change((record) => award(record, count)), getUserPracticeCounter().increment(count)]);
  },

  /** Called by every window when the time is over. Only one ends the phase, and that one tells the user. */
  endPhaseOnce: (endsAt: number, tell: (phase: TimerSession["phase"], isLoud: boolean) => void): Promise<void> =>
    navigator.locks.request("studyTimerEnds", async () => {
      const before = studyTimer.state();
      const after = endPhase(before, endsAt);
      if (after === before) return;
      // Points may be earned meanwhile.
      await change((record) => endPhase(record, endsAt));
      tell(after.session!.phase, after.alarmEnabled);
    }),
};

async function change(next: (record: TimerRecord) => TimerRecord): Promise<void> {
  await interactiveLearnPomodoro.set((stored) => next({ ...noTimer, ...stored }), NOT_FOR_UNDO);
}

let sound: AudioContext | undefined;

/** Browsers let a page sound only after a press on it. */
export function prepareAlarm(): void {
  try {
    sound ??= new AudioContext();
    inBackground(sound.resume());
  } catch (error) {
    captureException(error, { extra: { what: "Study timer audio failed" } });
  }
}

/** Three soft notes. */
export function soundAlarm(): void {
  prepareAlarm();
  if (!sound) return;
  for (const [index, frequency] of [523, 659, 784].entries()) {
    const start = sound.currentTime + 0.25 * index;
    const [note, volume] = [sound.createOscillator(), sound.createGain()];
    note.frequency.value = frequency;
    volume.gain.setValueAtTime(0.25, start);
    volume.gain.exponentialRampToValueAtTime(0.001, start + 0.8);
    note.connect(volume).connect(sound.destination);
    note.start(start);
    note.stop(start + 0.8);
  }
}
