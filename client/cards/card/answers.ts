import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { NextTimeExplanation, RepetitionInteraction } from "#client/records/card_fields.ts";
import { historyBefore } from "#client/records/card_rules.ts";
import { isGradeScore, isPassingScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { isDatabaseStoreEnabled } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Env } from "#libs/shared/env.ts";
import {
  getExamPracticeScopeKeysForCard,
  getPracticeScopeKeyForCard,
  practiceScopeOf,
} from "../decks/practice_scope.ts";
import { type CountedAnswer, countAnswer, countAnswerTakenBack } from "../goals/answer_counters.ts";
import { noteDailyGoalActionSubmitted } from "../goals/pending_answers.ts";
import { addToUserAverageTimePerCard, deltaCardsPracticedTodayCounts } from "../goals/practice_limits.ts";
import { getEndOfDay } from "../learning_days.ts";
import type { NextDate } from "../scheduling/schedule_request.ts";
import { withHistoryOf } from "./card_history.ts";
import type { Card } from "./card_object.ts";
import { type CardContext, type CardStatus, contextOfCard, statusAfter } from "./card_status.ts";
import { adjustDeckCounts } from "./deck_counts.ts";

/** What is stored of an answer besides when the card was due and why. */
export interface Answer extends Omit<RepetitionInteraction, "date" | "scheduled" | "explanation" | "pluginData"> {
  /** Now when not given. */
  answerTime?: number;
  /** Spreads the next times of cards that were learnt together. On when not given. */
  fuzz?: boolean;
  /** For answers that a tool gives in the user's place. */
  dontRecordTrackableUsage?: boolean;
  /** An answer that the user has gone back to, and gives anew. It keeps its place in the history, and its time. */
  replaces?: RecordedAnswer;
}

/** With it the answer can be taken back. */
export interface RecordedAnswer extends CountedAnswer {
  cardId: string;
  /** When the card was due, and why. */
  before: NextDate;
}

/**
 * Records an answer, or a skip, and schedules the card. The next time is found before anything is written: when there is
 * none, or the card is gone, this rejects and nothing has changed. The counts of the day are written with the card.
 */
export async function updateCardRepetitionStatus(
  held: Card,
  answer: Answer,
  notBefore?: Promise<void>,
): Promise<RecordedAnswer> {
  const { replaces, score } = answer;
  const isLearned = isPassingScore(score);
  // An answer that is given anew stands in the counts already.
  const isOneMore = isGradeScore(score) && !isGradeScore(replaces?.interaction.score);
  const wasForToday = !held.notYetLearned && held.nextTime <= getEndOfDay(undefined, held.owner).getTime();
  const pending = isOneMore
    ? noteDailyGoalActionSubmitted(held.owner, {
        countsTowardDailyGoal: !(isLearned && held.notYetLearned),
        doneCardId: isLearned && wasForToday ? held._id : undefined,
      })
    : undefined;
  try {
    const written = await withHistoryOf(held, async (card) => {
      await notBefore;
      const context = await contextOfCard(card);
      const practiceScopeKey = getPracticeScopeKeyForCard(context);
      pending?.moveTo(practiceScopeKey);
      const interaction = interactionFor(card, answer);
      const history = replaces
        ? historyWithAnother(card, replaces, interaction)
        : [...historyBefore(interaction.date, card.history), interaction];
      const wasToBeLearned = !!card.notYetLearned || !!replaces?.learnedNeedToLearnCardForFirstTime;
      const status = await statusAfter(card, history, context, {
        isNewAnswer: true,
        fuzz: answer.fuzz,
        // It is no answer: the card stays due when it was.
        next:
          score === RepetitionScore.VIEWED_AS_LEECH
            ? { nextDate: card.nextTime, explanation: card.nextTimeExplanation ?? undefined }
            : undefined,
        notYetLearned: wasToBeLearned && !isLearned,
      });
      const recorded: RecordedAnswer = {
        cardId: card._id,
        knowledgeBaseId: card.owner,
        interaction,
        practiceScopeKey,
        learnedNeedToLearnCardForFirstTime: wasToBeLearned && isLearned,
        needToLearnPracticeScopeKeys: getExamPracticeScopeKeysForCard(context),
        before: replaces?.before ?? { nextDate: card.nextTime, explanation: card.nextTimeExplanation ?? undefined },
      };
      await writeGuarantee("updateCardRepetitionStatus", { pauseUndoRedo: true }, async () => {
        if (replaces) await countAnswerTakenBack(replaces);
        await Promise.all([
          countAnswer(recorded, () => pending?.end()),
          isOneMore && isLimited(recorded) && deltaCardsPracticedTodayCounts(card, 1),
          isGradeScore(score) && addToUserAverageTimePerCard(answer.responseTime ?? 0),
          recordPractice(context.zib, answer),
        ]);
        await writeStatus(card, status, context);
      });
      if (replaces) announce("Back", replaces);
      announce("AnswerCard", recorded);
      return recorded;
    });
    if (!written) throw new Error(`The card ${held._id} was removed`);
    return written;
  } finally {
    pending?.end();
  }
}

/** The user was shown that the card is forgotten again and again. From here its failures are counted anew. */
export async function addLeechInteraction(card: Card): Promise<void> {
  await updateCardRepetitionStatus(card, { score: RepetitionScore.VIEWED_AS_LEECH });
}

/** Drops the answer and what it counted for. What was answered since stays. */
export async function takeBackAnswer(held: Card, answer: RecordedAnswer): Promise<void> {
  await withHistoryOf(held, async (card) => {
    const history = historyWithout(card, answer);
    if (history.length === card.history.length) return;
    const context = await contextOfCard(card);
    const notYetLearned = !!card.notYetLearned || answer.learnedNeedToLearnCardForFirstTime;
    const wasNewest = card.history.at(-1)?.date === answer.interaction.date;
    // Found anew, a random part of the time would come out differently.
    const next = wasNewest ? answer.before : undefined;
    const status = await statusAfter(card, history, context, { notYetLearned, next });
    await writeGuarantee("takeBackAnswer", { pauseUndoRedo: true }, async () => {
      await countAnswerTakenBack(answer);
      await writeStatus(card, status, context);
      if (isGradeScore(answer.interaction.score) && isLimited(answer)) {
        await deltaCardsPracticedTodayCounts(card, -1);
      }
    });
    announce("Back", answer);
  });
}

/** The plan of an exam has a measure of its own, and what others have shared takes no room from one's own cards. */
const isLimited = ({ knowledgeBaseId, practiceScopeKey }: CountedAnswer): boolean =>
  typeof practiceScopeOf(practiceScopeKey) === "string" && isDatabaseStoreEnabled(knowledgeBaseId);

const SKIPPED = "Skipped. Would have been: ";

function interactionFor(card: Card, answer: Answer): RepetitionInteraction {
  const { answerTime, dontRecordTrackableUsage: _usage, fuzz: _fuzz, replaces, ...given } = answer;
  if (given.selectedMultiChoiceAnswers?.length === 0) given.selectedMultiChoiceAnswers = undefined;
  // An answer that is given anew is one to the card as it was before the first.
  const scheduled = replaces ? replaces.before.nextDate : card.nextTime;
  const reason = replaces ? replaces.before.explanation : card.nextTimeExplanation;
  const isSkip = answer.score === RepetitionScore.TOO_EARLY;
  const explanation: NextTimeExplanation | undefined =
    reason && isSkip ? { ...reason, text: SKIPPED + (reason.text ?? "") } : (reason ?? undefined);
  const interaction = {
    date: replaces?.interaction.date ?? answerTime ?? currentTimeMs(),
    regradedAt: replaces && currentTimeMs(),
    scheduled,
    explanation,
    ...given,
  };
  const present = Object.entries(interaction).filter(([, value]) => value !== undefined);
  return Object.fromEntries(present) as unknown as RepetitionInteraction;
}

function historyWithout(card: Card, { interaction }: CountedAnswer): RepetitionInteraction[] {
  return card.history.filter(({ date, score }) => date !== interaction.date || score !== interaction.score);
}

/** In its place. If it is no failure after all, the card was no trouble because of it either. */
function historyWithAnother(
  card: Card,
  replaced: CountedAnswer,
  answer: RepetitionInteraction,
): RepetitionInteraction[] {
  const history = [...historyWithout(card, replaced), answer].sort((a, b) => a.date - b.date);
  const next = history.indexOf(answer) + 1;
  const isWarning = history[next]?.score === RepetitionScore.VIEWED_AS_LEECH;
  return isWarning && answer.score !== RepetitionScore.AGAIN ? history.toSpliced(next, 1) : history;
}

async function recordPractice(zib: ZibObject | undefined, { dontRecordTrackableUsage }: Answer): Promise<void> {
  const { isPhone, isTablet } = Env.mobile.mode;
  const device = isPhone ? "practiceCardOnPhone" : isTablet ? "practiceCardOnTablet" : "practiceCardOnComputer";
  await Promise.all([
    recordUsage(Trackables[device]),
    !dontRecordTrackableUsage && recordUsage(Trackables.viewCardInQueueGiveFeedback),
    zib?.source_sentence && recordUsage(Trackables.PracticedAICard),
  ]);
}

async function writeStatus(card: Card, { next, changes }: CardStatus, context: CardContext): Promise<void> {
  const before = { nextTimeExplanation: card.nextTimeExplanation, wasDue: card.isDue() };
  await card.update(changes);
  // Not awaited: the answer is done.
  adjustDeckCounts(context.decks, next, before, card.isDue()).catch((error) => captureException(error));
}

/** For pages that this one is part of, and for scripts of the user. */
function announce(type: "AnswerCard" | "Back", answer: RecordedAnswer): void {
  if (typeof window === "undefined") return;
  const { interaction, learnedNeedToLearnCardForFirstTime: isLearned, practiceScopeKey } = answer;
  const detail = {
    ...answer,
    type,
    score: interaction.score,
    practiceScopeKey: practiceScopeOf(practiceScopeKey),
    needToLearnPracticeScopeKeys: isLearned ? answer.needToLearnPracticeScopeKeys.map(practiceScopeOf) : undefined,
    submittedDailyGoalAction:
      type === "AnswerCard" && isGradeScore(interaction.score)
        ? { countsTowardDailyGoal: !isLearned, practiceScopeKey }
        : undefined,
  };
  window.dispatchEvent(new CustomEvent("userActedOnCardInQueue", { detail }));
  if (type === "AnswerCard") window.parent.postMessage("userActedOnCardInQueue", "*");
}
