import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { completeZibText, withElements } from "../line/zib_text_cache.ts";

/** Writes into a line what has become known of an image since it came there. Nobody has done this, so nobody takes it back. */
export function completeImage(
  zibId: string,
  url: string,
  complete: (image: ImageElement) => ImageElement,
): Promise<void> {
  return completeZibText(zibId, (text) =>
    withElements(text, (element) =>
      isRichTextImageItem(element) && element.url === url ? complete(element) : element,
    ),
  );
}
