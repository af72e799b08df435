/*
 * Keeps the images that the user adds to a message and uploads each as soon as it is added. To
 * send, `waitForUploads` gives the images with their addresses, and `take` moves them out of the
 * list. After that they either come back through `putBack` or end in `releaseImages`, which makes
 * their previews unusable.
 */
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { MessageImage } from "./events.ts";

export interface AddedImage {
  id: string;
  /** Within this page. */
  preview: string;
  /** Its address at the backend, where the model sees it. Nothing when it could not be sent. */
  upload: Promise<string | undefined>;
  /** Nobody waits for it any more. */
  gone: AbortController;
}

const WAITING_TOAST = "ai-agent-waiting-for-image-upload";

/** Images for the next message. They are sent while the user still writes. */
export class AddedImages {
  /**
   * Compared by `Object.is`, so a list changed in place would pass for the same one. Every change
   * sets a new array.
   */
  readonly all = new ReactiveVar<readonly AddedImage[]>([], Object.is, "agentImages");

  add(images: readonly File[]): void {
    const added = images.map((image) => {
      const gone = new AbortController();
      const preview = URL.createObjectURL(image);
      return { id: crypto.randomUUID(), preview, gone, upload: upload(image, gone.signal) };
    });
    this.all.set([...this.all.getNonReactive(), ...added]);
  }

  remove(image: AddedImage): void {
    // Taken off the list first, so that it no longer holds an image whose preview has been
    // revoked.
    releaseImages(this.take([image]));
  }

  clear(): void {
    releaseImages(this.take(this.all.getNonReactive()));
  }

  /** They go with a message. Whoever takes them puts them back, or releases them. */
  take(images: readonly AddedImage[]): readonly AddedImage[] {
    // Compared by id, because `tryAgain` puts a copy in place of the image.
    const isTaken = ({ id }: AddedImage) => images.some((image) => image.id === id);
    this.all.set(this.all.getNonReactive().filter((image) => !isTaken(image)));
    return images;
  }

  /** The message was not taken. */
  putBack(images: readonly AddedImage[]): void {
    // They return to the front, ahead of images added in the meantime.
    this.all.set([...images, ...this.all.getNonReactive()]);
  }

  /** Nothing when one of them could not be sent. The user is told. */
  async waitForUploads(): Promise<readonly (AddedImage & MessageImage)[] | undefined> {
    // Images added during the wait are not part of this result.
    const images = this.all.getNonReactive();
    if (images.length === 0) return [];
    // Uploads that finish within 300 ms show no toast. Afterwards the timer is cleared in case it
    // has not fired, and the toast dismissed in case it has.
    const waiting = setTimeout(() => {
      const text =
        images.length === 1
          ? translate("Waiting for image to finish uploading...")
          : translate("Waiting for {{count, number}} images to finish uploading...", { count: images.length });
      toast.info(text, { id: WAITING_TOAST, autoClose: false });
    }, 300);
    const urls = await Promise.all(images.map((image) => image.upload));
    clearTimeout(waiting);
    toast.dismiss(WAITING_TOAST);
    const sent = images.flatMap((image, i) => {
      const url = urls[i];
      return url === undefined || image.gone.signal.aborted ? [] : { ...image, url };
    });
    // An image removed during the wait is neither sent nor failed. With one uploaded, one removed
    // and one failed, only the last is tried again, and the whole result is undefined.
    const failed = images.filter(({ id, gone }) => !gone.signal.aborted && !sent.some((image) => image.id === id));
    if (failed.length === 0) return sent;
    toast.error(translate("Image is still uploading. Please try again."));
    failed.forEach((image) => void this.tryAgain(image));
    return undefined;
  }

  private tryAgain(image: AddedImage): void {
    // The bytes come from the preview address, which must not be revoked before they are fetched.
    // The old signal is passed on, so removing the image also stops the new upload.
    const again = async () => upload(await (await fetch(image.preview)).blob(), image.gone.signal);
    const all = this.all.getNonReactive();
    // The upload starts only if this very image is still in the list.
    this.all.set(all.map((each) => (each === image ? { ...image, upload: again() } : each)));
  }
}

export function releaseImages(images: readonly AddedImage[]): void {
  for (const { gone, preview } of images) {
    gone.abort();
    URL.revokeObjectURL(preview);
  }
}

async function upload(image: Blob, signal: AbortSignal): Promise<string | undefined> {
  // "image/jpeg" gives "jpeg"; an empty type has no second part and gives "png".
  const [, ending = "png"] = image.type.split("/");
  const names = {
    fileName: `${crypto.randomUUID()}.${ending}`,
    knowledgeBaseId: currentKnowledgeBaseId(),
  };
  try {
    return await uploadFile(UploadRoute.Upload, image, names, signal);
  } catch (error) {
    // A stopped upload is expected and stays quiet; any other failure is logged. Both give
    // undefined.
    if (!signal.aborted) console.warn("An image of a message could not be sent", error);
    return undefined;
  }
}
