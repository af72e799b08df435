import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getDateBucket } from "../learning_days.ts";
import { maybeRecordStreakCredit } from "../streaks/streak_credit.ts";
import { getActionsInQueueCounter, getNeedToLearnLearnedCounter, getTimeInQueueCounter } from "./daily_goal.ts";
import type { PracticeScopeKey } from "./daily_goal_record.ts";
import { makeNestedCounterKey } from "./day_keys.ts";
import { goalSettings } from "./goal_settings.ts";

/** What the counters of a day need to know of an answer. */
export interface CountedAnswer {
  knowledgeBaseId: string;
  interaction: RepetitionInteraction;
  practiceScopeKey: PracticeScopeKey;
  /** A card that was made to be learnt first was learnt now. Such an answer is counted apart. */
  learnedNeedToLearnCardForFirstTime: boolean;
  /** The exam decks that such a card belongs to. */
  needToLearnPracticeScopeKeys: readonly PracticeScopeKey[];
}

const LONGEST_COUNTED_RESPONSE_MS = 60_000;

/**
 * Resolves when the counts are written. A count that fails is reported and keeps nobody from going on. `onCounted` is called
 * as soon as the goal holds the answer.
 */
export async function countAnswer(answer: CountedAnswer, onCounted: () => void): Promise<void> {
  const { knowledgeBaseId: owner, interaction } = answer;
  const writes = [addScore(answer, 1)];
  if (isGradeScore(interaction.score)) {
    const responseTime = Math.min(interaction.responseTime ?? 0, LONGEST_COUNTED_RESPONSE_MS);
    writes.push(getTimeInQueueCounter(owner).increment(responseTime), settled(countBy(answer, 1)).then(onCounted));
  }
  await settled(writes);
  await settled([maybeRecordStreakCredit(owner)]);
}

export async function countAnswerTakenBack(answer: CountedAnswer): Promise<void> {
  await settled([addScore(answer, -1), ...(isGradeScore(answer.interaction.score) ? countBy(answer, -1) : [])]);
}

function countBy(answer: CountedAnswer, delta: number): Promise<void>[] {
  const { knowledgeBaseId: owner, practiceScopeKey, needToLearnPracticeScopeKeys } = answer;
  const action = getActionsInQueueCounter(owner).increment(delta);
  // Whoever has learnt five new cards for an exam has not practised five of those that are due for it.
  return answer.learnedNeedToLearnCardForFirstTime
    ? [
        action,
        getNeedToLearnLearnedCounter(owner).increment(delta),
        addToScopes(goalSettings.needToLearnLearnedByExamNested, owner, needToLearnPracticeScopeKeys, delta),
      ]
    : [action, addToScopes(goalSettings.practicedByScopeNested, owner, [practiceScopeKey], delta)];
}

async function addToScopes(
  setting: typeof goalSettings.practicedByScopeNested | typeof goalSettings.needToLearnLearnedByExamNested,
  owner: string,
  scopes: readonly string[],
  delta: number,
): Promise<void> {
  if (scopes.length === 0) return;
  const key = makeNestedCounterKey(getDateBucket(undefined, owner), await getDeviceId());
  const add = (counts: Record<string, number> = {}) => {
    return { ...counts, ...Object.fromEntries(scopes.map((scope) => [scope, (counts[scope] ?? 0) + delta])) };
  };
  await setting.setNested(key, add, { owner, ...NOT_FOR_UNDO });
}

/** To the day of the answer. */
function addScore({ knowledgeBaseId: owner, interaction }: CountedAnswer, delta: number): Promise<void> {
  const add = (counts: Record<string, number> = {}) => {
    return { ...counts, [interaction.score]: Math.max(0, (counts[interaction.score] ?? 0) + delta) };
  };
  return goalSettings.scoreCountsPerDay.setNested(getDateBucket(interaction.date, owner), add, {
    owner,
    ...NOT_FOR_UNDO,
  });
}

async function settled(writes: readonly Promise<unknown>[]): Promise<void> {
  for (const result of await Promise.allSettled(writes)) {
    if (result.status === "rejected") captureException(result.reason, { tags: { context: "userActedOnCardInQueue" } });
  }
}
