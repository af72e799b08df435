import { isSupportedImage, saveImage } from "#client/model/files/stored_images.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { imageElement, lastSelectedImagePercent } from "./image_element.ts";

/**
 * Keeps the files in the knowledge base and answers their elements, in the order given. With a file among them that is no
 * image, none is taken. The user is told about all that fails. A window that closes meanwhile waits: large ones take a moment.
 */
export const keepImageFiles = (files: readonly File[]): Promise<ImageElement[]> => unwrittenWork.during(keep(files));

async function keep(files: readonly File[]): Promise<ImageElement[]> {
  const sizes = await Promise.all(files.map(sizeOf));
  if (sizes.includes(undefined)) {
    const isNone = sizes.every((size) => size === undefined);
    toast.error(
      isNone
        ? translate("Image type not supported.")
        : translate("Some image types are not supported and were not uploaded."),
      { id: "image-not-supported" },
    );
    return [];
  }
  const uploadDevice = { id: await getDeviceId(), name: "Desktop", uploadTime: currentTimeMs() };
  const percent = lastSelectedImagePercent.getNonReactive();
  const kept = files.map(async (file, index) => {
    try {
      const element = imageElement(await saveImage(file), file.name, sizes[index]);
      void recordUsage("insertImage");
      return [{ ...element, uploadDevice, ...(percent && { percent }) }];
    } catch (error) {
      failures().report(error, "saving an image");
      toast.error(translate("Your image could not be saved."), { id: "image-not-saved" });
      return [];
    }
  });
  return (await Promise.all(kept)).flat();
}

/** "100x50", or empty for a drawing, which may have no size. Nothing for what cannot be shown. */
async function sizeOf(file: File): Promise<string | undefined> {
  if (!isSupportedImage(file)) return undefined;
  if (file.type === "image/svg+xml") return "";
  const bitmap = await createImageBitmap(file).catch(() => undefined);
  const size = bitmap && `${bitmap.width}x${bitmap.height}`;
  bitmap?.close();
  return size;
}
