/*
 * Maps question keys to the components that ask them while an exam is set up; entries written in
 * the map itself win over the same keys in the two tables spread into it. The components keep no
 * answers of their own: they show what the props carry, hand a new answer to `change` and leave
 * moving on to `next`. The goal, preview and confirm slides also read `plans`, whose results can
 * be missing or still computing, so they have something to show meanwhile. The confirm slide jumps
 * back to single questions through `edit` and ends in `save`.
 */
import type { ReactElement } from "react";
import { getDaysFromToday } from "#client/cards/learning_days.ts";
import { getToday } from "#client/cards/learning_plan/weeks.ts";
import { addDays } from "#client/model/todos/calendar_days.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { weekdayKeys } from "#client/records/weekdays.ts";
import { firstDayOfWeek, getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { SegmentedBar } from "#client/ui/controls/segmented_bar.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon, RecorderEditIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { formatRoundedCardCount } from "../card_count_text.ts";
import { ExamChart } from "../chart/exam_chart.tsx";
import { todaysGoal } from "../needs.ts";
import { upcomingWeeks } from "../warnings/plan_bars.ts";
import { contentSlides } from "./content_slides.tsx";
import { GoalTable, WaitingBox } from "./goal_table.tsx";
import { learningSlides } from "./learning_slides.tsx";
import { SlideFrame, type SlideProps, type SlideViews, ToggleCard } from "./slide_frame.tsx";

/** Every question that is ever asked. */
export const slideViews: SlideViews = {
  ...contentSlides,
  ...learningSlides,
  welcome: WelcomeSlide,
  "how-it-works": HowItWorksSlide,
  "catch-up": CatchUpSlide,
  retrievability: FinalReviewSlide,
  "daily-goal": DailyGoalSlide,
  "daily-goal-preview": GoalPreviewSlide,
  "study-days": StudyDaysSlide,
  mastery: MasterySlide,
  confirm: ConfirmSlide,
};

/**
 * Has to stay a function declaration, like the other slides below: `slideViews` above names them
 * while the module loads. A `const` arrow would not be initialised at that point, and the import
 * would throw.
 */
function WelcomeSlide({ next }: SlideProps): ReactElement {
  return (
    <SlideFrame
      title={
        <span className="bg-[linear-gradient(105deg,#FD336F,#FD33C4)] bg-clip-text text-transparent">
          {translate("Ace your exam.")}
        </span>
      }
      subtitle={translate("We'll build an automatic study plan that guides you to mastery by exam day.")}
      label={translate("Get Started")}
      onContinue={next}
    >
      <MasteryPicture />
    </SlideFrame>
  );
}

/** Each practice brings a card back, and it is forgotten more slowly, until the day of the exam. */
function MasteryPicture(): ReactElement {
  // The x positions of the dashed lines and, with 20 in front, of the dots. The curve below has
  // the same numbers written into its path, so both must change together. The gaps widen (52, 70,
  // 90, then 112 up to the flag at 344), and each stretch ends higher than the one before: y is
  // 114, 96, 74 and 50, and a smaller y is further up.
  const practices = [72, 142, 232];
  return (
    <svg viewBox="0 0 380 150" fill="none" aria-hidden className="mx-auto mt-2 w-[380px] max-w-[min(100%,380px)]">
      <path d="M16 134H364" stroke="var(--border-strong)" strokeLinecap="round" />
      {practices.map((x) => (
        <path key={x} d={`M${x} 28V134`} stroke="var(--border)" strokeDasharray="3 4" />
      ))}
      <path
        d="M20 28Q30 100 72 114M72 28Q92 84 142 96M142 28Q176 64 232 74M232 28Q286 46 344 50"
        stroke="var(--content-accent)"
        strokeWidth="3"
        strokeLinecap="round"
      />
      {[20, ...practices].map((x) => (
        <circle key={x} cx={x} cy="28" r="4.5" fill="var(--content-accent)" />
      ))}
      <path d="M344 134V18M344 20h18l-5 7 5 7h-18" stroke="#FD336F" strokeWidth="3" strokeLinejoin="round" />
    </svg>
  );
}

/**
 * The two sentences are translated apart and joined by a newline. It shows as a line break because
 * `SlideFrame` sets the subtitle with `whitespace-pre-line`; ordinary white space handling would
 * fold it into a blank.
 */
function HowItWorksSlide({ next }: SlideProps): ReactElement {
  return (
    <SlideFrame
      title={translate("Spaced repetition, tuned for exam day")}
      subtitle={`${translate("Normal spaced repetition helps you remember for the long term.")}\n${translate("Exam Scheduling adjusts your review timing so your recall is strongest when the exam arrives.")}`}
      label={translate("Start building my plan")}
      onContinue={next}
    />
  );
}

/**
 * The number comes from `found`, not from the plan, so the text is there at once. The schedule
 * only holds the button: while it is computing, `SlideFrame` ignores both a click and Enter.
 */
function CatchUpSlide({ found: { overdueCards }, next, plans }: SlideProps): ReactElement {
  return (
    <SlideFrame
      title={translate("Your plan starts with a short catch-up period")}
      isLoading={plans.schedule.isComputing}
      onContinue={next}
    >
      <p className="flex max-w-[520px] gap-3 rounded-md p-4 text-start text-ui zq-clr-background-warning">
        <AlertTriangleIcon size={18} className="mt-0.5 shrink-0 zq-clr-content-warning" />
        {translate(
          "{{overdueCardCount, number}} of your cards are overdue right now. No worries! We'll start with a brief catch-up period with an increased daily goal, then get back to a lighter daily load.",
          { overdueCardCount: overdueCards },
        )}
      </p>
    </SlideFrame>
  );
}

/**
 * Switching on takes effect at once, switching off asks first. The switch shows `hasFinalReview`
 * from the answers, so it stays on while the question is open and moves only after `change`.
 */
function FinalReviewSlide({ answers: { hasFinalReview }, change, next }: SlideProps): ReactElement {
  const toggle = async (isOn: boolean) => {
    // The accept button is the one that keeps the review, so a confirmed dialog means "leave it
    // on". `!isOn` comes first so that switching on never opens the dialog.
    const isKept =
      !isOn &&
      (await confirmUser(
        translate(
          "This extra pass right before your exam is one of the most effective things you can do. It makes sure every card is top of mind on exam day. We strongly recommend keeping it on.",
        ),
        {
          title: translate("Skip the final review?"),
          acceptButtonLabel: translate("Keep It On"),
          cancelButtonLabel: translate("Turn It Off Anyway"),
        },
      ));
    // Switched on gives true. Switched off and then "Keep It On" gives false || true, so true
    // again; switched off and "Turn It Off Anyway" gives false || false.
    change({ hasFinalReview: isOn || isKept });
  };
  return (
    <SlideFrame
      title={translate("Review everything once more before the exam?")}
      subtitle={translate("In the last days, every card comes up one more time, spread evenly.")}
      onContinue={next}
    >
      <ToggleCard
        label={translate("Final review")}
        hint={translate("Strongly recommended.")}
        isOn={hasFinalReview}
        onChange={(isOn) => void toggle(isOn)}
      />
    </SlideFrame>
  );
}

/**
 * Unlike the final review, switching this off needs no confirmation. The answer stays as it is
 * when the final review is turned off; the confirm slide then just leaves out its row.
 */
function MasterySlide({ answers: { hasMastery }, change, next }: SlideProps): ReactElement {
  return (
    <SlideFrame
      title={translate("Ensure mastery?")}
      subtitle={translate(
        "Before your exam, we'll make sure you've gotten each card right on its last two repetitions. If not, we'll add some extra practice.",
      )}
      onContinue={next}
    >
      <ToggleCard
        label={translate("Add extra practice for shaky cards")}
        hint={translate("Recommended for the best exam-day recall.")}
        isOn={hasMastery}
        onChange={(isOn) => change({ hasMastery: isOn })}
      />
    </SlideFrame>
  );
}

/**
 * Shows one of three things: a failure with a retry button, the chart with the goals, or a
 * spinner. Failure is tested first, so it also replaces a chart that was already there. Picking a
 * goal only reports its `goalKey`; the new `chosen` and `schedule` come back in through `plans`.
 */
function DailyGoalSlide({ change, missedDays, next, plans, toggleMissedDay }: SlideProps): ReactElement {
  const { chosen, config, options, range, schedule } = plans;
  const { learning } = plans;
  const hasFailed = learning.hasFailed || range.hasFailed || schedule.hasFailed;
  // Retries one computation per press, the first failed one in the order learning, range,
  // schedule. If learning and range have both failed, this press restarts learning only, and the
  // message stays until range is no longer failed either.
  const retry = learning.hasFailed ? learning.retry : range.hasFailed ? range.retry : schedule.retry;
  // Asks whether there is something to draw, not whether it is the newest. A schedule that is
  // being worked out anew therefore keeps its chart on screen, and `isLoading` holds the button
  // meanwhile. Before the first plan the button is disabled instead.
  const isReady = !!options && !!config && !!schedule.plan;
  return (
    <SlideFrame
      title={translate("Configure your daily goal")}
      subtitle={translate("Your exam adds a new section to your daily goal. Practice it each day to stay on track.")}
      disabled={!isReady}
      isLoading={isReady && schedule.isComputing}
      onContinue={next}
    >
      {hasFailed ? (
        <WaitingBox>
          {translate("The schedule could not be worked out.")}
          <Button onClick={retry}>{translate("Try again")}</Button>
        </WaitingBox>
      ) : isReady ? (
        <>
          <ExamChart
            schedule={schedule.plan!}
            config={config}
            missedDays={missedDays}
            onToggleMissedDay={toggleMissedDay}
          />
          <p className="mt-2 text-sm zq-clr-content-tertiary">
            {missedDays.length > 0 && schedule.plan!.daysOutOfRange.length > 0
              ? translate("Then this goal is not enough any more, and you'll be asked how to catch up.")
              : translate("Click a day to see what happens when you miss it.")}
          </p>
          <GoalTable options={options} chosen={chosen} onChoose={(goalKey) => change({ goalKey })} />
        </>
      ) : (
        <WaitingBox>
          <Spinner size={20} />
          {translate("Computing recommended schedule...")}
        </WaitingBox>
      )}
    </SlideFrame>
  );
}

/**
 * A preview of the goal bar in which nothing is studied yet: this exam's part comes first and
 * highlighted, the owner's other parts follow.
 */
function GoalPreviewSlide({ answers, deck, next, plans: { config, schedule } }: SlideProps): ReactElement {
  // `loadParts` resolves to a function that is then asked per owner, kept here under `of`. It is
  // loaded once, because the dependency list is empty. Until then `getParts` is undefined,
  // `others` is empty and the subtitle is the one for a goal without other parts.
  const getParts = useAsync(async () => ({ of: await todaysGoal().loadParts() }), []);
  // The deck's own part is taken out because the exam is put in front by hand below. Left in, it
  // would show twice, and its key would clash with `deck._id`.
  const others = useReactive(
    () => (getParts?.of(deck.owner) ?? []).filter(({ scopeKey }) => scopeKey !== deck._id),
    [deck, getParts],
    "GoalPreviewSlide",
  );
  // `totalCardsPerDay` is looked up by this string, so it has to be the `toDateString` form; an
  // ISO date would find nothing and count as 0.
  const today = getToday().toDateString();
  // Stands in until there is a schedule. It rounds up: a range of 20 to 25 gives 22.5, so 23.
  // Without a config it is 0.
  const middle = config ? Math.ceil((config.dailyGoalRangeMin + config.dailyGoalRangeMax) / 2) : 0;
  // With 50 cards in total and 80 due today, `ofExam` becomes 50; a day without an entry gives 0.
  // The bar then still gets a target of 1 through `Math.max`, while the text under it says 0.
  const { totalCards = 0, totalCardsPerDay } = schedule.plan ?? {};
  // Right before an exam a card is asked more than once a day. The goal counts it once.
  const ofExam = totalCardsPerDay ? Math.min(totalCards, totalCardsPerDay[today] ?? 0) : middle;
  // Trimmed before the test, so a name of blanks counts as none and falls through to the deck's
  // key, and then to the general wording.
  const name = answers.name.trim() || deck.getKeyAsString().trim() || translate("This Exam");
  return (
    <SlideFrame
      title={translate("Stay on track with Today's Goal")}
      subtitle={
        others.length > 0
          ? translate("Complete the highlighted exam section each day to keep your plan on schedule.")
          : translate("Complete your daily goal to keep your plan on schedule.")
      }
      label={translate("Got It")}
      isLoading={schedule.isComputing}
      onContinue={next}
    >
      <div className="w-full rounded-md border p-4 text-start text-sm zq-clr-border-accent">
        <SegmentedBar
          segments={[
            { key: deck._id, label: name, target: Math.max(1, ofExam), studied: 0, isHighlighted: true },
            ...others.map((part) => ({ ...part, key: part.scopeKey, studied: 0 })),
          ]}
        />
        <p className="mt-2 font-medium">
          {name}: {translate("{{count, number}}", { count: ofExam })}
        </p>
        {others.length > 0 && (
          <p className="zq-clr-content-tertiary">
            {others
              .map(({ label, target }) => `${label}: ${translate("{{count, number}}", { count: target })}`)
              .join(" · ")}
          </p>
        )}
      </div>
    </SlideFrame>
  );
}

/**
 * An empty `studyDays` means every day, and the whole slide rests on that. Reading it as "no days"
 * would turn the default into its opposite.
 */
function StudyDaysSlide({ answers: { studyDays }, change, next }: SlideProps): ReactElement {
  const first = firstDayOfWeek();
  // The seven keys, turned so that the week starts where the locale starts it. With `first` at 1
  // the indexes run 1, 2, 3, 4, 5, 6, 0; the modulo brings the last one round.
  const order = Array.from({ length: 7 }, (_, index) => weekdayKeys[(first + index) % 7]!);
  const isChosen = (day: (typeof order)[number]) => studyDays.length === 0 || studyDays.includes(day);
  const toggle = (day: (typeof order)[number]) => {
    // Rebuilds the list from what is ticked on screen instead of editing `studyDays`. From the
    // empty list, unticking one day gives the other six; ticking it again gives seven, which is
    // stored as empty. Filtering `order` also keeps the days in the order of the week.
    const chosen = order.filter((each) => (each === day ? !isChosen(each) : isChosen(each)));
    // All days and none are stored alike.
    change({ studyDays: chosen.length === 7 ? [] : chosen });
  };
  // Used to lock the last ticked box. Unticking it would leave an empty list, and that would tick
  // all seven again.
  const chosenCount = order.filter(isChosen).length;
  return (
    <SlideFrame
      title={translate("On which days do you study?")}
      subtitle={translate("The other days stay free of this exam.")}
      onContinue={next}
    >
      <div className="flex flex-col items-start gap-3 rounded-md border p-4">
        {order.map((day) => (
          <Checkbox
            key={day}
            checked={isChosen(day)}
            disabled={isChosen(day) && chosenCount === 1}
            onChange={() => toggle(day)}
            label={nameOfWeekday(day)}
          />
        ))}
      </div>
    </SlideFrame>
  );
}

/**
 * Takes the name from a real date, so the locale supplies it and no weekday needs a translation of
 * its own. `weekdayKeys` has to start with Sunday: index 3 leads to 7 January 2026, a Wednesday.
 */
function nameOfWeekday(day: (typeof weekdayKeys)[number], weekday: "long" | "short" = "long"): string {
  /** A Sunday. */
  const date = addDays(new Date(2026, 0, 4), weekdayKeys.indexOf(day));
  return new Intl.DateTimeFormat(getInterfaceLocale(), { weekday }).format(date);
}

/**
 * Sums up the answers, each row with a way back to its question where changing it makes sense.
 * Rows come and go with the days that are left, so an exam today shows no goal, study days or
 * review.
 */
function ConfirmSlide(props: SlideProps): ReactElement {
  const { answers, deck, edit, found, isExisting, isSaving, plans, remove, save } = props;
  const { config, learning, range, schedule } = plans;
  const { content, documentIds, examDate, hasFinalReview, hasMastery, name, studyDays } = answers;
  // No chosen documents means all that were found, hence `||`: 0 falls through to the found ones.
  // If those are 0 too, the content row is left out.
  const sourceCount = documentIds.length || found.sourceIds.length;
  const date = examDate && new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "full" }).format(examDate);
  const onOrOff = (isOn: boolean) => (isOn ? translate("On") : translate("Off"));
  // Undefined as long as there is no config; the row then says that it is computing, or that it
  // failed.
  const goal = config && `${config.dailyGoalRangeMin}–${config.dailyGoalRangeMax}`;
  const days =
    studyDays.length === 0 ? translate("Every day") : studyDays.map((day) => nameOfWeekday(day, "short")).join(", ");
  const hasFailed = learning.hasFailed || range.hasFailed || schedule.hasFailed;
  // The same order as on the daily goal slide, one computation per press.
  const retry = learning.hasFailed ? learning.retry : range.hasFailed ? range.retry : schedule.retry;
  // Without a learning plan the empty object stands in, and the sum below comes to 0 instead of
  // failing.
  const toLearn = Object.values(upcomingWeeks(config?.learningPlan?.cardsPerWeek ?? {}, getToday()));
  // Without an exam date today is used, so the rows that need days ahead stay hidden.
  const daysLeft = getDaysFromToday(examDate ?? getToday());
  // With one day left the goal is still shown but can't be edited, and the study days are left
  // out: there is nothing to spread over a single day.
  const hasDays = daysLeft > 1;
  const newContent = answers.learning.isStillLearning
    ? formatRoundedCardCount(toLearn.reduce((sum, cards) => sum + cards, 0))
    : translate("None");
  return (
    <SlideFrame
      title={isExisting ? translate("Your exam plan") : translate("Ready to start?")}
      label={isExisting ? translate("Update Schedule") : translate("Confirm Schedule")}
      disabled={!config || hasFailed}
      isLoading={isSaving || (!!config && schedule.isComputing)}
      onContinue={save}
      extraButton={
        remove && (
          <Button kind="quiet" className="mt-2" disabled={isSaving} onClick={remove}>
            {translate("Remove Exam Date")}
          </Button>
        )
      }
    >
      {config && schedule.plan && daysLeft > 0 && <ExamChart schedule={schedule.plan} config={config} />}
      <div className="mt-4 w-full">
        <SummaryRow
          label={translate("Exam")}
          value={name || titleOrUntitled(deck)}
          onEdit={
            isExisting && content === "single" && deck.isExplicitFolder() ? () => edit("folder-exam-name") : undefined
          }
        />
        {sourceCount > 0 && (
          <SummaryRow
            label={translate("Content")}
            value={
              sourceCount === 1
                ? translate("1 document")
                : translate("{{documentCount, number}} documents", { documentCount: sourceCount })
            }
            onEdit={() => edit(!isExisting && content === "lectures" ? "content-lectures" : "content-select")}
          />
        )}
        <SummaryRow label={translate("Exam date")} value={date} onEdit={() => edit("exam-date")} />
        {daysLeft > 0 && (
          <SummaryRow
            label={translate("Cards a day")}
            value={goal ?? (hasFailed ? translate("The schedule could not be worked out.") : translate("Computing..."))}
            onEdit={hasDays ? () => edit("daily-goal") : undefined}
          />
        )}
        {(hasDays || answers.learning.isStillLearning) && (
          <SummaryRow
            label={translate("New content")}
            value={newContent}
            onEdit={() => edit(answers.learning.isStillLearning ? "learning-schedule-type" : "still-learning")}
          />
        )}
        {hasDays && <SummaryRow label={translate("Study days")} value={days} onEdit={() => edit("study-days")} />}
        {daysLeft > 0 && (
          <SummaryRow
            label={translate("Final review")}
            value={onOrOff(hasFinalReview)}
            onEdit={() => edit("retrievability")}
          />
        )}
        {daysLeft > 0 && hasFinalReview && (
          <SummaryRow label={translate("Extra practice")} value={onOrOff(hasMastery)} onEdit={() => edit("mastery")} />
        )}
      </div>
      {hasFailed && <Button onClick={retry}>{translate("Try again")}</Button>}
    </SlideFrame>
  );
}

/**
 * Without `onEdit` there is no pencil and the row is only to be read. A missing `value` leaves the
 * row in place with its text empty, as for an exam date that is not set.
 */
function SummaryRow({ label, onEdit, value }: { label: string; value?: string; onEdit?(): void }): ReactElement {
  return (
    <div className="flex min-h-9 items-center gap-3 border-b py-1 text-start text-ui last:border-b-0">
      <span className="w-[130px] shrink-0 zq-clr-content-secondary">{label}</span>
      <span className="min-w-0 flex-1 font-medium [overflow-wrap:anywhere]">{value}</span>
      {onEdit && <IconButton icon={RecorderEditIcon} size="small" label={translate("Edit")} onClick={onEdit} />}
    </div>
  );
}
