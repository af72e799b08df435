import { type RefObject, useEffect } from "react";
import { actionsForKey, matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { type GradeDescription, grades } from "#client/records/grades.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { Env } from "#libs/shared/env.ts";
import { ListCard } from "../../practice/card/list_card.ts";
import { MultipleChoiceCard } from "../../practice/card/multiple_choice_card.ts";
import { SetCard } from "../../practice/card/set_card.ts";
import type { SpacedRepetitionBase } from "../../practice/card/spaced_repetition_base.ts";
import { readingOf } from "../../practice/card/spoken_card.ts";
import type { CheckpointHandle } from "../../practice/checkpoint.ts";
import type { Practice } from "../../practice/practice.ts";
import type { QueueItem } from "../../queue_items.ts";
import { cardActionGroups } from "./card_menu.ts";

const FIELDS = "input, textarea, select, [contenteditable=true]";
/** They may not have the focus yet. */
const OPEN_LAYERS = "[aria-modal=true], [role=menu]";
const LAYERS = "[role=dialog], [role=menu], [role=listbox]";

/** The keys of the queue, while the focus is in its page, in its part of the top bar, or nowhere. */
export function useQueueKeys(
  page: RefObject<HTMLElement | null>,
  practice: Practice,
  item: QueueItem | undefined,
): void {
  useEffect(() => {
    // A button that was clicked keeps the focus, and must not keep Space too.
    let isTabbing = false;
    const onKeyDown = (event: KeyboardEvent) => {
      isTabbing ||= event.key === "Tab";
      if (event.defaultPrevented || event.isComposing || !isForQueue(event, page.current, practice)) return;
      if (isTabbing && isGoOnKey(event) && event.target instanceof HTMLButtonElement) return;
      if (event.repeat) {
        // One that is held must neither run through the cards nor scroll.
        if (isGoOnKey(event)) event.preventDefault();
      } else if (Tracker.nonreactive(() => run(event, practice))) {
        event.preventDefault();
        isTabbing = false;
        takeFocus(page.current);
        // What the key has changed is in the very next frame.
        Tracker.flush();
      }
    };
    const closed = new AbortController();
    // Before the keys of the whole window.
    document.addEventListener("keydown", onKeyDown, { signal: closed.signal });
    document.addEventListener("pointerdown", () => (isTabbing = false), { signal: closed.signal });
    const takeOver = () => leaveNotesBeside(page.current);
    page.current?.addEventListener("pointerdown", takeOver, { signal: closed.signal, capture: true });
    if (!practice.props.embedded) takeOver();
    else {
      const follow = ({ target }: Event) => {
        practice.isInUse = page.current!.contains(target as Node);
      };
      for (const name of ["pointerdown", "focusin"])
        document.addEventListener(name, follow, { signal: closed.signal, capture: true });
    }
    return () => closed.abort();
  }, [page, practice]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: with each item
  useEffect(() => {
    if (practice.isInUse) takeFocus(page.current);
  }, [item, page]);
}

/** Whoever comes to practice from a line has left the caret there: it would take all answers for words. */
function leaveNotesBeside(page: HTMLElement | null): void {
  const { activeElement } = document;
  if (!activeElement?.closest(FIELDS) || activeElement.closest(LAYERS) || page?.contains(activeElement)) return;
  // Else the line takes the caret back.
  FocusManager.blurFocusedElement();
  (activeElement as HTMLElement).blur();
}

/** Unless the user writes, or has a menu or dialog open. What scrolls gets it, so that keys move a long card. */
function takeFocus(page: HTMLElement | null): void {
  if (document.activeElement?.closest(`${FIELDS}, ${LAYERS}`)) return;
  page?.querySelector<HTMLElement>("[data-queue-scroller]")?.focus({ preventScroll: true });
}

function isForQueue({ target }: KeyboardEvent, page: HTMLElement | null, { isInUse, props }: Practice): boolean {
  if (!(target instanceof HTMLElement) || target.closest(FIELDS) || document.querySelector(OPEN_LAYERS)) return false;
  if (page?.contains(target)) return true;
  return isInUse && (target === document.body || (!props.embedded && !!target.closest("[data-queue-actions]")));
}

/** Answers whether the key was one of the queue. */
function run(event: KeyboardEvent, practice: Practice): boolean {
  const { card, checkpointRef, isEditing } = practice;
  if (isEditing) {
    if (event.key === "Escape") practice.endEditing();
    return event.key === "Escape";
  }
  if (isUndo(event) || matchesShortcutAction(event, "QueueGoBackCard")) {
    practice.back();
    return true;
  }
  if (!card) return !!checkpointRef.current && runOnSlide(event, checkpointRef.current);
  return runForKind(event, card) || runOnVoice(event, card) || runOnCard(event, card, practice);
}

function runOnSlide(event: KeyboardEvent, slide: CheckpointHandle): boolean {
  const isStop = event.key === "Escape" && slide.escapeStopsLearning;
  if (!isStop && !isGoOnKey(event)) return false;
  if (!slide.canRunShortcut()) return true;
  if (!isStop) keepAnswersOutOfTexts(event);
  (isStop ? slide.onStopLearning : slide.onContinueLearning)();
  return true;
}

/** Longer than between two keys of somebody who hurries through cards. */
const PAUSE_MS = 1000;

/**
 * The key may have opened a document. Whoever was answering in a rhythm notices that there are no more cards some keys later:
 * until a pause, or a key that answers nothing, they are no words.
 */
function keepAnswersOutOfTexts({ timeStamp: lastAt }: KeyboardEvent): void {
  const listening = new AbortController();
  const onKeyDown = (event: KeyboardEvent) => {
    const isAnswer = isGoOnKey(event) || gradeOfKey(event);
    if (!isAnswer || event.timeStamp - lastAt > PAUSE_MS) {
      listening.abort();
      return;
    }
    lastAt = event.timeStamp;
    const isTyped = event.key.length === 1 || event.key === "Enter";
    if (!isTyped || !(event.target instanceof Element && event.target.closest(FIELDS))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  // Keys that wait for the document come here only when it is there. The window hears of them before.
  document.addEventListener("keydown", onKeyDown, { capture: true, signal: listening.signal });
}

/** Digits by their place on the keyboard: with Shift, and on some layouts without, they give other characters. */
function runForKind(event: KeyboardEvent, card: SpacedRepetitionBase): boolean {
  const digit = hasCommandKey(event) ? undefined : /^(?:Digit|Numpad)([1-9])$/.exec(event.code)?.[1];
  if (card instanceof MultipleChoiceCard && !card.revealedAnswer) {
    const option = card.options[Number(digit) - 1];
    if (option) card.choose(option);
    else if (matchesShortcutAction(event, "QueueCheckMultipleChoiceAnswer")) card.handleRevealAnswer();
    else if (matchesShortcutAction(event, "QueueRevealMultipleChoiceAnswer")) card.answerCard(RepetitionScore.AGAIN);
    else if (matchesShortcutAction(event, "QueueHighlightKeyInformation")) void card.help.askForKeyWords();
    else return !!digit;
    return true;
  }
  if (card instanceof SetCard && card.canMarkLines && digit && event.shiftKey && event.key !== digit) {
    card.toggleWrongSubId(card.askedLines[Number(digit) - 1]?.zib._id ?? "");
    return true;
  }
  if (card instanceof ListCard && card.canForgetAll && matchesShortcutAction(event, "QueueListCardForgotAll")) {
    card.forgetAll();
    return true;
  }
  return false;
}

/** Where the card has a button that reads it aloud. */
function runOnVoice(event: KeyboardEvent, card: SpacedRepetitionBase): boolean {
  if (!readingAloud().isEnabledFor(card.item.q)) return false;
  const read = (isAnswer: boolean) => {
    const showIn = () => document.querySelector("[data-queue-card]");
    readingAloud().read({ ...readingOf(card, isAnswer), showIn });
  };
  if (matchesShortcutAction(event, "QueueTTSStop")) readingAloud().stop();
  else if (matchesShortcutAction(event, "QueuePlayTTSFront")) read(false);
  else if (matchesShortcutAction(event, "QueuePlayTTSBack") && card.revealedAnswer) read(true);
  else return false;
  return true;
}

function runOnCard(event: KeyboardEvent, card: SpacedRepetitionBase, practice: Practice): boolean {
  const actions = actionsForKey(event);
  const grade = gradeOfKey(event);
  if (isGoOnKey(event)) card.goOn();
  // With two buttons there are two answers, whichever key gives them.
  else if (grade) card.answerCard(practice.offeredGrades.includes(grade) ? grade.score : RepetitionScore.GOOD);
  else if (actions.includes("QueueTooEarly") || actions.includes("QueueTooEarly2")) void practice.skip();
  else if (event.key === "Escape" && card.revealedAnswer) card.unrevealAnswer();
  else if (actions.length === 0) return !card.revealedAnswer && tellHowToReveal(event);
  else {
    const offered = cardActionGroups(card, practice).flat();
    const action = offered.find(({ key }) => key && actions.includes(key));
    action?.run();
    return !!action;
  }
  return true;
}

function gradeOfKey(event: KeyboardEvent): GradeDescription | undefined {
  const actions = actionsForKey(event);
  return grades.find(({ keys }) => keys.some((key) => actions.includes(key)));
}

/** Until then any letter showed the answer. */
const ANY_LETTER_REVEALED_UNTIL = new Date("2025-04-22");

function tellHowToReveal(event: KeyboardEvent): boolean {
  const isUsedToIt = (Accounts.user()?.createdAt ?? ANY_LETTER_REVEALED_UNTIL) < ANY_LETTER_REVEALED_UNTIL;
  if (!isUsedToIt || hasCommandKey(event) || !/^[a-z]$/i.test(event.key)) return false;
  const paragraphs = [
    translate("To reveal the answer, press any answer button key, {{key}}, or Space.", {
      key: Env.os.isMac ? "Return" : "Enter",
    }),
    translate(
      "(All flashcard shortcuts now work on the front side as well as the back, so pressing unused keys no longer flips cards.)",
    ),
  ];
  toast.info(paragraphs.join("\n"), { id: "how-to-reveal", autoClose: 5000 });
  return true;
}

const hasCommandKey = ({ altKey, ctrlKey, metaKey }: KeyboardEvent): boolean => altKey || ctrlKey || metaKey;

function isGoOnKey(event: KeyboardEvent): boolean {
  const isKey = event.key === " " || event.key === "Enter" || event.code === "Space" || event.code === "Enter";
  return isKey && !hasCommandKey(event) && !event.shiftKey;
}

/** After a wrong grade many reach for it. */
function isUndo(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && letterOfKey(event) === "z";
}
