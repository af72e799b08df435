/*
 * Takes a visitor from a link to the image editor in one chain: today's page opens, an image is
 * chosen and kept in a new child of today's document, and the editor gets both. A step without a
 * result ends the chain quietly.
 */
import { keepImageFiles } from "#client/editor/images/image_files.ts";
import { askForImages } from "#client/editor/images/image_question.tsx";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { openToday } from "#client/window/documents/open_document.ts";
import { router } from "#client/window/routes/page_router.ts";
import { openSignUpPopup } from "#client/window/routes/ways_in.ts";

/** A link from elsewhere that says "cover parts of an image": asks for the image, and has it at the end of today's page. */
export async function startImageOcclusion(): Promise<void> {
  router.redirect("/");
  if (isSignedOut()) return openSignUpPopup();
  await openToday();
  // A rectangle without size: in a window of 1200 by 900 it is the point 600, 300.
  const chosen = await askForImages(new DOMRect(innerWidth / 2, innerHeight / 3, 0, 0));
  if (!chosen) return;
  // Of several files only the first is kept.
  const [image] = "image" in chosen ? [chosen.image] : await keepImageFiles(chosen.files.slice(0, 1));
  const today = image && (await getTodaysDocument());
  if (!today) return;
  const zib = await createChildZib(today, { [ZibFieldKeys.KEY]: [image] });
  pictureEditors().coverImage?.(zib._id, image);
}
