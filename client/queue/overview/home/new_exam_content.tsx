/*
 * Works out which new cards the plans of the exams ask for, and starts learning them.
 * useLearningPlans puts the day and the plans into one string, and useLearnNewItems loads its
 * items again when that string changes. NewExamContent measures the items against what is learned
 * and hands the first exam with cards left to learnNewCards. That opens a queue with the next
 * cards of the plan and, while more are left, remembers a follow-up that calls it again.
 */
import type { ReactElement } from "react";
import { getUpcomingExamDecks } from "#client/cards/decks/exam_decks.ts";
import type { UpcomingExam } from "#client/cards/exams/exam_dates.ts";
import { getDateBucket } from "#client/cards/learning_days.ts";
import {
  getLearnedByExam,
  getLearnNewItem,
  getLearnNewSessionCapForExam,
  type LearnNewItem,
  progressOf,
} from "#client/cards/learning_plan/exam_content.ts";
import { computeLearningProjectStatus } from "#client/cards/learning_plan/pace.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { rememberFilteredQueueFollowUp } from "../../filtered_queue.ts";
import { useQueueCount } from "../../goal/queue_count.ts";
import type { CardsOfExam } from "../../practice/controller/exam_goals.ts";
import { Section } from "./section.tsx";

/** What exams ask to be learnt for the first time, once it was worked out. */
export function useLearnNewItems(): LearnNewItem[] | undefined {
  const plans = useLearningPlans();
  return useAsync(async () => {
    const found = await Promise.all((await getUpcomingExamDecks()).map((deck) => getLearnNewItem(deck)));
    return found.filter((item) => item !== undefined);
  }, [plans]);
}

/** Differs as soon as a plan was mended, and on each day. */
export function useLearningPlans(): string {
  return useReactive(
    () => {
      const ids = coreUserSettings.upcomingExams.get().map(({ zibId }: UpcomingExam) => zibId);
      const decks = getZibCollection(currentKnowledgeBaseId()).findMany(ids);
      // Strings are compared by value, so unchanged plans give an equal result and nothing is
      // loaded again, although the array is built anew each time. A deck without a plan adds null.
      return JSON.stringify([getDateBucket(), ...decks.map((deck) => deck.getExamConfig()?.learningPlan)]);
    },
    [],
    "useLearningPlans",
  );
}

/** The first of the exams whose plan has new cards for today that are not learnt yet, with their number. */
export async function nextExamToLearnFor(exams: readonly ZibObject[]): Promise<CardsOfExam | undefined> {
  // One after the other and not all at once: the order of the exams decides, and those behind the
  // first match are not worked out at all.
  for (const exam of exams) {
    const count = await getLearnNewSessionCapForExam(exam);
    if (count) return { exam, count };
  }
  return undefined;
}

/** Nothing without such cards. */
export function NewExamContent({ items }: { items: readonly LearnNewItem[] | undefined }): ReactElement | null {
  const learned = useReactive(() => getLearnedByExam(), [], "learnedByExam");
  // Until then, practice is what the day asks for first.
  const areReviewsDone = useQueueCount().remainingToDailyTarget === 0;
  if (!items?.length) return null;
  const remaining = (item: LearnNewItem, goal: "day" | "week") => progressOf(item, learned, goal).remaining;
  const sum = (goal: "day" | "week") => items.reduce((total, item) => total + remaining(item, goal), 0);
  // The week counts only once the day's part is learned. With 0 left today and 6 this week, the
  // goal is the week and 6 is shown. With 0 and 0 it stays the day, the count is 0, and without a
  // first item there is no button.
  const goal = sum("day") === 0 && sum("week") > 0 ? "week" : "day";
  const count = sum(goal);
  // The button is for this exam alone. With 4 cards left for one exam and 3 for the next, the
  // large number says 7 and the button offers 4.
  const first = items.find((item) => remaining(item, goal) > 0);
  const label =
    goal === "week"
      ? translate("cards left this week")
      : items.some((item) => item.isTodayStudyDay)
        ? translate("cards left")
        : translate("cards scheduled today");
  return (
    <Section
      title={goal === "week" || count === 0 ? translate("You're done for today") : translate("Learn New Exam Content")}
    >
      <div className="flex min-h-8 items-center gap-2 text-ui" data-test="Flashcards Home Learn New Exam Content Card">
        <span className="font-semibold text-2xl tabular-nums">{count}</span>
        <span className="font-medium">{label}</span>
        {first && (
          <Button
            kind={goal === "day" && areReviewsDone ? "primary" : undefined}
            className="ms-auto"
            data-test="Flashcards Home Start Learning Button"
            onClick={() => void learnNewCards(first.deck, remaining(first, goal))}
          >
            {remaining(first, goal) === 1
              ? translate("Learn Next Card")
              : translate("Learn Next {{count, number}} Cards", { count: remaining(first, goal) })}
          </Button>
        )}
      </div>
    </Section>
  );
}

/** The next ones of the plan. Whoever wants more goes on with as many again. */
export async function learnNewCards(exam: ZibObject, count: number, isOrdered = false): Promise<void> {
  // Worked out anew on each call, so that a follow-up goes by what is left at that time.
  const left = (await computeLearningProjectStatus(exam))?.remainingCards ?? [];
  if (left.length === 0) return;
  // With 50 cards left and a count of 20, 20 are opened and a follow-up is remembered for as many
  // again. With 10 left, slice gives all 10, nothing lies beyond them, and the chain ends.
  const next = left.slice(0, count).map(({ cardId }) => cardId);
  openFilteredQueue(next, exam.owner, { [isOrdered ? "ordered" : "all"]: true, examId: exam._id });
  if (left.length <= next.length) return;
  rememberFilteredQueueFollowUp({
    label: translate("Learn more"),
    description: translate("Today's new cards are learned."),
    run: () => void learnNewCards(exam, count, isOrdered),
  });
}
