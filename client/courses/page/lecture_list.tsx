import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { MasteryLevelKind } from "#client/records/card_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { FileIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { moveCourseLectureFile } from "../files/lecture_files.ts";
import { courseTools } from "../needs.ts";
import { type CourseItems, type CourseLecture, daysUntil } from "../record/course_items.ts";
import { formatDay } from "./course_calendar.tsx";

/** Each exam of a course has one, where several are told apart. */
const examColors = ["var(--warning)", "#7c4dd8", "var(--success)", "var(--danger)"];
export const colorOfExam = (index: number): string => examColors[index % examColors.length]!;

/** The lectures in the order of their days, each with its files, and below them what is in none. */
export function LectureList({ items }: { items: CourseItems }): ReactElement {
  const { lectures, otherFiles } = items;
  return (
    <>
      <ol className="mt-8 flex flex-col gap-3">
        {lectures.map((lecture) => (
          <LectureRow key={lecture.zib._id} lecture={lecture} items={items} />
        ))}
      </ol>
      {otherFiles.length > 0 && (
        <section className={lectures.length > 0 ? "mt-6 border-t pt-6" : ""}>
          <h3 className="mb-1 font-semibold text-ui">{translate("Not in a lecture")}</h3>
          {otherFiles.map((file) => (
            <FileRow key={file._id} file={file} lectures={lectures} />
          ))}
        </section>
      )}
    </>
  );
}

function LectureRow({ lecture, items }: { lecture: CourseLecture; items: CourseItems }): ReactElement {
  const today = useToday();
  const { day, files, number, title, zib } = lecture;
  const left = day === undefined ? undefined : daysUntil(day, today);
  // It is asked in the first exam after it.
  const exam = items.exams.findIndex((each) => day !== undefined && each.day >= day);
  return (
    <li className="flex gap-1">
      <span className="w-8 shrink-0 pt-px text-ui zq-clr-content-tertiary">
        {translate("L{{number, number}}", { number })}
      </span>
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-4">
          <button
            type="button"
            className={`min-w-0 flex-1 truncate text-start font-medium text-base ${left !== undefined && left > 0 ? "zq-clr-content-secondary" : ""}`}
            onClick={() => courseTools().open(zib)}
          >
            {title}
          </button>
          {exam >= 0 && <span className="size-2 rounded-full" style={{ background: colorOfExam(exam) }} />}
          <span
            className={`${day && day.slice(0, 4) !== today.slice(0, 4) ? "w-20" : "w-14"} whitespace-nowrap text-end text-sm ${left === 0 ? "font-semibold zq-clr-content-accent" : "zq-clr-content-tertiary"}`}
          >
            {left === 0 ? translate("Today") : day && formatDay(day)}
          </span>
        </div>
        {files.map((file) => (
          <FileRow key={file._id} file={file} lecture={lecture} lectures={items.lectures} />
        ))}
      </div>
    </li>
  );
}

interface FileRowProps {
  file: ZibObject;
  lecture?: CourseLecture;
  lectures: readonly CourseLecture[];
}

function FileRow({ file, lecture, lectures }: FileRowProps): ReactElement {
  const { name, learnt } = useReactive(
    () => ({ name: file.getKeyAsString() || translate("Untitled"), learnt: learntShareOf(file) }),
    [file],
    "courseFile",
  );
  return (
    <div className="group flex h-[30px] items-center gap-2 text-ui zq-clr-content-secondary">
      <FileIcon size={15} className="shrink-0" />
      <button type="button" className="min-w-0 flex-1 truncate text-start" onClick={() => courseTools().open(file)}>
        {name}
      </button>
      <Menu options={() => placesFor(file, lecture, lectures)} placement="bottom-end">
        <IconButton
          icon={SidebarMoreIcon}
          label={translate("Move to a lecture")}
          className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100 aria-expanded:opacity-100"
        />
      </Menu>
      {learnt !== undefined && (
        <ProgressBar
          percentage={learnt}
          color={learnt === 100 ? "success" : "accent"}
          aria-label={translate("Practised")}
          className="!w-14 shrink-0"
        />
      )}
    </div>
  );
}

/** How many of its cards have been practised. Nothing for a file without cards. */
function learntShareOf(file: ZibObject): number | undefined {
  const counts = file.deckMasteryLevelCounts();
  const all = Object.values(counts).reduce((sum, count) => sum + count, 0);
  const untouched = (counts[MasteryLevelKind.New] ?? 0) + (counts[MasteryLevelKind.NotYetLearned] ?? 0);
  return all === 0 ? undefined : Math.round((100 * (all - untouched)) / all);
}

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
            action: () => void moveCourseLectureFile(file, from, undefined),
          },
        ]
      : []),
  ];
}
