/*
 * Draws the page of one exam: the path to it, a header, warnings, what today asks for and the plan
 * beneath. ExamPage turns the id into a ZibObject, and Exam reads its date, title and learning
 * content once for the parts below. The counts of reviews come from ExamToday, which calls Exam's
 * draw function with them; where that component is not filled in, draw runs without counts. The
 * plan therefore needs only a date, Today needs counts as well, and the status badge needs date,
 * counts and content together.
 */
import { Fragment, type ReactElement, type ReactNode } from "react";
import { formatExamDateLabel, isExamWithinAWeek } from "#client/cards/exams/exam_countdown.ts";
import { getLearnedByExam, learnNewStatusOf, progressOf } from "#client/cards/learning_plan/exam_content.ts";
import { pages } from "#client/model/decks/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ExamPadFilledIcon, LayersIcon } from "#client/ui/icons/icons.ts";
import { examPageTools, type ReviewsOfToday } from "../needs.ts";
import { openExamSetup } from "../provide_exams.ts";
import { StudyWarnings } from "../warnings/study_warnings.tsx";
import { examStatusOf } from "./exam_status.ts";
import { LearnedCardsProgressBar } from "./learned_cards.tsx";
import { type LearningContent, useLearningContent } from "./learning_content.ts";
import { StudyPlan } from "./study_plan.tsx";

/** What one exam asks for: today, week by week, and in each of its documents. */
export function ExamPage({ examId }: { examId: string }): ReactElement {
  // The id is looked up reactively, so the spinner gives way as soon as an exam is found. While
  // the lookup finds nothing, the spinner stays.
  const exam = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(examId),
    [examId],
    "ExamPage",
  );
  return exam ? <Exam exam={exam} /> : <CenteredSpinner />;
}

function Exam({ exam }: { exam: ZibObject }): ReactElement {
  // The date is carried as milliseconds, with undefined for an exam without one. That is why the
  // next step compares with undefined instead of testing for truth: 0 would be a date too.
  const { day, title } = useReactive(
    () => ({ day: exam.getExamDate()?.getTime(), title: exam.getExamName() || translate("Exam") }),
    [exam],
    "Exam",
  );
  // Read once and handed down, so that the badge, Today and the plan all count from the same
  // reading. It is undefined until the first reading has ended.
  const content = useLearningContent(exam);
  const date = day === undefined ? undefined : new Date(day);
  // ExamToday is optional and has to be checked before use, while openAsDocument has an empty
  // default and can be called at once.
  const { ExamToday, openAsDocument } = examPageTools();
  // A function and not an element, because ExamToday takes it as its child and calls it with the
  // counts. Called without them, it leaves out Today and the badge, and gives the plan a due count
  // of 0.
  const draw = (reviews?: ReviewsOfToday) => (
    <>
      <header className="flex flex-wrap items-start justify-between gap-4">
        <div className="min-w-0">
          <PageTitle>{title}</PageTitle>
          {date && (
            <p className="mt-1 flex items-center gap-3 text-ui">
              <ExamDateLabel date={date} />
              {reviews && content && <ExamStatus {...{ content, exam, reviews }} />}
            </p>
          )}
        </div>
        <div className="flex gap-2">
          <Button onClick={() => openAsDocument(exam)}>{translate("Open as a document")}</Button>
          {date && <Button onClick={() => void openExamSetup(exam)}>{translate("Change the exam…")}</Button>}
        </div>
      </header>
      <StudyWarnings folder={exam} />
      {date && reviews && <Today {...{ content, exam, reviews }} />}
      {date ? (
        <StudyPlan exam={exam} examDate={date} content={content} dueCount={reviews?.due ?? 0} />
      ) : (
        <EmptyState
          icon={ExamPadFilledIcon}
          title={translate("This exam has no date")}
          action={
            <Button kind="primary" onClick={() => void openExamSetup(exam)}>
              {translate("Set Exam Date")}
            </Button>
          }
        >
          {translate("Name a date, and its cards are spread over the days until then.")}
        </EmptyState>
      )}
    </>
  );
  return (
    <div className="flex h-full flex-col">
      <Breadcrumbs exam={exam} title={title} />
      <div className="min-h-0 flex-1">
        <Page>
          <div className="flex flex-col gap-8">{ExamToday ? <ExamToday exam={exam}>{draw}</ExamToday> : draw()}</div>
        </Page>
      </div>
    </div>
  );
}

/**
 * The caller builds a new Date on each draw, so the dependency is its number of milliseconds,
 * which stays equal as long as the day does.
 */
function ExamDateLabel({ date }: { date: Date }): ReactElement {
  const { isNear, text } = useReactive(
    () => ({ text: formatExamDateLabel(date), isNear: isExamWithinAWeek(date) }),
    [date.getTime()],
    "ExamDateLabel",
  );
  return <span className={isNear ? "zq-clr-content-warning" : "zq-clr-content-secondary"}>{text}</span>;
}

/** The way to the exam through its folders. */
function Breadcrumbs({ exam, title }: { exam: ZibObject; title: string }): ReactElement {
  // The last entry of the ancestors is dropped, and the exam's own title is drawn separately as
  // the current page. Of A, B and C, only A and B become buttons.
  const above = useReactive(
    () =>
      exam
        .getAncestorsAsyncReactive()
        .slice(0, -1)
        .map((zib) => ({ zib, name: titleOrUntitled(zib) })),
    [exam],
    "ExamBreadcrumbs",
  );
  return (
    <nav
      aria-label={translate("Path")}
      className="flex h-[42px] shrink-0 items-center gap-1.5 overflow-hidden border-b px-4 text-ui zq-clr-content-secondary"
    >
      <button
        type="button"
        className="flex shrink-0 items-center gap-1.5 hover:zq-clr-content-primary"
        onClick={() => pages().open("Flashcards.home", {})}
      >
        <LayersIcon size={16} />
        {translate("Flashcards")}
      </button>
      {above.map(({ name, zib }) => (
        <Fragment key={zib._id}>
          <span aria-hidden>/</span>
          <button
            type="button"
            className="min-w-0 truncate hover:zq-clr-content-primary"
            onClick={() => examPageTools().openAsDocument(zib)}
          >
            {name}
          </button>
        </Fragment>
      ))}
      <span aria-hidden>/</span>
      <span aria-current="page" className="flex min-w-0 items-center gap-1.5 font-medium zq-clr-content-primary">
        {exam.isExamCollectionOfDocuments() && <ExamPadFilledIcon size={16} className="shrink-0" />}
        <span className="truncate">{title}</span>
      </span>
    </nav>
  );
}

/**
 * What Today and ExamStatus share. ExamStatus narrows it, as it can't judge new cards before the
 * content was read.
 */
interface TodayProps {
  exam: ZibObject;
  reviews: ReviewsOfToday;
  content: LearningContent | undefined;
}

/**
 * Reviews outweigh new cards: with 3 remaining the badge warns whatever the content says. With 0
 * remaining, the state of the new cards decides. An exam without an item passes an empty list, not
 * a missing one.
 */
function ExamStatus({ content, exam, reviews }: TodayProps & { content: LearningContent }): ReactElement {
  const { isWarning, label, tooltip } = useReactive(
    () =>
      examStatusOf(
        reviews.remaining,
        learnNewStatusOf(content.item ? [content.item] : [], getLearnedByExam(exam.owner)),
      ),
    [exam, content, reviews.remaining],
    "ExamStatus",
  );
  // examStatusOf gives no tooltip for waiting reviews or for a day on track, so the tooltip is
  // switched off then instead of opening empty.
  return (
    <Tooltip label={tooltip ?? ""} disabled={!tooltip}>
      <span
        data-test="Exam Status"
        className={`rounded-full px-2 py-0.5 font-medium text-sm ${isWarning ? "zq-clr-background-warning zq-clr-content-warning" : "zq-clr-background-success zq-clr-content-success"}`}
      >
        {label}
      </span>
    </Tooltip>
  );
}

/** Cards that are known come back; new ones are learnt. An exam may have no new ones. */
function Today({ content, exam, reviews }: TodayProps): ReactElement {
  // All four numbers are used: remaining is the headline and the button's count, studied and due
  // choose the text for zero, and available is the total below.
  const { available, due, remaining, studied } = reviews;
  // Without content both names are undefined. Then only the reviews are drawn, and the part for
  // new cards appears once the content is there.
  const { item, progress } = content ?? {};
  // Only today's share, whereas the headline of the new content counts all that remains. With 40
  // cards left and 5 for today, it says 40 cards, and the button offers 5. Without an item the
  // share is 0, which hides the button.
  const newToday = useReactive(
    () => (item ? progressOf(item, getLearnedByExam(exam.owner), "day").remaining : 0),
    [exam, item],
    "newCardsToday",
  );
  // With nothing remaining, 5 studied reads as done for today; 0 studied but 4 due reads as
  // nothing planned; 0 and 0 as nothing due. The button for new cards is the primary one only when
  // no reviews remain, so that one action stands out.
  return (
    <div className="flex flex-wrap gap-x-12 gap-y-6 border-y py-5">
      <Summary
        title={translate("Due Reviews")}
        count={remaining}
        done={
          studied > 0
            ? translate("Done for today")
            : due > 0
              ? translate("Nothing planned for today")
              : translate("Nothing is due now")
        }
        more={
          studied > 0
            ? translate("{{studied, number}} practiced today, {{available, number}} in all", { studied, available })
            : available > 0 && translate("{{available, number}} in all", { available })
        }
        action={
          remaining > 0 && (
            <Button kind="primary" startEnhancer={LayersIcon} onClick={() => exam.practiceWithSRS()}>
              {translate("Practice {{count, number}}", { count: remaining })}
            </Button>
          )
        }
      />
      {progress && progress.totalCardCount > 0 && (
        <Summary
          title={translate("New content")}
          count={progress.remainingCardCount}
          done={translate("All of it is learned")}
          more={<LearnedCardsProgressBar progress={progress} className="my-1.5 max-w-48" />}
          action={
            newToday > 0 && (
              <Button
                kind={remaining > 0 ? undefined : "primary"}
                onClick={() => void examPageTools().learnNewCards(exam, newToday)}
              >
                {translate("Learn {{count, number}} new", { count: newToday })}
              </Button>
            )
          }
        />
      )}
    </div>
  );
}

/**
 * The texts are ready-made, so Summary needs to know nothing of reviews or new cards.
 */
interface SummaryProps {
  title: string;
  count: number;
  /** In place of a count of zero. */
  done: string;
  /**
   * May be false, as when no card is available: React then draws nothing in its place.
   */
  more: ReactNode;
  /**
   * False where there is nothing to begin.
   */
  action: ReactNode;
}

/**
 * A count of 0 shows the text in done, 1 has its own wording without a number to fill in, and
 * larger counts are formatted by translate.
 */
function Summary({ action, count, done, more, title }: SummaryProps): ReactElement {
  return (
    <section aria-label={title} className="flex min-w-64 flex-1 items-center justify-between gap-4">
      <div className="min-w-0 flex-1">
        <h2 className="text-ui zq-clr-content-secondary">{title}</h2>
        <p className="my-0.5 font-semibold text-lg">
          {count === 0 ? done : count === 1 ? translate("1 card") : translate("{{count, number}} cards", { count })}
        </p>
        <div className="text-sm zq-clr-content-tertiary">{more}</div>
      </div>
      {action}
    </section>
  );
}
