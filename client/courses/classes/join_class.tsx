import { type ReactElement, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { joinClassOnce, linkCourseToClass } from "./class_folder.ts";
import type { ClassOption } from "./class_options.ts";
import { JoinOrCreateClassPicker } from "./class_picker.tsx";
import { type ClassRecord, formatClassLabel, type Institution } from "./class_platform.ts";
import { PublicClassSearch } from "./public_class_search.tsx";
import { SchoolLookupField } from "./school_lookup.tsx";

/** For a course that was made without one. */
export function openJoinClass(course: ZibObject): void {
  setPopupContent(<JoinClass course={course} />, { title: translate("Join a class"), size: "sm" });
}

function JoinClass({ course }: { course: ZibObject }): ReactElement {
  const [school, setSchool] = useState<Institution | null>(null);
  const [option, setOption] = useState<ClassOption | null>(null);
  const joinClass = async (classRecord: ClassRecord) => {
    try {
      await joinClassOnce(classRecord);
      await linkCourseToClass(course, classRecord);
      await closePopup();
      toast.success(translate("You joined {{name}}", { name: formatClassLabel(classRecord) }));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  const join = useAsyncAction(async () => {
    if (option && "classRecord" in option) await joinClass(option.classRecord);
  });
  return (
    <div className="flex flex-col gap-4">
      <PublicClassSearch initialText={course.getKeyAsString()} onChoose={(found) => void joinClass(found)} />
      <p className="text-ui zq-clr-content-secondary">
        {translate("Not there? Look it up at your school, or add it.")}
      </p>
      <SchoolLookupField value={school} onChange={setSchool} />
      <JoinOrCreateClassPicker
        key={school?._id}
        institution={school}
        classContext={`Course name: ${course.getKeyAsString()}`}
        initialText={course.getKeyAsString()}
        value={option}
        onChange={setOption}
      />
      <Button
        kind="primary"
        className="self-end"
        disabled={!option}
        isLoading={join.isLoading}
        onClick={() => void join.run()}
      >
        {translate("Join")}
      </Button>
    </div>
  );
}
