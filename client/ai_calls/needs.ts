import { service } from "#libs/shared/service.ts";

/** A short message that stays as long as something lasts. One with the same id takes its place. */
// Filled in client/ui/provide_services.ts
export const lastingNotices = service<{ show(id: string, text: string): void; close(id: string): void }>(
  "lastingNotices",
  { show: (_, text) => console.warn(text), close() {} },
);
