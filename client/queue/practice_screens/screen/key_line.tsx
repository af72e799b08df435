/*
 * Shows a line of key hints that fit the state of the card and the practice. hintsFor collects the
 * candidates and drops those that can't be used, gradingHints adds the ones for a revealed answer,
 * and KeyLine renders the rest. It runs inside a reactive function, so the line follows the card
 * as it is revealed, marked or graded.
 */
import type { ReactElement } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { gradeOf } from "#client/records/grades.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Env } from "#libs/shared/env.ts";
import { ListCard } from "../../practice/card/list_card.ts";
import { SetCard } from "../../practice/card/set_card.ts";
import type { SpacedRepetitionBase } from "../../practice/card/spaced_repetition_base.ts";
import { isReadOnlyQueue } from "../../practice/controller/queue_props.ts";
import type { Practice } from "../../practice/practice.ts";

interface Hint {
  /**
   * Undefined if nothing is bound to the action; hintsFor then leaves the hint out.
   */
  keys: string | undefined;
  /** The last of a row of keys. */
  toKeys?: string;
  /**
   * Also the React key of the hint, so no two hints in the line may share a text.
   */
  text: string;
  /**
   * Turns the hint into a button. Without it the hint is mere text and isn't shown on phones.
   */
  run?(): void;
}

/** While somebody writes to the tutor a letter is a letter. The other keys go through its empty field. */
const lookOf = (keys: string) => (/^\p{L}$/u.test(keys) ? "in-[body:has(textarea:focus)]:hidden" : "contents");

/** The keys that help now. Phones have none, but can press what the keys do. */
export function KeyLine({ card, practice }: { card: SpacedRepetitionBase; practice: Practice }): ReactElement {
  const hints = useReactive(() => hintsFor(card, practice), [card, practice], "keyLine");
  return (
    <div className="mt-4 flex flex-wrap justify-center gap-x-3 gap-y-1 text-sm zq-clr-content-tertiary">
      {hints.map(({ keys = "", run, text, toKeys }) => {
        const content = (
          <>
            <span className={lookOf(keys)}>
              <KeyHint keys={keys} />
            </span>{" "}
            {toKeys && translate("to")} {toKeys && <KeyHint keys={toKeys} />} {text}
          </>
        );
        // The button is kept out of the tab order, since its key does the same.
        return run ? (
          <button
            key={text}
            type="button"
            tabIndex={-1}
            className="flex items-center gap-1 hover:zq-clr-content-primary pointer-coarse:p-3"
            onClick={run}
          >
            {content}
          </button>
        ) : (
          <span key={text} className="flex items-center gap-1">
            {content}
          </span>
        );
      })}
    </div>
  );
}

function hintsFor(card: SpacedRepetitionBase, practice: Practice): Hint[] {
  const hard = gradeOf(RepetitionScore.HARD);
  const hasKeys = !Env.mobile.mode.isPhone;
  // Skipping is offered until the answer is revealed, and the grades take its place then. Marking
  // names at most nine keys: with 4 asked lines it reads Shift+1 to 4, with 12 lines Shift+1 to 9.
  const hints: (Hint | false)[] = [
    ...(card.revealedAnswer
      ? hasKeys
        ? gradingHints(card, practice)
        : []
      : [{ keys: keyHintOf("QueueSkip"), text: translate("skip"), run: () => void practice.skip() }]),
    card instanceof SetCard &&
      card.canMarkLines && {
        keys: "Shift+1",
        toKeys: String(Math.min(9, card.askedLines.length)),
        text: translate("mark"),
      },
    card instanceof SetCard &&
      card.numMarkedLines > 0 &&
      !card.pressedHardOnce &&
      practice.offeredGrades.includes(hard) && {
        keys: keyHintOf(hard.keys[0]),
        text: translate("those were only hard"),
      },
    card instanceof ListCard &&
      card.canForgetAll && {
        keys: keyHintOf("QueueListCardForgotAll"),
        text: translate("forgot the rest"),
        run: () => card.forgetAll(),
      },
    !isReadOnlyQueue(practice.props) && {
      keys: keyHintOf("QueueEditNow"),
      text: translate("edit"),
      run: () => practice.editNow(),
    },
    practice.canGoBack && {
      keys: keyHintOf("QueueGoBackCard"),
      text: translate("go back"),
      run: () => practice.back(),
    },
  ];
  // Going back stays on a phone, because it has a run, while marking lines goes, because it has
  // none. An unbound action is dropped on phones as well.
  return hints.filter((hint): hint is Hint => hint && !!hint.keys && (hasKeys || !!hint.run));
}

function gradingHints(card: SpacedRepetitionBase, { offeredGrades }: Practice): Hint[] {
  const nameOf = (label: string) => translate(label).toLocaleLowerCase();
  // A grade can have two keys; the first one stands for it here.
  const keys = offeredGrades.map((grade) => keyHintOf(grade.keys[0]));
  // Three or more grades share one hint, from the first key to the last. With fewer, each gets its
  // own, except the proposed one, which the hint for Space names. The filter comes after the map,
  // so that i still points to the same grade in both lists.
  const byKeys: Hint[] =
    keys.length > 2
      ? [{ keys: keys[0], toKeys: keys.at(-1), text: translate("grade") }]
      : offeredGrades
          .map(({ label }, i) => ({ keys: keys[i], text: nameOf(label) }))
          .filter((_, i) => offeredGrades[i]!.score !== card.proposedGrade);
  // In these two states Space doesn't take the proposed grade, so it isn't promised.
  if (card.inForgotModeScreen || card.typedAnswer?.isChecking) return byKeys;
  // When an earlier answer is kept, Space leaves it as it was, and naming a grade would suggest a
  // new one.
  const text = card.keepsEarlierAnswer ? translate("leave it so") : nameOf(gradeOf(card.proposedGrade).label);
  return [...byKeys, { keys: "Space", text, run: () => card.goOn() }];
}
