/*
 * Adds files to a course and, where it has a class to share with, opens a popup that offers the
 * class a study plan of each. The files are rows of a `ReactiveMap` that outlives the popup:
 * uploads and checks write to it, and the popup draws what it holds. A row usually goes from
 * uploading over checking to ready, then over sharing to shared; refusals, failures, declining and
 * moving branch off from there. Each step copies the current row and replaces only what it
 * changes, so that lecture and record aren't lost.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { addLectureFiles, moveFileToCourse } from "../files/lecture_files.ts";
import { matchFileToLecture } from "../files/lecture_match.ts";
import { canShare, contentSharing } from "../needs.ts";
import { type ListedCourse, listCourses } from "../record/all_courses.ts";
import { classToShareWith } from "../record/course_class.ts";
import type { CourseLecture } from "../record/course_items.ts";

/**
 * The kind decides what a row offers: "ready" and "shareFailed" can be shared, and "blocked" can
 * be moved if another course was found. A message, where there is one, stands under the file name.
 */
type RowStatus =
  | { kind: "uploading" | "uploadFailed" | "checking" | "ready" | "sharing" | "shared" | "moved" | "declined" }
  /** Is nothing for this class, but perhaps for another course of the user's. */
  | { kind: "blocked"; message: string; otherCourse?: ListedCourse }
  | { kind: "checkFailed" | "shareFailed"; message: string };

/**
 * Rows are keyed by the place of the file in the chosen list, not by name, as two files may have
 * the same one.
 */
interface UploadRow {
  name: string;
  /**
   * Only for the label, such as "L3" for the lecture with number 3.
   */
  lecture?: CourseLecture;
  /**
   * Missing until the upload has made a record, and for good when it failed.
   */
  zib?: ZibObject;
  status: RowStatus;
}

/** The class that has the file already. Of notes it may have the plan, which is no reason to keep the notes from it. */
export const classThatHas = (file: ZibObject): string | undefined =>
  file.isLearningSourceFile() ? file[ZibFieldKeys.LEARN_PDF_STATE]?.sharedLearningOutlineClassId : undefined;

/** Puts files into a course. Where others attend it too, a popup offers to share them. */
export function openCourseLectureFilesUpload(
  course: ZibObject,
  files: readonly File[],
  lectures: readonly CourseLecture[],
  lecture?: CourseLecture,
  onAdded?: (file: ZibObject) => void,
): void {
  // Read once and untracked, so a reactive caller isn't run again, with a second upload, when the
  // class changes.
  const classId = Tracker.nonreactive(() => classToShareWith(course));
  // With no class, no study plans to share or no files there is nothing to ask, so the files are
  // added without a popup.
  if (!classId || !contentSharing().learningOutlineOf || files.length === 0) {
    void addLectureFiles(course, files, lectures, lecture, (_, zib) => zib && onAdded?.(zib));
    return;
  }
  // All rows are set before the upload begins, because its callback takes the row of each index
  // for granted.
  const rows = new ReactiveMap<number, UploadRow>("lectureFilesUpload");
  for (const [index, { name }] of files.entries()) {
    // A given lecture takes all the files. Otherwise each name is matched on its own, and a file
    // that fits none has no label.
    const target = lecture ?? matchFileToLecture({ name }, lectures);
    rows.set(index, { name, lecture: target, status: { kind: "uploading" } });
  }
  // The files go into the course also when the popup is closed meanwhile.
  void addLectureFiles(course, files, lectures, lecture, (index, zib) => {
    // Has to be read before the row is overwritten below. If the user declined during the upload,
    // there was no record yet to remember that for, so it is made up for here.
    const isDeclined = rows.getNonReactive(index)!.status.kind === "declined";
    if (zib && isDeclined) void contentSharing().rememberDeclined?.(zib);
    rows.set(index, { ...rows.getNonReactive(index)!, zib, status: { kind: zib ? "checking" : "uploadFailed" } });
    if (!zib) return;
    onAdded?.(zib);
    // A declined file is still added to the course, but not checked for sharing.
    if (!isDeclined) void checkRow(rows, index, classId);
  });
  showRows(rows, classId, translate("Upload files"));
}

/** For a file that is in the course already. It may have no study plan yet, and then sharing takes a while. */
export function openShareFile(file: ZibObject, classId: string): void {
  // A single row at index 0, so the same check and popup serve here too. It starts with
  // "checking", as there is nothing to upload.
  const rows = new ReactiveMap<number, UploadRow>("sharedFile");
  rows.set(0, { name: titleOrUntitled(file), zib: file, status: { kind: "checking" } });
  void checkRow(rows, 0, classId);
  showRows(rows, classId, translate("Share with the class"));
}

const showRows = (rows: ReactiveMap<number, UploadRow>, classId: string, title: string) =>
  setPopupContent(<LectureFilesUpload rows={rows} classId={classId} />, { title, size: "md" });

/**
 * Shared by the check and the sharing itself, and loaded when one of them first needs it.
 */
const loadSharing = () => import("../classes/share_with_class.ts");
/**
 * Takes the row afresh at each call, since it may have changed during an await. The read is
 * untracked, so setting a status subscribes nobody.
 */
const setStatus = (rows: ReactiveMap<number, UploadRow>, index: number, status: RowStatus) =>
  rows.set(index, { ...rows.getNonReactive(index)!, status });

/**
 * Needs a row that has its record already. It leaves the row ready, blocked or with a failed
 * check; errors don't reach the callers, which drop the promise.
 */
async function checkRow(rows: ReactiveMap<number, UploadRow>, index: number, classId: string): Promise<void> {
  const { zib } = rows.getNonReactive(index)!;
  try {
    const { findFittingCourse, reasonAgainstSharingFile } = await loadSharing();
    // The direct question comes first and spares the awaited one. Its refusal has no `isNoFit`, so
    // no other course is looked for then.
    const refusal = canShare(zib!)
      ? await reasonAgainstSharingFile(zib!, classId)
      : { text: translate("Not shared"), isNoFit: undefined };
    if (!refusal) return setStatus(rows, index, { kind: "ready" });
    const blocked = { kind: "blocked", message: refusal.text } as const;
    // Shown at once, as the search for another course takes longer. The row is set a second time
    // only if one is found.
    setStatus(rows, index, blocked);
    if (!refusal.isNoFit) return;
    // The course in which the file lies is no candidate, nor is a private one.
    const others = Tracker.nonreactive(listCourses).filter(
      // A model reads their names.
      ({ course }) => course._id !== zib!.parent && !isAnyPrivate([course]),
    );
    const otherCourse = await findFittingCourse(zib!, others);
    if (otherCourse) setStatus(rows, index, { ...blocked, otherCourse });
  } catch (error) {
    console.error("Community share check failed", error);
    setStatus(rows, index, { kind: "checkFailed", message: messageOf(error) });
  }
}

/** Answers how many could be shared, and whether all could. */
async function shareAll(rows: ReactiveMap<number, UploadRow>, classId: string) {
  const { shareFileWithClass } = await loadSharing();
  let shared = 0;
  let hasFailed = false;
  // Files are shared one after another, and a failure stays with its own row: if the second of
  // three fails, the answer is 2 shared and `hasFailed` true. A file that becomes ready meanwhile
  // waits for the next press.
  for (const [index, { status, zib }] of Tracker.nonreactive(() => rows.entries())) {
    if (!zib || !canBeShared(status)) continue;
    setStatus(rows, index, { kind: "sharing" });
    try {
      await shareFileWithClass(zib, classId);
      setStatus(rows, index, { kind: "shared" });
      shared++;
    } catch (error) {
      console.error("Community lecture share failed", error);
      setStatus(rows, index, { kind: "shareFailed", message: messageOf(error) });
      hasFailed = true;
    }
  }
  return { shared, hasFailed };
}

/**
 * A failed share can be tried again with the same button. A failed check can't, as it never found
 * out whether the file may be shared.
 */
const canBeShared = ({ kind }: RowStatus) => kind === "ready" || kind === "shareFailed";

/** It is shared, or lies in another course, which may have another class. */
const isSettled = ({ kind }: RowStatus) => kind === "shared" || kind === "moved";

function LectureFilesUpload({
  classId,
  rows,
}: {
  rows: ReactiveMap<number, UploadRow>;
  classId: string;
}): ReactElement {
  const shown = useReactive(() => rows.entries(), [rows], "lectureFilesUpload");
  const [isBusy, setBusy] = useState(false);
  // A ref and not a state, because `share` reads it after its awaits, when a state value in its
  // closure would be out of date.
  const isOpen = useRef(true);
  useEffect(() => {
    // Set again here because React's strict mode runs the effect, its cleanup and the effect once
    // more; otherwise the ref would stay false in an open popup.
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  const share = async () => {
    setBusy(true);
    const { hasFailed, shared } = await shareAll(rows, classId);
    setBusy(false);
    // When no file could be shared there is no toast, and the rows tell what went wrong.
    if (shared > 0) {
      toast.success(
        shared === 1
          ? translate("Your class has 1 more study plan")
          : translate("Your class has {{count, number}} more study plans", { count: shared }),
      );
    }
    // After a failure the popup stays, so its message can be read and the share repeated.
    // `closePopup` isn't told which popup to close, so it isn't called once this one is gone.
    if (!hasFailed && isOpen.current) await closePopup();
  };
  const decline = async () => {
    // Rows that are shared or moved keep their status, since declining no longer applies to them.
    const declined = Tracker.nonreactive(() => rows.entries()).filter(([, { status }]) => !isSettled(status));
    // What is still on its way hears of it when it comes.
    for (const [index] of declined) setStatus(rows, index, { kind: "declined" });
    await closePopup();
    // Comes after the closing, so the user doesn't wait for it. Rows that have no record yet are
    // passed over.
    await Promise.all(declined.map(([, { zib }]) => zib && contentSharing().rememberDeclined?.(zib)));
  };
  const moveToOther = async (index: number, other: ListedCourse) => {
    // The row changes only after the move has succeeded. The record is there, since a row gets
    // blocked only by a check, which needs one.
    await moveFileToCourse(rows.getNonReactive(index)!.zib!, other);
    // The lecture is taken out because its number belongs to the course the file has left.
    rows.set(index, { ...rows.getNonReactive(index)!, lecture: undefined, status: { kind: "moved" } });
  };
  return (
    <div className="flex flex-col gap-4">
      <ul className="flex flex-col gap-2 text-ui">
        {shown.map(([index, { lecture, name, status }]) => (
          <li key={index} className="flex items-start gap-2">
            <FileIcon size={15} className="mt-0.5 shrink-0 zq-clr-content-secondary" />
            <div className="min-w-0 flex-1">
              <p className="truncate">{name}</p>
              {"message" in status && (
                <p
                  className={`text-sm ${status.kind === "blocked" ? "zq-clr-content-secondary" : "zq-clr-content-danger"}`}
                >
                  {status.message}
                </p>
              )}
              {status.kind === "blocked" && status.otherCourse && (
                <Button size="small" className="mt-1" onClick={() => void moveToOther(index, status.otherCourse!)}>
                  {translate("Move to {{course}}", { course: status.otherCourse.name })}
                </Button>
              )}
            </div>
            {lecture && (
              <span className="zq-clr-content-tertiary">
                {translate("L{{number, number}}", { number: lecture.number })}
              </span>
            )}
            <span className="flex w-28 shrink-0 items-center justify-end gap-2 zq-clr-content-secondary">
              {["uploading", "checking", "sharing"].includes(status.kind) && <Spinner size="small" />}
              {nameOfStatus(status)}
            </span>
          </li>
        ))}
      </ul>
      <p className="text-sm zq-clr-content-secondary">
        {translate("Your classmates get a study plan of each file, not the file itself.")}
      </p>
      <div className="flex justify-end gap-2">
        {isBusy ? (
          <Button onClick={() => void closePopup()}>{translate("Close")}</Button>
        ) : (
          <Button onClick={() => void decline()}>{translate("Don’t share")}</Button>
        )}
        <Button
          kind="primary"
          isLoading={isBusy}
          disabled={isBusy || !shown.some(([, { status }]) => canBeShared(status))}
          onClick={() => void share()}
        >
          {translate("Share with the class")}
        </Button>
      </div>
    </div>
  );
}

/**
 * A file that is ready reads "Added", as it is in the course whether it gets shared or not. The
 * default covers blocked, declined and both failed checks and shares, where the message, if there
 * is one, gives the reason.
 */
function nameOfStatus({ kind }: RowStatus): string {
  switch (kind) {
    case "uploading":
      return translate("Uploading…");
    case "uploadFailed":
      return translate("Not added");
    case "checking":
      return translate("Checking…");
    case "ready":
      return translate("Added");
    case "sharing":
      return translate("Sharing…");
    case "shared":
      return translate("Shared");
    case "moved":
      return translate("Moved");
    default:
      return translate("Not shared");
  }
}
