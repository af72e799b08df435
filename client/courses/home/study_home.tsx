/*
 * Builds the home page of a student out of the listed courses. The deadlines of all courses are
 * joined and sorted once, then split into those for today and those to come, which feed the
 * agenda, the pills and the column at the side. Until the courses have been read there is a
 * spinner, and without courses an invitation to create one. Both buttons for a new course run
 * startCourse, which opens the course if one was made.
 */
import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { addDays, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Page } from "#client/ui/display/page.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { BookOpenTextIcon, FolderOneIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { courseTools } from "../needs.ts";
import { StudyPlanComingUp } from "../page/course_calendar.tsx";
import { type ListedCourse, listCourses, readCourses } from "../record/all_courses.ts";
import { byDay } from "../record/course_items.ts";
import { PointsOfToday, TopBarPomodoro } from "../timer/top_bar_pomodoro.tsx";
import { StudyPlanOptionPills, TodaysAgenda } from "./agenda.tsx";
import { askForNewCourse } from "./new_course.ts";

const { realUserNameForAi } = settingsTable;

/**
 * Counted from today, with the last day included: on Nov 5 the list of what comes next reaches to
 * Nov 19.
 */
const DAYS_AHEAD = 14;

/** Where a student begins the day: what is on today, what comes next, and the courses. */
export function NextHomePage(): ReactElement {
  // Follows the list as it changes, while readCourses below loads it and tells how many there are.
  const courses = useReactive(listCourses, [], "NextHomePage");
  // Until their lectures are known, all that stands below those would move.
  const courseCount = useAsync(readCourses, [courses.length === 0]);
  const today = useToday();
  // flatMap makes a new array, so sorting in place leaves the lists of the courses untouched. The
  // agenda and useStudyOptions both rely on this order.
  const deadlines = courses.flatMap((listed) => listed.deadlines).sort(byDay);
  // A task stays until its day is past and beyond, other kinds leave with their day. On Nov 5 a
  // task of Nov 3 is still here but a lecture of Nov 3 is not, so counting lectures in this list
  // gives the classes of today.
  const todays = deadlines.filter(({ day, kind }) => day === today || (kind === "task" && day < today));
  const last = toDayText(addDays(parseDayText(today)!, DAYS_AHEAD));
  // Whoever has an exam in three weeks begins now.
  const coming = deadlines.filter(({ day, kind }) => day > today && (day <= last || kind === "exam"));
  // May be missing, hence the check before it is drawn. The capital letter is needed for JSX to
  // treat it as a component.
  const { ExamWarnings } = courseTools();
  // Must stay below the hooks, since React needs the same hooks in the same order at each render.
  if (courseCount === undefined) return <CenteredSpinner />;
  // The invitation needs both an empty list and a count of zero. If the count is higher while the
  // list is still empty, the greeting stands alone, so nobody with courses is told that there are
  // none.
  return (
    <Page isWide>
      <div className="flex flex-col gap-10 @2xl:flex-row @2xl:gap-12">
        <div className="min-w-0 flex-1">
          <StudyPlanGreeting classesToday={todays.filter(({ kind }) => kind === "lecture").length} />
          {courses.length === 0 ? (
            courseCount === 0 && (
              <EmptyState
                icon={BookOpenTextIcon}
                title={translate("No courses yet")}
                action={
                  <Button kind="primary" onClick={() => void startCourse()}>
                    {translate("New course")}
                  </Button>
                }
              >
                {translate("A course holds its lectures, your files, and the dates that matter.")}
              </EmptyState>
            )
          ) : (
            <>
              {ExamWarnings && (
                <div className="mt-6 flex flex-col gap-3 empty:hidden">
                  <ExamWarnings />
                </div>
              )}
              <TodaysAgenda deadlines={todays} today={today} />
              <StudyPlanOptionPills deadlines={deadlines} today={today} isFirst={todays.length === 0} />
              <CourseList courses={courses} />
            </>
          )}
        </div>
        {courses.length > 0 && (
          <aside className="w-full shrink-0 @2xl:w-[300px]">
            <div className="mb-1.5 flex gap-2">
              <TopBarPomodoro isOutlined />
              <Button onClick={() => pages().open("Calendar", {})}>{translate("Calendar")}</Button>
            </div>
            <PointsOfToday />
            <StudyPlanComingUp deadlines={coming} />
            <Button kind="quiet" isInLine className="mt-6" onClick={() => pages().open("LearningHub", {})}>
              {translate("How learning works")}
            </Button>
          </aside>
        )}
      </div>
    </Page>
  );
}

async function startCourse(): Promise<void> {
  // Undefined means that there is nothing to open: the question was cancelled, or the syllabus
  // upload has taken over.
  const course = await askForNewCourse();
  if (course) courseTools().openPage(course);
}

function CourseList({ courses }: { courses: readonly ListedCourse[] }): ReactElement {
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-semibold text-ui">{translate("Courses")}</h2>
      <ul className="-mx-2 flex flex-col gap-1">
        {courses.map(({ course, name }) => (
          <li key={course._id}>
            <button
              type="button"
              className="flex h-10 w-full items-center gap-3 rounded-sm px-2 text-start font-medium text-base hover:zq-clr-background-secondary"
              onClick={() => courseTools().openPage(course)}
            >
              <FolderOneIcon size={18} className="zq-clr-content-secondary" />
              {name}
            </button>
          </li>
        ))}
      </ul>
      <Button kind="quiet" startEnhancer={PlusIcon} isInLine className="mt-2" onClick={() => void startCourse()}>
        {translate("New course")}
      </Button>
    </section>
  );
}

function StudyPlanGreeting({ classesToday }: { classesToday: number }): ReactElement {
  // The name from the settings goes first, then that of the account. Since || is used, a setting
  // of mere spaces, trimmed to nothing, also falls through to the account.
  const wholeName = useReactive(
    () => realUserNameForAi.get().trim() || SignInStore.get()?.user.displayName || "",
    [],
    "realUserName",
  );
  // Takes what stands before the first space: "Anna Maria" is greeted as "Anna". No name at all
  // gives an empty string, which greeting treats as none.
  const [name] = wholeName.split(" ");
  // The hour in the time zone of the device, read when this is drawn. Nothing here draws it again
  // when noon passes.
  const hour = new Date(currentTimeMs()).getHours();
  return (
    <header>
      <h1 className="font-[650] text-3xl">{greeting(hour, name)}</h1>
      {classesToday > 0 && (
        <p className="mt-1 text-base zq-clr-content-secondary">
          {classesToday === 1
            ? translate("{{count, number}} class today", { count: classesToday })
            : translate("{{count, number}} classes today", { count: classesToday })}
        </p>
      )}
    </header>
  );
}

/**
 * The limits belong to the later greeting: 11 is morning, 12 to 17 afternoon, 18 and after
 * evening. The hours after midnight count as morning.
 */
function greeting(hour: number, name = ""): string {
  if (hour < 12) return name ? translate("Good morning, {{name}}", { name }) : translate("Good morning");
  if (hour < 18) return name ? translate("Good afternoon, {{name}}", { name }) : translate("Good afternoon");
  return name ? translate("Good evening, {{name}}", { name }) : translate("Good evening");
}
