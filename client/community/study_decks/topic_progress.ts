import { getSkippedPaths, isUnderPath, listTopics } from "#client/learning/plan/state/topic_tree.ts";
import type { TopicProgressNode } from "#client/records/learning_source.ts";

/** What somebody has shown to know of a topic: to apply it in a quiz is more than to recall it from a card. */
export type MasteryLevel = "demonstrated_application" | "demonstrated_recall" | "got_wrong" | "not_learned";

export interface TopicProgress {
  path: string;
  title: string;
  level: MasteryLevel;
  /** False for what the person has skipped, and for all below it. */
  isCounted: boolean;
}

/** The topics that are practised, in the order of the outline. */
export function topicProgressIn(tree: TopicProgressNode): TopicProgress[] {
  const skipped = getSkippedPaths(tree);
  return listTopics(tree, { withSkipped: true }).map(({ path, topic }) => ({
    path,
    title: topic.title,
    level: levelOf(topic),
    isCounted: !isUnderPath(path, skipped),
  }));
}

function levelOf({ flashcard_mastery, quiz_mastery }: TopicProgressNode): MasteryLevel {
  if (flashcard_mastery === "got_wrong" || quiz_mastery === "got_wrong") return "got_wrong";
  if (quiz_mastery === "got_right") return "demonstrated_application";
  return flashcard_mastery === "got_right" ? "demonstrated_recall" : "not_learned";
}
