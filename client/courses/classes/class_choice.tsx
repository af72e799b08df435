/*
 * Lets the user pick a class in one of two ways: straight from a public search, or through a
 * school, a picker and the Join button. Both end in the same choose function, which hands the
 * class to the caller and waits. NewClassCourse builds on it for users who need a course made as
 * well.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { joinClassAndCreateFolder } from "./class_folder.ts";
import type { ClassOption } from "./class_options.ts";
import { JoinOrCreateClassPicker } from "./class_picker.tsx";
import type { ClassRecord, Institution } from "./class_platform.ts";
import { PublicClassSearch } from "./public_class_search.tsx";
import { SchoolLookupField } from "./school_lookup.tsx";

interface ClassChoiceProps {
  /** What the user calls the course. */
  courseName: string;
  /**
   * Awaited for as long as joining takes; a rejection is shown as a toast, and the result is not
   * used.
   */
  onChoose(chosen: ClassRecord): Promise<unknown>;
}

/** Any class of any school, or a new one. Tells of its own failure. */
export function ClassChoice({ courseName, onChoose }: ClassChoiceProps): ReactElement {
  // Its id is also the key of the picker, so another school gets a fresh picker that starts with
  // the course name again.
  const [school, setSchool] = useState<Institution | null>(null);
  const [option, setOption] = useState<ClassOption | null>(null);
  // Doubles as the sign of being busy: while it is set, the button shows loading.
  const [chosen, setChosen] = useState<ClassRecord>();
  const choose = async (record: ClassRecord) => {
    // A second pick during the wait is ignored, whichever of the two ways it comes from.
    if (chosen) return;
    setChosen(record);
    try {
      await onChoose(record);
    } catch (error) {
      toast.error(messageOf(error));
    }
    // Reached after success and failure alike, so that another class can be tried.
    setChosen(undefined);
  };
  const join = useAsyncAction(async () => {
    if (option && "classRecord" in option) await choose(option.classRecord);
  });
  return (
    <div className="flex flex-col gap-4">
      <PublicClassSearch initialText={courseName} onChoose={(found) => void choose(found)} />
      <p className="text-ui zq-clr-content-secondary">
        {translate("Not there? Look it up at your school, or add it.")}
      </p>
      <SchoolLookupField value={school} onChange={setSchool} />
      <JoinOrCreateClassPicker
        key={school?._id}
        institution={school}
        classContext={`Course name: ${courseName}`}
        initialText={courseName}
        value={option}
        onChange={setOption}
      />
      <Button
        kind="primary"
        className="self-end"
        disabled={!option}
        isLoading={join.isLoading || !!chosen}
        onClick={() => void join.run()}
      >
        {translate("Join")}
      </Button>
    </div>
  );
}

/** For who has no course for the class yet: it gets one. */
export function NewClassCourse({ onJoin }: { onJoin(classId: string): Promise<unknown> }): ReactElement {
  return (
    <ClassChoice
      courseName=""
      onChoose={async (chosen) => {
        // The course is there before the caller hears of the class. If this throws, onJoin is not
        // called, and ClassChoice shows the error.
        await joinClassAndCreateFolder(chosen);
        await onJoin(chosen._id);
      }}
    />
  );
}
