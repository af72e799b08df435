import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Env } from "#libs/shared/env.ts";

/** How far people get who learn on a phone. */
type PhoneStep =
  | `${"Flashcards" | "Learn" | "Quiz" | "Source" | "Summary"}TabOpened`
  | "LearningPathSectionOpened"
  | "LessonOpened"
  | "LessonSlidesGenerated"
  | "SectionCompleted";

export function countPhoneStep(step: PhoneStep): void {
  if (Env.mobile.mode.isPhone) void recordUsage(`InteractiveLearnMobile${step}`);
}
