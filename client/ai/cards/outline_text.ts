import { sharedName, sharedText } from "#client/editor/note_views/shared_notes.ts";
import { readStoredFile } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/tracker.ts";

interface OutlineTextOptions {
  /** Also what stands in pictures. Each takes a second or two. */
  readsPictures?: boolean;
}

/** The words of some notes with all below them, for a model. What is private below them stays out. */
export async function outlineTextOf(
  notes: readonly ZibObject[],
  options: OutlineTextOptions = {},
  depth = 0,
): Promise<string> {
  const lines: string[] = [];
  for (const note of notes) {
    if (Tracker.nonreactive(() => note.getHasAncestorWithPrivatePowerup())) continue;
    const texts = Tracker.nonreactive(() => [sharedName(note), sharedText(note, note.value)]);
    if (options.readsPictures) texts.push(await wordsInPictures(note));
    const written = texts.map((text) => text.trim()).filter(Boolean);
    if (written.length > 0) lines.push("  ".repeat(depth) + written.join(": "));
    const below = await outlineTextOf(await note.childrenZibAsync(), options, depth + 1);
    if (below) lines.push(below);
  }
  return lines.join("\n");
}

/** They are read on this computer. */
async function wordsInPictures({ key, value, owner }: ZibObject): Promise<string> {
  const words: string[] = [];
  for (const element of [...(key ?? []), ...(value ?? [])]) {
    if (typeof element === "string" || element.i !== RichTextElementKind.IMAGE) continue;
    try {
      const { convertSingleImageToText } = await import("#client/search/images/image_text.ts");
      words.push(await convertSingleImageToText(await readStoredFile(element.url, owner)));
    } catch (error) {
      console.warn("A picture could not be read", error);
    }
  }
  return words.join(" ").replace(/\s+/g, " ").trim();
}
