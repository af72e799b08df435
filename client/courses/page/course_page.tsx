/*
 * Draws the page of one course and keeps its view state. The course is looked up reactively by id,
 * its items are then loaded together with the files of the lectures, and a spinner stands in until
 * both are there. The view, the day and the event live in the page component, so the lecture list,
 * the small calendar and the switch all steer the same schedule. Files come in by drop or by
 * button and go through one `addedFiles` object, which is also handed down by context. The smaller
 * components write the title, offer what can be added, and count down to the exams.
 */
import { type ReactElement, useCallback, useRef, useState } from "react";
import { formatDaysUntilExam } from "#client/cards/exams/exam_countdown.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Page } from "#client/ui/display/page.tsx";
import { CourseToolPills } from "#client/ui/display/tool_pills.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";
import { BookOpenTextIcon, GroupIcon, NotesIcon, PlusIcon, UploadIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { usePageUndo } from "#client/ui/registries/page_undo.ts";
import { unlinkCourseFromClass } from "../classes/class_folder.ts";
import { moderationOfClass } from "../classes/class_moderation.ts";
import { leaveClass } from "../classes/class_platform.ts";
import { courseTools, openDeadline } from "../needs.ts";
import { classIdOf, classNameOf } from "../record/course_class.ts";
import {
  type CourseItems,
  type CourseLecture,
  courseItemsOf,
  daysUntil,
  loadCourseItems,
} from "../record/course_items.ts";
import { AddedFilesContext, useNewAddedFiles } from "./added_files.ts";
import { CommunityLectures } from "./community_lectures.tsx";
import { CourseCalendar } from "./course_calendar.tsx";
import { NextCourseSchedule } from "./course_schedule.tsx";
import { NextCourseTodos } from "./course_todos.tsx";
import { ImportScheduleButton } from "./import_schedule_button.tsx";
import { colorOfExam, LectureList, PracticeExams } from "./lecture_list.tsx";
import { openNewCourseItem } from "./new_course_item.tsx";
import { useFileDrop } from "./use_file_drop.ts";

interface CoursePageProps {
  zibId: string;
  /** Opens the schedule at this day, or with this event. */
  scheduleDate?: string;
  eventId?: string;
}

const { PARENT } = ZibFieldKeys;

/**
 * In "lectures" a wide page hides the switch, as a small calendar then stands beside the list. In
 * "schedule" the switch stays at every width, being the way back.
 */
type View = "lectures" | "schedule";

/** The study home of one course: its lectures with their files, and what is next. */
export function NextCoursePage({ eventId, scheduleDate, zibId }: CoursePageProps): ReactElement {
  // Undefined as long as the course isn't found, which keeps the spinner up. Title, class and
  // items come out of the same run, so they belong to the same state of the course.
  const found = useReactive(
    () => {
      const course = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId);
      if (!course) return undefined;
      // The name is asked for only when there is a class id. Without one the falsy id itself lands
      // here, and the line with the class is left out.
      const className = classIdOf(course) && classNameOf(course);
      return { className, course, title: course.getKeyAsString(), items: courseItemsOf(course) };
    },
    [zibId],
    "NextCoursePage",
  );
  // A course of which nothing has been read yet looks like an empty one, and one half read moves while one reaches for it.
  const readId = useAsync(async () => found && readWithFiles(found.course), [found?.course._id]);
  // They are made by AI.
  const hasTutor = useReactive(isAiTutorEnabled, [], "isAiTutorEnabled");
  // Either a day or an event is enough to start with the schedule. The props only give the first
  // values of these three states: when they change while the page stays mounted, nothing moves.
  const [view, setView] = useState<View>(scheduleDate || eventId ? "schedule" : "lectures");
  const [day, setDay] = useState(scheduleDate);
  const [shownEventId, setShownEventId] = useState(eventId);
  // Keeps one identity through all renders, so a hook that depends on it isn't set off by each of
  // them.
  const showLectures = useCallback(() => setView("lectures"), []);
  // Gets undefined until the course is found. It can't wait for that, because hooks have to run in
  // the same order at each render and so must stand before the early return below.
  const addedFiles = useNewAddedFiles(found?.course, found?.items.lectures, showLectures, view === "lectures");
  // Dropped files take the same way as those of the upload button: both end in `addedFiles.add`.
  const drop = useFileDrop({ onFiles: (files) => addedFiles.add(files) });
  // Tells whether a change concerns this page: it is one of the course itself, of a direct child,
  // or of something moved in or out. Both the old and the new parent are compared, since a file
  // moved from course "a" to "b" is linked to "a" only by its former parent. Changes deeper down
  // don't count.
  usePageUndo(({ after, before, id }) => {
    // Read without subscribing. A record that is gone gives undefined here, and then the parents
    // named in the change have to decide.
    const parent = getZibCollection(currentKnowledgeBaseId()).findOne(id, { reactive: false })?.parent;
    return [id, parent, before?.[PARENT], after?.[PARENT]].includes(zibId);
  });
  // Compares ids and doesn't just test for a value: after a switch from course "a" to "b", a
  // result left over from "a" must not let "b" show before its files are read.
  if (!found || readId !== zibId) return <CenteredSpinner />;
  const { className, course, items, title } = found;
  // Sets day, event and view together. Called with a day alone it clears the event, so one opened
  // earlier doesn't come up again with the new day.
  const showDay = (next: string | undefined, eventId?: string) => {
    setDay(next);
    setShownEventId(eventId);
    setView("schedule");
  };
  // The id of the lecture's own record serves as the event id, so editing a lecture means opening
  // the schedule at its day with that event.
  const showLecture = ({ day, zib }: CourseLecture) => showDay(day, zib._id);
  return (
    <AddedFilesContext value={addedFiles}>
      <Page
        isWide
        {...drop.handlers}
        className={drop.isOver ? "outline-2 outline-dashed -outline-offset-8" : ""}
        action={<AddButtons course={course} onFiles={addedFiles.add} />}
      >
        <div className="flex gap-12">
          <div className="min-w-0 flex-1">
            <CourseTitle key={title} course={course} title={title} />
            {className && (
              <p className="mt-1 flex items-center gap-2 text-ui zq-clr-content-secondary">
                <GroupIcon size={15} />
                {translate("Class: {{name}}", { name: className })}
              </p>
            )}
            <ExamCountdowns items={items} />
            {/* With room for both, the schedule stands beside the lectures. */}
            <div
              className={`mt-5 flex items-center justify-between gap-3 ${view === "lectures" ? "@min-[1040px]:hidden" : ""}`}
            >
              <div className="w-56">
                <SegmentedControl<View>
                  theme="pill"
                  segments={[
                    { value: "lectures", label: translate("Lectures") },
                    { value: "schedule", label: translate("Schedule") },
                  ]}
                  value={view}
                  onSelect={(next) => {
                    // Switching by hand forgets the event but keeps the day: the schedule comes
                    // back where it was last opened, without opening the event again.
                    setShownEventId(undefined);
                    setView(next);
                  }}
                  aria-label={translate("View")}
                />
              </div>
              {view === "lectures" && <ImportScheduleButton course={course} />}
            </div>
            {view === "schedule" ? (
              <NextCourseSchedule course={course} date={day} eventId={shownEventId} />
            ) : items.lectures.length === 0 && items.otherFiles.length === 0 ? (
              <EmptyState
                icon={NotesIcon}
                title={translate("No lectures yet")}
                action={
                  <>
                    <Button onClick={() => openNewCourseItem(course, "lecture")}>{translate("New lecture")}</Button>
                    {hasTutor && (
                      <div className="mt-8 w-full text-start text-sm">
                        <p className="mb-2 font-medium">{translate("Its files then bring you")}</p>
                        <CourseToolPills />
                      </div>
                    )}
                  </>
                }
              >
                {translate("Add them with their days, and put your files to each.")}
              </EmptyState>
            ) : (
              <LectureList course={course} items={items} onEdit={showLecture} />
            )}
            {view === "lectures" && <PracticeExams course={course} />}
            {view === "lectures" && <CommunityLectures course={course} items={items} />}
          </div>
          {view === "lectures" && (
            <aside className="sticky top-0 w-[260px] shrink-0 self-start @max-[1040px]:hidden">
              <div className="mb-4 flex h-[30px] items-center justify-between">
                <h2 className="font-semibold text-ui">{translate("Schedule")}</h2>
                <ImportScheduleButton course={course} />
              </div>
              <CourseCalendar deadlines={items.deadlines} onOpenDay={showDay} />
              <NextCourseTodos course={course} />
            </aside>
          )}
        </div>
        {/* In a small window the tutor's round button would lie on the last rows. */}
        <div className="h-14 @min-[1040px]:hidden" />
      </Page>
    </AddedFilesContext>
  );
}

/**
 * Gives back the id only after both reads are done, which is what the page compares with the
 * course it shows. The files themselves aren't used here; they are awaited so that the lecture
 * list doesn't start without them.
 */
async function readWithFiles(course: ZibObject): Promise<string> {
  const { lectures } = await loadCourseItems(course);
  // One lookup for all lectures: file ids ["a", "b"] and ["c"] become ["a", "b", "c"]. Files that
  // belong to no lecture aren't waited for here.
  await getZibCollection(course.owner).findManyAsync(lectures.flatMap(({ fileIds }) => fileIds));
  return course._id;
}

/**
 * The page gives this component the title as its key. A title changed elsewhere therefore mounts a
 * new field, and both the ref and the default value start from the new text.
 */
function CourseTitle({ course, title }: { course: ZibObject; title: string }): ReactElement {
  const typed = useRef(title);
  // Writes the typed name, both on blur and for the hook below.
  const take = async () => {
    // Left as it was, it keeps what a plain text can't show, such as references.
    if (typed.current === title) return;
    // Line breaks can still come in by pasting, as Enter is caught below. "Organic\nChemistry "
    // becomes "Organic Chemistry". A name of nothing but blanks is stored as an empty list, not as
    // a list with an empty text.
    const name = typed.current.replaceAll("\n", " ").trim();
    // Set before the update is awaited, so a second call in the meantime finds nothing left to
    // write and returns at the first check.
    typed.current = title;
    await course.update({ [ZibFieldKeys.KEY]: name ? [name] : [] });
  };
  // Takes the test and the write, so text that is still in the field can be stored without a blur.
  useUnwrittenWork(() => typed.current !== title, take);
  return (
    // Of several lines where a phone has no room for a long name.
    <textarea
      rows={1}
      aria-label={translate("Name of the course")}
      className="field-sizing-content block w-full resize-none bg-transparent font-[650] text-3xl outline-none"
      defaultValue={title}
      placeholder={translate("Untitled")}
      onChange={({ target }) => {
        // The field is uncontrolled and its text goes into a ref, so typing doesn't render the
        // component again.
        typed.current = target.value;
      }}
      onKeyDown={(event) => {
        // Enter ends the editing, and the blur it causes writes the name. While an input method is
        // composing, Enter confirms the characters and has to be left to it.
        if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
        event.preventDefault();
        event.currentTarget.blur();
      }}
      onBlur={take}
    />
  );
}

/**
 * Puts the fixed entries and those of the class into one menu. The class entries are computed
 * reactively, so they change as the course joins or leaves a class.
 */
function AddButtons({ course, onFiles }: { course: ZibObject; onFiles(files: readonly File[]): void }): ReactElement {
  // The visible upload button passes its click on to this input, which then reports the chosen
  // files. It is rendered along with the button, so the ref is set by the time of a click.
  const input = useRef<HTMLInputElement>(null);
  const classEntries = useReactive(() => classMenu(course), [course], "classMenu");
  return (
    <div className="flex shrink-0 gap-2">
      <Menu
        placement="bottom-end"
        options={[
          { label: translate("New lecture"), action: () => openNewCourseItem(course, "lecture") },
          { label: translate("New task"), action: () => openNewCourseItem(course, "task") },
          { label: translate("New exam"), action: () => courseTools().addExam(course) },
          "divider",
          ...classEntries,
          { label: translate("Open as a folder"), action: () => courseTools().open(course) },
        ]}
      >
        <Button startEnhancer={PlusIcon}>{translate("Add")}</Button>
      </Menu>
      <Button startEnhancer={UploadIcon} onClick={() => input.current!.click()}>
        {translate("Upload files")}
      </Button>
      <Button kind="primary" startEnhancer={BookOpenTextIcon} onClick={() => void study(course)}>
        {translate("Study")}
      </Button>
      <FileInput ref={input} data-test="course-files" onFiles={(files) => onFiles(files)} />
    </div>
  );
}

/**
 * The session's code is loaded at the click, so opening the course page doesn't wait for it.
 */
const study = async (course: ZibObject) =>
  (await import("../session/course_session_popup.tsx")).openCourseSessionPopup(course);

/** Only where there is somebody to attend it with. Reactive. */
function classMenu(course: ZibObject): MenuEntry[] {
  // Without a backend or an account there are no class entries at all, not even the one for
  // leaving.
  if (!isBackendInReach() || isSignedOut()) return [];
  const classId = classIdOf(course);
  // A course offers either joining or leaving, depending on whether it holds a class id.
  // Moderation entries come only with a class.
  if (!classId) {
    const join = async () => (await import("../classes/join_class.tsx")).openJoinClass(course);
    return [{ label: translate("Join a class…"), action: join }];
  }
  return [
    { label: translate("Leave the class"), action: () => void leaveClassOf(course, classId) },
    ...moderationOfClass(classId),
  ];
}

/**
 * The menu drops the promise of this function, so an error has to end here as a toast or the user
 * would see nothing of it.
 */
async function leaveClassOf(course: ZibObject, classId: string): Promise<void> {
  try {
    // The class is left first. If that fails, the unlinking is skipped, the course keeps its class
    // and the menu entry can be tried again.
    await leaveClass(classId);
    await unlinkCourseFromClass(course);
  } catch (error) {
    toast.error(messageOf(error));
  }
}

function ExamCountdowns({ items }: { items: CourseItems }): ReactElement | null {
  const today = useToday();
  // Colors go by the place among all exams, before past ones are dropped. When the first of three
  // is over, the second still has `colorOfExam(1)` and so doesn't change its color.
  const coming = items.exams.map((exam, index) => ({ exam, color: colorOfExam(index) }));
  // An exam of today still counts as coming.
  const shown = coming.filter(({ exam }) => exam.day >= today);
  if (shown.length === 0) return null;
  return (
    <ul className="mt-2 flex flex-wrap gap-x-4 text-ui zq-clr-content-secondary">
      {shown.map(({ exam, color }) => (
        <li key={exam.id} className="flex items-center gap-2">
          <span className="size-2 rounded-full" style={{ background: color }} />
          <button type="button" onClick={() => openDeadline(exam)}>
            {exam.title} <span className="lowercase">{formatDaysUntilExam(daysUntil(exam.day, today))}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}
