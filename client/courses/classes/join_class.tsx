import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { ClassChoice } from "./class_choice.tsx";
import { joinClassOnce, linkCourseToClass } from "./class_folder.ts";
import { type ClassRecord, formatClassLabel } from "./class_platform.ts";

/** For a course that was made without one. */
export function openJoinClass(course: ZibObject): void {
  const join = async (classRecord: ClassRecord) => {
    await joinClassOnce(classRecord);
    await linkCourseToClass(course, classRecord);
    await closePopup();
    toast.success(translate("You joined {{name}}", { name: formatClassLabel(classRecord) }));
  };
  // Classes of that name are looked for at once, on the server.
  setPopupContent(<ClassChoice courseName={sharedName(course)} onChoose={join} />, {
    title: translate("Join a class"),
    size: "sm",
  });
}
