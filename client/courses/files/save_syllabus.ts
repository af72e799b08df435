import { createZibsFromLineTree } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isPdfFile, normalizeText, refuseTooLarge } from "./file_text.ts";
import { uploadToCourse } from "./lecture_files.ts";

export interface SyllabusInput {
  file?: File | null;
  /** What it says, or what was pasted. */
  text: string;
}

/** Keeps what a course was made from: a PDF as it is, all else as a document with its text. `name` is for a pasted one. */
export async function saveSyllabusToCourse(
  courseFolder: ZibObject,
  { file, text }: SyllabusInput,
  name = translate("Syllabus"),
): Promise<{ zib: ZibObject; text: string }> {
  const normal = normalizeText(text);
  if (file) refuseTooLarge(file);
  const pdf = file && isPdfFile(file) ? await uploadToCourse(courseFolder, file) : undefined;
  const zib = await writeGuarantee("saveSyllabusToCourse", async () => {
    // A new course comes with it.
    undoHistory.continueMakingOf((pdf ?? courseFolder)._id);
    const syllabus = pdf ?? (await saveText());
    await courseFolder.addSource(syllabus);
    return syllabus;
  });
  return { zib, text: normal };

  async function saveText(): Promise<ZibObject> {
    const title = file?.name.replace(/\.[^.]+$/, "") || name;
    const fields = { [ZibFieldKeys.KEY]: [title] };
    const document = await createDocument(courseFolder.owner, { folder: courseFolder, fields });
    // Line by line: a date such as "12. March" must not become the number of a list.
    const lines = normal.split("\n").flatMap((line) => (line.trim() ? [{ key: [line.trim()], children: [] }] : []));
    await createZibsFromLineTree("saveSyllabusToCourse", lines, document);
    return document;
  }
}
