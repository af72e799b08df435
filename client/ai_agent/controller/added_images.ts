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
}

const WAITING_TOAST = "ai-agent-waiting-for-image-upload";

/** Images for the next message. They are sent while the user still writes. */
export class AddedImages {
  readonly all = new ReactiveVar<readonly AddedImage[]>([], Object.is, "agentImages");

  add(images: readonly File[]): void {
    const added = images.map((image) => ({
      id: crypto.randomUUID(),
      preview: URL.createObjectURL(image),
      upload: upload(image),
    }));
    this.all.set([...this.all.getNonReactive(), ...added]);
  }

  remove({ id, preview }: AddedImage): void {
    URL.revokeObjectURL(preview);
    this.all.set(this.all.getNonReactive().filter((image) => image.id !== id));
  }

  clear(): void {
    releaseImages(this.take());
  }

  /** The first ones go with a message. Whoever takes them puts them back, or releases them. */
  take(count = Number.POSITIVE_INFINITY): readonly AddedImage[] {
    const images = this.all.getNonReactive();
    this.all.set(images.slice(count));
    return images.slice(0, count);
  }

  /** The message was not taken. */
  putBack(images: readonly AddedImage[]): void {
    this.all.set([...images, ...this.all.getNonReactive()]);
  }

  /** Nothing when one of them is not there. The user is told. */
  async waitForUploads(): Promise<readonly MessageImage[] | undefined> {
    const images = this.all.getNonReactive();
    if (images.length === 0) return [];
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
    if (urls.every((url) => url !== undefined)) return urls.map((url) => ({ url }));
    toast.error(translate("Image is still uploading. Please try again."));
    for (const [i, url] of urls.entries()) if (url === undefined) this.tryAgain(images[i]!);
    return undefined;
  }

  private tryAgain(image: AddedImage): void {
    const again = async () => upload(await (await fetch(image.preview)).blob());
    const all = this.all.getNonReactive();
    this.all.set(all.map((each) => (each === image ? { ...image, upload: again() } : each)));
  }
}

export function releaseImages(images: readonly AddedImage[]): void {
  for (const { preview } of images) URL.revokeObjectURL(preview);
}

async function upload(image: Blob): Promise<string | undefined> {
  const [, ending = "png"] = image.type.split("/");
  const names = {
    fileName: `${crypto.randomUUID()}.${ending}`,
    knowledgeBaseId: currentKnowledgeBaseId(),
  };
  try {
    return await uploadFile(UploadRoute.Upload, image, names);
  } catch (error) {
    console.warn("An image of a message could not be sent", error);
    return undefined;
  }
}
