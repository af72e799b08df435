/*
 * Looks up what a deck offers for an exam, then leads through the questions and saves the outcome.
 * The answers are the central state: from them each render derives which slides are asked, which
 * documents count and, through usePlans, the config and schedule. Slides receive all this as props
 * and report back through callbacks, which change the answers and start the next round. Saving
 * uses the config that usePlans has ready, so it depends on the plans being worked out first.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { checkIfBehindOnExams } from "#client/cards/exams/exam_check_call.ts";
import { changeExamDocuments, removeExamDate, setExamDateForDeck } from "#client/cards/exams/exam_dates.ts";
import { examPlanner, getCatchUpOptions, planCardsPerDay } from "#client/cards/exams/exam_planner.ts";
import { getDaysFromToday } from "#client/cards/learning_days.ts";
import { planForSetup } from "#client/cards/learning_plan/plan_building.ts";
import { getDefaultLearningEnd, getToday } from "#client/cards/learning_plan/weeks.ts";
import type { ContentWish } from "#client/cards/needs.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ArrowLeftIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { examPageTools, learningContent } from "../needs.ts";
import {
  answersOf,
  type ChosenGoal,
  configOf,
  type ExamAnswers,
  FEW_CARDS,
  keptGoalOf,
  learningConfigOf,
  slideAfter,
  slideNear,
  slidesOf,
  withWish,
} from "./exam_answers.ts";
import {
  chosenIdsOf,
  countCardsFor,
  createExamCollectionDeck,
  defaultExamName,
  type ExamContent,
  type ExamDocument,
  findExamContent,
  sourceIdsOf,
} from "./exam_content.ts";
import { goalOptions, withPresentGoal } from "./goal_options.ts";
import type { SlideProps } from "./slide_frame.tsx";
import { type ExamSlide, slideOf } from "./slide_table.ts";
import { slideViews } from "./slides.tsx";
import { untilCardsAreMade, usePlan } from "./use_plan.ts";

export interface ExamWizardProps {
  deck: ZibObject;
  /** The exam is saved, or its date removed. */
  onComplete(): void;
  /** The user gives up. Without it, that is up to the screen around. */
  onCancel?(): void;
  /** Told once something would be lost by leaving. */
  onChanged?(): void;
  /** Another exam on some documents of a folder, whose own exam stays as it is. */
  addsExam?: boolean;
  /** Where the user begins with an exam that exists, instead of at its summary. */
  startOn?: "content" | "learning";
}

/** Sets up an exam, one question at a time. The last slide writes; until then nothing is changed. */
export function ExamWizard(props: ExamWizardProps): ReactElement | null {
  // Turns from undefined to true once the cards are made. As a dependency of the lookup below,
  // that makes it run a second time, now with cards that were still missing at first.
  const areCardsMade = useAsync(async () => {
    await untilCardsAreMade();
    return true;
  }, []);
  const found = useAsync(() => findExamContent(props.deck), [props.deck, areCardsMade]);
  return found ? <Questions found={found} {...props} /> : null;
}

/**
 * Tells three cases apart. An added exam starts with everything ticked, an existing one with the
 * documents it is on, and any other is on the deck itself, which gets a proposed name only if it
 * is a folder without one.
 */
function firstAnswers(
  { addsExam, deck }: ExamWizardProps,
  { documents, lectures, sourceIds }: ExamContent,
  existing: ExamConfig | undefined,
): ExamAnswers {
  const answers = answersOf(existing, getToday());
  // Nobody could choose from documents where none has cards yet. A new course has its lectures, or only itself.
  const hasCards = documents.some(({ cards }) => cards > 0);
  // An added exam with no cards, no lectures and no other exam on the deck falls through and is on
  // the whole deck. Otherwise lectures are proposed only where no document has cards: two lectures
  // beside empty documents give "lectures" with both ids, while a single document with cards gives
  // "multiple" with all documents.
  if (addsExam && (hasCards || lectures.length > 0 || deck.getExamDate())) {
    const content = !hasCards && lectures.length > 0 ? "lectures" : "multiple";
    const documentIds = (content === "lectures" ? lectures : documents).map(({ id }) => id);
    return { ...answers, content, documentIds, name: defaultExamName(deck, true) };
  }
  // Materials are folded into their lecture. With sources L, A and B, where A is a material of
  // lecture L, the ticked ones are L and B.
  if (existing && sourceIds.length > 0) return { ...answers, documentIds: chosenIdsOf(sourceIds, lectures) };
  const isUnnamed = deck.isExplicitFolder() && !answers.name;
  return isUnnamed ? { ...answers, name: defaultExamName(deck, false) } : answers;
}

/**
 * For an added exam, existing is undefined, so startOn has no effect. A start that this exam does
 * not ask, such as "content-select" when it is not on documents, ends at the summary through the
 * fallback in Questions.
 */
function firstSlide({ startOn }: ExamWizardProps, existing: ExamConfig | undefined): ExamSlide {
  if (!existing) return "welcome";
  return startOn === "learning" ? "new-content-amount" : startOn === "content" ? "content-select" : "confirm";
}

function Questions({ found: inDeck, ...props }: ExamWizardProps & { found: ExamContent }): ReactElement {
  const { addsExam, deck, onCancel, onChanged, onComplete } = props;
  // Read once: the date that saving writes to the deck must not turn a new exam into an existing
  // one while the wizard is still open.
  const [existing] = useState(() => (addsExam ? undefined : deck.getExamConfig()));
  // Kept unchanged as the measure for later: the goal and the documents of an existing exam count
  // as untouched by comparison with it.
  const [first] = useState(() => firstAnswers(props, inDeck, existing));
  const [answers, setAnswers] = useState(first);
  const { lectures } = inDeck;
  const [added, setAdded] = useState<readonly ExamDocument[]>([]);
  const documents = [...inDeck.documents, ...added];
  const [wishes, setWishes] = useState<readonly ContentWish[]>([]);
  const isExisting = !!existing;
  // None while an exam stays on what it is on.
  const areSourcesKept = isExisting && answers.documentIds === first.documentIds;
  // Empty means that the deck as it stands is counted and planned. The check above compares the
  // arrays themselves, so a new array with the same ids already counts as a change.
  const sourceIds = areSourcesKept ? [] : sourceIdsOf(answers.documentIds, lectures);
  const ofSources = useAsync(async () => {
    if (sourceIds.length > 0) return countCardsFor(await getZibCollection(deck.owner).findManyAsync(sourceIds));
    // Spread into found below, undefined adds nothing, and the counts of the deck remain.
    return undefined;
  }, [deck, sourceIds.join()]);
  const found = { ...inDeck, documents, ...ofSources };
  // Only to see what would follow: they are never stored.
  const [missedDays, setMissedDays] = useState<readonly string[]>([]);
  // What was asked for, not what is shown: the slide is derived from it below, since an answer can
  // take the wanted one away.
  const [wanted, setWanted] = useState<{ slide: ExamSlide; isBack?: boolean }>({ slide: firstSlide(props, existing) });
  const setSlide = (slide: ExamSlide) => setWanted({ slide });
  const plans = usePlans({
    ...{ answers, deck, existing, found, missedDays, wishes, chosenIds: sourceIds },
    keptGoal: wishes.length > 0 ? undefined : keptGoalOf(answers, first),
    isChoosingGoal: !!answers.goalKey || wanted.slide === "daily-goal",
  });
  const { newCards, overdueCards } = found;
  // Worked out anew in each render, so the row of questions grows and shrinks with the answers. A
  // date moved to tomorrow, with one day left, takes out "study-days" and "daily-goal", for
  // example.
  const slides = slidesOf(answers, {
    isExisting,
    isCollection: found.sourceIds.length > 0,
    isFolder: deck.isExplicitFolder(),
    overdueCards,
    newCards,
    documentCount: documents.length,
    lectureCount: lectures.length,
    daysLeft: answers.examDate && getDaysFromToday(answers.examDate),
    isForToday: isForToday(plans.schedule),
    canUpload: !!learningContent().upload,
    hasContentList: !!learningContent().ContentList,
  });
  const near = isExisting ? "confirm" : slideNear(wanted.slide, slides, wanted.isBack);
  // Both ways give a member of slides, as "confirm" is asked in every case. So the state set
  // during this render settles at once instead of looping.
  const slide = slides.includes(wanted.slide) ? wanted.slide : near;
  // One that is gone must not take the user away from the next once it is asked again.
  if (slide !== wanted.slide) setWanted({ slide });
  const place = slides.indexOf(slide);

  // Made once, also when saving fails and is tried again.
  const collection = useRef<ZibObject>(undefined);
  // Wishes, documents and date are written in this order, and a failure at any of them skips the
  // rest. The wizard then stays open with its answers, so the user can try again.
  const saving = useAsyncAction(async () => {
    const { config } = plans;
    // Undefined while a plan or goal is still being worked out, or without a date. Saving does
    // nothing then.
    if (!config) return;
    try {
      await learningContent().writeWishes?.(wishes);
      if (!isExisting && answers.content !== "single") {
        // If a later step fails, the deck stays in the ref, and the next try puts the date on it
        // instead of making a second one.
        collection.current ??= await createExamCollectionDeck(deck, answers.name.trim(), sourceIds);
      } else if (sourceIds.length > 0) {
        // An existing exam gets here only when its list of documents was changed; otherwise
        // sourceIds is empty.
        await changeExamDocuments(deck, await getZibCollection(deck.owner).findManyAsync(sourceIds));
      }
      // A new deck takes the date itself, which leaves the folder's own exam alone.
      const exam = collection.current ?? deck;
      await setExamDateForDeck(exam, config.examDate, config);
      const { saved } = examPageTools();
      if (saved) inBackground(saved(exam));
    } catch (error) {
      captureException(error, { tags: { context: "setExamDate" } });
      toast.error(translate("The exam could not be saved. Please try again."));
      return;
    }
    // Reached only after everything was written, since the catch returns. It runs in the
    // background, so closing does not wait for it.
    inBackground(checkIfBehindOnExams());
    onComplete();
    if (!isExisting) examPageTools().offerReminders?.();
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
    void recordUsage(slideOf(slide).event);
    // A new exam has something to lose as soon as the user is past the welcome. For an existing
    // one, looking at slides is no change; change and addWish report those.
    if (slide !== "welcome" && !isExisting) onChanged?.();
  }, [slide, isExisting, onChanged]);

  // On the first slide the place is 0, so this reads index -1, gets undefined and hides the arrow.
  const previous = isExisting ? (slide === "confirm" ? undefined : "confirm") : slides[place - 1];
  const change = (changes: Partial<ExamAnswers>) => {
    onChanged?.();
    // Merges into the latest answers, so that several changes before the next render add up.
    setAnswers((before) => ({ ...before, ...changes }));
  };
  const slideProps: SlideProps = {
    deck,
    isExisting,
    answers,
    found,
    missedDays,
    sourceIds,
    async addFiles(files) {
      // Without an upload tool the list is empty: no message appears and no answer changes.
      const sources = (await learningContent().upload?.(deck, files)) ?? [];
      const described = sources.map((zib) => ({ id: zib._id, title: titleOrUntitled(zib), cards: 0 }));
      setAdded((before) => [...before, ...described]);
      const added = described.length;
      if (added > 0) {
        toast.success(
          added === 1 ? translate("1 file added.") : translate("{{added, number}} files added.", { added }),
        );
      }
      // Those of an exam that exists, or is on all of its deck, lie in it already.
      if (isExisting || answers.content === "single") return;
      const ids = described.map(({ id }) => id);
      // New files are ticked at once, beside what was chosen before.
      setAnswers((before) => ({ ...before, documentIds: [...before.documentIds, ...ids] }));
    },
    wishes,
    addWish(wish) {
      onChanged?.();
      setWishes((before) => withWish(before, wish));
    },
    // Does not call onChanged, because nothing is lost when these days are dropped.
    toggleMissedDay: (day) =>
      setMissedDays((days) => (days.includes(day) ? days.filter((each) => each !== day) : [...days, day])),
    plans,
    next: () => setSlide(slideAfter(slide, slides, isExisting)),
    change,
    changeLearning: (changes) => change({ learning: { ...answers.learning, ...changes } }),
    edit: setSlide,
    save: saving.run,
    isSaving: saving.isLoading || removing.isLoading,
    remove: existing && (async () => (await mayRemoveExam()) && removing.run()),
  };
  // Rendered with the slide as its key, so a view's own state starts afresh on each question.
  const Slide = slideViews[slide]!;
  return (
    <div className="flex max-h-full w-[720px] max-w-full flex-col px-3.5 pt-3.5 pb-8" data-test="Exam Wizard">
      <header className="flex items-center justify-between">
        <IconButton
          icon={ArrowLeftIcon}
          label={translate("Back")}
          className={previous ? "" : "invisible"}
          onClick={() => previous && setWanted({ slide: previous, isBack: true })}
        />
        {!isExisting && (
          <ol
            className="flex gap-1"
            aria-label={translate("Step {{step, number}} of {{count, number}}: {{name}}", {
              step: place + 1,
              count: slides.length,
              name: translate(slideOf(slide).label),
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
      <div className="-mx-1 min-h-0 overflow-y-auto overflow-x-hidden px-1">
        <Slide key={slide} {...slideProps} />
      </div>
    </div>
  );
}

const mayRemoveExam = () =>
  confirmUser(translate("The exam's plan and settings go, too."), {
    title: translate("Remove exam date"),
    acceptButtonLabel: translate("Remove Exam Date"),
    buttonKind: "danger",
  });

/** Nothing until it is known. */
const isForToday = ({ isComputing, plan }: ExamPlans["schedule"]): boolean | undefined =>
  isComputing || !plan ? undefined : !!plan.totalCardsPerDay[getToday().toDateString()];

interface PlanBasis {
  deck: ZibObject;
  answers: ExamAnswers;
  existing: ExamConfig | undefined;
  found: ExamContent;
  missedDays: readonly string[];
  /** About files and sections. They are written at the end. */
  wishes: readonly ContentWish[];
  /** Documents that the exam is to be on, where it is not on what its deck covers now. */
  chosenIds: string[];
  /**
   * Undefined as soon as an answer or a wish changes what the goal rests on; then a goal is taken
   * from new proposals.
   */
  keptGoal: ChosenGoal | undefined;
  /**
   * Has the proposals worked out even where a kept goal would make them unnecessary.
   */
  isChoosingGoal: boolean;
}

export type ExamPlans = ReturnType<typeof usePlans>;

/** What each choice costs, worked out while the user goes on: first the plan for new content, then the goal for each day. */
function usePlans(basisOfPlans: PlanBasis) {
  // A chain in which each link waits for the one before: the plan for new content gives basis,
  // basis gives the proposed goals, a goal gives config, and config gives the schedule. A link
  // whose input is missing passes an undefined key to usePlan, which is why the callbacks may
  // assert their input with an exclamation mark.
  const { answers, chosenIds, deck, existing, found, isChoosingGoal, keptGoal, missedDays, wishes } = basisOfPlans;
  const { _id, owner } = deck;
  const { examDate } = answers;
  // Undefined rather than an empty list tells the planners to go by the deck itself.
  const sourceIds = chosenIds.length > 0 ? chosenIds : undefined;
  // No plan follows from its name, which changes with each letter.
  const keyOf = (config: ExamConfig | undefined) =>
    config ? JSON.stringify([{ ...config, examName: undefined }, sourceIds]) : undefined;

  const today = getToday();
  const { end, relearnsNewCards } = answers.learning;
  // The end may be today but must lie before the exam. One equal to the exam date is passed over
  // for the default, without being removed from the answers.
  const isEndUsable = !!end && !!examDate && end >= today && end < examDate;
  const learningEnd = isEndUsable ? end : examDate && getDefaultLearningEnd(examDate, today);
  // The plan of an exam that exists holds what was learnt so far: it stays until something changes that it follows from.
  const basisOfPlan = JSON.stringify([answers.learning, examDate, sourceIds]);
  // Undefined for a new exam, which no basis equals, so that one is planned in any case. For an
  // existing exam it holds the text of the first render, and setting an answer back to what it was
  // brings the old plan back.
  const [firstBasis] = useState(existing && basisOfPlan);
  // Files or sections that are left out change the plan, too, whatever else stays.
  const isPlannedAnew = basisOfPlan !== firstBasis || wishes.length > 0;
  // Leaves the chosen goal out, so that picking another one does not change the key of the
  // proposals and have them all worked out again.
  const withoutGoal = configOf({ ...answers, goal: undefined }, existing);
  const unplanned =
    withoutGoal && learningEnd && isPlannedAnew
      ? { ...withoutGoal, ...learningConfigOf(answers, learningEnd, today) }
      : undefined;
  // Zero unless they are to be relearnt: the plan then leaves them to normal practice.
  const newCards = relearnsNewCards ? found.newCards : 0;
  // The count and the wishes stand in the key beside the config, which holds neither. Without them
  // a change there would leave an outdated plan.
  const learning = usePlan(unplanned && JSON.stringify([keyOf(unplanned), newCards, wishes]), async () => {
    const decks = sourceIds ? await getZibCollection(owner).findManyAsync(sourceIds) : [deck];
    return { ...(await planForSetup(unplanned!, decks, newCards, wishes)), learningCardUnitsPerWeek: undefined };
  });
  // False while the plan is being computed or has none to give, which becomes undefined below and
  // holds up the rest. With nothing to plan anew, the config goes on as it is.
  const planned = unplanned
    ? !learning.isComputing && learning.plan && { ...unplanned, ...learning.plan }
    : withoutGoal;
  const basis = planned || undefined;

  // A kept goal needs no proposals until the user comes to choose one, so opening the summary of
  // an existing exam skips this work.
  const range = usePlan(keptGoal && !isChoosingGoal ? undefined : keyOf(basis), async (askedBy) => {
    const options = { askedBy, sourceIds };
    const proposed = await planCardsPerDay(_id, owner, basis!, options);
    // The same limit as for the "catch-up" slide: 20 overdue cards are not behind yet, 21 are.
    const isBehind = found.overdueCards > FEW_CARDS;
    const catchUps = isBehind ? await getCatchUpOptions(_id, owner, basis!, proposed, options) : [];
    return goalOptions(proposed, catchUps);
  });
  const proposed = range.isComputing ? undefined : range.plan;
  const present = proposed && keptGoal && withPresentGoal(proposed, keptGoal);
  const options = present?.options ?? proposed;
  // The key outlives a change of the proposals. If the new ones have no such key, this is
  // undefined and the next two lines fall back.
  const ownChoice = options?.find(({ key }) => key === answers.goalKey);
  const chosen = ownChoice ?? present?.chosen ?? options?.find((each) => each.isRecommended);
  // The user's choice wins, then the kept goal, then the recommended one. The kept goal stands
  // here by itself because options are undefined when no proposals were asked for.
  const goal = ownChoice?.goal ?? keptGoal ?? chosen?.goal;
  // Built on basis rather than on existing, or the new learning plan would be lost. This is what
  // saving writes.
  const config = goal && basis && configOf({ ...answers, goal }, basis);
  // Missed days go into this copy alone, so the schedule shows their effect while config, and with
  // it the saved exam, stays free of them.
  const shown = config && { ...config, suppressedPracticeDateStringsForPreview: missedDays };
  const schedule = usePlan(keyOf(shown), (askedBy) => examPlanner.schedule(_id, owner, shown!, { askedBy, sourceIds }));
  return { basis, learning, learningEnd, range, options, chosen, config, schedule };
}
