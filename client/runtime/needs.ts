import { service } from "#libs/shared/service.ts";

/** Where failures go that have no caller to reach: those of computations and of event listeners. */
// Filled in client/diagnostics/error_reporter.ts
export const failures = service<{ report(error: unknown, where: string): void }>("failures", {
  report: (error, where) => console.error(`[${where}]`, error),
});

/** Makes one piece of view content of the parts of a translated text. */
// Filled in client/ui/provide_services.ts
export const translatedParts = service<{ join(parts: unknown[]): unknown }>("translatedParts", {
  join: (parts) => parts,
});

/** On which day weeks begin, where the user has chosen one. 0 is Sunday. */
// Filled in client/start/shared_services.ts
export const weekChoice = service<{ firstDay(): number | undefined }>("weekChoice", { firstDay: () => undefined });
