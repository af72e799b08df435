import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { service } from "#libs/shared/service.ts";
import type { SpeakOptions, SpokenText } from "./whiteboard/narration_clock.ts";

/** The tutor's voice. Without one its words are read. `about`: whose words these are. Those of private notes never leave this computer. */
// Filled in client/start/feature_places/learning_tools.ts
export const lessonVoice = service<{
  speak?(text: string, options: SpeakOptions & { about: AboutNotes }): SpokenText;
  /** So that no silence comes before it. Resolves when it can be said. */
  prepare?(text: string, about: AboutNotes): Promise<void>;
}>("lessonVoice", {});
