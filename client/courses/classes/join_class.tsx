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
import type { Institution } from "./class_platform.ts";
import { SchoolLookupField } from "./school_lookup.tsx";

/** For a course that was made without one. */
export function openJoinClass(course: ZibObject): void {
  setPopupContent(<JoinClass course={course} />, { title: translate("Join a class"), size: "sm" });
}

function JoinClass({ course }: { course: ZibObject }): ReactElement {
  const [school, setSchool] = useState<Institution | null>(null);
  const [option, setOption] = useState<ClassOption | null>(null);
  const join = useAsyncAction(async () => {
    try {
      if (!option || !("classRecord" in option)) return;
      await joinClassOnce(option.classRecord);
      await linkCourseToClass(course, option.classRecord);
      await closePopup();
      toast.success(translate("You joined {{name}}", { name: option.label }));
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  return (
    <div className="flex flex-col gap-4">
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
