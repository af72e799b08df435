import type { ReactElement } from "react";
import { getTinyGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { BookFilledIcon, FolderOneIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { courseTools } from "../needs.ts";
import { CourseCalendar, type DatedItem } from "../page/course_calendar.tsx";
import { courseItemsOf } from "../record/course_items.ts";
import { askForNewCourse } from "./new_course.ts";

const { realUserNameForAi } = settingsTable;

interface ListedCourse {
  course: ZibObject;
  name: string;
  deadlines: readonly DatedItem[];
}

/** Where a student begins the day: today's classes, what comes next, and the courses. */
export function NextHomePage(): ReactElement {
  const courses = useReactive(listCourses, [], "NextHomePage");
  const deadlines = courses
    .flatMap((listed) => listed.deadlines)
    .sort((one, other) => one.day.localeCompare(other.day));
  const today = useToday();
  const classes = deadlines.filter(({ day, kind }) => day === today && kind === "lecture").length;
  const open = async () => {
    const course = await askForNewCourse();
    if (course) courseTools().openCourse(course);
  };
  return (
    <div className="@container h-full overflow-y-auto">
      <div className="mx-auto flex max-w-[900px] flex-col gap-10 px-6 py-10 @2xl:flex-row @2xl:gap-12">
        <div className="min-w-0 flex-1">
          <StudyPlanGreeting classesToday={classes} />
          {courses.length === 0 ? (
            <EmptyState
              icon={BookFilledIcon}
              title={translate("No courses yet")}
              action={
                <Button kind="primary" onClick={() => void open()}>
                  {translate("New course")}
                </Button>
              }
            >
              {translate("A course holds its lectures, your files, and the dates that matter.")}
            </EmptyState>
          ) : (
            <>
              <ul className="mt-8 flex flex-col gap-1">
                {courses.map(({ course, name }) => (
                  <li key={course._id}>
                    <button
                      type="button"
                      className="flex h-10 w-full items-center gap-3 rounded-sm px-2 text-start font-medium text-base hover:zq-clr-background-secondary"
                      onClick={() => courseTools().openCourse(course)}
                    >
                      <FolderOneIcon size={18} className="zq-clr-content-secondary" />
                      {name}
                    </button>
                  </li>
                ))}
              </ul>
              <Button kind="quiet" startEnhancer={PlusIcon} className="mt-2" onClick={() => void open()}>
                {translate("New course")}
              </Button>
            </>
          )}
        </div>
        {courses.length > 0 && (
          <aside className="w-full shrink-0 @2xl:w-[260px]">
            <CourseCalendar deadlines={deadlines} />
          </aside>
        )}
      </div>
    </div>
  );
}

/** Reactive. */
function listCourses(): ListedCourse[] {
  const graph = getTinyGraph(CURRENT_KNOWLEDGE_BASE);
  if (!graph.hasLoaded.getReactive()) return [];
  const ids = graph.getZibIdsTaggedWithPowerupAsyncReactive(BuiltInPowerupCode.Class);
  const found = getZibCollection(CURRENT_KNOWLEDGE_BASE).findManyAsyncReactive(ids);
  return found.map((course) => {
    const name = course.getKeyAsString() || translate("Untitled");
    return { course, name, deadlines: courseItemsOf(course).deadlines.map((each) => ({ ...each, course: name })) };
  });
}

function StudyPlanGreeting({ classesToday }: { classesToday: number }): ReactElement {
  const wholeName = useReactive(() => realUserNameForAi.get().trim(), [], "realUserName");
  const [name] = wholeName.split(" ");
  const hour = new Date(currentTimeMs()).getHours();
  return (
    <header>
      <h1 className="font-bold text-2xl">{greeting(hour, name)}</h1>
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

export function greeting(hour: number, name = ""): string {
  if (hour < 12) return name ? translate("Good morning, {{name}}", { name }) : translate("Good morning");
  if (hour < 18) return name ? translate("Good afternoon, {{name}}", { name }) : translate("Good afternoon");
  return name ? translate("Good evening, {{name}}", { name }) : translate("Good evening");
}
