import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { examWarningReasonCopy } from "#client/cards/exams/behind_warning.ts";
import { checkIfBehindOnExams } from "#client/cards/exams/exam_check_call.ts";
import {
  type ExamWarning,
  getAllVisibleExamWarnings,
  hasOutdatedLearnNewContentWarnings,
  type NewContentWarning,
} from "#client/cards/exams/exam_warnings.ts";
import { applyRecommendedFix, reviewFixes } from "#client/cards/exams/warning_fixes.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openExamSchedulerForDeck } from "../setup/open_exam_setup.tsx";
import { openExamScheduleFixPopup } from "./fix_popup.tsx";

/** What needs attention in the exams of a folder, its own among them. Without one, in all exams. */
export function StudyWarnings({ folder }: { folder?: ZibObject }): ReactNode {
  const owner = folder?.owner ?? CURRENT_KNOWLEDGE_BASE;
  const { hasExams, isOutdated, warnings } = useReactive(
    () => {
      const hasExams = editingSettings.enableFlashcardFeatures.get() && coreUserSettings.upcomingExams.get().length > 0;
      if (!hasExams) return { hasExams, warnings: [], isOutdated: false };
      const examIds = folder && new Set([folder, ...folder.childrenZibLazy()].map(({ _id }) => _id));
      return {
        hasExams,
        warnings: getAllVisibleExamWarnings(owner).filter(({ examId }) => !examIds || examIds.has(examId)),
        isOutdated: hasOutdatedLearnNewContentWarnings(owner),
      };
    },
    [folder],
    "StudyWarnings",
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder asks anew, and so does a plan that has changed
  useEffect(() => {
    if (hasExams) inBackground(checkIfBehindOnExams({ throttled: !isOutdated }));
  }, [folder, hasExams, isOutdated]);
  return warnings.map((warning) => (
    <ExamSchedulerWarningCard key={`${warning.type} ${warning.examId}`} warning={warning} owner={owner} />
  ));
}

function ExamSchedulerWarningCard({ owner, warning }: { owner: string; warning: ExamWarning }): ReactElement | null {
  const [isPutOff, setPutOff] = useState(false);
  const guarded = (act: () => Promise<void>) => async () => {
    try {
      await act();
    } catch (error) {
      captureException(error, { tags: { context: "examWarning" } });
      toast.error(translate("The plan could not be changed. Please try again."));
    }
  };
  const applying = useAsyncAction(
    guarded(async () => {
      const isMissingContent = warning.type === "learn_new_content" && warning.state === "expected_cards_missing";
      const deck = isMissingContent ? await findExam(warning, owner) : undefined;
      if (deck) await openExamSchedulerForDeck(deck);
      else await applyRecommendedFix(warning, owner, openExamScheduleFixPopup);
    }),
  );
  const { apply, later, reason, title } = textsOf(warning);
  if (isPutOff) return null;
  return (
    <section
      aria-label={title}
      className="zq-exam-scheduler-warnings-pulse-target flex max-w-[802px] flex-wrap items-center gap-3 rounded-md border px-4 py-3 text-ui"
    >
      <AlertTriangleIcon size={20} className="shrink-0 zq-clr-content-warning" />
      <div className="min-w-60 flex-1">
        <div className="font-semibold">{title}</div>
        <div className="text-sm zq-clr-content-secondary">{reason}</div>
      </div>
      <div className="flex gap-2">
        <Button kind="quiet" onClick={guarded(async () => later(owner, () => setPutOff(true)))}>
          {warning.type === "daily_goal_change" ? translate("Keep it") : translate("Not now")}
        </Button>
        {warning.type === "behind_on_schedule" && (
          <Button onClick={guarded(() => reviewFixes(warning, owner, openExamScheduleFixPopup))}>
            {translate("Review options")}
          </Button>
        )}
        <Button kind="primary" isLoading={applying.isLoading} onClick={() => void applying.run()}>
          {apply}
        </Button>
      </div>
    </section>
  );
}

async function findExam({ examId }: ExamWarning, owner: string): Promise<ZibObject | undefined> {
  const { getZibCollection } = await import("#client/model/zib/zib_lookup.ts");
  return getZibCollection(owner).findOneAsync(examId);
}

interface WarningTexts {
  title: string;
  reason: string;
  apply: string;
  later(owner: string, hide: () => void): void | Promise<void>;
}

function textsOf(warning: ExamWarning): WarningTexts {
  const examName = warning.examName || translate("your exam");
  const hide = (_: string, putOff: () => void) => putOff();
  if (warning.type === "daily_goal_change") {
    const { previousDailyGoal: before, recomputedDailyGoal: now } = warning;
    return {
      title: translate("Cards of {{examName}} have changed", { examName }),
      reason: translate("Today's part would go from {{before, number}} to {{now, number}} cards.", {
        before: Math.ceil(before),
        now,
      }),
      apply: translate("Change today's goal"),
      later: (owner) => reviewFixes(warning, owner, openExamScheduleFixPopup),
    };
  }
  if (warning.type === "behind_on_schedule") {
    return {
      title: translate("You're falling behind for {{examName}}", { examName }),
      reason: `${examWarningReasonCopy(warning.rootCause)} ${translate(
        "It now takes {{neededPerDay, number}} cards a day, more than your {{most, number}}.",
        { neededPerDay: warning.neededPerDay, most: warning.dailyGoalRangeMax },
      )}`,
      apply: translate("Catch up"),
      later: hide,
    };
  }
  return {
    title: translate("The study plan of {{examName}} no longer fits", { examName }),
    reason: contentReason(warning),
    apply: warning.state === "expected_cards_missing" ? translate("Change plan") : translate("Update plan"),
    later: hide,
  };
}

const contentReasons: Record<NewContentWarning["state"], string> = {
  new_content: "{{sections, number}} cards were added that are not planned yet.",
  expected_cards_missing: "{{sections, number}} cards that you expected to add are not there.",
  content_removed: "{{sections, number}} planned cards are gone.",
  behind: "{{sections, number}} cards should have been learned by now.",
  ahead_of_schedule: "You have learned {{sections, number}} cards more than planned. The rest can be lighter.",
};

const contentReason = ({ sections, state }: NewContentWarning): string =>
  translate(contentReasons[state], { sections });
