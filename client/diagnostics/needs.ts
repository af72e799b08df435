import { service } from "#libs/shared/service.ts";

/** What logs and reports say about the account. */
// Filled in client/start/shared_services.ts
export const reportedAccount = service<{
  /** Nothing while nobody is signed in. */
  userId(): string | undefined;
  isAdministrator(): boolean;
}>("reportedAccount", { userId: () => undefined, isAdministrator: () => false });

// Filled in client/start/shared_services.ts
export const reportedState = service<{
  /** The jobs that run at this moment, as text. */
  activeJobs(): string;
  /** False for a version too old to report anything of interest. */
  canSendErrorReport(): Promise<boolean>;
  /** A failure to load code that a newer version of the page has replaced. */
  isChunkLoadError(error: unknown): boolean;
}>("reportedState", {
  activeJobs: () => "",
  canSendErrorReport: async () => true,
  isChunkLoadError: () => false,
});

/** How the program is at this moment, redacted, for a report to whoever helps. */
// Filled in client/start/page_services.ts
// Filled in workers/heavy/main.ts
export const debugReport = service<{ text(): Promise<string> }>("debugReport", { text: async () => "" });
