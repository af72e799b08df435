/*
 * Holds the slides that ask how new content enters an exam plan, and the table by which a slide's
 * name finds its component. The slides keep no answers themselves: they read them from their
 * props, hand just the changed field to changeLearning, and move on through next. Answers given on
 * one slide shape others, as the schedule type decides how the amount is worded. The last slide in
 * the table shows the resulting cards week by week, from plans that are worked out elsewhere and
 * passed in.
 */
import { type ReactElement, useRef } from "react";
import { getToday, getWeekId, getWeekStart } from "#client/cards/learning_plan/weeks.ts";
import { addDays, parseDayText } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { NumberField } from "#client/ui/controls/number_field.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { DatePicker } from "#client/ui/pickers/date_picker.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { formatRoundedCardCount } from "../card_count_text.ts";
import { learningContent } from "../needs.ts";
import { WaitingBox } from "./goal_table.tsx";
import { SlideFrame, SlideOption, type SlideProps, type SlideViews } from "./slide_frame.tsx";

/** For an exam whose content the user does not know yet, or not all of it. */
export const learningSlides: SlideViews = {
  "still-learning": StillLearningSlide,
  "learning-schedule-type": ScheduleTypeSlide,
  "new-content-amount": AmountSlide,
  "existing-cards": ExistingCardsSlide,
  "learning-finish-date": FinishDateSlide,
  "learning-content-upload": UploadSlide,
  "learning-available-content": AvailableContentSlide,
  "learning-schedule-preview": PreviewSlide,
};

/**
 * One bound for both meanings of the amount: cards a week in a class schedule, cards altogether
 * otherwise.
 */
const MOST_NEW_CARDS = 100_000;

/**
 * The two options are opposites of one boolean, so exactly one is marked. Choosing only stores the
 * answer; going on is left to the frame's onContinue.
 */
function StillLearningSlide({ answers: { learning }, changeLearning, next }: SlideProps): ReactElement {
  return (
    <SlideFrame
      title={translate("Are you still learning new content for this exam?")}
      subtitle={translate("Then your plan leaves room for it each week.")}
      onContinue={next}
    >
      <SlideOption
        title={translate("No, I only need to review")}
        isChosen={!learning.isStillLearning}
        onChoose={() => changeLearning({ isStillLearning: false })}
      />
      <SlideOption
        title={translate("Yes, there is more to come")}
        isChosen={learning.isStillLearning}
        onChoose={() => changeLearning({ isStillLearning: true })}
      />
    </SlideFrame>
  );
}

/**
 * The answer also decides how AmountSlide words its question, and whether the number given there
 * reads as a weekly or a total amount.
 */
function ScheduleTypeSlide({ answers: { learning }, changeLearning, next }: SlideProps): ReactElement {
  return (
    <SlideFrame
      title={translate("How do you want to schedule your new content?")}
      subtitle={translate("Choose how Kessaro should think about content you add before the exam.")}
      onContinue={next}
    >
      <div className="grid w-full gap-x-3 md:grid-cols-2">
        <SlideOption
          title={translate("Class schedule")}
          description={translate(
            "Use this when lectures, chapters, or assignments arrive each week. We'll help you finish each week's new content without falling behind.",
          )}
          isChosen={learning.scheduleType === "class_schedule"}
          onChoose={() => changeLearning({ scheduleType: "class_schedule" })}
        />
        <SlideOption
          title={translate("Self-studying exam")}
          description={translate(
            "Use this when you're setting your own pace. We'll spread the content across your plan and adjust as you add more.",
          )}
          isChosen={learning.scheduleType === "self_studying_exam"}
          onChoose={() => changeLearning({ scheduleType: "self_studying_exam" })}
        />
      </div>
    </SlideFrame>
  );
}

/**
 * Both schedule types share the field newCards, and nothing here converts it when the type
 * changes: 50 reads as 50 cards a week for a class and as 50 cards in all for self-study.
 */
function AmountSlide({ answers: { learning }, changeLearning, next }: SlideProps): ReactElement {
  const isClass = learning.scheduleType === "class_schedule";
  // Serves twice, as the heading and as the accessible name of the number field, which has no
  // label of its own.
  const title = isClass
    ? translate("How many new cards does a week bring?")
    : translate("How many more cards will you add?");
  return (
    <SlideFrame
      title={title}
      subtitle={translate("A guess is enough. You'll be told when the plan no longer fits.")}
      onContinue={next}
    >
      <div className="flex items-center gap-2.5 text-md">
        <NumberField
          aria-label={title}
          min={0}
          max={MOST_NEW_CARDS}
          value={learning.newCards}
          onChange={(newCards) => changeLearning({ newCards })}
          className="w-24"
        />
        {isClass ? translate("cards a week") : translate("cards")}
      </div>
    </SlideFrame>
  );
}

/**
 * The count shown is found.newCards, the cards that exist already. It is separate from
 * learning.newCards, the user's guess at what is still to come, and this slide changes only
 * whether the existing ones are learned anew.
 */
function ExistingCardsSlide({ answers: { learning }, changeLearning, found, next }: SlideProps): ReactElement {
  return (
    <SlideFrame
      title={translate("What about the cards that you have not practiced yet?")}
      subtitle={translate("{{cards}} without an answer so far.", {
        cards: formatRoundedCardCount(found.newCards),
      })}
      onContinue={next}
    >
      <SlideOption
        title={translate("I know their content")}
        description={translate("They are practiced from today on.")}
        isChosen={!learning.relearnsNewCards}
        onChoose={() => changeLearning({ relearnsNewCards: false })}
      />
      <SlideOption
        title={translate("I still have to learn it")}
        description={translate("They come week by week, as new content does.")}
        isChosen={learning.relearnsNewCards}
        onChoose={() => changeLearning({ relearnsNewCards: true })}
      />
    </SlideFrame>
  );
}

/**
 * The date shown is the one in plans, not the raw answer: a pick goes out as end through
 * changeLearning, and the picker follows when plans.learningEnd changes. With an exam date, the
 * last day offered is the day before it, so an exam on a Friday allows Thursday at the latest.
 * Without one, no upper limit is derived.
 */
function FinishDateSlide({ answers: { examDate }, changeLearning, next, plans }: SlideProps): ReactElement {
  // Follows the language of the interface, which can differ from that of the browser. The year is
  // left out.
  const format = new Intl.DateTimeFormat(getInterfaceLocale(), { weekday: "long", day: "numeric", month: "long" });
  return (
    <SlideFrame
      title={translate("When do you want to have learned everything?")}
      subtitle={
        plans.learningEnd &&
        translate("{{date}}. The days after it are for reviewing.", { date: format.format(plans.learningEnd) })
      }
      onContinue={next}
    >
      <div className="rounded-lg border p-3">
        <DatePicker
          value={plans.learningEnd}
          minDate={getToday()}
          maxDate={examDate && addDays(examDate, -1)}
          onChange={(end) => changeLearning({ end })}
        />
      </div>
    </SlideFrame>
  );
}

/**
 * The visible button stands in for a hidden file input: its click opens the file dialog, and the
 * input's change event starts the upload. Continue does not depend on it, so the slide can be
 * passed without adding files.
 */
function UploadSlide({ addFiles, next }: SlideProps): ReactElement {
  const input = useRef<HTMLInputElement>(null);
  // The files are read from the input when the action runs and copied into an array, because the
  // input's own list empties once its value is cleared. That clearing therefore waits for the run.
  // It is needed at all because a browser reports no change when the same file is picked twice in
  // a row.
  const uploading = useAsyncAction(() => addFiles([...(input.current?.files ?? [])]));
  // The accept list is joined from the endings of all registered file kinds, so a newly registered
  // kind is offered without a change here. Browsers treat it as a filter the user can lift, so
  // addFiles can still receive other files.
  return (
    <SlideFrame
      title={translate("Do you have files to learn from?")}
      subtitle={translate("Slides, scripts and papers can be part of your plan.")}
      onContinue={next}
    >
      <Button isLoading={uploading.isLoading} onClick={() => input.current!.click()}>
        {translate("Add files…")}
      </Button>
      <input
        ref={input}
        type="file"
        multiple
        hidden
        accept={importedFileKinds
          .all()
          .flatMap(({ endings }) => endings)
          .join()}
        onChange={({ target }) => void uploading.run().then(() => (target.value = ""))}
      />
      <Button kind="quiet" onClick={tellHowToImport}>
        {translate("Import Existing Anki/Kessaro Decks")}
      </Button>
    </SlideFrame>
  );
}

/** An import makes notes of its own: it would be lost with a set-up that is given up. */
function tellHowToImport(): void {
  // Gives advice only: no import starts, no answer changes and the slide stays. Every click passes
  // the same id, which marks repeated hints as one and the same.
  toast.info(
    translate(
      "After setup, import existing Anki or Kessaro decks with the command “Import”, then add them to this exam folder.",
    ),
    { id: "exam-import-hint" },
  );
}

/**
 * What the user picks in the list goes out through addWish and comes back as wishes, so the picks
 * are held outside this slide.
 */
function AvailableContentSlide({ addWish, deck, next, sourceIds, wishes }: SlideProps): ReactElement {
  // Looked up on each render instead of imported, and possibly absent. The box then stays empty,
  // while the user can still continue.
  const { ContentList } = learningContent();
  return (
    <SlideFrame
      title={translate("Add existing content to your schedule")}
      subtitle={translate(
        "Review PDFs and files already in this exam folder, then add any full PDF or selected sections to your learning schedule.",
      )}
      onContinue={next}
    >
      <div className="max-h-[420px] w-full overflow-y-auto rounded-md border p-2 text-start">
        {ContentList && <ContentList deck={deck} documentIds={sourceIds} wishes={wishes} onWish={addWish} />}
      </div>
    </SlideFrame>
  );
}

/** Cards to learn in each week from now on. */
function PreviewSlide({ next, plans }: SlideProps): ReactElement {
  // Two plans can feed the list: learning.plan while a computation runs, basis when none does. If
  // the one in question is missing, the list of weeks is empty.
  const { basis, learning } = plans;
  // Week ids are compared as text, here and in the sort below. This matches the calendar only as
  // long as ids begin with the larger unit, as year, month, day do.
  const thisWeek = getWeekId(getToday());
  // An exam that exists keeps its plan as long as nothing changes that it follows from.
  const { learningPlan } = (learning.isComputing ? learning.plan : basis) ?? {};
  // Past weeks and weeks without cards are dropped, while the current week stays. The sort makes
  // the rows independent of the order of keys in the plan, and needs no case for equal ids because
  // keys of an object are unique.
  const weeks = Object.entries(learningPlan?.cardsPerWeek ?? {})
    .filter(([week, cards]) => cards > 0 && week >= thisWeek)
    .sort(([one], [other]) => (one < other ? -1 : 1));
  // The fullest week sets the scale of the bars: with 20, 50 and 10 cards they fill to 40, 100 and
  // 20 percent. The 1 gives a finite result for an empty list, where Math.max alone would give
  // -Infinity.
  const most = Math.max(1, ...weeks.map(([, cards]) => cards));
  const format = new Intl.DateTimeFormat(getInterfaceLocale(), { day: "numeric", month: "short" });
  // Names a row both in its text and for its progress bar. Every id other than the current week's
  // has to parse as a day, which the exclamation mark takes for granted.
  const nameOf = (week: string) =>
    week === thisWeek
      ? translate("This week")
      : translate("Week of {{date}}", { date: format.format(getWeekStart(parseDayText(week)!)) });
  // The order of the cases matters. A failure comes first and hides even a plan that is there,
  // with Continue disabled and a retry offered. Next, the list appears if there is a plan or
  // nothing is being computed, so a plan already present stays visible during a computation. The
  // spinner is left for a computation that has no plan to show yet.
  return (
    <SlideFrame
      title={translate("Your plan for new content")}
      subtitle={
        weeks.length > 0
          ? translate("Learn these in their week, and there is time left to review.")
          : translate("There is nothing to learn yet. What you add will be spread over the weeks.")
      }
      isLoading={learning.isComputing}
      disabled={learning.hasFailed}
      onContinue={next}
    >
      {learning.hasFailed ? (
        <WaitingBox>
          {translate("The schedule could not be worked out.")}
          <Button onClick={learning.retry}>{translate("Try again")}</Button>
        </WaitingBox>
      ) : learning.plan || !learning.isComputing ? (
        <ul className="flex max-h-[360px] w-[440px] max-w-full flex-col overflow-y-auto">
          {weeks.map(([week, cards]) => (
            <li key={week} className="flex h-9 shrink-0 items-center gap-3 text-start text-ui">
              <span className="w-32 shrink-0 zq-clr-content-secondary">{nameOf(week)}</span>
              <ProgressBar percentage={(cards / most) * 100} aria-label={nameOf(week)} className="flex-1" />
              <span className="w-20 shrink-0 text-right font-medium tabular-nums">{formatRoundedCardCount(cards)}</span>
            </li>
          ))}
        </ul>
      ) : (
        <Spinner size={20} />
      )}
    </SlideFrame>
  );
}
