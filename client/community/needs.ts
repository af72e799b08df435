import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

export interface AttendedClass {
  classId: string;
  label: string;
}

/** As classes list it: an article, or the plan of a file. */
export interface SharedItem {
  type: string;
  id: string;
}

/** Classes that the user attends with others, and what is shared with them. */
// Filled in client/start/feature_places/course_tools.ts
export const classSharing = service<{
  /** Reactive. */
  classes(): readonly AttendedClass[];
  /** Asks, checks and tells how it went. Nothing when it was not shared. */
  share(zib: ZibObject, classId: string): Promise<{ itemId: string; itemType: string } | undefined>;
  /** Looks up a class that the user doesn't attend yet. Joining it makes a course for it. */
  ClassChoice?: ComponentType<{ onJoin(classId: string): Promise<unknown> }>;
  /** The same for a new version. Answers whether the class has it. */
  update(zib: ZibObject, classId: string, articleId: string): Promise<boolean>;
  unshare(classId: string, articleId: string): Promise<void>;
  /** The class that has the article. */
  classOf(articleId: string): Promise<string | undefined>;
  /** The user's course in whose class somebody has shared it. */
  courseOf(item: SharedItem): Promise<ZibObject | undefined>;
  /** So that its class knows what helps. Nobody waits for it. */
  noteStudy(item: SharedItem, engagement: { viewed: boolean; saved: boolean; interacted: boolean }): void;
}>("classSharing", {
  classes: () => [],
  share: async () => undefined,
  update: async () => false,
  async unshare() {},
  classOf: async () => undefined,
  courseOf: async () => undefined,
  noteStudy() {},
});

/** Cards to try for visitors without an account. */
// Filled in client/start/feature_places/course_tools.ts
export const guestPractice = service<{ QueuePreview?: ComponentType<{ zibs: readonly ZibObject[] }> }>(
  "guestPractice",
  {},
);
