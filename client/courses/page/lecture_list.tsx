/*
 * Draws a course's lectures with their files, then the files that are in no lecture, and
 * separately its practice exams. The `items` handed to `LectureList` flow down to the rows, which
 * leave them untouched and pass changes on: to `onEdit`, to the added files, or to
 * `moveCourseLectureFile`. A file moves in two ways: by a drag, where `FileRow` gives out its id
 * and `LectureRow` looks that id up in `items`, or by the menu that `menuOf` puts together. Rows
 * also share `useAddedFiles`: a lecture adds to it, and the file that is its latest scrolls into
 * view and lights up.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { CalendarAltIcon, ExamPadFilledIcon, FileIcon, PlusIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { moveCourseLectureFile } from "../files/lecture_files.ts";
import { canShare, courseTools } from "../needs.ts";
import { classIdOf } from "../record/course_class.ts";
import {
  type CourseItems,
  type CourseLecture,
  daysUntil,
  isOnExam,
  learntShareOf,
  practiceExamsOf,
} from "../record/course_items.ts";
import { useAddedFiles } from "./added_files.ts";
import { formatDay } from "./course_calendar.tsx";
import { classThatHas, openShareFile } from "./lecture_files_upload.tsx";
import { COURSE_FILE, useFileDrop } from "./use_file_drop.ts";

/** Each exam of a course has one, where several are told apart. */
const examColors = ["var(--warning)", "#7c4dd8", "var(--success)", "var(--danger)"];
/**
 * The index is the exam's place in `items.exams`, which is sorted by day, so an exam added before
 * the others shifts their colours. Past the fourth they start again: index 5 gives 5 % 4 = 1, the
 * second colour. It must not be negative: -1 % 4 is -1, which finds nothing in the array.
 */
export const colorOfExam = (index: number): string => examColors[index % examColors.length]!;

interface LectureListProps {
  course: ZibObject;
  items: CourseItems;
  /** Shows it in the calendar, with what can be changed about it. */
  onEdit(lecture: CourseLecture): void;
}

/** The lectures in the order of their days, each with its files, and below them what is in none. */
export function LectureList({ course, items, onEdit }: LectureListProps): ReactElement {
  const { lectures, otherFiles } = items;
  const today = useToday();
  // Days are "YYYY-MM-DD" texts, so comparing them as strings compares the dates. The lectures
  // come sorted with undated ones last, so the first match is the nearest, and today's counts.
  // With today at "2025-03-10" and lectures on the 3rd, 10th and 17th, it is the one on the 10th.
  // When all are over, no row is marked.
  const next = lectures.find(({ day }) => day !== undefined && day >= today);
  const list = useRef<HTMLOListElement>(null);
  // In a long course the first screen is long past. Only once: nothing jumps afterwards.
  useEffect(() => {
    // The rows are in the page by the time this effect runs, so the mark that `LectureRow` sets
    // can be found. Without a coming lecture there is none and nothing scrolls.
    list.current?.querySelector("[data-next]")?.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <>
      <ol ref={list} className="mt-8 flex flex-col gap-3 empty:hidden">
        {lectures.map((lecture) => (
          <LectureRow
            key={lecture.zib._id}
            course={course}
            lecture={lecture}
            items={items}
            isNext={lecture === next}
            onEdit={onEdit}
          />
        ))}
      </ol>
      {otherFiles.length > 0 && (
        <section className={lectures.length > 0 ? "mt-6 border-t pt-6" : "mt-6"}>
          <h3 className="mb-1 font-semibold text-ui">{translate("Not in a lecture")}</h3>
          {otherFiles.map((file) => (
            <FileRow key={file._id} course={course} file={file} lectures={lectures} />
          ))}
        </section>
      )}
    </>
  );
}

/** Each opens its questions. */
export function PracticeExams({ course }: { course: ZibObject }): ReactElement | null {
  const exams = useReactive(
    () => practiceExamsOf(course).map((zib) => ({ zib, name: titleOrUntitled(zib) })),
    [course],
    "useCoursePracticeExams",
  );
  // Has to stay below the hook: React needs the same hooks on each render, and the list can go
  // from empty to filled while exams load.
  if (exams.length === 0) return null;
  return (
    <section className="mt-6 border-t pt-6">
      <h3 className="mb-1 font-semibold text-ui">{translate("Practice exams")}</h3>
      {exams.map(({ name, zib }) => (
        <button
          key={zib._id}
          type="button"
          className="flex h-[30px] w-full items-center gap-2 text-start text-ui zq-clr-content-secondary"
          onClick={() => courseTools().openPage(zib)}
        >
          <ExamPadFilledIcon size={15} className="shrink-0" />
          <span className="min-w-0 flex-1 truncate">{name}</span>
        </button>
      ))}
    </section>
  );
}

/**
 * A row needs all `items`, not just its lecture: the exams for its dot, the other lectures and
 * loose files to find what is dropped on it, and the lectures to offer as targets in the file
 * menus.
 */
interface LectureRowProps extends LectureListProps {
  lecture: CourseLecture;
  isNext: boolean;
}

function LectureRow({ course, isNext, items, lecture, onEdit }: LectureRowProps): ReactElement {
  const today = useToday();
  const input = useRef<HTMLInputElement>(null);
  const { day, files, number, title, zib } = lecture;
  // Counted from today to the lecture: 0 is today, more than 0 is still to come and gets the paler
  // title. Undefined without a day, which is why it is compared with undefined below and not just
  // tested for truth.
  const left = day === undefined ? undefined : daysUntil(day, today);
  // The place of the first exam that covers the lecture, or -1 for no dot. A lecture on 3 May
  // before exams on 10 and 20 May, neither with chosen documents, is on both but shows only the
  // colour of the earlier.
  const exam = useReactive(
    () => items.exams.findIndex((each) => isOnExam(lecture, each)),
    [items, lecture],
    "examOfLecture",
  );
  const addedFiles = useAddedFiles();
  // Used by the file picker and by the drop alike, so both ways put files in this lecture.
  const add = (added: readonly File[]) => addedFiles.add(added, lecture);
  const drop = useFileDrop({
    onFiles: add,
    // Only the id travels with the drag, so the file is looked up again. `from` stays undefined
    // for a file that is in no lecture. An id that is not among these items, or whose file has not
    // loaded yet, finds no file, and the drop does nothing.
    onCourseFile: (fileId) => {
      const from = items.lectures.find(({ fileIds }) => fileIds.includes(fileId));
      const file = [...items.otherFiles, ...(from?.files ?? [])].find(({ _id }) => _id === fileId);
      // Dropping a file on the lecture it came from is no move.
      if (file && from !== lecture) void moveCourseLectureFile(file, from, lecture);
    },
  });
  // `data-next` must be undefined, not false, on the other rows: React writes false into a data
  // attribute as the text "false", and the `[data-next]` selector in `LectureList` would then
  // match the first row of all.
  return (
    <li
      {...drop.handlers}
      data-next={isNext || undefined}
      className={`group/lecture flex gap-1 rounded-sm ${drop.isOver ? "zq-clr-background-accent" : ""}`}
    >
      <span className="w-8 shrink-0 pt-px text-ui zq-clr-content-secondary">
        {translate("L{{number, number}}", { number })}
      </span>
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-x-4 @max-xs:flex-wrap">
          <button
            type="button"
            className={`line-clamp-2 min-w-0 flex-1 text-start font-medium text-base @max-xs:basis-full ${left !== undefined && left > 0 ? "zq-clr-content-secondary" : ""}`}
            onClick={() => courseTools().open(zib)}
          >
            {title}
          </button>
          {/* Over the end of the title: what only a pointer shows takes no room from it. */}
          <span className="relative self-stretch @max-xs:order-last">
            <span className="absolute inset-y-0 end-0 flex items-center opacity-0 zq-clr-background-primary focus-within:opacity-100 group-hover/lecture:opacity-100 @max-xs:static pointer-coarse:static pointer-coarse:opacity-100">
              <IconButton
                icon={PlusIcon}
                size="small"
                label={translate("Add files to L{{number, number}}", { number })}
                onClick={() => input.current!.click()}
              />
              <IconButton
                icon={CalendarAltIcon}
                size="small"
                label={translate("Change L{{number, number}}", { number })}
                onClick={() => onEdit(lecture)}
              />
            </span>
          </span>
          <FileInput ref={input} onFiles={add} />
          {exam >= 0 && (
            <Tooltip label={items.exams[exam]!.title}>
              <span className="size-2 rounded-full" style={{ background: colorOfExam(exam) }} />
            </Tooltip>
          )}
          <span
            className={`min-w-14 whitespace-nowrap @max-xs:min-w-0 text-end text-sm ${left === 0 ? "font-semibold zq-clr-content-accent" : "zq-clr-content-tertiary"}`}
          >
            {left === 0 ? translate("Today") : day && formatDay(day)}
          </span>
        </div>
        {files.map((file) => (
          <FileRow key={file._id} course={course} file={file} lecture={lecture} lectures={items.lectures} />
        ))}
      </div>
    </li>
  );
}

/**
 * `lecture` is missing for a file in none. `lectures` has all of them, the file's own too;
 * `placesFor` takes that one out.
 */
interface FileRowProps {
  course: ZibObject;
  file: ZibObject;
  lecture?: CourseLecture;
  lectures: readonly CourseLecture[];
}

/** It waits for the question about sharing to go: nobody looks at what lies behind a dialog. */
const LIT = "animate-lit [#root[inert]_&]:[animation-play-state:paused]";

function FileRow({ course, file, lecture, lectures }: FileRowProps): ReactElement {
  const { name, learnt } = useReactive(
    () => ({
      // A PDF gets its title while it is analyzed.
      name: titleOrUntitled(file.reactOnUpdates() ?? file),
      learnt: learntShareOf(file),
    }),
    [file],
    "courseFile",
  );
  // An optional wrapper around the bar. Without it the bar stands alone.
  const { FileProgress } = courseTools();
  const row = useRef<HTMLDivElement>(null);
  const isNew = useAddedFiles().latestId === file._id;
  // Runs when the row appears as the latest file or becomes it, not on other renders, so the user
  // can scroll away freely afterwards.
  useEffect(() => {
    if (isNew) row.current!.scrollIntoView({ block: "center" });
  }, [isNew]);
  // Undefined means a file without cards, which gets no bar. 0 has to pass, so the check is not
  // for truth: cards that nobody has practised show an empty bar. 3 of 4 practised gives 75.
  const practiced = learnt !== undefined && (
    <ProgressBar
      percentage={learnt}
      color={learnt === 100 ? "success" : "accent"}
      aria-label={translate("Practiced")}
      className="!w-14 shrink-0"
    />
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu beside it does the same
    <div
      ref={row}
      draggable
      className={`group flex h-[30px] items-center gap-2 rounded-sm text-ui zq-clr-content-secondary ${isNew ? LIT : ""}`}
      onDragStart={({ dataTransfer }) => {
        // The type is our own because a browser shows only the types, not the data, while
        // something is dragged over a place. `useFileDrop` decides by it whether to take the drag,
        // and tells it from files of the computer.
        dataTransfer.setData(COURSE_FILE, file._id);
        dataTransfer.effectAllowed = "move";
      }}
    >
      <FileIcon size={15} className="shrink-0" />
      <button type="button" className="min-w-0 flex-1 truncate text-start" onClick={() => courseTools().open(file)}>
        {name}
      </button>
      <Menu options={() => menuOf(file, course, lecture, lectures)} placement="bottom-end">
        <IconButton
          icon={SidebarMoreIcon}
          label={translate("Move to a lecture")}
          className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100 aria-expanded:opacity-100 pointer-coarse:opacity-100"
        />
      </Menu>
      {FileProgress ? <FileProgress file={file}>{practiced}</FileProgress> : practiced}
    </div>
  );
}

/**
 * The divider stands only between two groups that both have entries. With no lectures and no class
 * the menu is empty.
 */
function menuOf(
  file: ZibObject,
  course: ZibObject,
  lecture: CourseLecture | undefined,
  lectures: readonly CourseLecture[],
): MenuEntry[] {
  const places = placesFor(file, lecture, lectures);
  const sharing = sharingOf(file, course);
  return places.length > 0 && sharing.length > 0 ? [...places, "divider", ...sharing] : [...places, ...sharing];
}

/**
 * No entry at all where sharing is impossible: a course without a class, no backend in reach, or a
 * file that cannot be shared.
 */
function sharingOf(file: ZibObject, course: ZibObject): MenuEntry[] {
  const classId = classIdOf(course);
  if (!classId || !isBackendInReach() || !canShare(file)) return [];
  // Stays visible but disabled, so the user sees that it is done. A file that another class has
  // can still be shared with this one.
  if (classThatHas(file) === classId) return [{ label: translate("Shared with the class"), disabled: true }];
  const share = async () => {
    // Learning source files go through the dialog of the upload; the module for the others is
    // loaded only once it is needed.
    if (file.isLearningSourceFile()) openShareFile(file, classId);
    else await (await import("../classes/share_with_class.ts")).shareWithClass(file, classId);
  };
  return [{ label: translate("Share with the class"), action: share }];
}

/**
 * Lectures are compared by identity, so `from` must be an object out of the same `lectures`. With
 * three lectures, a file in L2 gets L1, L3 and the entry to take it off; a file in none gets L1 to
 * L3.
 */
function placesFor(file: ZibObject, from: CourseLecture | undefined, lectures: readonly CourseLecture[]): MenuEntry[] {
  const others = lectures.filter((lecture) => lecture !== from);
  return [
    ...others.map((target) => ({
      label: `${translate("L{{number, number}}", { number: target.number })} ${target.title}`,
      action: () => void moveCourseLectureFile(file, from, target),
    })),
    ...(from
      ? [
          {
            label: translate("Take it off its lecture"),
            // Undefined as the target stands for no lecture, just as an undefined `from` does.
            action: () => void moveCourseLectureFile(file, from, undefined),
          },
        ]
      : []),
  ];
}
