import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { atNextDayStartHour, getDaysFromToday } from "../learning_days.ts";
import type { ExamOfCard } from "../scheduling/schedule_request.ts";

const DECK = BuiltInPowerupCode.Deck;
const { ExamConfig, ExamSchedulerDate, RetrievabilityPeriodStartDate, Status } = PowerupSlotCodes.Deck;

/** The decks that a Zib's cards are practised in. */
export async function decksOf(zib: ZibObject): Promise<ZibObject[]> {
  const graph = await zib.getTinyGraphAsync();
  const numberId = zib[X_NUMBER_ID];
  return numberId ? getZibCollection(zib.owner).findManyAsync(await graph.getDecksInAsync(numberId)) : [];
}

export function examDateOf(deck: ZibObject): number | undefined {
  const date = Date.parse(deck.getPowerupProperty(DECK, ExamSchedulerDate) ?? "");
  return Number.isNaN(date) ? undefined : date;
}

/** An exam that is prepared for, today or later. */
export function isUpcomingExamDeck(deck: ZibObject): boolean {
  const date = examDateOf(deck);
  const isExam = deck.getPowerupProperty(DECK, Status) === DeckStatus.UpcomingExam;
  return isExam && date !== undefined && !!configOf(deck) && getDaysFromToday(date) >= 0;
}

export function isExamDatePassed(deck: ZibObject): boolean {
  const date = examDateOf(deck);
  return date !== undefined && getDaysFromToday(date) < 0;
}

/** The earliest exam first. */
export async function getUpcomingExamDecks(knowledgeBaseId: string = CURRENT_KNOWLEDGE_BASE): Promise<ZibObject[]> {
  const decks = await decksMarkedAsExams(knowledgeBaseId);
  return decks.filter(isUpcomingExamDeck).sort((one, other) => examDateOf(one)! - examDateOf(other)!);
}

export async function getDecksWithPassedExamDate(
  knowledgeBaseId: string = CURRENT_KNOWLEDGE_BASE,
): Promise<ZibObject[]> {
  return (await decksMarkedAsExams(knowledgeBaseId)).filter(isExamDatePassed);
}

/** What scheduling has to know of the exam. Nothing for a deck without one. */
export function examOfCards(deck: ZibObject): ExamOfCard | undefined {
  const examDate = examDateOf(deck);
  const reviewStart = Date.parse(deck.getPowerupProperty(DECK, RetrievabilityPeriodStartDate) ?? "");
  const examConfig = configOf(deck);
  if (examDate === undefined || Number.isNaN(reviewStart) || !examConfig) return undefined;
  return {
    _id: deck._id,
    retrievabilityPeriodStartDate: reviewStart,
    alreadyScheduledCardsForRetreivabilityPeriod: deck.cards_scheduled_for_retrievability_period ?? 0,
    examDate: atNextDayStartHour(examDate).getTime(),
    totalCards: deck.active_cards_in_deck ?? 0,
    examConfig,
  };
}

async function decksMarkedAsExams(knowledgeBaseId: string): Promise<ZibObject[]> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  return graph.getDecksMarkedAsExamsAsync();
}

function configOf(deck: ZibObject): ExamOfCard["examConfig"] | undefined {
  return deck.getPowerupPropertyJSON(DECK, ExamConfig) ?? undefined;
}
