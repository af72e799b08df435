/*
 * Shows the plan of an exam in up to four views behind a row of tabs. StudyPlan holds the chosen
 * view and decides which ones can be offered. The weeks join the learning content, which is handed
 * in, with a plan of reviews that is asked for here; the documents use the content alone, and the
 * graph fetches its own plan. Weeks and documents share NeedToLearnRow, which counts whatever
 * cards it is given, so the same document can show different numbers in the two views.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { examPlanner } from "#client/cards/exams/exam_planner.ts";
import { goToNeedToLearnQueue } from "#client/cards/learning_plan/need_to_learn_queue.ts";
import type { LearningProjectCard, LearningProjectDocumentGroup } from "#client/cards/learning_plan/project_cards.ts";
import { getToday } from "#client/cards/learning_plan/weeks.ts";
import { addDays } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { LIFTED } from "#client/ui/controls/segmented_control.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ExamPadFilledIcon, LayersIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { StandaloneExamChart } from "../chart/standalone_chart.tsx";
import { examPageTools } from "../needs.ts";
import { usePlan } from "../setup/use_plan.ts";
import { LearnedCardsProgressBar } from "./learned_cards.tsx";
import { countLearningCards, type LearningContent } from "./learning_content.ts";
import { type PlanWeek, weeksOfPlan } from "./plan_weeks.ts";

const GRAPH_SIZE = { width: 752, height: 400 };

/**
 * Weeks and graph are always offered. Documents need content that has some, and pieces need a
 * StudyList to be filled in.
 */
type PlanView = "weeks" | "documents" | "pieces" | "graph";

interface StudyPlanProps {
  exam: ZibObject;
  examDate: Date;
  content: LearningContent | undefined;
  /** Cards that could be practised now. */
  dueCount: number;
}

/** Until the exam: what comes in which week, how far each document is, or how much there is on each day. */
export function StudyPlan({ content, dueCount, exam, examDate }: StudyPlanProps): ReactElement {
  const [view, setView] = useState<PlanView>("weeks");
  const { StudyList } = examPageTools();
  // False while the content is still being read, so the tab for documents comes later than the
  // others.
  const hasDocuments = !!content && content.documents.length > 0;
  // If the documents vanish while they are shown, the weeks stand in for them. The choice itself
  // is kept in view, so the documents come back once there are some again.
  const shown = view === "documents" && !hasDocuments ? "weeks" : view;
  // Only the weeks wait with a spinner for the content. The graph and the study list can be drawn
  // without it.
  return (
    <section className="flex flex-col gap-4">
      <StudyPlanViewPicker
        value={shown}
        onChange={setView}
        views={[
          { value: "weeks", label: translate("Weeks") },
          ...(hasDocuments ? [{ value: "documents" as const, label: translate("Documents") }] : []),
          ...(StudyList ? [{ value: "pieces" as const, label: translate("Study list") }] : []),
          { value: "graph", label: translate("Graph") },
        ]}
      />
      <div role="tabpanel" className="pt-2">
        {shown === "pieces" && StudyList && <StudyList exam={exam} />}
        {shown === "graph" && <StandaloneExamChart deck={exam} size={GRAPH_SIZE} hasPast />}
        {shown === "documents" &&
          content?.documents.map((document) => (
            <NeedToLearnRow key={document.documentZib._id} exam={exam} document={document} cards={document.cards} />
          ))}
        {shown === "weeks" && (content ? <Weeks {...{ content, dueCount, exam, examDate }} /> : <CenteredSpinner />)}
      </div>
    </section>
  );
}

interface StudyPlanViewPickerProps {
  value: PlanView;
  views: readonly { value: PlanView; label: string }[];
  onChange(view: PlanView): void;
}

/**
 * Keeps no state of its own: value says which tab is marked, and a click only reports the wish
 * through onChange.
 */
function StudyPlanViewPicker({ onChange, value, views }: StudyPlanViewPickerProps): ReactElement {
  return (
    <div
      role="tablist"
      aria-label={translate("Study Plan")}
      className="flex gap-0.5 rounded-md p-[3px] zq-clr-background-tertiary"
    >
      {views.map((view) => {
        const isChosen = view.value === value;
        return (
          <button
            key={view.value}
            type="button"
            role="tab"
            aria-selected={isChosen}
            className={`flex-1 rounded-sm py-[5px] text-ui ${isChosen ? `font-semibold shadow-10 ${LIFTED}` : "font-medium zq-clr-content-secondary"}`}
            onClick={() => onChange(view.value)}
          >
            {view.label}
          </button>
        );
      })}
    </div>
  );
}

/**
 * Needs the content to be there, as the cards of each week come from its schedule. The reviews may
 * come later: the weeks are drawn before their plan has arrived.
 */
function Weeks({ content, dueCount, exam, examDate }: StudyPlanProps & { content: LearningContent }): ReactElement {
  // Day and config are turned into a number and a string because both go into the key of the plan
  // below. A new day or a changed config gives a new key.
  const { config, today } = useReactive(
    () => ({ today: getToday().getTime(), config: JSON.stringify(exam.getExamConfig()) }),
    [exam],
    "Weeks",
  );
  // No config is passed here, unlike in StandaloneExamChart, which hands over its own with the
  // days marked as missed. Marking days there leaves these weeks as they are.
  const { plan } = usePlan(JSON.stringify([exam._id, config, today]), (askedBy) =>
    examPlanner.schedule(exam._id, exam.owner, undefined, { askedBy }),
  );
  // Until the plan is there, an empty record makes the reviews of later weeks 0. The present week
  // shows dueCount and does not depend on it.
  const weeks = weeksOfPlan(new Date(today), examDate, plan?.reviewCardsPerDay ?? {}, content.schedule);
  // Finds the title for each document id of a week. It relies on every scheduled card belonging to
  // one of these documents, which useLearningContent provides for by computing the schedule from
  // the cards of these same groups.
  const documents = new Map(content.documents.map((document) => [document.documentZib._id, document]));
  return (
    <>
      {weeks.map((week) => (
        <section key={week.start.getTime()} className="mb-6">
          <h3 className="mb-1 font-semibold text-ui">{nameOfWeek(week)}</h3>
          <DueReviewsRow
            exam={exam}
            // This week one card after the other comes due. What counts is what is there now.
            reviewCount={week.isCurrent ? dueCount : week.reviews}
            isDone={week.isCurrent && dueCount === 0}
            canStart={dueCount > 0}
          />
          {week.documents.map(({ cards, documentId }) => (
            <NeedToLearnRow key={documentId} exam={exam} document={documents.get(documentId)!} cards={cards} />
          ))}
        </section>
      ))}
      <Row icon={<ExamPadFilledIcon size={16} className="zq-clr-content-danger" />} name={translate("Exam Day")}>
        <span className="text-sm zq-clr-content-danger">
          {new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "full" }).format(examDate)}
        </span>
      </Row>
    </>
  );
}

/**
 * A week is named by its first and last day: Monday the 12th plus 6 days gives the range from the
 * 12th to the 18th. The locale decides how the range is written.
 */
function nameOfWeek({ isCurrent, start }: PlanWeek): string {
  if (isCurrent) return translate("This week");
  const format = new Intl.DateTimeFormat(getInterfaceLocale(), { day: "numeric", month: "short" });
  return format.formatRange(start, addDays(start, 6));
}

/**
 * Weeks sets isDone only for the present week, and canStart alike for all weeks, since both follow
 * from what is due now.
 */
interface DueReviewsRowProps {
  exam: ZibObject;
  reviewCount: number;
  isDone: boolean;
  canStart: boolean;
}

/** Later weeks can be begun early: then whatever is due is practised. */
function DueReviewsRow({ canStart, exam, isDone, reviewCount }: DueReviewsRowProps): ReactElement {
  // Ends in one of three ways: done, a button, or nothing, as for a later week when no card is
  // due. The last column has a fixed width, so the rows stay aligned even when it is empty.
  return (
    <Row icon={<LayersIcon size={16} className="zq-clr-content-secondary" />} name={translate("Due Reviews")}>
      <span className="text-sm tabular-nums zq-clr-content-secondary">
        {reviewCount === 1 ? translate("1 Card") : translate("{{reviewCount, number}} Cards", { reviewCount })}
      </span>
      <span className="flex w-16 justify-end">
        {isDone ? (
          <Done />
        ) : (
          canStart && (
            <Button size="small" onClick={() => exam.practiceWithSRS()}>
              {translate("Start")}
            </Button>
          )
        )}
      </span>
    </Row>
  );
}

interface NeedToLearnRowProps {
  exam: ZibObject;
  document: LearningProjectDocumentGroup;
  /** Of the document, or of one week. */
  cards: readonly LearningProjectCard[];
}

/**
 * The number of new cards includes those already learned. With 5 cards, 2 of them learned, the row
 * says 5 new, the bar stands at 40 percent and the button is still there; it becomes Done when
 * none remain. The button opens the queue by document and exam, without naming the week.
 */
function NeedToLearnRow({ cards, document, exam }: NeedToLearnRowProps): ReactElement {
  const progress = countLearningCards(cards);
  return (
    <Row icon={<TextDocumentIcon size={16} className="zq-clr-content-secondary" />} name={document.relativePathTitle}>
      <span className="text-sm tabular-nums zq-clr-content-secondary">
        {translate("{{count, number}} new", { count: progress.totalCardCount })}
      </span>
      <LearnedCardsProgressBar progress={progress} className="w-16" />
      <span className="flex w-16 justify-end">
        {progress.remainingCardCount > 0 ? (
          <Button
            size="small"
            onClick={() => goToNeedToLearnQueue({ documentId: document.documentZib._id, examId: exam._id })}
          >
            {translate("Start")}
          </Button>
        ) : (
          <Done />
        )}
      </span>
    </Row>
  );
}

const Done = () => <span className="text-sm zq-clr-content-success">{translate("Done")}</span>;

/**
 * The name takes the free width and is cut off when too long, which keeps the children at the
 * right edge.
 */
function Row({ children, icon, name }: { icon: ReactNode; name: string; children: ReactNode }): ReactElement {
  return (
    <div className="flex min-h-11 items-center gap-4 border-b text-ui">
      {icon}
      <span className="min-w-0 flex-1 truncate">{name}</span>
      {children}
    </div>
  );
}
