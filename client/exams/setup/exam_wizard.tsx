import { type ReactElement, useEffect, useRef, useState } from "react";
import { checkIfBehindOnExams } from "#client/cards/exams/exam_check_call.ts";
import { removeExamDate, setExamDateForDeck } from "#client/cards/exams/exam_dates.ts";
import { examPlanner, getCatchUpOptions, planCardsPerDay } from "#client/cards/exams/exam_planner.ts";
import { getStartOfDay } from "#client/cards/learning_days.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { translate } from "#client/runtime/translate.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ArrowLeftIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { answersOf, configOf, type ExamAnswers, type ExamSlide, FEW_CARDS, slidesOf } from "./exam_answers.ts";
import { createExamCollectionDeck, findExamDocuments } from "./exam_content.ts";
import { goalOptions } from "./goal_options.ts";
import { type SlideProps, slideViews } from "./slides.tsx";
import { usePlan } from "./use_plan.ts";

export interface ExamWizardProps {
  deck: ZibObject;
  /** The exam is saved, or its date removed. */
  onComplete(): void;
  /** The user gives up. Without it, that is up to the screen around. */
  onCancel?(): void;
  /** Told once something would be lost by leaving. */
  onChanged?(): void;
}

/** Sets up an exam, one question at a time. The last slide writes; until then nothing is changed. */
export function ExamWizard({ deck, onComplete, onCancel, onChanged }: ExamWizardProps): ReactElement | null {
  const [existing] = useState(() => deck.getExamConfig());
  const [answers, setAnswers] = useState<ExamAnswers>(() => answersOf(existing));
  const found = useAsync(async () => {
    const documents = existing ? [] : await findExamDocuments(deck);
    return { documents, overdueCards: await countOverdueCards(deck) };
  }, [deck]);
  const { documents = [], overdueCards = 0 } = found ?? {};
  const slides = slidesOf(answers, { isExisting: !!existing, overdueCards, documentCount: documents.length });
  const [slide, setSlide] = useState<ExamSlide>(existing ? "confirm" : "welcome");
  const place = Math.max(0, slides.indexOf(slide));

  // Only to see what would follow: they are never stored.
  const [missedDays, setMissedDays] = useState<readonly string[]>([]);
  const plans = usePlans(deck, answers, existing, overdueCards, missedDays);
  // Made once, also when saving fails and is tried again.
  const collection = useRef<ZibObject>(undefined);
  const saving = useAsyncAction(async () => {
    if (!plans.config) return;
    const { documentIds, name } = answers;
    try {
      if (documentIds) collection.current ??= await createExamCollectionDeck(deck, name.trim(), documentIds);
      const exam = documentIds ? collection.current! : deck;
      await setExamDateForDeck(exam, plans.config.examDate, plans.config);
    } catch (error) {
      captureException(error, { tags: { context: "setExamDate" } });
      toast.error(translate("The exam could not be saved. Please try again."));
      return;
    }
    inBackground(checkIfBehindOnExams());
    onComplete();
  });
  const removing = useAsyncAction(async () => {
    try {
      await removeExamDate(deck);
    } catch (error) {
      captureException(error, { tags: { context: "removeExamDate" } });
      toast.error(translate("The exam date could not be removed. Please try again."));
      return;
    }
    onComplete();
  });
  useEffect(() => {
    if (slide !== "welcome" || existing) onChanged?.();
  }, [slide, existing, onChanged]);
  if (!found) return null;

  // From the summary of an exam, a question leads back to it.
  const next = () => setSlide(existing ? "confirm" : slides[place + 1]!);
  const previous = existing ? (slide === "confirm" ? undefined : "confirm") : slides[place - 1];
  const props: SlideProps = {
    deck,
    isExisting: !!existing,
    answers,
    documents,
    overdueCards,
    missedDays,
    toggleMissedDay: (day) =>
      setMissedDays((days) => (days.includes(day) ? days.filter((each) => each !== day) : [...days, day])),
    plans,
    next,
    change(changes) {
      onChanged?.();
      // A goal follows from all other answers.
      const isGoal = "goalKey" in changes;
      setAnswers((before) => ({ ...before, goal: undefined, ...changes, ...(isGoal && { goal: undefined }) }));
    },
    edit: setSlide,
    save: saving.run,
    isSaving: saving.isLoading || removing.isLoading,
    remove: existing && removing.run,
  };
  const Slide = slideViews[slide];
  return (
    <div className="flex max-h-full w-[720px] max-w-full flex-col px-3.5 pt-3.5 pb-8" data-test="Exam Wizard">
      <header className="flex items-center justify-between">
        <IconButton
          icon={ArrowLeftIcon}
          label={translate("Back")}
          className={previous ? "" : "invisible"}
          onClick={() => previous && setSlide(previous)}
        />
        {!existing && (
          <ol
            className="flex gap-1"
            aria-label={translate("Step {{step, number}} of {{count, number}}", {
              step: place + 1,
              count: slides.length,
            })}
          >
            {slides.map((each, index) => (
              <li
                key={each}
                className={`h-1 w-4 rounded-xs ${index <= place ? "bg-(--content-accent)" : "bg-(--border)"}`}
              />
            ))}
          </ol>
        )}
        <IconButton
          icon={CloseIcon}
          label={translate("Close")}
          className={onCancel ? "" : "invisible"}
          onClick={() => onCancel?.()}
        />
      </header>
      <div className="min-h-0 overflow-y-auto overflow-x-hidden">
        <Slide key={slide} {...props} />
      </div>
    </div>
  );
}

export type ExamPlans = ReturnType<typeof usePlans>;

/** What each choice costs, worked out while the user goes on. */
function usePlans(
  deck: ZibObject,
  answers: ExamAnswers,
  existing: ExamConfig | undefined,
  overdueCards: number,
  missedDays: readonly string[],
) {
  const { _id, owner } = deck;
  const basis = configOf({ ...answers, goal: undefined }, existing);
  const keyOf = (config: ExamConfig | undefined) =>
    config ? JSON.stringify([config, answers.documentIds]) : undefined;
  const sourceIds = answers.documentIds;
  const range = usePlan(answers.goal ? undefined : keyOf(basis), async (askedBy) => {
    const options = { askedBy, sourceIds };
    const proposed = await planCardsPerDay(_id, owner, basis!, options);
    const catchUps = overdueCards > FEW_CARDS ? await getCatchUpOptions(_id, owner, basis!, proposed, options) : [];
    return goalOptions(proposed, catchUps);
  });
  const options = range.isComputing ? undefined : range.plan;
  const chosen = options?.find(({ key }) => key === answers.goalKey) ?? options?.find((each) => each.isRecommended);
  const goal = answers.goal ?? chosen?.goal;
  const config = goal && configOf({ ...answers, goal }, existing);
  const shown = config && { ...config, suppressedPracticeDateStringsForPreview: missedDays };
  const schedule = usePlan(keyOf(shown), (askedBy) => examPlanner.schedule(_id, owner, shown!, { askedBy, sourceIds }));
  return { range, options, chosen, config, schedule };
}

/** What was due before today. */
function countOverdueCards(deck: ZibObject): Promise<number> {
  const start = getStartOfDay().getTime();
  return deck.allCramItemsCount({ queueCutoffDate: start, nowSeconds: start / 1000, ignoreNewCards: true });
}
