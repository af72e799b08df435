import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { messageOf } from "#client/window/errors/error_kinds.ts";
import { router } from "#client/window/routes/page_router.ts";
import { clipperRequestLock, getClippedPage } from "./clipped_pages.ts";

/** The router has decoded both already. */
export async function clipFromAddress(url: string | undefined, title: string | undefined): Promise<void> {
  if (!url || !title) return router.redirect("/");
  try {
    const page = await clipperRequestLock(() => getClippedPage({ url, title }));
    // Not within the write: an outline that opens waits for those that are open.
    await page.zoomIntoZib();
    // The clipper looks for it.
    Object.assign(window, { clipperDocCreated: true });
  } catch (error) {
    toast.error(translate("Failed to get clipper doc. {{errorMessage}}", { errorMessage: messageOf(error) }));
    router.redirect("/");
  }
}
