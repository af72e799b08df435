/*
 * Lists the exam warnings that concern a folder, or those of all exams, as cards with buttons to
 * fix or postpone them. A reactive read gathers and filters the warnings, while an effect asks in
 * the background for a new check, whose outcome can show up through that same read. Warnings about
 * new content go to a card of their own; the others share one here, whose two actions report
 * failures in the same way.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { examWarningReasonCopy } from "#client/cards/exams/behind_warning.ts";
import { checkIfBehindOnExams } from "#client/cards/exams/exam_check_call.ts";
import {
  type ExamWarning,
  type ExamWarningType,
  getAllVisibleExamWarnings,
  hasOutdatedLearnNewContentWarnings,
  type NewContentWarning,
} from "#client/cards/exams/exam_warnings.ts";
import { applyRecommendedFix, reviewFixes } from "#client/cards/exams/warning_fixes.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openExamScheduleFixPopup } from "./fix_popup.tsx";
import { LearnNewContentWarningCard } from "./new_content_card.tsx";
import { RecommendedFix } from "./recommended_fix.tsx";
import { WarningCard } from "./warning_card.tsx";

export interface StudyWarningsProps {
  folder?: ZibObject;
  /** All when not given. */
  types?: readonly ExamWarningType[];
  /** The user has no time for them now. Otherwise only the one that says so hides. */
  onSkipForNow?(): void;
}

/** What needs attention in the exams of a folder, its own among them. Without one, in all exams. */
export function StudyWarnings({ folder, onSkipForNow, types }: StudyWarningsProps): ReactNode {
  // Without a folder, the knowledge base that is open now is meant.
  const owner = folder?.owner ?? currentKnowledgeBaseId();
  const { hasExams, isOutdated, warnings } = useReactive(
    () => {
      const hasExams = editingSettings.enableFlashcardFeatures.get() && coreUserSettings.upcomingExams.get().length > 0;
      // Ends before any warning is read when flashcards are turned off or no exam is coming up.
      // The effect below then asks for no check either.
      if (!hasExams) return { hasExams, warnings: [], isOutdated: false };
      // The type is compared first, so exams of unwanted types are not looked up. An exam that is
      // not loaded yet counts as outside the folder, and its warning appears once the reactive
      // lookup has found it.
      return {
        hasExams,
        warnings: getAllVisibleExamWarnings(owner).filter(
          ({ examId, type }) =>
            (types?.includes(type) ?? true) && (!folder || isWithinFolderOrSource(findExam(examId, owner), folder)),
        ),
        isOutdated: hasOutdatedLearnNewContentWarnings(owner),
      };
    },
    [folder, types],
    "StudyWarnings",
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder asks anew, and so does a plan that has changed
  useEffect(() => {
    // Outdated warnings about new content ask for a check without throttling. Once they are up to
    // date the effect runs again, throttled this time.
    if (hasExams) inBackground(checkIfBehindOnExams({ throttled: !isOutdated }));
  }, [folder, hasExams, isOutdated]);
  return warnings.map((warning) => {
    // One exam can have warnings of several types, so its id alone would not be unique. A stable
    // key also keeps a card's put-off state when the list changes around it.
    const key = `${warning.type} ${warning.examId}`;
    const props = { onSkipForNow, owner };
    return warning.type === "learn_new_content" ? (
      <LearnNewContentWarningCard key={key} warning={warning} {...props} />
    ) : (
      <ExamSchedulerWarningCard key={key} warning={warning} {...props} />
    );
  });
}

/** Reactive. */
const findExam = (examId: string, owner: string) => getZibCollection(owner).findOneAsyncReactive(examId);

/** An exam on some documents belongs to the folders of these too. */
function isWithinFolderOrSource(exam: ZibObject | undefined, folder: ZibObject): boolean {
  // Inclusive, so an exam on the folder itself counts too.
  const isWithin = (zib: ZibObject) =>
    !!zib.firstInclusiveZibOrAncestorMatchingPredicate(({ _id }) => _id === folder._id);
  // One source inside the folder is enough, even when the exam lies elsewhere.
  return !!exam && [exam, ...exam.getSources()].some(isWithin);
}

/**
 * A type newly added to ExamWarning lands here as well, and with it in textsOf and the choice of
 * buttons below.
 */
type GoalWarning = Exclude<ExamWarning, NewContentWarning>;

interface ExamSchedulerWarningCardProps {
  warning: GoalWarning;
  owner: string;
  onSkipForNow?(): void;
}

function ExamSchedulerWarningCard({
  onSkipForNow,
  owner,
  warning,
}: ExamSchedulerWarningCardProps): ReactElement | null {
  // Used only when no onSkipForNow is given; it is forgotten when the card is unmounted.
  const [isPutOff, setPutOff] = useState(false);
  // Errors end here with a report and a message. The promise therefore fulfils even after a
  // failure, which matters for `review`, as it is handed to onClick with nobody waiting for it.
  const guarded = (act: () => Promise<void>) => async () => {
    try {
      await act();
    } catch (error) {
      captureException(error, { tags: { context: "examWarning" } });
      toast.error(translate("The plan could not be changed. Please try again."));
    }
  };
  const review = guarded(() => reviewFixes(warning, owner, openExamScheduleFixPopup));
  const applying = useAsyncAction(guarded(() => applyRecommendedFix(warning, owner, openExamScheduleFixPopup)));
  // Must stay below the hooks, which have to run in each render.
  if (isPutOff) return null;
  // Only a user who is behind can put the warning off. For a changed daily goal the quiet button,
  // "Keep it", opens the same review as "Review options".
  const isBehind = warning.type === "behind_on_schedule";
  return (
    <WarningCard
      examId={warning.examId}
      owner={owner}
      {...textsOf(warning)}
      actions={
        <>
          {isBehind ? (
            <>
              <Button kind="quiet" onClick={() => (onSkipForNow ? onSkipForNow() : setPutOff(true))}>
                {translate("Not now")}
              </Button>
              <Button onClick={review}>{translate("Review options")}</Button>
            </>
          ) : (
            <Button kind="quiet" onClick={review}>
              {translate("Keep it")}
            </Button>
          )}
          <Button kind="primary" isLoading={applying.isLoading} onClick={() => void applying.run()}>
            {isBehind ? translate("Catch up") : translate("Change today's goal")}
          </Button>
        </>
      }
    >
      {isBehind && <RecommendedFix examId={warning.examId} owner={owner} />}
    </WarningCard>
  );
}

function textsOf(warning: GoalWarning): { title: string; reason: string } {
  const examName = warning.examName || translate("your exam");
  if (warning.type === "daily_goal_change") {
    // The earlier goal may be a fraction and is rounded up, so 12.4 is shown as 13. The new one is
    // shown as it comes.
    const { previousDailyGoal: before, recomputedDailyGoal: now } = warning;
    return {
      title: translate("Cards of {{examName}} have changed", { examName }),
      reason: translate("Today's part would go from {{before, number}} to {{now, number}} cards.", {
        before: Math.ceil(before),
        now,
      }),
    };
  }
  // Two sentences joined: first the cause, then the cards needed each day against the most that
  // the user has set.
  return {
    title: translate("You're falling behind for {{examName}}", { examName }),
    reason: `${examWarningReasonCopy(warning.rootCause)} ${translate(
      "It now takes {{neededPerDay, number}} cards a day, more than your {{most, number}}.",
      { neededPerDay: warning.neededPerDay, most: warning.dailyGoalRangeMax },
    )}`,
  };
}
