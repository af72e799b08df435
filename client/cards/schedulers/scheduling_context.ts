import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { examOfCards } from "../decks/exam_decks.ts";
import type { NextSpacingDateArgs } from "../scheduling/schedule_request.ts";
import { defaultScheduler, findScheduler, getGlobalSchedulerAsync } from "./scheduler_collection.ts";

/** What the next times of a Zib's cards follow from, besides their histories. */
export interface SchedulingContext {
  scheduler: SchedulerConfig;
  nextSpacingDateArgs: NextSpacingDateArgs;
}

export async function schedulingContextOf(zib: ZibObject, decks?: readonly ZibObject[]): Promise<SchedulingContext> {
  const [scheduler, decksOfZib] = await Promise.all([schedulerOf(zib), decks ?? zib.getDecksInSlowAsync()]);
  return { scheduler, nextSpacingDateArgs: nextSpacingDateArgsFor(decksOfZib) };
}

export function nextSpacingDateArgsFor(decks: readonly ZibObject[]): NextSpacingDateArgs {
  return { examsThisCardIsIn: decks.flatMap((deck) => examOfCards(deck) ?? []), dontTriggerDayBeforeExamMode: false };
}

/** The scheduler that the Zib or the nearest one above it has chosen, else that of the knowledge base. */
export async function schedulerOf(zib: ZibObject): Promise<SchedulerConfig> {
  const chosenId = (await schedulerSourceOf(zib))?.spaced_repetition_scheduler;
  const chosen = chosenId ? await findScheduler(chosenId, zib.owner) : undefined;
  return chosen ?? (await getGlobalSchedulerAsync(zib.owner)) ?? defaultScheduler;
}

/** The Zib that chooses the scheduler for this one. */
export async function schedulerSourceOf(zib: ZibObject): Promise<ZibObject | undefined> {
  const numberId = zib[X_NUMBER_ID];
  const graph = await zib.getTinyGraphAsync();
  const sourceId = numberId ? await graph.getSpacedRepetitionSchedulerSourceZibId(numberId) : undefined;
  return sourceId ? getZibCollection(zib.owner).findOneAsync(sourceId) : undefined;
}
