/*
 * Asks in a popup for the title and day of a new lecture or task and creates it in the course.
 * Both kinds share one form and differ in labels and in the function that writes them. What is
 * typed is kept as a draft until the item exists; then the draft is dropped and the popup closes.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useKeptFields } from "#client/ui/hooks/use_kept_draft.ts";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { createCourseTask, createLecture } from "../record/course_writes.ts";

export function openNewCourseItem(course: ZibObject, kind: "lecture" | "task"): void {
  const title = kind === "lecture" ? translate("New lecture") : translate("New task");
  setPopupContent(<NewCourseItem course={course} kind={kind} />, { title, size: "sm" });
}

function NewCourseItem({ course, kind }: { course: ZibObject; kind: "lecture" | "task" }): ReactElement {
  const today = toDayText(new Date(currentTimeMs()));
  // The key has the kind and the course in it, so the draft of a lecture does not turn up in the
  // form for a task, or in another course.
  const { fields, set, forget } = useKeptFields(`${kind}.${course._id}`, { title: "", day: today });
  const { title, day } = fields;
  const [isBusy, setBusy] = useState(false);
  const make = async (event: FormEvent) => {
    event.preventDefault();
    // A second submit during the wait would create the item twice.
    if (!title.trim() || isBusy) return;
    setBusy(true);
    await (kind === "lecture" ? createLecture : createCourseTask)(course, title.trim(), day);
    // Reached only when the creation succeeded. If it fails, the draft stays.
    forget();
    await closePopup();
  };
  return (
    <form onSubmit={make} className="flex flex-col gap-4">
      <TextField
        label={kind === "lecture" ? translate("Topic") : translate("What needs to be done")}
        value={title}
        onChange={(next) => set({ title: next })}
        autoFocus
      />
      <DateField label={translate("Day")} value={day} onChange={(next) => set({ day: next })} />
      <Button type="submit" kind="primary" isLoading={isBusy} disabled={!title.trim()} className="self-end">
        {translate("Add")}
      </Button>
    </form>
  );
}
