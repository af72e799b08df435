/*
 * Deals with an image whose file is not at hand: it can be fetched from elsewhere, or an element
 * takes its place and tells the reason. The rows of that element depend on the address. One on the
 * web names its host and whether the user is offline, while a stored file tells where it was added
 * and how it could get here.
 */
import { folderOfFiles, nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { filesElsewhere } from "#client/model/needs.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";

/** It may lie on another device of the user's. Answers whether it is here now. */
export const bringImage = async ({ url }: ImageElement, options?: { mayBeOnItsWay: boolean }): Promise<boolean> =>
  nameOfStoredFile(url) !== undefined && filesElsewhere().fetch(url, currentKnowledgeBaseId(), options);

/** Stands in place of an image that cannot be shown, and says where it may still be. */
export async function describeMissingImage(image: ImageElement): Promise<HTMLElement> {
  const box = Object.assign(document.createElement("span"), { className: "missing-image" });
  const addRow = (textContent: string) =>
    box.appendChild(Object.assign(document.createElement("span"), { textContent }));
  const isInWeb = /^https?:/i.test(image.url) && URL.canParse(image.url);
  // The connection matters only to an address on the web; a stored file gets the general reason
  // even when offline.
  const isOffline = isInWeb && !navigator.onLine;
  const reason = isOffline ? translate("You're offline.") : translate("Unable to find this image.");
  addRow(image.title ? `${image.title}: ${reason}` : reason);
  if (!image.url) addRow(translate("URL is not stored."));
  if (isOffline) addRow(translate("Reconnect to the internet to access the image."));
  // `whereItWasAdded` relies on this check, since it takes the file name for granted.
  if (nameOfStoredFile(image.url) !== undefined) for (const text of await whereItWasAdded(image)) addRow(text);
  if (isInWeb) {
    const link = addRow(new URL(image.url).hostname);
    link.className = "mark-inline-link-url";
    link.dataset.linkUrl = image.url;
  }
  return box;
}

/**
 * Gives up to two rows, and none when neither the upload nor a local folder is known.
 */
async function whereItWasAdded({ url, uploadDevice }: ImageElement): Promise<string[]> {
  const rows: string[] = [];
  if (uploadDevice?.uploadTime) {
    const date = new Date(uploadDevice.uploadTime).toLocaleString();
    // The advice further down concerns another device or computer, so it is left out here.
    if (uploadDevice.id === (await getDeviceId())) {
      return [translate("This image was uploaded on this device on {{date}}.", { date })];
    }
    const deviceName = uploadDevice.name || translate("device");
    rows.push(translate("This image was uploaded on {{date}} on your {{deviceName}} App.", { date, deviceName }));
  }
  const folder = folderOfFiles();
  if (folder && isLocalKnowledgeBase(currentKnowledgeBaseId())) {
    const text =
      "If these notes come from the database of another computer, copy “{{name}}” from the folder “files” beside it into “{{folder}}”.";
    rows.push(translate(text, { name: nameOfStoredFile(url)!, folder }));
  } else if (rows.length > 0 && uploadDevice?.id) {
    // "That device" refers to the row added above, hence the check that there is one.
    rows.push(
      translate(
        "The image is stored on that device but has not yet been uploaded to the internet. Open this document on that device with the internet to upload it.",
      ),
    );
  }
  return rows;
}
