import type { TopicProgressNode } from "#client/records/learning_source.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";

/** Whether a topic is asked about, and else where it was decided that it isn't. */
export function describeSkippedTopicReason({ skipped, skippedAs }: Pick<TopicProgressNode, "skipped" | "skippedAs">) {
  if (!skipped) return translate("Asked");
  // Nobody has noted it.
  if (!skippedAs) return translate("Skipped");
  const date = new Date(skippedAs.createdAt).toLocaleDateString(getInterfaceLocale(), {
    month: "short",
    day: "numeric",
  });
  switch (skippedAs.source) {
    case "quiz":
      return translate("Skipped in a quiz · {{date}}", { date });
    case "oral":
      return translate("Skipped in an oral exam · {{date}}", { date });
    case "sheet":
      return translate("Skipped here · {{date}}", { date });
  }
}
