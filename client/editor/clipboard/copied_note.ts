import { escapeHTML } from "#client/model/rich_text/html.ts";
import { isDocumentId } from "#client/storage/ids/document_id.ts";
import type { LinePaste } from "../line/line_inputs.ts";
import { linkToNote, noteOfLink } from "../references/note_links.ts";

/** Carries the id of a copied note, behind the sign of a reference to it. */
const COPIED_NOTE = "application/zib-id";

/** The note that was copied just now. Until the next key, the line that is clicked says how to paste it. */
export const waitingNote: { zibId?: string } = {};

/** A caret without a selection copies its line: pasted elsewhere, it becomes a reference. */
export function copyZib(zibId: string, text: string, data: DataTransfer): void {
  waitingNote.zibId = zibId;
  data.setData(COPIED_NOTE, `[[.${zibId}`);
  data.setData("text/plain", text);
  data.setData("text/html", noteAsHtml(zibId, text));
}

/** For other programs, the name of a note that leads to it. */
export function noteAsHtml(zibId: string, text: string): string {
  return `<a href="${linkToNote(zibId)}" target="_blank">${escapeHTML(text)}</a>`;
}

/** The note that was copied to be referred to. */
export function copiedZibId({ entries, text, html }: Pick<LinePaste, "entries" | "text" | "html">): string | undefined {
  const link = soleLinkIn(html);
  // Only its link says in which knowledge base the note is.
  return link ? noteOfLink(link) : (idBehind("[[.", entries[COPIED_NOTE]) ?? noteOfLink(text));
}

/** The note that was copied to be shown in a portal. */
export function copiedPortalId({ text }: Pick<LinePaste, "text">): string | undefined {
  return idBehind("((", text);
}

/** The note that was copied to be referred to by a pin. */
export function copiedPinId({ text }: Pick<LinePaste, "text">): string | undefined {
  return idBehind("[[*", text);
}

/** The note that was copied to be referred to together with what its back says. */
export function copiedWithContentId({ text }: Pick<LinePaste, "text">): string | undefined {
  return idBehind("[[!", text);
}

/** The note that was copied to be a tag. */
export function copiedTagId({ text }: Pick<LinePaste, "text">): string | undefined {
  return idBehind("##", text);
}

/** The note that was copied, for whatever it was to become. */
export function copiedNoteId(paste: Pick<LinePaste, "entries" | "text" | "html">): string | undefined {
  const copied = ["((", "##", "[[*", "[[!"].map((sign) => idBehind(sign, paste.text)).find(Boolean);
  return copied ?? copiedZibId(paste);
}

function idBehind(sign: string, text = ""): string | undefined {
  const copied = text.trim();
  const id = copied.slice(sign.length);
  return copied.startsWith(sign) && isDocumentId(id) ? id : undefined;
}

/** The address, if there is nothing but one link. What a program has written there comes as a whole page. */
function soleLinkIn(page: string): string {
  const html = /<body[^>]*>([\s\S]*)<\/body>/i.exec(page)?.[1] ?? page;
  const [, address = ""] =
    /^(?:<meta[^>]*>)?\s*<a [^>]*?href="(kessaro:[^"]*)"[^>]*>(?:[^<]|<br>)*<\/a>\s*$/.exec(html) ?? [];
  return address;
}
