/*
 * Leads from a file, a pasted text or a given note to dates in the calendar, inside one popup. The
 * step decides what is shown: choosing or pasting, then reading, then the review; a failed read
 * returns to the form with a message. File and pasted text are first saved to the course and then
 * analyzed, while a source given on opening is analyzed directly. The review does the storing and
 * calls back, whereupon the popup closes.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { getStandardAiErrorMessage, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { normalizeText, readSyllabusFileText } from "../files/file_text.ts";
import { type SyllabusInput, saveSyllabusToCourse } from "../files/save_syllabus.ts";
import { analyzeCourseSchedule, type CourseScheduleAnalysis } from "../schedule/read_schedule.ts";
import { reasonAgainstReading } from "../schedule/schedule_conditions.ts";
import { FileOrText, type FileOrTextStep } from "./file_or_text.tsx";
import { CourseScheduleReviewSteps } from "./schedule_review.tsx";

export interface ScheduleUploadOptions {
  /** Read at once. */
  source?: ZibObject;
  /** What it says, where that is known. */
  text?: string;
  /** Why it opens by itself. */
  reason?: "syllabusHasNoSchedule";
}

/** Reads a schedule, lets the user look at what was found, and puts it in the calendar. */
export function openCourseScheduleUpload(course: ZibObject, options: ScheduleUploadOptions = {}): void {
  setPopupContent(<ScheduleUpload course={course} {...options} />, {
    title: options.reason ? translate("Add your lecture schedule") : translate("Upload course schedule"),
    size: "md",
  });
}

/**
 * While reading and in the review the form is not mounted, so the user cannot start a second read
 * over a running one.
 */
type Step = FileOrTextStep | { kind: "reading" } | { kind: "review"; analysis: CourseScheduleAnalysis };

function ScheduleUpload({ course, reason, source, text }: ScheduleUploadOptions & { course: ZibObject }): ReactElement {
  const [step, setStep] = useState<Step>({ kind: source ? "reading" : "choose" });
  const [pasted, setPasted] = useKeptDraft(`schedule.${course._id}`);
  // A second try reads the same note, and makes no other.
  const saved = useRef<{ zib: ZibObject; text: string }>(undefined);
  // An answer that comes after the popup has closed is dropped.
  const isShown = useRef(true);
  useEffect(() => {
    // Set again here and not only in useRef, since React's strict mode runs the cleanup once and
    // then the effect again with the same ref.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  // Both getting the text and analyzing it run inside the try, so callers need not catch. On
  // failure the user returns to the step named by from, and the pasted text is still there.
  const read = async (from: "choose" | "paste", getSource: () => Promise<{ zib: ZibObject; text?: string }>) => {
    setStep({ kind: "reading" });
    try {
      const { text, zib } = await getSource();
      const analysis = await analyzeCourseSchedule(course, zib, text);
      if (isShown.current) setStep({ kind: "review", analysis });
    } catch (error) {
      if (isShown.current) setStep({ kind: from, error: textOfFailure(error) });
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the source that it was opened with is read once
  useEffect(() => {
    // Here text is the option, which may be undefined; analyzeCourseSchedule then has only the
    // note to go by.
    if (source) void read("choose", async () => ({ zib: source, text }));
  }, []);
  const save = async (given: SyllabusInput) => {
    // Asked before saving, so that a refusal leaves no new note behind.
    const reason = reasonAgainstReading([course]);
    if (reason) throw new Error(reason);
    // The note is reused only for equal text; another text replaces the remembered one. If saving
    // throws, the old value stays and the next try saves again.
    if (saved.current?.text !== normalizeText(given.text)) {
      saved.current = await saveSyllabusToCourse(course, given, translate("Schedule"));
    }
    return saved.current;
  };
  const readFile = (file: File) =>
    read("choose", async () => {
      const text = await readSyllabusFileText(file);
      if (!text) {
        throw new Error(
          translate("We couldn’t read any text in that file. Try a text-based PDF, or paste the schedule text."),
        );
      }
      return save({ file, text });
    });

  if (step.kind === "reading") {
    return (
      <div className="flex h-60 flex-col items-center justify-center gap-3 text-ui zq-clr-content-secondary">
        <CenteredSpinner />
        <p className="pb-10">{translate("Reading the schedule. This can take a minute.")}</p>
      </div>
    );
  }
  if (step.kind === "review") {
    // Awaited by the review as part of storing. The draft is emptied only here, so a read that
    // failed leaves the pasted text in place.
    const done = async (added: number) => {
      setPasted("");
      await closePopup();
      toast.success(translate("{{count, number}} dates are in your calendar", { count: added }));
    };
    return <CourseScheduleReviewSteps course={course} analysis={step.analysis} onStored={done} />;
  }
  return (
    <div className="flex flex-col gap-4">
      <p className="text-ui zq-clr-content-secondary">
        {reason === "syllabusHasNoSchedule"
          ? translate("Your syllabus doesn’t list the lectures. Add the schedule from your course website.")
          : translate("We’ll put each lecture, exam and deadline in your calendar.")}
      </p>
      <FileOrText
        {...{ pasted, setPasted, setStep, step }}
        file={{
          title: translate("Choose a file"),
          description: translate("A PDF, a saved web page or a text"),
          dataTest: "schedule-file",
        }}
        text={{
          title: translate("Paste the text"),
          description: translate("From the page of your course"),
          label: translate("Schedule"),
        }}
        onFile={(file) => void readFile(file)}
        onPasted={() => void read("paste", () => save({ text: pasted }))}
      />
      {reason && step.kind === "choose" && (
        <Button kind="quiet" className="self-end" onClick={() => void closePopup()}>
          {translate("Skip")}
        </Button>
      )}
    </div>
  );
}

/** Those of the backend are for programs; what a calling step says itself is for people. */
function textOfFailure(error: unknown): string {
  // The order matters: whatever carries a type gets the standard message, even if it has
  // diagnostics too. The plain errors thrown by save and readFile have neither and reach messageOf
  // at the end, as does a thrown null, thanks to the optional chaining.
  const isOfCall = error instanceof DomainError || (error as { type?: string } | undefined)?.type !== undefined;
  if (isOfCall) return getStandardAiErrorMessage(toAiCallError(error));
  if ((error as { diagnostics?: unknown } | undefined)?.diagnostics) {
    return translate("The schedule could not be understood. Please try again, or paste only the part with the dates.");
  }
  return messageOf(error);
}
