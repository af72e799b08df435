import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

export interface AttendedClass {
  classId: string;
  label: string;
}

/** Classes that the user attends with others, and what is shared with them. */
export const classSharing = service<{
  /** Reactive. */
  classes(): readonly AttendedClass[];
  /** Asks, checks and tells how it went. Nothing when it was not shared. */
  share(zib: ZibObject, classId: string): Promise<{ itemId: string; itemType: string } | undefined>;
  /** The same for a new version. Answers whether the class has it. */
  update(zib: ZibObject, classId: string, articleId: string): Promise<boolean>;
  unshare(classId: string, articleId: string): Promise<void>;
  /** The class that has the article. */
  classOf(articleId: string): Promise<string | undefined>;
}>("classSharing", {
  classes: () => [],
  share: async () => undefined,
  update: async () => false,
  async unshare() {},
  classOf: async () => undefined,
});
