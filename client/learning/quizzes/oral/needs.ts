import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { service } from "#libs/shared/service.ts";

/** Says something aloud. Without a voice it is said at once. */
// Filled in client/start/feature_places/learning_tools.ts
export const examinerVoice = service<{ say(text: string, about: AboutNotes): { ended: Promise<void>; stop(): void } }>(
  "examinerVoice",
  {
    say: () => ({ ended: Promise.resolve(), stop() {} }),
  },
);
