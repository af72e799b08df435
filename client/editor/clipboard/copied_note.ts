import { escapeHTML } from "#client/model/rich_text/html.ts";
import { isDocumentId } from "#client/storage/ids/document_id.ts";
import type { LinePaste } from "../line/line_inputs.ts";

/** Carries the id of a copied note, behind the sign of a reference to it. */
export const COPIED_NOTE = "application/zib-id";

/** A caret without a selection copies its line: pasted elsewhere, it becomes a reference. */
export function copyNote(zibId: string, text: string, data: DataTransfer): void {
  data.setData(COPIED_NOTE, `[[.${zibId}`);
  data.setData("text/plain", text);
  data.setData("text/html", `<a href="kessaro://open/${zibId}">${escapeHTML(text)}</a>`);
}

/** The note that was copied to be referred to. `alsoTags`: or to be a tag. */
export function copiedZibId(
  { entries, text }: Pick<LinePaste, "entries" | "text">,
  { alsoTags = false } = {},
): string | undefined {
  const copied = (entries[COPIED_NOTE] ?? "").trim();
  if (copied.startsWith("[[.")) return idIn(copied, 3);
  const words = text.trim();
  return alsoTags && words.startsWith("##") ? idIn(words, 2) : undefined;
}

/** The note that was copied to be shown in a portal. */
export function copiedPortalId({ text }: Pick<LinePaste, "text">): string | undefined {
  const words = text.trim();
  return words.startsWith("((") ? idIn(words, 2) : undefined;
}

function idIn(text: string, from: number): string | undefined {
  const id = text.slice(from);
  return isDocumentId(id) ? id : undefined;
}
