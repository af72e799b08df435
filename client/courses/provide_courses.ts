import { translate } from "#client/runtime/translate.ts";
import { BookFilledIcon } from "#client/ui/icons/icons.ts";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";

export function provideCourses(): void {
  newDocumentKinds.add({
    getLabel: () => translate("New course"),
    icon: BookFilledIcon,
    create: async () => (await import("./home/new_course.ts")).askForNewCourse(),
  });
}
