/*
 * Takes a new course from a syllabus, or from a bare name, to a created record. SyllabusUploadForm
 * holds one step at a time: choosing or pasting, reading, then the form, which NewCourseForm shows
 * with whatever the reading found as its starting values. When the AI fails but the text can still
 * be had, the form opens all the same and offers another try. Submitting creates the course first
 * and closes the popup. Joining the class, saving the syllabus and opening the schedule upload
 * follow from there, so trouble in those later steps leaves the course in place.
 */
import { type FormEvent, type ReactElement, useEffect, useRef, useState } from "react";
import { getStandardAiErrorMessage, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useKeptDraft, useKeptFields } from "#client/ui/hooks/use_kept_draft.ts";
import { RenameIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { joinClassOnce, linkCourseToClass } from "../classes/class_folder.ts";
import { type ClassOption, makePendingClassOption, optionOfClass } from "../classes/class_options.ts";
import { JoinOrCreateClassPicker } from "../classes/class_picker.tsx";
import { formatClassLabel, type Institution } from "../classes/class_platform.ts";
import { SchoolLookupField } from "../classes/school_lookup.tsx";
import { readSyllabusFileText } from "../files/file_text.ts";
import { saveSyllabusToCourse } from "../files/save_syllabus.ts";
import { courseTools } from "../needs.ts";
import { createCourse } from "../record/course_writes.ts";
import { ChoiceCard, FileOrText, type FileOrTextStep } from "./file_or_text.tsx";
import { openCourseScheduleUpload } from "./schedule_upload.tsx";
import {
  analyzeSyllabusInput,
  createSyllabusClass,
  type SyllabusPrefill,
  type SyllabusProgress,
} from "./syllabus_identity.ts";

/** A new course begins with its syllabus, or only with a name. */
export function openSyllabusUpload(): void {
  setPopupContent(<SyllabusUploadForm />, { title: translate("New course"), size: "md" });
}

/**
 * The kinds from FileOrTextStep cover choosing and pasting, and an error is shown on those steps.
 * `unread` is set just where the form opened after a failed reading, and it carries the reason and
 * the way to repeat it.
 */
type Step =
  | FileOrTextStep
  | { kind: "reading"; progress: SyllabusProgress }
  | { kind: "form"; prefill: SyllabusPrefill; unread?: { reason: string; tryAgain(): void } };

/**
 * The base for a form with nothing found: used as it is by "Begin with a name", and with the text
 * and file filled in when the AI fails. It leaves hasLectureSchedule undefined, which
 * openScheduleUploadAfterSyllabus treats differently from false.
 */
const emptyPrefill: SyllabusPrefill = {
  file: null,
  text: "",
  courseName: "",
  courseCode: "",
  school: null,
  institution: null,
  existingClass: null,
  suggestedClass: null,
  classContext: "",
};

function SyllabusUploadForm(): ReactElement {
  const [step, setStep] = useState<Step>({ kind: "choose" });
  const [pasted, setPasted] = useKeptDraft("syllabus");
  // It outlasts another try, which may find another name.
  const [typedName, setTypedName] = useState<string>();
  // A reading can end after the popup is closed, and its result must then not be put into state.
  // The effect sets the ref to true again because React's strict mode runs cleanup and effect once
  // more on mount, which would otherwise leave it false.
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  // Reads a file or a pasted text and moves the steps along. It handles its own failures, so
  // callers can start it with `void`.
  const read = async (given: { file: File } | { text: string }) => {
    const show = (next: Step) => isShown.current && setStep(next);
    // An error leads back to the step the input came from: a file to "choose", a text to "paste".
    const kind = "file" in given ? "choose" : "paste";
    try {
      // A reading that ends without a find does not throw: it answers with a message, shown on the
      // step the user came from. Only a thrown error reaches the fallback below.
      const found = await analyzeSyllabusInput(given, (progress) => show({ kind: "reading", progress }));
      show(found.kind === "found" ? { kind: "form", prefill: found.prefill } : { kind, error: found.message });
    } catch (error) {
      // Without AI the user names the course, and the syllabus is kept all the same.
      const text = "file" in given ? await readSyllabusFileText(given.file).catch(() => undefined) : given.text;
      // Only a file can end here, when its text cannot be read either. Then there is nothing to
      // keep, so the user is back at the choice with the first error, not that of the second
      // attempt.
      if (text === undefined) return show({ kind, error: messageOf(error) });
      const prefill = { ...emptyPrefill, text, file: "file" in given ? given.file : null };
      const reason = getStandardAiErrorMessage(toAiCallError(error));
      // `tryAgain` holds on to the same input, so the user need not choose the file or paste the
      // text again.
      show({ kind: "form", prefill, unread: { reason, tryAgain: () => void read(given) } });
    }
  };

  if (step.kind === "form") {
    const typed = { typedName, onTyped: setTypedName };
    // The pasted draft is emptied only through onCreated, so it is still there when the form is
    // left without creating a course.
    return <NewCourseForm prefill={step.prefill} unread={step.unread} {...typed} onCreated={() => setPasted("")} />;
  }
  if (step.kind === "reading") {
    const { progress } = step;
    return (
      <div className="flex h-60 flex-col items-center justify-center gap-3 text-ui zq-clr-content-secondary">
        <CenteredSpinner />
        <p className="pb-10">
          {progress.stage === "reading"
            ? translate("Reading your syllabus…")
            : translate("Looking for {{course}} at {{school}}…", { ...progress })}
        </p>
      </div>
    );
  }
  return (
    <div className="flex flex-col gap-3">
      <FileOrText
        {...{ pasted, setPasted, setStep, step }}
        file={{
          title: translate("Choose your syllabus"),
          description: translate("A PDF, a saved web page or a text. Name, exams and lectures are taken from it."),
          dataTest: "syllabus-file",
        }}
        text={{ title: translate("Paste its text"), label: translate("Syllabus") }}
        onFile={(file) => void read({ file })}
        onPasted={() => void read({ text: pasted })}
      >
        <ChoiceCard
          icon={RenameIcon}
          title={translate("Begin with a name")}
          onClick={() => setStep({ kind: "form", prefill: emptyPrefill })}
        />
      </FileOrText>
    </div>
  );
}

/**
 * Taken from the "form" step, so that a field added to that step is also a prop of the form.
 */
type NewCourseFormProps = Omit<Extract<Step, { kind: "form" }>, "kind"> & {
  typedName: string | undefined;
  onTyped(name: string): void;
  onCreated(): void;
};

function NewCourseForm({ onCreated, onTyped, prefill, typedName, unread }: NewCourseFormProps): ReactElement {
  const found = formatClassLabel({ className: prefill.courseName, courseCode: prefill.courseCode });
  // The draft is kept under the name that was found, so a syllabus with another name gets a draft
  // of its own and starts with its own name.
  const { fields, set, forget } = useKeptFields(`course.${found}`, { name: found });
  // What was typed wins over what was found, also after another try. An empty typedName falls
  // through to the draft, which onChange has emptied as well, so clearing the field does not bring
  // the found name back.
  const name = typedName || fields.name;
  const [school, setSchool] = useState<Institution | null>(prefill.institution);
  // School and class are taken from the prefill on mount only. Another try passes through the
  // "reading" step, which unmounts this form, so a new prefill gets fresh state. Going from form
  // to form directly would keep the old choices.
  const [option, setOption] = useState(() => firstOptionOf(prefill));
  const [isBusy, setBusy] = useState(false);
  const create = async (event: FormEvent) => {
    event.preventDefault();
    // A name of spaces alone does not count, and a second submit while the first is running must
    // not create a second course.
    if (!name.trim() || isBusy) return;
    setBusy(true);
    try {
      const course = await createCourse(name.trim());
      // Forgotten only once the course exists: if createCourse throws, the popup stays open with
      // the typed name still kept.
      forget();
      // This takes the form off the screen. What follows works with the course, option and prefill
      // this call already holds, not with later state.
      await closePopup();
      courseTools().openPage(course);
      // It waits for the server, and the window may be closed before that answers.
      if (option) void joinClassOf(course, option, prefill.classContext);
      // Without text there is no syllabus to save, as after "Begin with a name", and then no
      // schedule upload opens either.
      const syllabus = prefill.text ? await saveSyllabusToCourse(course, prefill) : undefined;
      // Comes after the saving, so that a pasted text is still in its draft if the saving throws.
      onCreated();
      if (syllabus) openScheduleUploadAfterSyllabus(course, syllabus, prefill.hasLectureSchedule);
    } catch (error) {
      toast.error(messageOf(error));
      setBusy(false);
    }
  };
  return (
    <form onSubmit={create} className="flex flex-col gap-4">
      {unread && (
        <div role="alert" className="flex items-center gap-3 rounded-md border px-3 py-2 text-ui">
          <p className="min-w-0 flex-1">
            {translate("Your syllabus could not be read.")}{" "}
            <span className="zq-clr-content-secondary">{unread.reason}</span>
          </p>
          <Button size="small" onClick={unread.tryAgain}>
            {translate("Try again")}
          </Button>
        </div>
      )}
      <TextField
        label={translate("Name of the course")}
        value={name}
        onChange={(next) => {
          onTyped(next);
          set({ name: next });
        }}
        autoFocus
      />
      <SchoolLookupField
        initialName={prefill.school?.name}
        value={school}
        onChange={(next) => {
          // A class belongs to one school, so another school drops the chosen class. The picker is
          // keyed by the school's id and starts anew as well.
          setSchool(next);
          setOption(null);
        }}
      />
      {school && (
        <JoinOrCreateClassPicker
          key={school._id}
          institution={school}
          classContext={prefill.classContext}
          initialText={prefill.courseName}
          deferNewClassCreationUntilSubmit
          value={option}
          onChange={setOption}
        />
      )}
      <Button type="submit" kind="primary" className="self-end" isLoading={isBusy} disabled={!name.trim() || isBusy}>
        {translate("Create")}
      </Button>
    </form>
  );
}

/**
 * A class that exists already goes before a suggested one. A suggestion needs a school to be
 * created in, and is only a pending option here: the class itself is made in joinClassOf, after
 * the user has submitted.
 */
function firstOptionOf({ existingClass, institution, suggestedClass }: SyllabusPrefill): ClassOption | null {
  if (existingClass) return optionOfClass(existingClass);
  return institution && suggestedClass ? makePendingClassOption(institution, suggestedClass) : null;
}

/** The course is there in any case: that others attend it too can be said later. */
async function joinClassOf(course: ZibObject, option: ClassOption, classContext: string): Promise<void> {
  // Failures end in a toast here, because the caller does not wait for this promise and nobody
  // else would catch them.
  try {
    // An option has either its record or the data for creating it. A pending class is created only
    // now, so leaving the form creates none.
    const classRecord =
      "classRecord" in option
        ? option.classRecord
        : await createSyllabusClass(option.pendingCreate.institutionId, option.pendingCreate, classContext);
    if (!classRecord) throw new Error(translate("Failed to create course."));
    // Joining goes first: if it throws, the course is not linked to a class the user is not in.
    await joinClassOnce(classRecord);
    await linkCourseToClass(course, classRecord);
  } catch (error) {
    toast.error(translate("The class could not be joined: {{error}}", { error: messageOf(error) }));
  }
}

function openScheduleUploadAfterSyllabus(
  course: ZibObject,
  { text, zib }: { zib: ZibObject; text: string },
  hasLectureSchedule: boolean | undefined,
): void {
  // Only a definite false asks the user for a schedule. Undefined means that nothing is known, as
  // when the AI failed, and then the saved syllabus and its text are handed on as the source, just
  // as for true.
  if (hasLectureSchedule === false) openCourseScheduleUpload(course, { reason: "syllabusHasNoSchedule" });
  else openCourseScheduleUpload(course, { source: zib, text });
}
