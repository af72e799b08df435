import { outlineTextOf } from "#client/ai/cards/outline_text.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { fairShares } from "#client/runtime/values/shares.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { getFileTextForSourceFile } from "../../plan/source_text/source_text.ts";
import { LONGEST_TEXT } from "./text_exam.ts";

/**
 * What documents and files say, for questions on all of them, and which of them are in it. Where they say too much, each gives its
 * beginning. The person hears which are left out: what is private, and what has no words.
 */
export async function textOfNotes(
  notes: readonly ZibObject[],
): Promise<{ text: string; sourceZibs: ZibObject[]; isCut: boolean }> {
  const texts = await Promise.all(notes.map(textOf));
  const leftOut = notes.filter((_, i) => !texts[i]);
  if (leftOut.length > 0 && leftOut.length < notes.length) {
    const names = leftOut.map(titleOrUntitled).join(", ");
    toast.info(translate("Left out, as private or without text: {{names}}", { names }));
  }
  const written = texts.filter(Boolean);
  if (written.length === 0) throw new Error(translate("No text content found in file"));
  const separator = "\n\n";
  const shares = fairShares(
    written.map(({ length }) => length),
    LONGEST_TEXT - separator.length * written.length,
  );
  return {
    text: written.map((text, i) => text.slice(0, shares[i])).join(separator),
    sourceZibs: notes.filter((_, i) => texts[i]),
    isCut: written.some(({ length }, i) => length > shares[i]!),
  };
}

/** Nothing where a file can't be read. */
async function textOf(note: ZibObject): Promise<string> {
  // Only the graph knows what stands above it.
  await note.getTinyGraphAsync();
  if (isAnyPrivate([note])) return "";
  if (!note.isLearningSourceFile() && !note.isDrawing()) return (await outlineTextOf([note])).trim();
  try {
    return (await getFileTextForSourceFile(note, { htmlMode: "readable", includePageNumbers: false })).trim();
  } catch (error) {
    console.warn("A file gave no text for a quiz", error);
    return "";
  }
}
