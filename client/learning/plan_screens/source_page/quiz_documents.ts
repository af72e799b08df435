import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** Reactive. Quizzes of older versions are documents below their source. */
export const quizDocumentsOf = (source: ZibObject): ZibObject[] =>
  source.childrenZibAsyncReactive().filter((child) => child.getKeyAsString().startsWith("Quiz"));
