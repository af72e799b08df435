import type { NextTimeExplanation, RepetitionInteraction } from "#client/records/card_fields.ts";
import { countGradedRepetitions, historySinceLastReset, isNewHistory } from "#client/records/card_rules.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { type SchedulerConfig, SchedulerType } from "#client/records/scheduler_fields.ts";
import {
  applyInteractionToFsrsSchedulerState,
  cloneFsrsSchedulerState,
  createFsrsSchedulerState,
  fsrsSchedulerStateNextDate,
} from "../scheduling/fsrs_scheduler.ts";
import { orderHistoryByDate } from "../scheduling/graded_history.ts";
import { nextSpacingDateForPreparedHistory, nextSpacingDateForSchedulerSync } from "../scheduling/next_date.ts";
import type { NextDate, NextSpacingDateArgs } from "../scheduling/schedule_request.ts";

export interface CardToPlan {
  _id: string;
  history: readonly RepetitionInteraction[];
  nextTime: number;
  nextTimeExplanation?: NextTimeExplanation | null;
  notYetLearned?: boolean;
}

/** A card as every run of a simulation begins with it. Made once: reading a long history takes longer than a run. */
export interface PreparedCard {
  readonly card: CardToPlan;
  /** Never answered successfully, or not since it was reset. */
  readonly isNew: boolean;
  readonly timesPracticed: number;
  /** How it was answered since it began anew. */
  readonly run: readonly RepetitionInteraction[];
  /** Nothing where only the whole history tells the next date. */
  readonly fsrs?: ReturnType<typeof createFsrsSchedulerState>;
}

export function prepareCard(card: CardToPlan, scheduler: SchedulerConfig): PreparedCard {
  const run = orderHistoryByDate(historySinceLastReset(card.history));
  const isPlain = run.every((entry) => isGradeScore(entry.score) && !entry.subCardScores && !entry.forceEase);
  return {
    card,
    run,
    isNew: isNewHistory(card.history),
    timesPracticed: countGradedRepetitions({ h: [...card.history] }).filtered,
    fsrs: isPlain && isFsrs(scheduler) ? createFsrsSchedulerState(run, scheduler) : undefined,
  };
}

/** The history of one card within a run. */
export class SimulatedHistory {
  readonly entries: RepetitionInteraction[];
  private readonly fsrs: PreparedCard["fsrs"];
  /** The lines of a card that asks several. */
  private readonly lines: readonly string[];

  constructor(
    { run, fsrs }: PreparedCard,
    private readonly scheduler: SchedulerConfig,
  ) {
    this.entries = [...run];
    this.fsrs = fsrs && cloneFsrsSchedulerState(fsrs);
    this.lines = fsrs
      ? []
      : [...new Set(run.flatMap(({ subCardScores }) => subCardScores?.map(({ zibId }) => zibId) ?? []))];
  }

  /** Answers when the card comes back. */
  add(answer: RepetitionInteraction, args: NextSpacingDateArgs): NextDate {
    const { entries: history, fsrs, scheduler } = this;
    if (fsrs) {
      history.push(answer);
      applyInteractionToFsrsSchedulerState(fsrs, answer);
      const precomputed = fsrsSchedulerStateNextDate(undefined, fsrs);
      return nextSpacingDateForPreparedHistory({ scheduler, history, args }, precomputed);
    }
    const subCardScores = this.lines.map((zibId) => ({ zibId, score: answer.score }));
    history.push(this.lines.length > 0 ? { ...answer, subCardScores, isFullMultiLineRep: true } : answer);
    return nextSpacingDateForSchedulerSync({ scheduler, history, args });
  }

  /** Forgotten in one of the last two answers. */
  wasForgottenLately(): boolean {
    return this.entries.slice(-2).some(({ score }) => score === RepetitionScore.AGAIN);
  }
}

function isFsrs({ schedulerType }: SchedulerConfig): boolean {
  return schedulerType === SchedulerType.FSRS;
}
