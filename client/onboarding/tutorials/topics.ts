/*
 * Holds the tutorial texts as data, together with the two session values that decide which of them
 * are on show. A caller that wants one tutorial goes through openTutorial, which stores its topic,
 * clears any category picked by hand and opens the page. The page then works out the category from
 * the topic, until setOpenTutorialCategory stores a choice that outranks it. The texts are built
 * anew on every call of tutorials, and their keys are action names, which the page turns into key
 * hints.
 */
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { pages } from "#client/model/decks/needs.ts";
import { grades } from "#client/records/grades.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";

/**
 * Value and type share one name, so code can write TutorialTopic.Header for the value and
 * TutorialTopic for the union of all values.
 */
export const TutorialTopic = {
  FindAndFilter: "FindAndFilter",
  FlashcardReviewRating: "FlashcardReviewRating",
  SwapUpDown: "SwapUpDown",
  Header: "Header",
  HighlightColor: "HighlightColor",
} as const;
export type TutorialTopic = (typeof TutorialTopic)[keyof typeof TutorialTopic];

export type TutorialCategory = "flashcards" | "notes";

export interface Tutorial {
  topic: TutorialTopic;
  category: TutorialCategory;
  title: string;
  /**
   * The page takes the text itself as the React key, so paragraphs within one tutorial have to
   * differ.
   */
  paragraphs: readonly string[];
  /** What the keys do, and which they are. */
  keys: readonly { label: string; action: ShortcutActionId }[];
}

/** Shows the tutorial on its page. */
export function openTutorial(topic: TutorialTopic): void {
  FastSession.openLeftSidebarTutorial.set(topic);
  // A category left over from an earlier choice would win over the topic: with "flashcards" still
  // stored, asking for Header would show the flashcard texts instead.
  FastSession.openLeftSidebarTutorialCategory.set(undefined);
  pages().open("Tutorials", {});
}

/**
 * The stored topic stays, so its tutorial still counts as the one asked for when its category
 * comes back.
 */
export function setOpenTutorialCategory(category: TutorialCategory): void {
  FastSession.openLeftSidebarTutorialCategory.set(category);
}

/**
 * As a function it translates when the page asks, not while the module loads. The order here is
 * the order within a category.
 */
export const tutorials = (): readonly Tutorial[] => [
  {
    topic: TutorialTopic.FlashcardReviewRating,
    category: "flashcards",
    title: translate("Rate how well you knew it"),
    paragraphs: [
      translate(
        "When you have seen the answer, say how well you remembered it. What you forgot comes back soon, what you knew easily comes back much later.",
      ),
      translate("Be honest rather than kind: a card that comes back too late has to be learned again."),
    ],
    keys: grades.map(({ keys, label }) => ({ label: translate(label), action: keys[0] })),
  },
  {
    topic: TutorialTopic.FindAndFilter,
    category: "notes",
    title: translate("Find and filter"),
    paragraphs: [
      translate(
        "Find goes through the words of an open document, one place after the other. The filter leaves only the lines that fit, with those above them.",
      ),
    ],
    keys: [
      { label: translate("Find"), action: "Find" },
      { label: translate("Filter Document"), action: "Filter" },
    ],
  },
  {
    topic: TutorialTopic.SwapUpDown,
    category: "notes",
    title: translate("Move lines up and down"),
    paragraphs: [translate("A line takes along all that stands below it. Select several lines to move them together.")],
    keys: [
      { label: translate("Move Up"), action: "SwapUp" },
      { label: translate("Move Down"), action: "SwapDown" },
    ],
  },
  {
    topic: TutorialTopic.Header,
    category: "notes",
    title: translate("Headings"),
    paragraphs: [translate("Make a line a heading to give a long document parts.")],
    keys: [
      { label: translate("Heading 1"), action: "HeaderLevel1" },
      { label: translate("Heading 2"), action: "HeaderLevel2" },
      { label: translate("Heading 3"), action: "HeaderLevel3" },
      { label: translate("Normal Text"), action: "HeaderClear" },
    ],
  },
  {
    topic: TutorialTopic.HighlightColor,
    category: "notes",
    title: translate("Highlight a line"),
    paragraphs: [
      translate(
        "A color marks the line, or all lines that you have selected. The menu of commands has more colors: type the name of one.",
      ),
    ],
    keys: [{ label: translate("Yellow"), action: "HighlightLevelYellow" }],
  },
];
