/*
 * Shows the warning that a study plan no longer matches its cards, with a comparison of the
 * present plan and a recomputed one. The deck, its present weekly numbers and the preview are
 * loaded together, and the buttons that change something wait for them. The state of the warning
 * decides both the wording and the way out: the exam setup, the popup for choosing days, or a
 * direct fix.
 */
import { type ReactElement, useState } from "react";
import type { NewContentWarning } from "#client/cards/exams/exam_warnings.ts";
import { fixLearningPlan } from "#client/cards/exams/warning_fixes.ts";
import { previewReplan } from "#client/cards/learning_plan/plan_building.ts";
import { getLearningPlanCardsPerWeek } from "#client/cards/learning_plan/plan_record.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { formatRoundedCardCount } from "../card_count_text.ts";
import { openExamSchedulerForDeck } from "../setup/open_exam_setup.tsx";
import { openLearnNewContentScheduleFixPopup } from "./learning_days_popup.tsx";
import { PlanComparison } from "./plan_comparison.tsx";
import { WarningCard } from "./warning_card.tsx";

interface LearnNewContentWarningCardProps {
  warning: NewContentWarning;
  owner: string;
  /**
   * When given, it takes over "Not now", and the card does not hide itself.
   */
  onSkipForNow?(): void;
}

/** The weekly plan for new content no longer fits. It shows the plan that would, before anything is changed. */
export function LearnNewContentWarningCard({
  onSkipForNow,
  owner,
  warning,
}: LearnNewContentWarningCardProps): ReactElement | null {
  // The loader below does not use planStamp and state itself. They are among its dependencies so
  // that the plans are read again when either changes.
  const { examId, planStamp, state } = warning;
  // Kept in the card alone, so a card that is mounted anew shows the warning again.
  const [isPutOff, setPutOff] = useState(false);
  const plans = useAsync(async () => {
    const deck = await getZibCollection(owner).findOneAsync(examId);
    const config = deck?.getExamConfig();
    const preview = deck && (await previewReplan(deck));
    // Either everything is there or the result is falsy, so one check of `plans` covers the deck,
    // its config and the preview.
    return deck && config && preview && { deck, current: getLearningPlanCardsPerWeek(config), preview };
  }, [examId, owner, planStamp, state]);
  const applying = useAsyncAction(async () => {
    if (!plans) return;
    try {
      // Awaited inside the try, as a returned promise that rejects later would pass by the report
      // and the message.
      await fixNewContentPlan(plans.deck, warning);
    } catch (error) {
      captureException(error, { tags: { context: "examWarning" } });
      toast.error(translate("The plan could not be changed. Please try again."));
    }
  });
  // Stays below the hooks, since React needs the same hooks in each render, a hidden card's too.
  if (isPutOff) return null;
  // Here neither the days nor the weekly comparison are offered, because the main button leads to
  // the exam setup instead.
  const isMissingContent = state === "expected_cards_missing";
  return (
    <WarningCard
      examId={examId}
      owner={owner}
      title={translate("The study plan of {{examName}} no longer fits", {
        examName: warning.examName || translate("your exam"),
      })}
      reason={reasonOf(warning)}
      actions={
        <>
          <Button kind="quiet" onClick={() => (onSkipForNow ? onSkipForNow() : setPutOff(true))}>
            {translate("Not now")}
          </Button>
          {!isMissingContent && (
            <Button disabled={!plans} onClick={() => plans && openLearnNewContentScheduleFixPopup(plans.deck, warning)}>
              {translate("Choose the days")}
            </Button>
          )}
          <Button kind="primary" disabled={!plans} isLoading={applying.isLoading} onClick={() => void applying.run()}>
            {isMissingContent ? translate("Change plan") : translate("Update plan")}
          </Button>
        </>
      }
    >
      {plans && !isMissingContent && (
        <PlanComparison state={state} current={plans.current} preview={plans.preview.cardsPerWeek} />
      )}
    </WarningCard>
  );
}

/** Whoever expected more content says anew how much. After the last day for learning the user chooses another one. */
async function fixNewContentPlan(deck: ZibObject, warning: NewContentWarning): Promise<void> {
  // The order matters: missing cards lead to the setup even when the last learning day has passed
  // as well. Only the last branch changes the plan without asking the user for anything further.
  if (warning.state === "expected_cards_missing") await openExamSchedulerForDeck(deck, { startOn: "learning" });
  else if (warning.learningEndDatePassed) openLearnNewContentScheduleFixPopup(deck, warning);
  else await fixLearningPlan(deck);
}

/**
 * There is no default case, so under strict checking TypeScript complains when a new state is left
 * without a sentence.
 */
function reasonOf({ sections, state }: NewContentWarning): string {
  const cards = formatRoundedCardCount(sections);
  switch (state) {
    case "new_content":
      return translate("{{cards}} were added that are not planned yet.", { cards });
    case "expected_cards_missing":
      return translate("{{cards}} that you expected to add are not there.", { cards });
    case "content_removed":
      return translate("{{cards}} that were planned are gone.", { cards });
    case "behind":
      return translate("{{cards}} should have been learned by now.", { cards });
    case "ahead_of_schedule":
      return translate("You have learned {{cards}} more than planned. The rest can be lighter.", { cards });
  }
}
