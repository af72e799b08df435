import { sharedName, sharedText } from "#client/editor/note_views/shared_notes.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/tracker.ts";

/** The words of some notes with all below them, for a model. What is private below them stays out. */
export async function outlineTextOf(notes: readonly ZibObject[], depth = 0): Promise<string> {
  const lines: string[] = [];
  for (const note of notes) {
    if (Tracker.nonreactive(() => note.getHasAncestorWithPrivatePowerup())) continue;
    const texts = Tracker.nonreactive(() => [sharedName(note), sharedText(note, note.value)]).filter((text) =>
      text.trim(),
    );
    if (texts.length > 0) lines.push("  ".repeat(depth) + texts.join(": "));
    const below = await outlineTextOf(await note.childrenZibAsync(), depth + 1);
    if (below) lines.push(below);
  }
  return lines.join("\n");
}
