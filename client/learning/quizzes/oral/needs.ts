import { service } from "#libs/shared/service.ts";

/** Says something aloud. Without a voice it is said at once. */
export const examinerVoice = service<{ say(text: string): { ended: Promise<void>; stop(): void } }>("examinerVoice", {
  say: () => ({ ended: Promise.resolve(), stop() {} }),
});
