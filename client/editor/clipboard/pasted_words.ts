import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { LinePaste } from "../line/line_inputs.ts";
import { type CopiedLine, wordsOfOwnLines } from "./copied_lines.ts";
import { copiedNoteId } from "./copied_note.ts";

type Paste = Pick<LinePaste, "entries" | "html" | "text">;

/** For who holds words alone: of a copied note its text, and of lines their words without the signs before them. */
export async function wordsOfPaste(paste: Paste, knowledgeBaseId: string): Promise<string> {
  const noteId = copiedNoteId(paste);
  const note = noteId && (await getZibCollection(knowledgeBaseId).findOneAsync(noteId));
  if (note) return note.getKeyAsString();
  return withoutListSigns(paste);
}

export function withoutListSigns({ html, text }: Paste): string {
  const lines = wordsOfOwnLines(text, html);
  return lines ? rowsOf(lines).join("\n") : text;
}

function rowsOf(lines: readonly CopiedLine[], indent = ""): string[] {
  return lines.flatMap(({ key, children }) => [`${indent}${key.join("")}`, ...rowsOf(children, `${indent}  `)]);
}
