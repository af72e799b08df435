import { removePassedExamDate } from "#client/cards/exams/exam_dates.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { closePopup, PopupHostId, setCloseQuestion, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { ExamWizard } from "./exam_wizard.tsx";

const HOST = PopupHostId.DECK_EXAM_SCHEDULER_CONFIG;

/** In a popup above whatever the user sees. Every way out of it asks once something would be lost. */
export async function openExamSchedulerForDeck(deck: ZibObject): Promise<void> {
  if (await removePassedExamDate(deck)) {
    toast.info(translate("This exam's date has passed, so its plan was removed. Set a new exam date to plan again."));
  }
  const close = () => {
    setCloseQuestion(undefined, HOST);
    void closePopup(true, false, HOST);
  };
  setPopupContent(
    <ExamWizard
      deck={deck}
      onComplete={close}
      onCancel={() => void closePopup(true, true, HOST)}
      onChanged={askBeforeClosing}
    />,
    {
      "aria-label": translate("Exam setup"),
      overrideDimensions: true,
      allowClickOutsideToCancel: true,
      allowCloseButtonToCancel: false,
      contentClassName: "flex",
    },
    HOST,
  );
}

function askBeforeClosing(): void {
  const message = translate("Your schedule isn't saved yet. If you leave now, the changes you made here will be lost.");
  setCloseQuestion(message, HOST, {
    title: translate("Leave exam setup?"),
    acceptButtonLabel: translate("Leave Without Saving"),
    cancelButtonLabel: translate("Keep Editing"),
    buttonKind: "danger",
  });
}
