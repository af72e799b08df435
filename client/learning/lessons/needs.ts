import { service } from "#libs/shared/service.ts";
import type { Speak } from "./whiteboard/narration_clock.ts";

/** The tutor's voice. Without one its words are read. */
// Filled in client/start/feature_places/learning_tools.ts
export const lessonVoice = service<{
  speak?: Speak;
  /** So that no silence comes before it. Resolves when it can be said. */
  prepare?(text: string): Promise<void>;
}>("lessonVoice", {});
