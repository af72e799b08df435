import { Accounts } from "#client/settings/account/accounts.ts";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { tutorVoice } from "../needs.ts";

interface SpokenKinds {
  replies: boolean;
  slides: boolean;
}

const BOTH: SpokenKinds = { replies: true, slides: true };

/** The tutor says what it writes. */
export const voiceOutputEnabled = new DeviceStoredValue<boolean>({ key: "tutorSpeaksReplies", defaultValue: false });

/** By account, so that the voice comes back as each of them had it. */
const beforeMute = new DeviceStoredValue<Readonly<Record<string, SpokenKinds>>>({
  key: "zibby-voice-before-mute",
  defaultValue: {},
  isValid: (stored) => typeof stored === "object" && stored !== null,
});

/** Reactive. */
export const isZibbyVoiceOn = (): boolean => voiceOutputEnabled.get() || tutorVoice().readsContentAloud();

export function setZibbyVoiceOn(isOn: boolean): void {
  const userId = Accounts.userId() ?? "";
  if (isOn) {
    const { replies, slides } = beforeMute.get()[userId] ?? BOTH;
    set(replies || slides ? { replies, slides } : BOTH);
    return;
  }
  const present = { replies: voiceOutputEnabled.get(), slides: tutorVoice().readsContentAloud() };
  if (present.replies || present.slides) beforeMute.set({ ...beforeMute.get(), [userId]: present });
  readingAloud().stopAll();
  set({ replies: false, slides: false });
}

function set({ replies, slides }: SpokenKinds): void {
  voiceOutputEnabled.set(replies);
  tutorVoice().setReadsContentAloud(slides);
}

/** Changes of the volume that follow each other so closely are one drag of the slider. */
const GESTURE_MS = 500;

/** How loud the tutor is. Silence remembers what was before it. */
export class TutorVolume {
  private restored = 1;
  private atStart = 1;
  private changedAt = 0;

  setVolume(volume: number, now = Date.now()): void {
    if (now - this.changedAt > GESTURE_MS) this.atStart = tutorVoice().volume();
    this.changedAt = now;
    if (volume === 0 && this.atStart > 0) this.restored = this.atStart;
    tutorVoice().setVolume(volume);
  }

  toggleMute(): void {
    const volume = tutorVoice().volume();
    if (volume > 0) this.restored = volume;
    tutorVoice().setVolume(volume > 0 ? 0 : this.restored);
  }
}

export const tutorVolume = new TutorVolume();
