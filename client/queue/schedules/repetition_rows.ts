import {
  type CardFields,
  type NextTimeExplanation,
  NextTimeExplanationType,
  type RepetitionInteraction,
} from "#client/records/card_fields.ts";
import { labelsOf } from "#client/records/grades.ts";
import type { RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { dateWords, durationWords, relativeWords } from "#client/ui/display/time_words.ts";

/** What the history of a card says of each practice, and in which words. */

export interface RepetitionRow {
  entry: RepetitionInteraction;
  /** When it should have been practised. */
  target?: number;
  /** In milliseconds. */
  delay?: number;
  isEarly: boolean;
  nextInterval?: number;
  /** Why the next practice is when it is. */
  explanation?: NextTimeExplanation | null;
  /** Only some lines of the answer were asked, or they were known differently well. */
  checkedLines: boolean;
}

/** Without `nextDate` nothing is said of what follows the newest entry. */
export function repetitionRows(
  history: readonly RepetitionInteraction[],
  { nextDate, card, lineIds }: { nextDate?: number; card?: CardFields; lineIds: readonly string[] },
): RepetitionRow[] {
  return history.map((entry, index) => {
    const following = history[index + 1];
    const followingTarget = following ? following.scheduled : nextDate;
    const { date, scheduled: target, subCardScores = [] } = entry;
    const asked = new Set(subCardScores.map(({ zibId }) => zibId));
    const areAll = asked.size === lineIds.length && lineIds.every((id) => asked.has(id));
    return {
      entry,
      target,
      delay: target === undefined ? undefined : Math.abs(date - target),
      isEarly: followingTarget !== undefined && target !== undefined && date < target,
      nextInterval: followingTarget === undefined ? undefined : Math.abs(followingTarget - date),
      explanation: following ? following.explanation : card?.nextTimeExplanation,
      checkedLines:
        subCardScores.length > 0 && (!areAll || subCardScores.some(({ score }) => score !== subCardScores[0]!.score)),
    };
  });
}

export function ratingName(score: RepetitionScore): string {
  const labels = labelsOf(score);
  return labels ? translate(labels.historyLabel) : String(score);
}

/** 1299 ms are 1.2 seconds. */
export function responseTimeWords(milliseconds: number | undefined): string {
  if (milliseconds === undefined) return "";
  return translate("{{responseTime}} sec", { responseTime: Math.floor(milliseconds / 100) / 10 });
}

export function formatPracticeDelay({ delay, isEarly }: Pick<RepetitionRow, "delay" | "isEarly">): string {
  if (delay === undefined) return "";
  if (delay < ONE_DAY_MS) return translate("On Target Day");
  const time = durationWords(delay);
  return isEarly ? translate("{{time}} early", { time }) : translate("{{time}} late", { time });
}

/** With what the schedule was changed by, apart from the answer. */
export function extraWords({ entry, explanation }: Pick<RepetitionRow, "entry" | "explanation">): string[] {
  const { addedExternally, forceEase, forceNextRevealDate } = entry;
  const isUnusual = explanation?.type && explanation.type !== NextTimeExplanationType.NormalRepetition;
  return [
    addedExternally ? translate("Added Externally") : "",
    forceEase === undefined ? "" : translate("Ease: {{ease}}", { ease: forceEase }),
    forceNextRevealDate ? translate("Date: {{date}}", { date: formatDateWithRelative(forceNextRevealDate) }) : "",
    isUnusual ? explanation.type : "",
  ].filter(Boolean);
}

export function formatDateWithRelative(time: number | null | undefined): string {
  return time ? `${dateWords(time)} (${relativeWords(time)})` : "";
}
