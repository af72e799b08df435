import { IGNORED_ERROR_TEXTS } from "#client/diagnostics/ignored_errors.ts";

/** What browsers say when a worker could not load one of the application's own scripts: an update has replaced it. */
const lostScript = /(?:dynamically imported module|importScripts)[\s\S]*\/assets\/[\w.-]+\.js/i;
const tellingFields = ["name", "message", "type", "value", "reason", "cause"];

/** Whether a worker's error needs no report. Lists and records count by what they hold. */
export function isIgnorableWorkerError(value: unknown): boolean {
  const seen = new Set<unknown>();
  const isIgnorable = (part: unknown): boolean => {
    if (typeof part === "string")
      return lostScript.test(part) || IGNORED_ERROR_TEXTS.some((text) => part.includes(text));
    // Errors may name each other as their causes.
    if (part === null || typeof part !== "object" || seen.has(part)) return false;
    seen.add(part);
    if (Array.isArray(part)) return part.some(isIgnorable);
    if (part instanceof Error) return isIgnorable(part.name) || isIgnorable(part.message);
    return tellingFields.some((field) => isIgnorable((part as Record<string, unknown>)[field]));
  };
  return isIgnorable(value);
}
