import { translate } from "#client/runtime/translate.ts";
import { decodeText } from "#client/runtime/values/decode_text.ts";
import { courseTools } from "../needs.ts";

const LARGEST_SYLLABUS = 50 * 2 ** 20;
/** A schedule stands in the first pages. */
const MOST_SYLLABUS_PAGES = 60;

export const isPdfFile = ({ name, type }: File): boolean => type === "application/pdf" || /\.pdf$/i.test(name);
const isHtmlFile = ({ name, type }: File): boolean => type === "text/html" || /\.html?$/i.test(name);

/** What a person reads in the file. Empty for one without text. */
export async function readSyllabusFileText(file: File, mostPages = MOST_SYLLABUS_PAGES): Promise<string> {
  refuseTooLarge(file);
  if (isPdfFile(file)) return normalizeText((await courseTools().readPdfPages(file, mostPages)).join("\n\n"));
  const text = decodeText(new Uint8Array(await file.arrayBuffer()));
  // No text has such a character: it is a file of another kind, whatever its name says.
  if (text.includes("\0")) return "";
  return normalizeText(isHtmlFile(file) ? textOfHtml(text) : text);
}

export function refuseTooLarge(file: File): void {
  if (file.size > LARGEST_SYLLABUS) {
    throw new Error(translate("This syllabus file is too large. Choose a file under 50 MB."));
  }
}

export function normalizeText(text: string): string {
  return text
    .replace(/\r\n?/g, "\n")
    .replaceAll("\u00a0", " ")
    .replace(/[ \t]+\n/g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

const unseen = "script, style, template, noscript";
const blocks =
  "address, article, aside, blockquote, caption, dd, div, dl, dt, figcaption, figure, footer, form, h1, h2, h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, table, tr, ul";

/** With its lines and cells apart: "Week 1 | 2 Sep" must not become "Week 12 Sep". */
function textOfHtml(html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const element of body.querySelectorAll(unseen)) element.remove();
  for (const cell of body.querySelectorAll("td, th")) cell.append("\t");
  for (const element of body.querySelectorAll(blocks)) element.after("\n");
  for (const element of body.querySelectorAll("br")) element.replaceWith("\n");
  return body.textContent;
}
