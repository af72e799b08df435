import { service } from "#libs/shared/service.ts";

/** What the window does for the first steps of a new account. */
// Filled in client/start/routes/first_steps.ts
export const firstSteps = service<{
  /** Reactive. The account has them behind it, or has gone past them. */
  areOver(): boolean;
  /** They are for new accounts only: never for somebody without one, nor for somebody who has notes. */
  areWanted(): Promise<boolean>;
  /** From now on they never come by themselves. */
  complete(): Promise<void>;
  /** These two lead away at once, whatever is still being stored, and no way back leads here. */
  openNotes(): void;
  openDocument(zibId: string): void;
  /** Shows the first steps from their beginning. */
  beginAnew(): void;
  /** That of the browser, while the interface speaks English to somebody who may not. The application starts again with it. */
  otherLanguage(): { name: string; speak(): Promise<void> } | undefined;
}>("firstSteps", {
  areOver: () => true,
  areWanted: async () => false,
  async complete() {},
  openNotes() {},
  openDocument() {},
  beginAnew() {},
  otherLanguage: () => undefined,
});
