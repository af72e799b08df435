import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { sharedName, sharedText } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { imageAlone, placeholderOfNext } from "./section_images.ts";

/**
 * The words of some notes with all below them, for a model. What is private below them stays out. `images` gets the images, if there is
 * one: the text says where they stand.
 */
export async function outlineTextOf(notes: readonly ZibObject[], images?: ImageElement[], depth = 0): Promise<string> {
  const lines: string[] = [];
  for (const note of notes) {
    if (Tracker.nonreactive(() => note.getHasAncestorWithPrivatePowerup())) continue;
    await loadReferencedZibs(note.getText(), note.owner);
    const texts = Tracker.nonreactive(() => [sharedName(note), sharedText(note, note.value)]);
    const written = texts.map((text) => text.trim()).filter(Boolean);
    const indent = "  ".repeat(depth);
    if (written.length > 0) lines.push(indent + written.join(": "));
    for (const image of images ? [...(note.key ?? []), ...(note.value ?? [])].filter(isRichTextImageItem) : []) {
      // On lines of their own: what cites a sentence shall not cite them.
      lines.push(indent + placeholderOfNext(images!));
      images!.push(imageAlone(image));
    }
    const below = await outlineTextOf(await note.childrenZibAsync(), images, depth + 1);
    if (below) lines.push(below);
  }
  return lines.join("\n");
}
