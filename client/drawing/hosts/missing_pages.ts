import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";

const TOAST_ID = "drawing-pages-below-bottom-on-load";

/** What lies below the last page can hardly be reached: offers the pages for it. Answers a function that takes it back. */
export function offerMissingPages({ pageManager }: DrawingCanvasController): () => void {
  const numPages = pageManager.countMissingPages();
  if (numPages === 0) return () => {};
  const text = translate(
    "Some scribbles are below the bottom page. Click here to add {{numPages,number}} more pages.",
    { numPages },
  );
  const addPages = async () => {
    const missing = pageManager.countMissingPages();
    if (missing === 0) return;
    const question = translate("Are you sure you want to add {{numPages,number}} more pages?", { numPages: missing });
    if (await confirmUser(question)) pageManager.addMissingPages();
  };
  toast.info(text, { id: TOAST_ID, autoClose: false, onClick: () => void addPages() });
  return () => toast.dismiss(TOAST_ID);
}
