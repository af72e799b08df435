import { pictureEditors } from "#client/editor/images/needs.ts";
import { extensionOf } from "#client/model/files/file_types.ts";
import type { ImageElement, RichTextItem } from "#client/records/rich_text.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import type { ArchiveFile } from "./archive_file.ts";

/** An image as it is seen where the notes are. */
export type AsSeen = (image: ImageElement) => Promise<RichTextItem>;

/** For the files of an archive: whoever gets them must not find what was cut off or painted over. */
export function imagesAsSeen(archive: ArchiveFile, knowledgeBaseId: string): AsSeen {
  // Each card of an image shows it twice.
  const known = new PromiseMap<string, RichTextItem>();
  const make = async (image: ImageElement): Promise<RichTextItem> => {
    try {
      const seen = await (await pictureEditors().ink?.())?.seenImage(image, knowledgeBaseId);
      return seen ? { ...seen.image, url: await archive.keepFile(seen.file, extensionOf(seen.file.type)!) } : image;
    } catch (error) {
      console.warn("A picture was left out of an export", error);
      return image.title ?? "";
    }
  };
  return (image) => known.getOrAsk(JSON.stringify(image), () => make(image));
}
