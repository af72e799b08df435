/*
 * Draws the top of the flashcards home: the number of cards left today with a practice button
 * below it, and a list of the goal's parts. Two sources feed it. The queue count decides the large
 * number, the button and whether the list may show, while today's counts pass through
 * getTodaysGoal and give the segments, the minutes and whether the day is done. Until isCounted is
 * true the list stays empty and no message about being done appears, so an early zero is not taken
 * for a finished day.
 */
import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon, CheckCircleActiveIcon, ExamPadFilledIcon, LayersIcon } from "#client/ui/icons/icons.ts";
import type { GoalSegment } from "../../goal/goal_display.ts";
import { useQueueCount } from "../../goal/queue_count.ts";
import { getTodaysGoal } from "../../goal/queue_goal.ts";
import { readTodaysCounts } from "../../goal/todays_count.ts";

/**
 * Stands in for counts that are not there yet. It names the active scope with 0, so that
 * studyingDue is a number from the first render.
 */
const nothing = { byScope: { active: 0 }, total: 0 };

/** How much is left today, and of what. It stands there before any deck was counted. */
export function TodaysGoal(): ReactElement {
  // The day may have had its new cards, and more are available for whoever wants them.
  const { available, isCounted, remainingToDailyTarget: remaining } = useQueueCount();
  // The callback takes nothing from the props or the render, so its dependency list is empty. The
  // knowledge base id is read inside it for the same reason.
  const {
    goalTarget,
    isDoneForToday,
    practiceMinutes: minutes,
    segments,
    studyingDue,
  } = useReactive(
    () => {
      const counts = readTodaysCounts(currentKnowledgeBaseId()) ?? nothing;
      return { ...getTodaysGoal(currentKnowledgeBaseId(), counts), studyingDue: counts.byScope.active! };
    },
    [],
    "FlashcardsHomeProgressWidgetGoal",
  );
  // With 12 remaining, the heading shows 12 and the button is a primary "Practice". With 0
  // remaining and 5 available, it says the day is done and the button offers extra practice. With
  // 0 of both, isDoneForToday decides between being done and "Nothing is due now", and there is no
  // button.
  return (
    <section className="flex gap-6 pb-6 @max-[640px]:flex-col">
      {/* The parts begin where those of the sections below do. */}
      <div className="w-[200px] shrink-0 @max-[640px]:w-auto">
        <h1 className="flex min-h-[60px] items-baseline gap-2 whitespace-nowrap font-semibold text-lg">
          {remaining > 0 ? (
            <>
              <span className="font-bold text-[56px] tabular-nums leading-[60px] tracking-tight">{remaining}</span>
              {remaining === 1 ? translate("card left") : translate("cards left")}
            </>
          ) : (
            isCounted && (
              <span className="self-center">
                {available > 0 || isDoneForToday
                  ? translate("You're done for today 🎉")
                  : translate("Nothing is due now")}
              </span>
            )
          )}
        </h1>
        {available > 0 && (
          <div className="mt-4 flex items-center gap-3 whitespace-nowrap">
            <Button
              kind={remaining > 0 ? "primary" : undefined}
              startEnhancer={LayersIcon}
              className="h-auto! min-h-8 max-w-[216px] whitespace-normal! text-start @max-[640px]:max-w-none"
              onClick={() => pages().open("Flashcards", {})}
            >
              {remaining > 0 ? translate("Practice") : practiceExtraLabel(available, studyingDue)}
            </Button>
            {remaining > 0 && minutes > 0 && (
              <span className="text-sm zq-clr-content-tertiary">
                {minutes === 1
                  ? translate("1 minute")
                  : translate("{{minuteCount, number}} minutes", { minuteCount: minutes })}
              </span>
            )}
          </div>
        )}
      </div>
      <ul className="flex min-w-0 flex-1 flex-col self-end @max-[640px]:self-stretch">
        {(isCounted && goalTarget > 0 ? segments : []).map((segment) => (
          <Segment key={segment.scopeKey} segment={segment} />
        ))}
      </ul>
    </section>
  );
}

/**
 * Used only while cards are available but none remain towards the daily target. Due cards that are
 * being studied take precedence: with 40 available and 6 of those due, the label names the 6; with
 * none due it names the 40.
 */
function practiceExtraLabel(available: number, studyingDue: number): string {
  if (studyingDue > 0) {
    return translate("Practice Extra ({{cardCount, number}} Currently Studying Due)", { cardCount: studyingDue });
  }
  if (available === 1) return translate("Practice Extra (1 Available)");
  return translate("Practice Extra ({{cardCount, number}} Available)", { cardCount: available });
}

/** A part of the day's goal. */
function Segment({ segment }: { segment: GoalSegment }): ReactElement {
  // A target can be a fraction, and 4.2 becomes 5 whole cards. The minimum of 1 keeps the
  // percentage below from dividing by zero.
  const target = Math.max(1, Math.ceil(segment.target));
  // The studied figure is held between 0 and the target, so left is never negative or above the
  // target. With a target of 5, 3 studied leave 2 and the bar stands at 60; 9 studied leave 0 and
  // the row reads "Done".
  const left = target - Math.min(Math.max(0, segment.studied), target);
  // An exam id wins over the scope key. It also decides below whether the label is a button that
  // opens the exam or plain text.
  const SegmentIcon = segment.examId
    ? ExamPadFilledIcon
    : segment.scopeKey === "active"
      ? CheckCircleActiveIcon
      : LayersIcon;
  return (
    <li className="flex h-8 items-center gap-2.5 text-ui">
      <SegmentIcon size={16} className="shrink-0 zq-clr-content-secondary" />
      <span className="flex min-w-0 flex-1 items-center gap-1.5">
        {segment.examId ? (
          <button
            type="button"
            data-test={`Flashcards Home Goal Segment ${segment.scopeKey}`}
            className="truncate font-medium hover:underline"
            onClick={() => pages().open("LearningExamPage", { examId: segment.examId })}
          >
            {segment.label}
          </button>
        ) : (
          <span className="truncate font-medium">{segment.label}</span>
        )}
        {segment.hasWarning && (
          <AlertTriangleIcon
            size={14}
            className="shrink-0 zq-clr-content-warning"
            aria-label={translate("Needs attention")}
          />
        )}
      </span>
      <span className={left === 0 ? "font-medium zq-clr-content-success" : "tabular-nums zq-clr-content-tertiary"}>
        {left === 0
          ? translate("Done")
          : left === 1
            ? translate("1 Card")
            : translate("{{cardCount, number}} Cards", { cardCount: left })}
      </span>
      <ProgressBar
        className="w-[54px]! shrink-0"
        color={left === 0 ? "success" : "accent"}
        percentage={(1 - left / target) * 100}
        aria-label={segment.label}
      />
    </li>
  );
}
