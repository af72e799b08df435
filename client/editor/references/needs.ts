import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** Shows a note beside the reference that the pointer is on, or that was pressed on a card. */
// Filled in client/editor/outline/provide_outline.ts
export const notePreview = service<{ show(reference: HTMLElement, zibId: string, isPressed?: boolean): void }>(
  "notePreview",
);

/** Notes that stand for a passage of a source, such as a highlight. */
// Filled in client/reader/provide_reader.ts
export const passages = service<{
  /** Answers whether it was shown there. */
  open(zib: ZibObject): Promise<boolean>;
  /** What a pin says of it: its page, where its source has some. Reactive. Nothing for other notes. */
  pinOf(zib: ZibObject): { page?: string; colour: string; sourceId?: string } | undefined;
}>("passages", { open: async () => false, pinOf: () => undefined });
