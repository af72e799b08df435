/*
 * Turns key presses into steps of the practice. A listener on the document drops events that
 * belong to fields or to other parts of the window, then run tries the possible meanings in a
 * fixed order and reports whether one applied. The hook also keeps the focus on the page, so that
 * the keys go on working from card to card.
 */
import { type RefObject, useEffect } from "react";
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { cardActions } from "../card/card_actions.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { QueueCard } from "../card/queue_card.ts";
import type { Practice } from "./practice.ts";

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;

/**
 * Two actions lead to each grade, so two sets of keys can be bound side by side.
 */
const gradeKeys: readonly [ShortcutActionId, Grade][] = [
  ["QueueDontKnowIt", AGAIN],
  ["QueueHard", HARD],
  ["QueueMediumKnowIt", GOOD],
  ["QueueKnowIt", EASY],
  ["QueueDontKnowIt2", AGAIN],
  ["QueueHard2", HARD],
  ["QueueMediumKnowIt2", GOOD],
  ["QueueKnowIt2", EASY],
];

/** The keys of the queue, while the focus is in its page or nowhere. Fields and popups keep theirs. */
export function useQueueKeys(
  page: RefObject<HTMLElement | null>,
  practice: Practice,
  card: QueueCard | undefined,
): void {
  // The card is not a dependency: run asks the practice for it at each press, so a quick second
  // key meets the new card even before the next render.
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.repeat || !isForQueue(event, page.current)) return;
      // Only a key that was used is withheld from the browser; the others keep their usual effect.
      if (Tracker.nonreactive(() => run(event, practice))) event.preventDefault();
    };
    // Before the keys of the whole window.
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [page, practice]);

  // The next Space must not press the button that led here.
  useEffect(() => takeFocus(page.current), [page]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each card
  useEffect(() => {
    // Focus that lies outside the page is left where it is.
    if (page.current?.contains(document.activeElement)) takeFocus(page.current);
  }, [card, page]);
}

/** Unless the user writes an answer there. */
function takeFocus(page: HTMLElement | null): void {
  const isWriting = page?.contains(document.activeElement) && document.activeElement?.matches(FIELDS);
  if (!isWriting) page?.focus({ preventScroll: true });
}

const FIELDS = "input, textarea, select, [contenteditable=true]";

function isForQueue({ target }: KeyboardEvent, page: HTMLElement | null): boolean {
  if (!(target instanceof HTMLElement) || target.closest(FIELDS)) return false;
  // The body is the target when nothing has the focus.
  return target === document.body || !!page?.contains(target);
}

function run(event: KeyboardEvent, practice: Practice): boolean {
  const { card } = practice;
  // Comes before the check for editing, and works on a slide or at the end too. The card may take
  // back a step of its own; the queue goes back only if it did not.
  if (isUndo(event) || matchesShortcutAction(event, "QueueGoBackCard")) return card?.back() || practice.queue.back();
  if (!card || practice.isEditing) return false;
  // Read before the steps below, which may reveal the card.
  const isRevealed = card.isRevealed;
  const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey && !event.shiftKey;
  if (isPlain && (event.key === " " || event.key === "Enter")) {
    // The browser presses a focused button itself.
    if (event.target instanceof HTMLButtonElement) return false;
    card.goOn();
    return true;
  }
  if (card instanceof MultipleChoiceCard && !isRevealed) {
    // "1" picks options[0]. "0" gives index -1 and a letter gives NaN, so neither finds an option.
    const option = isPlain ? card.options[Number(event.key) - 1] : undefined;
    if (option) card.choose(option);
    else if (matchesShortcutAction(event, "QueueCheckMultipleChoiceAnswer")) card.reveal();
    else if (matchesShortcutAction(event, "QueueRevealMultipleChoiceAnswer")) card.giveUp();
    // Stops here so that the key that revealed the card isn't also taken for a grade.
    if (option || card.isRevealed) return true;
  }
  if (card instanceof OutlineQueueCard && card.canForgetAll && matchesShortcutAction(event, "QueueListCardForgotAll")) {
    card.forgetAll();
    return true;
  }
  const grade = gradeKeys.find(([action]) => matchesShortcutAction(event, action));
  if (grade) {
    // On a hidden card a grade key only reveals; it takes a second press to grade.
    if (isRevealed) card.grade(grade[1]);
    else card.reveal();
    return true;
  }
  if (matchesShortcutAction(event, "QueueTooEarly") || matchesShortcutAction(event, "QueueTooEarly2")) {
    card.skip();
    return true;
  }
  // Tried last, so the keys above win where a binding is shared.
  const action = cardActions(card.item, practice).find(({ key }) => key && matchesShortcutAction(event, key));
  action?.run();
  return !!action;
}

/** After a wrong grade many reach for it. */
function isUndo({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean {
  // Lower case, because with Caps Lock on the key arrives as "Z".
  return (ctrlKey || metaKey) && !shiftKey && !altKey && key.toLowerCase() === "z";
}
