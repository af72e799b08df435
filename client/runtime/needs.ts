import { service } from "#libs/shared/service.ts";

/** Where failures go that have no caller to reach: those of computations and of event listeners. */
export const failures = service<{ report(error: unknown, where: string): void }>("failures", {
  report: (error, where) => console.error(`[${where}]`, error),
});

/** Marks in the record of recent events that a debug report shows. */
export const debugEvents = service<{ mark(name: string): void }>("debugEvents", { mark() {} });

/** Makes one piece of view content of the parts of a translated text. */
export const translatedParts = service<{ join(parts: unknown[]): unknown }>("translatedParts", {
  join: (parts) => parts,
});

/** On which day weeks begin, where the user has chosen one. 0 is Sunday. */
export const weekChoice = service<{ firstDay(): number | undefined }>("weekChoice", { firstDay: () => undefined });
