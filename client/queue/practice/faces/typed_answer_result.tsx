/*
 * Shows the graded result of an answer the user typed: a row for each non-empty line, then status
 * notes, a possible warning about the card and small buttons. TypedAnswerResult reads its state
 * from card.typedGrading in one useReactive call, and its buttons call back into that object or
 * the card, so the view holds no grading state of its own. Line picks the look of a row and leaves
 * mismatches to difference, which marks up the parts that diffAnswers finds. DoubtAboutCard stores
 * its dismissal on the card's zib, so it outlives this view.
 */
import { type ReactElement, type ReactNode, useContext } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { CalloutBox } from "#client/ui/controls/banner.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon, CheckIcon, CloseIcon, ThumbsDownIcon, UndoIcon } from "#client/ui/icons/icons.ts";
import { diffAnswers } from "../card/answer_comparison.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { isComparable, isRight, type TypedAnswer, type TypedLine } from "../card/typed_answer.ts";
import { isReadOnlyQueue } from "../controller/queue_props.ts";
import { PracticeContext } from "../practice_context.ts";
import { openGradeOverridePopup } from "./grade_override_popup.tsx";

/**
 * The import sits inside the callback, so loading this module does not pull in the markdown view;
 * that happens when the callback runs.
 */
const ReplyView = lazyComponent(async () => (await import("#client/ui/markdown/reply_view.tsx")).ReplyView, null);

/** What was typed, where it differs from what is right, and what an AI says of it. Nothing before the answer is checked. */
export function TypedAnswerResult({ card }: { card: SpacedRepetitionBase }): ReactElement | null {
  const { typedGrading } = card;
  // isAllForAi is an identity check: it holds while the answer meant for the AI is the very value
  // that was typed, and fails once another stands in for it. The root element then gets
  // contentEditable false. isPrivate comes from there being no work for the AI and picks the
  // message in whyWithoutAi.
  const { answer, canAskAi, canGoByMeaning, gradedByAi, isAllForAi, isForDevelopers, isPrivate } = useReactive(
    () => ({
      answer: typedGrading.answer,
      isAllForAi: typedGrading.answerForAi === typedGrading.answer,
      canAskAi: typedGrading.canAskAi,
      canGoByMeaning: typedGrading.canGoByMeaning,
      gradedByAi: typedGrading.gradedByAi,
      isPrivate: !typedGrading.hasWorkForAi,
      isForDevelopers: UserDataStore.devToolsOpen.get(),
    }),
    [typedGrading],
    "typedAnswerResult",
  );
  // Blank lines get no row. A missing answer gives an empty list here, and the next check returns
  // null both for that and for an answer whose lines are all empty strings. A line of spaces still
  // counts as typed.
  const typed = answer?.lines.filter((line) => line.typed !== "") ?? [];
  if (!answer || typed.length === 0) return null;
  // One callout serves the whole answer: the first line whose AI result carries a doubt supplies
  // the text, and doubts on later lines are not shown.
  const doubt = typed.find(({ ai }) => ai?.doubtAboutCard)?.ai?.doubtAboutCard;
  return (
    <div
      role="status"
      data-queue-prevents-tap-reveal
      // As in a private line, no words are explained there.
      contentEditable={isAllForAi ? undefined : false}
      className="mt-4 flex flex-col gap-1.5"
    >
      {typed.map((line, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines of one answer
        <Line key={i} line={line} />
      ))}
      {answer.isChecking && (
        <p className="flex items-center gap-2 text-sm zq-clr-content-tertiary">
          <Spinner size={14} />
          {translate("checking…")}
        </p>
      )}
      {answer.aiGradeUnavailable && (
        <p className="flex items-center gap-2 text-sm zq-clr-content-tertiary">
          {whyWithoutAi(isPrivate, answer)}
          {canAskAi && (
            <Button kind="quiet" size="small" onClick={() => typedGrading.askAi(true)}>
              {translate("Try again")}
            </Button>
          )}
        </p>
      )}
      {canGoByMeaning && (
        <p className="flex items-center gap-2 text-sm zq-clr-content-tertiary">
          {translate("Did you mean the same?")}
          <Button kind="quiet" size="small" onClick={() => typedGrading.goByMeaning()}>
            {translate("Let AI grade by meaning")}
          </Button>
        </p>
      )}
      {doubt && <DoubtAboutCard zib={card.item.q} doubt={doubt} />}
      {(gradedByAi || isForDevelopers) && (
        <p className="flex justify-end gap-1 zq-clr-content-tertiary">
          {isForDevelopers && (
            <IconButton
              icon={UndoIcon}
              label={translate("Reset and type a different answer (dev only)")}
              onClick={() => card.unrevealAnswer()}
            />
          )}
          {gradedByAi && (
            <IconButton
              icon={ThumbsDownIcon}
              label={translate("This grading is wrong")}
              onClick={() => openGradeOverridePopup(card, gradedByAi)}
            />
          )}
        </p>
      )}
    </div>
  );
}

/**
 * The dismissal is read and written with this same pair of powerup and slot. If the two places
 * used different codes, the button would no longer hide the callout.
 */
const { QueueEditStatus } = BuiltInPowerupCode;
const { Dismissed } = PowerupSlotCodes.QueueEditStatus;

/** A right answer may have been judged by a card that is wrong. Nothing once the user has said that it is not. */
function DoubtAboutCard({ doubt, zib }: { doubt: string; zib: ZibObject }): ReactElement | null {
  // The slot holds text, so the flag is compared with the string "true", the value that the
  // dismiss button writes. When reactOnUpdates gives nothing, the zib that was passed in is read
  // instead.
  const isDismissed = useReactive(
    () => (zib.reactOnUpdates() ?? zib).getPowerupProperty(QueueEditStatus, Dismissed) === "true",
    [zib],
    "doubtAboutCard",
  );
  // Without a practice around it the warning is shown without buttons, as it is in a read-only
  // queue. This hook stays above the early return because React needs the same hooks in the same
  // order on each render.
  const practice = useContext(PracticeContext);
  if (isDismissed) return null;
  return (
    <CalloutBox theme="warning" icon={AlertTriangleIcon} label={translate("Card Possibly Wrong")}>
      <p>{translate("The grading AI thinks this card may have a mistake:")}</p>
      <ReplyView>{doubt}</ReplyView>
      {practice && !isReadOnlyQueue(practice.props) && (
        <div className="mt-2 flex flex-wrap gap-2">
          <Button kind="primary" size="small" onClick={() => practice.editNow()}>
            {translate("Edit Card")}
          </Button>
          <Button size="small" onClick={() => void zib.setPowerupProperty(QueueEditStatus, Dismissed, ["true"])}>
            {translate("This card is correct, don't show again")}
          </Button>
        </div>
      )}
    </CalloutBox>
  );
}

/**
 * Privacy is checked first, so a private answer gets that reason even if hasFailedAgain is set as
 * well.
 */
function whyWithoutAi(isPrivate: boolean, { hasFailedAgain }: TypedAnswer): string {
  if (isPrivate) {
    return translate("Because this is a Super Private Bullet, your answer was graded without AI.");
  }
  return hasFailedAgain
    ? translate("Zibby still couldn't grade this answer, so it stays graded offline with fuzzy text matching.")
    : translate("No AI could grade this answer. Compare it yourself.");
}

/**
 * A line that can't be compared is shown as plain text labelled "Your answer", without a verdict.
 * Others get a colour and a sign from isRight. Their text is left unmarked for a "match" verdict
 * or when the line has an AI result and is right, so a differently worded answer accepted by
 * meaning is not struck through. The rest goes through difference.
 */
function Line({ line }: { line: TypedLine }): ReactElement {
  if (!isComparable(line)) {
    return (
      <p className="flex gap-2.5 rounded-md px-3.5 py-2.5 text-base zq-clr-background-secondary">
        <span className="shrink-0 zq-clr-content-tertiary">{translate("Your answer")}</span>
        <span dir="auto" className="min-w-0 flex-1 whitespace-pre-wrap break-words">
          {line.typed}
        </span>
      </p>
    );
  }
  // Sign starts with a capital because JSX treats lower-case names as HTML elements, and here it
  // holds a component.
  const [Sign, ground, color] = isRight(line)
    ? [CheckIcon, "zq-clr-background-success", "zq-clr-content-success"]
    : [CloseIcon, "zq-clr-background-danger", "zq-clr-content-danger"];
  return (
    <>
      <p
        data-verdict={line.verdict}
        className={`flex items-start gap-2.5 rounded-md px-3.5 py-2.5 text-base ${ground}`}
      >
        <Sign size={18} className={`mt-[3px] shrink-0 ${color}`} />
        <span dir="auto" className="min-w-0 flex-1 whitespace-pre-wrap break-words">
          {line.verdict === "match" || (line.ai && isRight(line)) ? line.typed : difference(line)}
        </span>
      </p>
      {line.ai?.remark && <p className="whitespace-pre-wrap text-base">{line.ai.remark}</p>}
    </>
  );
}

/**
 * Turns the parts of the diff into nodes: shared text stays plain, "extra" text is struck out, and
 * the remaining kind is shown as the insertion that was expected.
 */
function difference({ correct, typed }: TypedLine): ReactNode[] {
  // The order of arguments matters: typed text comes first, so "extra" means typed but not in the
  // correct answer. Swapped, the deletions and insertions would trade places.
  const parts = diffAnswers(typed, correct);
  // What has nothing in common with the answer above need not repeat it.
  const isRelated = parts.some(({ kind }) => !kind);
  // A part without a kind is common to both sides. If "Rome" is typed for "Paris" and the diff
  // finds no common part, the insertions are dropped and just the struck-out "Rome" is left.
  return parts
    .filter(({ kind }) => isRelated || kind === "extra")
    .map(({ kind, text }, i) => {
      const key = `${i}`;
      // Plain strings need no key in a React list, unlike the elements below.
      if (!kind) return text;
      return kind === "extra" ? (
        <del key={key} className="me-0.5 zq-clr-content-danger">
          {text}
        </del>
      ) : (
        <ins key={key} className="font-medium no-underline zq-clr-content-success">
          {text}
        </ins>
      );
    });
}
