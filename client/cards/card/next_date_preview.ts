import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RepetitionInteraction, SubCardScore } from "#client/records/card_fields.ts";
import { historyBefore } from "#client/records/card_rules.ts";
import { U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { isMultiLineCard } from "../card_set/card_types.ts";
import type { SchedulingContext } from "../schedulers/scheduling_context.ts";
import type { NextDate, ScheduleRequest } from "../scheduling/schedule_request.ts";
import type { Card } from "./card_object.ts";

export interface PreviewOptions {
  /** The user has gone back to the newest answer and may give it anew. */
  replaceLast?: boolean;
  subCardScores?: SubCardScore[];
  isFullMultiLineRep?: boolean;
}

/** When the card would come back after that answer. */
async function nextSpacingDate(
  card: Card,
  zib: ZibObject,
  context: SchedulingContext,
  score: RepetitionScore,
  options?: PreviewOptions,
): Promise<NextDate> {
  const request = nextSpacingDateInteractionInfo(card, zib, context, score, options);
  const { nextSpacingDateForScheduler } = await import("../scheduling/next_date.ts");
  return nextSpacingDateForScheduler({ ...request, cardId: card._id, zibId: card.zibId });
}

/** The same for one line of a card of several. A line without a schedule of its own comes back with the card. */
export async function nextSpacingDateForSubCardId(
  card: Card,
  zib: ZibObject,
  context: SchedulingContext,
  score: RepetitionScore,
  { subCardId, ...options }: PreviewOptions & { subCardId?: string } = {},
): Promise<NextDate> {
  if (!subCardId || !isMultiLineCard(zib)) return nextSpacingDate(card, zib, context, score, options);
  const { multiLineCandidates } = await import("../scheduling/next_date.ts");
  const [main, ...lines] = multiLineCandidates(nextSpacingDateInteractionInfo(card, zib, context, score, options));
  return (lines.find(({ zibId }) => zibId === subCardId) ?? main!).result;
}

/** What the scheduler would be asked after that answer. */
function nextSpacingDateInteractionInfo(
  card: Card,
  zib: ZibObject,
  context: SchedulingContext,
  score: RepetitionScore,
  { replaceLast, ...extra }: PreviewOptions = {},
): ScheduleRequest {
  // Behind it may stand that the user was shown the card as a trouble.
  const newest = card.history.findLastIndex((entry) => entry.score !== RepetitionScore.VIEWED_AS_LEECH);
  const replaced = replaceLast ? card.history[newest] : undefined;
  const answer: RepetitionInteraction = {
    date: currentTimeMs(),
    score,
    scheduled: replaced ? replaced.scheduled : card.nextTime,
    ...extra,
  };
  return {
    scheduler: context.scheduler,
    args: context.nextSpacingDateArgs,
    fallbackTime: zib[U_LAST_UPDATE_TIME],
    history: [...historyBefore(answer.date, replaced ? card.history.slice(0, newest) : card.history), answer],
  };
}
