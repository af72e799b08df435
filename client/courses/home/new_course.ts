/*
 * Starts a new course in one of two ways: through the upload of a syllabus where the AI tutor is
 * enabled, otherwise by asking for a name and creating the course. Callers must accept undefined
 * and then open nothing.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { askForWord } from "#client/ui/popups/confirm_user.tsx";
import { createCourse } from "../record/course_writes.ts";

/** Nothing when the person changed their mind, or is asked for the syllabus: that opens the course itself. */
export async function askForNewCourse(): Promise<ZibObject | undefined> {
  if (Tracker.nonreactive(isAiTutorEnabled)) {
    (await import("../import/syllabus_upload.tsx")).openSyllabusUpload();
    return undefined;
  }
  const name = await askForWord(translate("What is the course called?"), {
    title: translate("New course"),
    acceptButtonLabel: translate("Create"),
    draft: keptDraft("draft", "newCourse"),
  });
  // Spaces around the name are dropped, so " Biology " creates "Biology", while a name of spaces
  // alone creates nothing, just like a cancelled question.
  return name?.trim() ? createCourse(name.trim()) : undefined;
}
