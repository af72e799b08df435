/*
 * Picks one translated label for a topic, from the general case to the specific: asked about,
 * skipped without a record, skipped for everything under a saved name, and last by where the skip
 * was decided.
 */
import type { TopicProgressNode } from "#client/records/learning_source.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";

/** Whether a topic is asked about, and else where it was decided that it isn't. */
export function describeSkippedTopicReason({ skipped, skippedAs }: Pick<TopicProgressNode, "skipped" | "skippedAs">) {
  if (!skipped) return translate("Asked");
  // Nobody has noted it.
  if (!skippedAs) return translate("Skipped");
  const { createdAt, savedOn, source } = skippedAs;
  // The name wins over source and date: with savedOn set, even a skip from a quiz gets this label.
  if (savedOn) return translate("Skipped for everything in {{name}}", { name: savedOn });
  const date = createdAt
    ? new Date(createdAt).toLocaleDateString(getInterfaceLocale(), { month: "short", day: "numeric" })
    : "";
  switch (source) {
    case "quiz":
      return translate("Skipped in a quiz · {{date}}", { date });
    case "oral":
      return translate("Skipped in an oral exam · {{date}}", { date });
    case "sheet":
      return translate("Skipped here · {{date}}", { date });
    case "goals":
      return translate("From your course goals");
    // Also taken when the record has no source.
    default:
      return translate("Skipped in a lesson · {{date}}", { date });
  }
}
