/*
 * Shows the ways to catch up with an exam that has fallen behind, and applies the one that is
 * picked. Three computations run through `usePlan`: the ways themselves, the schedule of the
 * chosen way, and the schedule of the present config to compare with. The second waits for the
 * first, since it has no key until there is a chosen way. The button hands the chosen way's config
 * to `applyExamSchedulerWarningFix`.
 */
import { type ReactElement, useState } from "react";
import { examWarningReasonCopy } from "#client/cards/exams/behind_warning.ts";
import { examPlanner } from "#client/cards/exams/exam_planner.ts";
import type { BehindWarning } from "#client/cards/exams/exam_warnings.ts";
import {
  applyExamSchedulerWarningFix,
  computeExamSchedulerWarningFixOptions,
  type ExamFixAction,
  type ExamFixOptions,
} from "#client/cards/exams/warning_fixes.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { ExamChart } from "../chart/exam_chart.tsx";
import { openExamPopup, useExamFix } from "../exam_popup.ts";
import { optionOfFix } from "../setup/goal_options.ts";
import { GoalTable, WaitingBox } from "../setup/goal_table.tsx";
import { usePlan } from "../setup/use_plan.ts";

/** The ways to get back on track, each with its plan. */
export function openExamScheduleFixPopup(deck: ZibObject, warning: BehindWarning): void {
  openExamPopup(<ExamScheduleFix deck={deck} warning={warning} />, {
    title: translate("Get back on track"),
    width: 720,
  });
}

function ExamScheduleFix({ deck, warning }: { deck: ZibObject; warning: BehindWarning }): ReactElement {
  // Holds only what the user has clicked. It stays undefined until then, and the recommended way
  // counts as chosen.
  const [key, setKey] = useState<string>();
  const config = deck.getExamConfig();
  // Without a config the key is undefined and `usePlan` never calls `compute`, which is what the
  // `config!` relies on.
  const ways = usePlan<ExamFixOptions>(config && deck._id, (askedBy) =>
    computeExamSchedulerWarningFixOptions(deck, config!, { askedBy }),
  );
  const actions: ExamFixAction[] = ways.plan ? [...ways.plan.catchUpActions, ...ways.plan.raiseActions] : [];
  // A key that is not among the actions falls back to the recommended one. If there is no
  // recommendation either, `chosen` is empty and the popup says that the present goal is enough.
  const chosen = actions.find((action) => action.key === key) ?? ways.plan?.recommendedAction;
  // Another choice changes the key and so starts another schedule; the one before is given up. The
  // last plan stays in `schedule.plan` meanwhile, so the chart does not give way to the spinner.
  const schedule = usePlan(chosen?.key, (askedBy) =>
    examPlanner.schedule(deck._id, deck.owner, chosen!.config, { askedBy }),
  );
  // Only the baseline of the chart. It is left out of `hasFailed`, so without it the ways can
  // still be seen and applied.
  const present = usePlan(config && deck._id, (askedBy) =>
    examPlanner.schedule(deck._id, deck.owner, config!, { askedBy }),
  );
  const applying = useExamFix(() => applyExamSchedulerWarningFix(deck, chosen!.config));
  const options = actions.map((action) => optionOfFix(action, action.key === ways.plan?.recommendedAction?.key));
  const hasFailed = ways.hasFailed || schedule.hasFailed;
  return (
    <div className="flex flex-col items-center">
      <p className="w-full text-ui zq-clr-content-secondary">{examWarningReasonCopy(warning.rootCause)}</p>
      {hasFailed ? (
        <WaitingBox>
          {translate("The schedule could not be worked out.")}
          <Button onClick={ways.hasFailed ? ways.retry : schedule.retry}>{translate("Try again")}</Button>
        </WaitingBox>
      ) : ways.plan && !chosen ? (
        <WaitingBox>{translate("Your present daily goal is enough again.")}</WaitingBox>
      ) : chosen && schedule.plan ? (
        <div className="mt-6 w-full">
          <ExamChart schedule={schedule.plan} config={chosen.config} baseline={present.plan} />
          <GoalTable options={options} chosen={options.find((option) => option.key === chosen.key)} onChoose={setKey} />
        </div>
      ) : (
        <WaitingBox>
          <Spinner size={20} />
          {translate("Computing plan...")}
        </WaitingBox>
      )}
      <Button
        kind="primary"
        size="large"
        className="mt-6 w-80"
        disabled={!chosen || hasFailed}
        isLoading={applying.isLoading}
        onClick={() => void applying.run()}
      >
        {examScheduleFixApplyLabel(applying.isLoading, ways.isComputing || schedule.isComputing, chosen)}
      </Button>
    </div>
  );
}

/**
 * The order of the tests decides: applying wins over computing, and both over the choice. A raised
 * goal names its new range, such as 20-25; other ways are called temporary unless they increase
 * the daily goal.
 */
function examScheduleFixApplyLabel(isApplying: boolean, isComputing: boolean, chosen?: ExamFixAction): string {
  if (isApplying) return translate("Applying...");
  if (isComputing) return translate("Computing plan...");
  if (!chosen) return translate("Select an option");
  if (chosen.kind === "raiseDailyGoal") {
    const { permanentDailyGoalMax: max, permanentDailyGoalRangeMin: min } = chosen;
    return translate("Apply {{min, number}}-{{max, number}} target", { min, max });
  }
  return chosen.increasesDailyGoal ? translate("Apply catch-up plan") : translate("Apply temporary catch-up");
}
