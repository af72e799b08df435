import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Fills the properties of a new instance for which the user has asked an AI to. */
// Filled in client/ai/provide_ai.ts
export const tableAutofill = service<{
  /** Reactive. */
  isOffered(column: ZibObject): boolean;
  start(instance: ZibObject): Promise<void>;
  /** For all notes with the tag that have no value in this column yet. */
  startColumn(column: ZibObject, tag: ZibObject): Promise<void>;
}>("tableAutofill", {
  isOffered: () => false,
  async start() {},
  async startColumn() {},
});
