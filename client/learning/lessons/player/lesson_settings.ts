import { createNestedSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

export type LessonFormat = "read" | "whiteboard";

/** How somebody likes their lessons, for all of them. */
export interface LessonPreferences {
  format: LessonFormat;
  /** "clear": short sentences and everyday words. */
  wording: "technical" | "clear";
  /** Of the tutor on the whiteboard. */
  speed: number;
  isVoiceOff: boolean;
  /** Knows what reviews are for. */
  hasSeenReviews: boolean;
}

const defaults: LessonPreferences = {
  format: "whiteboard",
  wording: "technical",
  speed: 1,
  isVoiceOff: false,
  hasSeenReviews: false,
};

const stored = createNestedSetting<unknown>({ key: "interactiveLearnPreferences", syncType: SettingSyncType.Sync });

/** The names under which older versions have written them stand in people's accounts. */
const keyOf = (name: keyof LessonPreferences) => encodeURIComponent(`preferences:${name}`).replaceAll(".", "%2E");

export const lessonPreferences = {
  /** Reactive. */
  get<Name extends keyof LessonPreferences>(name: Name): LessonPreferences[Name] {
    const value = stored.getNested(keyOf(name));
    return typeof value === typeof defaults[name] ? (value as LessonPreferences[Name]) : defaults[name];
  },
  set<Name extends keyof LessonPreferences>(name: Name, value: LessonPreferences[Name]): void {
    void stored.setNested(keyOf(name), value);
  },
};
