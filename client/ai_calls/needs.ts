import type { ImageElement } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";

/** A short message that stays as long as something lasts. One with the same id takes its place. */
// Filled in client/ui/provide_services.ts
export const lastingNotices = service<{ show(id: string, text: string): void; close(id: string): void }>(
  "lastingNotices",
  { show: (_, text) => console.warn(text), close() {} },
);

/** An image without what was cut off or painted over, as a file. Nothing for one that is shown as it is. Fails when it can't be read. */
// Filled in client/drawing/provide_drawing.ts
export const seenImages = service<{ fileOf(image: ImageElement, knowledgeBaseId: string): Promise<Blob | undefined> }>(
  "seenImages",
  { fileOf: async () => undefined },
);
