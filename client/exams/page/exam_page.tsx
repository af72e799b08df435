import type { ReactElement, ReactNode } from "react";
import { getDaysFromToday } from "#client/cards/learning_days.ts";
import { computeLearningProjectStatus } from "#client/cards/learning_plan/pace.ts";
import { getLearningProjectDocumentGroups } from "#client/cards/learning_plan/project_cards.ts";
import type { WeeklyScheduleEntry } from "#client/cards/learning_plan/schedule.ts";
import { openFilteredQueue } from "#client/model/decks/practice.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { StandaloneExamChart } from "../chart/standalone_chart.tsx";
import { examPageTools } from "../needs.ts";
import { openExamSetup } from "../provide_exams.ts";
import { StudyWarnings } from "../warnings/study_warnings.tsx";

/** What one exam asks for: today, week by week, and in each of its documents. */
export function ExamPage({ examId }: { examId: string }): ReactElement {
  const found = useReactive(
    () => {
      const exam = getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsyncReactive(examId);
      if (!exam) return undefined;
      return { exam, title: exam.getKeyAsString() || translate("Exam"), day: exam.getExamDate()?.getTime() };
    },
    [examId],
    "ExamPage",
  );
  if (!found) return <CenteredSpinner />;
  const { exam, title } = found;
  const { ExamToday, openAsDocument } = examPageTools();
  const date = found.day === undefined ? undefined : new Date(found.day);
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto flex max-w-[800px] flex-col gap-8 px-6 py-10">
        <header className="flex flex-wrap items-start justify-between gap-4">
          <div>
            <h1 className="font-bold text-2xl">{title}</h1>
            {date && <p className="mt-1 text-ui zq-clr-content-secondary">{describeDay(date)}</p>}
          </div>
          <div className="flex gap-2">
            <Button onClick={() => openAsDocument(exam)}>{translate("Open as a document")}</Button>
            <Button onClick={() => void openExamSetup(exam)}>
              {date ? translate("Change the exam…") : translate("Set Exam Date")}
            </Button>
          </div>
        </header>
        <StudyWarnings folder={exam} />
        {ExamToday && <ExamToday exam={exam} />}
        {date && <NewContent exam={exam} />}
        {date && <StandaloneExamChart deck={exam} />}
      </div>
    </div>
  );
}

/** The cards that are learnt for this exam for the first time. Nothing for one whose cards are all known. */
function NewContent({ exam }: { exam: ZibObject }): ReactNode {
  const plan = useReactive(
    () => JSON.stringify((exam.reactOnUpdates() ?? exam).getExamConfig()),
    [exam],
    "ExamPage.NewContent",
  );
  const content = useAsync(async () => {
    const documents = await getLearningProjectDocumentGroups(exam, { includeLearnedCards: true });
    const precomputedAllCards = documents.flatMap(({ cards }) => cards);
    const status = await computeLearningProjectStatus(exam, { precomputedAllCards });
    return { documents, weeks: status?.scheduleInfo.weeklySchedule ?? [] };
  }, [exam, plan]);
  if (!content || content.documents.length === 0) return null;
  return (
    <>
      <Section title={translate("New cards by week")}>
        {content.weeks
          .filter(({ cards, cardsGoal }) => cardsGoal > 0 || cards.length > 0)
          .map((week) => (
            <Row
              key={week.weekStartDate.getTime()}
              name={describeWeek(week)}
              learned={week.learnedCards}
              total={Math.max(week.cardsGoal, week.cards.length)}
            />
          ))}
      </Section>
      <Section title={translate("New cards by document")}>
        {content.documents.map(({ cards, documentZib, relativePathTitle }) => {
          const left = cards.filter((card) => !card.isLearned).map(({ cardId }) => cardId);
          return (
            <Row
              key={documentZib._id}
              name={relativePathTitle}
              learned={cards.length - left.length}
              total={cards.length}
              action={
                left.length > 0 ? (
                  <Button size="small" onClick={() => openFilteredQueue(left, exam.owner, { all: true })}>
                    {translate("Start")}
                  </Button>
                ) : (
                  <span className="text-sm zq-clr-content-success">{translate("Done")}</span>
                )
              }
            />
          );
        })}
      </Section>
    </>
  );
}

function Section({ title, children }: { title: string; children: ReactNode }): ReactElement {
  return (
    <section>
      <h2 className="mb-2 font-semibold text-ui">{title}</h2>
      {children}
    </section>
  );
}

interface RowProps {
  name: string;
  learned: number;
  total: number;
  action?: ReactNode;
}

function Row({ action, learned, name, total }: RowProps): ReactElement {
  const progress = translate("{{learned, number}} of {{total, number}} learned", { learned, total });
  return (
    <div className="flex min-h-11 items-center gap-4 border-b text-ui">
      <span className="min-w-0 flex-1 truncate">{name}</span>
      <span className="text-sm zq-clr-content-secondary">{progress}</span>
      <div className="w-24">
        <ProgressBar percentage={(100 * learned) / Math.max(1, total)} aria-label={`${name}: ${progress}`} />
      </div>
      {action && <div className="flex w-16 justify-end">{action}</div>}
    </div>
  );
}

function describeDay(date: Date): string {
  const day = new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "full" }).format(date);
  const left = getDaysFromToday(date);
  if (left < 0) return day;
  if (left === 0) return translate("{{day}}: today", { day });
  if (left === 1) return translate("{{day}}: tomorrow", { day });
  return translate("{{day}}: in {{count, number}} days", { day, count: left });
}

function describeWeek({ weekStartDate, weekEndDate }: WeeklyScheduleEntry): string {
  const format = new Intl.DateTimeFormat(getInterfaceLocale(), { day: "numeric", month: "short" });
  return format.formatRange(weekStartDate, weekEndDate);
}
