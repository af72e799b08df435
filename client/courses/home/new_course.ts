import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { askForWord } from "#client/ui/popups/confirm_user.tsx";
import { createCourse } from "../record/course_writes.ts";

export async function askForNewCourse(): Promise<ZibObject | undefined> {
  const name = await askForWord(translate("What is the course called?"), {
    title: translate("New course"),
    acceptButtonLabel: translate("Create"),
  });
  return name?.trim() ? createCourse(name.trim()) : undefined;
}
