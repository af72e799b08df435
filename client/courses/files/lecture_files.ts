import { undoHistory } from "#client/model/undo/undo_history.ts";
import { isShared } from "#client/model/zib/shared_text.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import type { ListedCourse } from "../record/all_courses.ts";
import { type CourseLecture, isCourse, loadCourseItems } from "../record/course_items.ts";
import { moveFileToLecture } from "../record/course_writes.ts";
import { syncCourseExamLectureRanges } from "../record/exam_coverage.ts";
import { extractClassTodosIfEnabled } from "../schedule/extract_todos.ts";
import { matchFileToLecture } from "./lecture_match.ts";

/**
 * Makes a source of the file that stands in the course. It is not opened. Nothing when the person changes their mind. A failure
 * has a text for people.
 */
export async function uploadToCourse(course: ZibObject, file: File): Promise<ZibObject | undefined> {
  const kind = importedFileKinds.of(file);
  if (!kind) throw new Error(translate("Files like “{{name}}” can't be read here.", { name: file.name }));
  const source = await kind.makeSource(file, course.owner);
  if (!source) return undefined;
  await asPartOfMaking(source, async () => {
    await source.setIsDocument(true);
    await source.setParent(course);
  });
  void recordUsage("createPDFFromFolderUploadSurface");
  return source;
}

/** Whoever takes the upload back would else find the file outside of the course. */
const asPartOfMaking = (file: ZibObject, write: () => Promise<unknown>) =>
  writeGuarantee("addCourseFile", async () => {
    undoHistory.continueMakingOf(file._id);
    await write();
  });

/** Puts files into a course, each to the lecture that its name speaks of. `onAdded` hears of each, also of one that failed. */
export const addLectureFiles: typeof addInTurn = (course, files, ...further) =>
  importedFileKinds.whileAdding(files, addInTurn(course, files, ...further));

async function addInTurn(
  course: ZibObject,
  files: readonly File[],
  lectures: readonly CourseLecture[],
  lecture?: CourseLecture,
  onAdded?: (index: number, zib: ZibObject | undefined) => void,
): Promise<void> {
  let added = 0;
  for (const [index, file] of files.entries()) {
    let zib: ZibObject | undefined;
    try {
      zib = await uploadToCourse(course, file);
      if (!zib) continue;
      const target = lecture ?? matchFileToLecture({ name: file.name, zibId: zib._id }, lectures);
      const source = zib;
      if (target)
        await asPartOfMaking(source, async () => {
          await moveFileToLecture(source, undefined, target.zib);
          // It lies beside the lecture, not in it: what is private there would go to AI at once. In a private course it is so already.
          if (!isShared(target.zib) && isShared(source)) await source.setIsPrivate(true);
        });
      extractClassTodosIfEnabled(zib);
      added++;
    } catch (error) {
      // The others are added all the same.
      toast.error(messageOf(error));
    } finally {
      onAdded?.(index, zib);
    }
  }
  if (added > 0) inBackground(syncCourseExamLectureRanges(course));
}

/** With a way back in the notice. */
export async function moveCourseLectureFile(
  file: ZibObject,
  from: CourseLecture | undefined,
  target: CourseLecture | undefined,
): Promise<void> {
  const sync = () => inBackground(syncExamsAround(file));
  const undo = await moveFileToLecture(file, from?.zib, target?.zib);
  sync();
  const name = titleOrUntitled(file);
  const text = target
    ? translate("Moved “{{file}}” to L{{number, number}}", { file: name, number: target.number })
    : translate("Took “{{file}}” off its lecture", { file: name });
  toast.info(text, { action: { label: translate("Undo"), run: () => void undo().then(sync) } });
}

/** Out of its course and its lecture. With a way back in the notice. */
export async function moveFileToCourse(
  file: ZibObject,
  { course, name }: Pick<ListedCourse, "course" | "name">,
): Promise<void> {
  const before = await file.parentZibAsync();
  const { lectures } = (before && (await loadCourseItems(before))) ?? {};
  const from = lectures?.find(({ fileIds }) => fileIds.includes(file._id));
  const move = (parent: ZibObject | undefined) =>
    writeGuarantee("moveFileToCourse", () => file.setParent(parent ?? null));
  const undo = await writeGuarantee("moveFileToCourse", async () => {
    const undo = await moveFileToLecture(file, from?.zib, undefined);
    await move(course);
    return undo;
  });
  const syncBoth = () => {
    for (const each of [before, course])
      if (each && isCourse(each)) inBackground(syncCourseExamLectureRanges(each, file));
  };
  syncBoth();
  const texts = { file: titleOrUntitled(file), course: name };
  const goBack = async () => {
    await move(before);
    await undo();
    syncBoth();
  };
  toast.info(translate("Moved “{{file}}” to {{course}}", texts), {
    action: { label: translate("Undo"), run: () => void goBack() },
  });
}

async function syncExamsAround(file: ZibObject): Promise<void> {
  const course = await file.parentZibAsync();
  if (course && isCourse(course)) await syncCourseExamLectureRanges(course, file);
}
