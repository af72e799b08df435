import type { ReactNode } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { closePopup, PopupHostId, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** All questions about exams stand in one place, above whatever the user sees: the next one takes the place of the last. */
export const EXAM_POPUP = PopupHostId.DECK_EXAM_SCHEDULER_CONFIG;

export function openExamPopup(content: ReactNode, options: { title: string; width: number }): void {
  const isClosable = { allowClickOutsideToCancel: true, allowCloseButtonToCancel: true };
  setPopupContent(content, { ...options, ...isClosable, size: "content" }, EXAM_POPUP);
}

/** Changes the plan of an exam, and closes the popup that has asked for it. */
export const useExamFix = (change: () => Promise<unknown>) =>
  useAsyncAction(async () => {
    try {
      await change();
      await closePopup(true, false, EXAM_POPUP);
    } catch (error) {
      captureException(error, { tags: { context: "examWarningFix" } });
      toast.error(translate("The plan could not be changed. Please try again."));
    }
  });
