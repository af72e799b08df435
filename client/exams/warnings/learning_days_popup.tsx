/*
 * Opens a popup in which the user chooses with a slider over how many days the remaining cards are
 * learnt. The chosen day count is the only state that changes, and the last learning day is
 * derived from it in each render. That day goes both to the preview, which feeds the comparison of
 * the two plans, and to the fix behind the button, so what is applied is what was shown.
 */
import { type ReactElement, useState } from "react";
import type { NewContentWarning } from "#client/cards/exams/exam_warnings.ts";
import { fixLearningPlan } from "#client/cards/exams/warning_fixes.ts";
import { previewReplan } from "#client/cards/learning_plan/plan_building.ts";
import { getLearningPlanCardsPerWeek } from "#client/cards/learning_plan/plan_record.ts";
import { getLearningProjectCards } from "#client/cards/learning_plan/project_cards.ts";
import { getDefaultLearningEnd, getToday } from "#client/cards/learning_plan/weeks.ts";
import { addDays, daysBetween, parseDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Slider } from "#client/ui/controls/slider.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { formatDayCount, formatRoundedCardCount } from "../card_count_text.ts";
import { openExamPopup, useExamFix } from "../exam_popup.ts";
import { PlanComparison } from "./plan_comparison.tsx";

/** How many days the user takes for the content that is still to be learnt, with what that asks for on each. */
export function openLearnNewContentScheduleFixPopup(deck: ZibObject, warning: NewContentWarning): void {
  openExamPopup(<LearningDays deck={deck} warning={warning} />, { title: translate("Learn new content"), width: 560 });
}

function LearningDays({ deck, warning }: { deck: ZibObject; warning: NewContentWarning }): ReactElement {
  // Passed as an initializer, so it runs once. A popup left open past midnight keeps counting from
  // the day on which it was opened.
  const [today] = useState(getToday);
  const config = deck.getExamConfig();
  // Without an exam date today stands in, which leaves one day at most and a disabled slider.
  const examDate = deck.getExamDate() ?? today;
  // The day before the exam is the last one.
  const maxDayCount = Math.max(1, daysBetween(today, examDate));
  // Worked out only when the popup opens. A planned end that has already passed gives way to the
  // default one. Today counts as a day, hence the added 1: an end three days from now means 4
  // days.
  const [dayCount, setDayCount] = useState(() => {
    const planned = parseDayText(config?.learningEndDate);
    const end = planned && planned >= today ? planned : getDefaultLearningEnd(examDate, today);
    return Math.min(maxDayCount, Math.max(1, daysBetween(today, end) + 1));
  });
  // Undefined until the cards are counted, and the slider stays away until then.
  const sections = useAsync(async () => (await getLearningProjectCards(deck)).length, [deck]);
  // Undoes the 1 added above: a count of 1 ends today, a count of 4 three days from now.
  const end = addDays(today, dayCount - 1);
  // The end day is computed anew in each render, so the day count stands for it among the
  // dependencies.
  const preview = useAsync(() => previewReplan(deck, end), [deck, dayCount]);
  const applying = useExamFix(() => fixLearningPlan(deck, end));
  return (
    <div className="flex flex-col items-center gap-6">
      {sections !== undefined && <LearnNewContentCustomDays {...{ dayCount, maxDayCount, sections, setDayCount }} />}
      {config && preview && (
        <PlanComparison
          state={warning.state}
          current={getLearningPlanCardsPerWeek(config)}
          preview={preview.cardsPerWeek}
        />
      )}
      <Button
        kind="primary"
        size="large"
        className="w-80"
        disabled={!preview}
        isLoading={applying.isLoading}
        onClick={() => void applying.run()}
      >
        {translate("Update plan")}
      </Button>
    </div>
  );
}

interface LearnNewContentCustomDaysProps {
  dayCount: number;
  maxDayCount: number;
  /** Cards that are to be learnt. */
  sections: number;
  /**
   * Gets whole days that are already held between 1 and maxDayCount.
   */
  setDayCount(days: number): void;
}

function LearnNewContentCustomDays({
  dayCount,
  maxDayCount,
  sections,
  setDayCount,
}: LearnNewContentCustomDaysProps): ReactElement {
  // The day count is at least 1, so the division below never meets a zero. For example, 120 cards
  // over 8 days are 15 a day before rounding.
  return (
    <div className="w-full rounded-md border p-4 text-ui">
      <div className="flex justify-between font-medium">
        <span>{translate("Learn new content over")}</span>
        <span data-test="Learn New Content Custom Days Value">{formatDayCount(dayCount)}</span>
      </div>
      <Slider
        data-test="Learn New Content Custom Days Slider"
        aria-label={translate("Learn new content over")}
        className="my-4 w-full"
        min={1}
        max={maxDayCount}
        value={dayCount}
        disabled={maxDayCount <= 1}
        onChange={(days) => setDayCount(Math.min(maxDayCount, Math.max(1, Math.round(days))))}
      />
      <div className="flex justify-between text-sm zq-clr-content-tertiary">
        <span>{formatDayCount(1)}</span>
        <span>{formatDayCount(maxDayCount)}</span>
      </div>
      <p className="mt-3 zq-clr-content-secondary">
        {translate("About {{perDay}} per day, starting today", { perDay: formatRoundedCardCount(sections / dayCount) })}
      </p>
    </div>
  );
}
