import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** What the window shows of a source, for the summary beside it. */
export const sourceOnScreen = service<{
  /** A PDF, an article or a recording; the one in use first. Reactive. */
  current(): ZibObject | undefined;
  /** More of it is coming. Reactive. */
  isRecording(source: ZibObject): boolean;
  /** Brings a sentence into view and marks it for a moment. */
  showSentence(source: ZibObject, sentence: string): Promise<void>;
  /** Of an article, in their order. `level`: from 1 to 6. */
  headingsOf(source: ZibObject): Promise<readonly { title: string; level: number }[]>;
  showHeading(source: ZibObject, index: number): Promise<void>;
}>("sourceOnScreen", {
  current: () => undefined,
  isRecording: () => false,
  async showSentence() {},
  headingsOf: async () => [],
  async showHeading() {},
});
