/*
 * Lets a quiz be narrowed to some topics of a source. topicsOfSections flattens the sections into
 * one list of topics, presets and toggles pick ids from it, and bulletKeysOfSelection turns these
 * into the bullet keys by which a quiz is narrowed. selectionOfBulletKeys goes back from keys to
 * topics. The functions hold no state and return new selections.
 */
import type { LearnPdfSection, TopicMastery } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { bulletKeyOf, listOutlineBullets, listTopics, topicTreeOf } from "../../plan/state/topic_tree.ts";

/** What a quiz can be narrowed to. */
export interface QuizTopic {
  /**
   * Section id and path joined by "~", since the same path can occur in more than one section.
   */
  id: string;
  title: string;
  mastery: TopicMastery;
  bulletKeys: readonly string[];
}

/**
 * The order here is the order in which presetsFor returns them.
 */
const focusPresets = ["all", "got_wrong", "not_covered"] as const;
export type FocusPreset = (typeof focusPresets)[number];

/** No selection means everything. */
export interface QuizTopicSelection {
  /**
   * "all" is left out because an undefined selection stands for it. A toggle by hand makes any
   * preset "custom".
   */
  preset: Exclude<FocusPreset, "all"> | "custom";
  topicIds: readonly string[];
}

/**
 * Functions, so that the text is translated when it is shown and not when the module loads.
 */
const presetLabels: Record<FocusPreset, () => string> = {
  all: () => translate("All topics"),
  got_wrong: () => translate("Got wrong before"),
  not_covered: () => translate("Not covered yet"),
};
export const labelOfPreset = (preset: FocusPreset): string => presetLabels[preset]();

const masteryOfPreset: Record<Exclude<FocusPreset, "all">, TopicMastery> = {
  got_wrong: "got_wrong",
  not_covered: "not_practiced",
};

export function topicsOfSections(sections: readonly LearnPdfSection[]): QuizTopic[] {
  return sections.flatMap((section) => {
    // Listed once per section and then matched by exact path, so a bullet under a subtopic doesn't
    // count for the topic above it.
    const bullets = listOutlineBullets(section.outlineText);
    return listTopics(topicTreeOf(section)).map(({ path, topic }) => ({
      id: `${section.sectionId}~${path}`,
      title: topic.title,
      mastery: topic.quiz_mastery,
      bulletKeys: bullets.filter(({ topicPath }) => topicPath === path).map(({ text }) => bulletKeyOf(text)),
    }));
  });
}

/** Those that say something: what is true of all topics or of none narrows nothing. */
export function presetsFor(topics: readonly QuizTopic[]): FocusPreset[] {
  return focusPresets.filter((preset) => {
    // With 5 topics, a preset that matches 2 is offered, and one that matches 0 or 5 is not. "all"
    // stays even if there are no topics.
    const count = preset === "all" ? 0 : selectPreset(preset, topics).topicIds.length;
    return preset === "all" || (count > 0 && count < topics.length);
  });
}

export const selectPreset = (
  preset: Exclude<FocusPreset, "all">,
  topics: readonly QuizTopic[],
): QuizTopicSelection => ({
  preset,
  topicIds: topics.filter(({ mastery }) => mastery === masteryOfPreset[preset]).map(({ id }) => id),
});

/** A topic more, or less. Without any, it is everything again. */
export function toggleTopic(selection: QuizTopicSelection | undefined, id: string): QuizTopicSelection | undefined {
  const ids = selection?.topicIds ?? [];
  // Starts from the ids of the present selection, preset or not: "got_wrong" with a and b, toggled
  // at b, becomes "custom" with a.
  const topicIds = ids.includes(id) ? ids.filter((each) => each !== id) : [...ids, id];
  return topicIds.length > 0 ? { preset: "custom", topicIds } : undefined;
}

export function bulletKeysOfSelection(
  selection: QuizTopicSelection | undefined,
  topics: readonly QuizTopic[],
): string[] | undefined {
  // Undefined passes through as no restriction. Ids that are no longer among the topics drop out,
  // and the keys follow the order of the topics.
  return (
    selection && topics.filter(({ id }) => selection.topicIds.includes(id)).flatMap(({ bulletKeys }) => bulletKeys)
  );
}

/** The other way round, for a set-up that is opened again. */
export function selectionOfBulletKeys(
  keys: readonly string[] = [],
  topics: readonly QuizTopic[],
): QuizTopicSelection | undefined {
  const chosen = new Set(keys);
  // A topic counts as chosen only if all its keys are there: with A of a1 and a2, B of b1 and b2,
  // and the keys a1, a2 and b1, just A comes back. The length check is needed because every() is
  // true for an empty list, which would choose topics without bullets.
  const isChosen = ({ bulletKeys }: QuizTopic) => bulletKeys.length > 0 && bulletKeys.every((key) => chosen.has(key));
  const topicIds = topics.filter(isChosen).map(({ id }) => id);
  return topicIds.length > 0 ? { preset: "custom", topicIds } : undefined;
}

/** Own topics stand in one text. */
export function withOwnTopic(text: string, topic: string): string {
  const added = topic.trim();
  if (!added) return text;
  // "Cells" and " Ice " give "Cells; Ice". A blank text is replaced, so no separator stands at the
  // start.
  return text.trim() ? `${text}; ${added}` : added;
}

/** What the closed row says. */
export function describeFocus(selection: QuizTopicSelection | undefined, text: string, scope?: string): string {
  // A preset's name goes before a count, and both go before the user's own text, which shows only
  // if no topic is picked.
  if (selection && selection.preset !== "custom") return labelOfPreset(selection.preset);
  const count = selection?.topicIds.length ?? 0;
  if (count === 1) return translate("1 topic");
  if (count > 1) return translate("{{count, number}} topics", { count });
  return text.trim() || scope || translate("Everything");
}
