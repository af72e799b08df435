import { type ReactElement, useCallback, useEffect, useState } from "react";
import { removePassedExamDate } from "#client/cards/exams/exam_dates.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { closePopup, setCloseQuestion, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { EXAM_POPUP, openExamPopup } from "../exam_popup.ts";
import { ExamSourceChooser } from "./exam_source_chooser.tsx";
import { ExamWizard, type ExamWizardProps } from "./exam_wizard.tsx";

type SetupOptions = Pick<ExamWizardProps, "addsExam" | "startOn"> & {
  /** The exam is saved, or its date removed. */
  onComplete?(): void;
};

/** In a popup above whatever the user sees. Without a deck the user first chooses what the exam is on. */
export async function openExamSchedulerForDeck(deck?: ZibObject, options: SetupOptions = {}): Promise<void> {
  if (!deck) return chooseSource();
  if (await handlePassedExamDate(deck)) {
    // What was to be changed is gone with the plan.
    if (options.startOn) return;
  }
  const { onComplete, ...props } = options;
  const close = () => {
    setCloseQuestion(undefined, EXAM_POPUP);
    void closePopup(true, false, EXAM_POPUP);
    onComplete?.();
  };
  setPopupContent(
    <ExamWizard
      deck={deck}
      {...props}
      onComplete={close}
      onCancel={() => void closePopup(true, true, EXAM_POPUP)}
      onChanged={askBeforeClosing}
    />,
    {
      "aria-label": translate("Exam setup"),
      // Its slides differ in height, and the title stays in its place.
      alignTop: true,
      overrideDimensions: true,
      allowClickOutsideToCancel: true,
      allowCloseButtonToCancel: false,
      contentClassName: "flex",
    },
    EXAM_POPUP,
  );
}

/** Which documents the exam is on. */
export const openExamContentEditor = (deck: ZibObject, onComplete?: () => void): Promise<void> =>
  openExamSchedulerForDeck(deck, { startOn: "content", onComplete });

/** Answers whether the exam was over, and its plan gone with it. */
async function handlePassedExamDate(deck: ZibObject): Promise<boolean> {
  const isRemoved = await removePassedExamDate(deck);
  if (isRemoved) {
    toast.info(translate("This exam's date has passed, so its plan was removed. Set a new exam date to plan again."));
  }
  return isRemoved;
}

function chooseSource(): void {
  const title = translate("What do you want to study on your exam?");
  openExamPopup(<ExamSourceChooser onChoose={(deck) => void openExamSchedulerForDeck(deck)} />, { title, width: 640 });
}

function askBeforeClosing(): void {
  const { message, options } = leaveQuestion();
  setCloseQuestion(message, EXAM_POPUP, options);
}

/** Where the setup is a page of its own: who loads that anew is asked as well. */
export function ExamSetupPage({ onChanged, ...props }: ExamWizardProps): ReactElement {
  const [isChanged, setIsChanged] = useState(false);
  const noteChange = useCallback(() => setIsChanged(true), []);
  useEffect(() => {
    if (!isChanged) return;
    onChanged?.();
    return unwrittenWork.add({ has: () => false, write: async () => {}, question: () => leaveQuestion().message });
  }, [isChanged, onChanged]);
  return (
    <div className="grid h-full grid-cols-[minmax(0,1fr)] place-items-center overflow-y-auto p-6 zq-clr-background-secondary">
      <div className="max-w-full rounded-lg border zq-clr-background-elevated">
        <ExamWizard {...props} onChanged={noteChange} />
      </div>
    </div>
  );
}

export function mayLeaveExamSetup(): Promise<boolean> {
  const { message, options } = leaveQuestion();
  return confirmUser(message, options);
}

const leaveQuestion = () => ({
  message: translate("Your schedule isn't saved yet. If you leave now, the changes you made here will be lost."),
  options: {
    title: translate("Leave exam setup?"),
    acceptButtonLabel: translate("Leave Without Saving"),
    cancelButtonLabel: translate("Keep Editing"),
    buttonKind: "danger" as const,
  },
});
