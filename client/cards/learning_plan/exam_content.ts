/*
 * Turns an exam's schedule into what a learner is shown: how many new cards are due today and this
 * week, which one comes next, and one status line over several exams. The plan's numbers come from
 * computeLearningProjectStatus, and todaysLearning holds today's share steady while cards are
 * being learnt. A second source is the counter in the settings, which getLearnedByExam sums by
 * exam. progressOf merges the two, and both the session cap and the status line go through it, so
 * they agree on what is left when given the same counts.
 */
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { sumScopeCountsByDateBucket } from "../goals/daily_goal_record.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { computeLearningProjectStatus, isBehindPace, type LearningPace } from "./pace.ts";
import type { LearningProjectCard } from "./project_cards.ts";
import type { LearningProjectSchedule } from "./schedule.ts";
import { getDaysBetween, getToday, getWeekStart } from "./weeks.ts";

/** What an exam asks to be learnt for the first time. All numbers are cards. */
export interface LearnNewItem extends LearningPace {
  deck: ZibObject;
  examName: string;
  today: LearnedPart;
  thisWeek: LearnedPart;
  totalRemainingTowardsExam: number;
  isTodayStudyDay: boolean;
}

export interface LearnedPart {
  completed: number;
  total: number;
  /**
   * For today it is the total less the completed, never below 0. For the week it counts the
   * unlearnt cards themselves, so it need not equal total minus completed.
   */
  remaining: number;
  /** The first one that is not learnt. */
  recommendedCard?: LearningProjectCard;
  /**
   * Filled even without a recommended card: it then falls back to the exam's name.
   */
  recommendedTitle: string;
}

/** By exam deck, with other devices and with what was learnt a moment ago. */
export interface LearnedByExam {
  today: Readonly<Record<string, number>>;
  thisWeek: Readonly<Record<string, number>>;
}

/** Nothing for an exam without content that is still to be learnt. */
export async function getLearnNewItem(
  deck: ZibObject,
  options?: { precomputedAllCards?: readonly LearningProjectCard[] },
): Promise<LearnNewItem | undefined> {
  const status = await computeLearningProjectStatus(deck, options);
  // From here on at least one unlearnt card exists, which the fallbacks to remainingCards below
  // rely on.
  if (!status || status.remainingCards.length === 0) return undefined;
  const { currentWeek, todaySchedule } = status.scheduleInfo;
  const {
    isTodayStudyDay,
    learnedToday,
    total: todaysTotal,
  } = todaysLearning(status.scheduleInfo, getToday(deck.owner));
  // On a free day there is no card to recommend for today, even if cards remain for the exam.
  const todaysCards = isTodayStudyDay ? (todaySchedule?.cards ?? []) : [];
  // A week may hold more cards than its goal or fewer, and the larger number counts: a goal of 5
  // with 3 cards gives 5. It is 0 without a current week or with an empty one, and the total then
  // becomes the number of cards left for the exam.
  const weeksTotal = currentWeek ? Math.max(currentWeek.cardsGoal, currentWeek.cards.length) : 0;
  const ofWeek = weeksTotal > 0 ? currentWeek!.cards : status.remainingCards;
  const unlearned = (cards: readonly LearningProjectCard[]) => cards.filter((card) => !card.isLearned);
  const part = (completed: number, total: number, remaining: number, cards: readonly LearningProjectCard[]) => {
    const [recommendedCard] = unlearned(cards);
    return { completed, total, remaining, recommendedCard, recommendedTitle: titleOf(recommendedCard, deck) };
  };
  // Once this week's cards are learnt, the recommendation for the week moves on to the first card
  // left for the exam, while the remaining count stays 0.
  return {
    ...status.estimate,
    deck,
    examName: deck.getKeyAsString() || translate("Untitled Deck"),
    today: part(learnedToday, todaysTotal, Math.max(0, todaysTotal - learnedToday), todaysCards),
    thisWeek: part(
      currentWeek?.learnedCards ?? 0,
      weeksTotal || status.remainingCards.length,
      unlearned(ofWeek).length,
      unlearned(ofWeek).length > 0 ? ofWeek : status.remainingCards,
    ),
    totalRemainingTowardsExam: status.remainingCards.length,
    isTodayStudyDay,
  };
}

/**
 * Today's part of the week as it was in the morning. The schedule spreads what is left over the days from today on: whoever
 * learns would be given more and more.
 */
export function todaysLearning({ currentWeek, isTodayStudyDay }: LearningProjectSchedule, today: Date) {
  if (!currentWeek) return { isTodayStudyDay, learnedToday: 0, total: 0 };
  // Compares exact moments, so learnedOn must be the same start of day that is passed as today. A
  // time later in the day would not match.
  const isOfToday = ({ learnedOn }: LearningProjectCard) => learnedOn?.getTime() === today.getTime();
  const learnedToday = currentWeek.cards.filter((card) => card.isLearned && isOfToday(card)).length;
  const daysLeft = currentWeek.studyDays.filter((day) => day >= today).length;
  // Each card learnt today leaves remainingCards and enters learnedToday, so the sum does not
  // move. With 10 cards left and 5 study days the total is 2; after one card it is (9 + 1) / 5,
  // still 2. Without adding learnedToday the target would shift during the day. learnedToday may
  // exceed the total, so callers clamp the difference.
  const total = isTodayStudyDay ? Math.ceil((currentWeek.remainingCards + learnedToday) / Math.max(1, daysLeft)) : 0;
  return { isTodayStudyDay, learnedToday, total };
}

/**
 * Uses || and not ??, so an empty name also falls through to the next choice.
 */
function titleOf(card: LearningProjectCard | undefined, deck: ZibObject): string {
  const document = card && getZibCollection(deck.owner).findOne(card.documentZibId);
  return (document && titleOrUntitled(document)) || deck.getKeyAsString() || translate("Recommended content");
}

/** Reactive. */
export function getLearnedByExam(owner = currentKnowledgeBaseId()): LearnedByExam {
  const counts = sumScopeCountsByDateBucket(goalSettings.needToLearnLearnedByExamNested.getNestedDict({ owner }));
  const today = getToday(owner);
  const thisWeek: Record<string, number> = {};
  // Buckets are looked up in the form of toDateString, such as "Wed Jan 07 2026". Days without a
  // count add nothing, and an exam not learnt this week has no key, which progressOf reads as 0.
  for (const day of getDaysBetween(getWeekStart(today), today)) {
    for (const [examId, count] of Object.entries(counts.get(day.toDateString()) ?? {}))
      thisWeek[examId] = (thisWeek[examId] ?? 0) + count;
  }
  return { today: counts.get(today.toDateString()) ?? {}, thisWeek };
}

/** The item counts the cards of its plan, the counter whatever was learnt for the exam: the larger one is right. */
export function progressOf(
  item: LearnNewItem,
  learned: LearnedByExam | undefined,
  goal: "day" | "week",
): { completed: number; total: number; remaining: number } {
  const part = goal === "day" ? item.today : item.thisWeek;
  const counted = (goal === "day" ? learned?.today : learned?.thisWeek)?.[item.deck._id] ?? 0;
  const completed = Math.max(part.completed, counted);
  // Remaining is worked out anew from the merged count: with a total of 5, 2 completed by the plan
  // and 3 by the counter, 2 are left. Completed itself is not capped and may exceed the total.
  return { completed, total: part.total, remaining: Math.max(0, part.total - completed) };
}

/** How many new cards a session of learning for this exam has. Nothing when today's are done: then it has no end. */
export async function getLearnNewSessionCapForExam(
  deck: ZibObject,
  options?: { precomputedAllCards?: readonly LearningProjectCard[] },
): Promise<number | undefined> {
  const item = await getLearnNewItem(deck, options);
  // A remaining count of 0 becomes undefined on purpose: the queue passes the cap to slice, where
  // 0 would give an empty session and undefined gives the rest of the cards.
  return (item && progressOf(item, getLearnedByExam(deck.owner), "day").remaining) || undefined;
}

export type LearnNewStatusKind = "study_more_today" | "significantly_behind" | "needs_attention" | "done" | "on_track";

export interface LearnNewStatus {
  kind: LearnNewStatusKind;
  label: string;
  tooltip: string;
  isWarning: boolean;
}

/**
 * Kept in English and translated when a status is built. The Record type makes the compiler demand
 * a text for a newly added kind.
 */
const texts: Record<LearnNewStatusKind, [label: string, tooltip: string]> = {
  study_more_today: ["Study more today", "You still have new exam content scheduled for today."],
  significantly_behind: [
    "Significantly behind",
    "You've finished today's new content, but you're still behind the exam pace.",
  ],
  needs_attention: [
    "Needs attention",
    "You've finished today's new content, but your exam pace still needs attention.",
  ],
  done: ["All caught up", "You've learned all new content scheduled for these exams."],
  on_track: ["On track", "You've finished today's new exam content."],
};

/** One line over all exams. Nothing without any. */
export function learnNewStatusOf(
  items: readonly LearnNewItem[],
  learned: LearnedByExam | undefined,
): LearnNewStatus | undefined {
  if (items.length === 0) return undefined;
  const kind = kindOf(items, learned);
  // Changes the tooltip alone; kind and label stay those of "on_track". One exam with a study day
  // today is enough to keep the usual text.
  const isFreeDay = kind === "on_track" && !items.some((item) => item.isTodayStudyDay);
  const [label, tooltip] = texts[kind];
  return {
    kind,
    label: translate(label),
    tooltip: translate(isFreeDay ? "No new exam content is scheduled for today." : tooltip),
    isWarning: kind !== "done" && kind !== "on_track",
  };
}

/**
 * The order of the checks is the priority, and one exam is enough for a warning. An exam that is
 * far behind stays hidden behind "study_more_today" until today's cards are done.
 */
function kindOf(items: readonly LearnNewItem[], learned: LearnedByExam | undefined): LearnNewStatusKind {
  const hasMoreToday = (item: LearnNewItem) => item.isTodayStudyDay && progressOf(item, learned, "day").remaining > 0;
  // While the learnt counts are not there, this check is skipped, so that cards learnt elsewhere
  // are not demanded again.
  if (learned && items.some(hasMoreToday)) return "study_more_today";
  if (items.some(({ rating }) => rating === "SignificantlyBehind")) return "significantly_behind";
  if (items.some(({ rating }) => isBehindPace(rating))) return "needs_attention";
  // A mix of finished and unfinished exams is "on_track"; "done" needs the rating "Done" from all
  // of them.
  return items.every(({ rating }) => rating === "Done") ? "done" : "on_track";
}
