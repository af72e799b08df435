import { extensionOf } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { UploadedPDFPowerup } from "#client/model/files/uploaded_pdf.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CourseLecture } from "../record/course_items.ts";
import { moveFileToLecture } from "../record/course_writes.ts";
import { matchFileToLecture } from "./lecture_match.ts";

/** Puts files into a course, each to the lecture that its name speaks of. */
export async function addLectureFiles(
  course: ZibObject,
  files: readonly File[],
  lectures: readonly CourseLecture[],
  lecture?: CourseLecture,
): Promise<void> {
  let added = 0;
  for (const file of files) {
    if (!/\.pdf$/i.test(file.name)) {
      toast.error(translate("“{{name}}” is not a PDF file.", { name: file.name }));
      continue;
    }
    try {
      const url = await saveFile(file, extensionOf("application/pdf"), course.owner);
      const zib = await UploadedPDFPowerup.getOrCreatePDFZibFromURL(url, course.owner, file.name);
      await zib.setParent(course);
      const target = lecture ?? matchFileToLecture({ name: file.name, zibId: zib._id }, lectures);
      if (target) await moveFileToLecture(zib, undefined, target.zib);
      added++;
    } catch (error) {
      // The others are added all the same.
      const failure = messageOf(error);
      toast.error(translate("“{{name}}” could not be added: {{failure}}", { name: file.name, failure }));
    }
  }
  if (added === 1) toast.success(translate("1 file added"));
  else if (added > 1) toast.success(translate("{{count, number}} files added", { count: added }));
}

/** With a way back in the notice. */
export async function moveCourseLectureFile(
  file: ZibObject,
  from: CourseLecture | undefined,
  target: CourseLecture | undefined,
): Promise<void> {
  const undo = await moveFileToLecture(file, from?.zib, target?.zib);
  const name = file.getKeyAsString() || translate("Untitled");
  const text = target
    ? translate("Moved “{{file}}” to L{{number, number}}", { file: name, number: target.number })
    : translate("Took “{{file}}” off its lecture", { file: name });
  toast.info(text, { action: { label: translate("Undo"), run: () => void undo() } });
}
