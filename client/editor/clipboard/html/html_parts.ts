/** How pages and word processors write what HTML has no single element for. */
import { listMarkerPrefix } from "#client/model/rich_text/list_markers.ts";
import type { LatexElement, RichTextItem } from "#client/records/rich_text.ts";
import { codeLanguageOf } from "#client/ui/code/code_languages.ts";
import { formulaElement } from "../../formulas/latex_clozes.ts";
import { isImageAddress } from "../../images/image_element.ts";
import type { LineKind } from "../line_kind.ts";
import { makeImportedImageElement } from "../markdown/images.ts";
import { sourceOfMath } from "./math_source.ts";

/** Also what only screen readers get, and the signs that word processors write before list items. */
export function isHidden(element: HTMLElement): boolean {
  if (element.hasAttribute("hidden") || element.classList.contains("sr-only")) return true;
  if (!element.hasAttribute("style")) return false;
  return (
    element.style?.display === "none" ||
    element.style?.visibility === "hidden" ||
    (isListSign(element) && !isSignOfText(element))
  );
}

/**
 * Pages write questions that unfold their answers, and columns that sort their table, as buttons with no words beside them. Behind a
 * word that unfolds its meaning its sentence goes on.
 */
export function isButtonOfText(element: HTMLElement, name: string): boolean {
  if (name !== "BUTTON") return false;
  const title = element.closest("h1, h2, h3, h4, h5, h6, dt, summary, td, th");
  if (title?.textContent.trim() === element.textContent.trim()) return true;
  const next = element.nextSibling?.nodeType === Node.TEXT_NODE ? (element.nextSibling as Text).data : "";
  return element.closest("p, li, td, th, dd") !== null && /^\s*[\p{Ll}\p{Lo}.,;:!?)]/u.test(next);
}

const numberOfItem = /^\(?\w+[.)]$/;

/** What word processors and slides write before the items of their lists. */
function isListSign(element: Element): boolean {
  const style = element.getAttribute("style") ?? "";
  if (/mso-list:\s*Ignore/i.test(style)) return true;
  // Spreadsheets say the same of whole texts.
  if (!/mso-special-format:[^;]*bullet/i.test(style) || element.closest("td")) return false;
  const sign = element.textContent.trim();
  return /^.$/u.test(sign) || numberOfItem.test(sign);
}

/** Lists show "1.", "a)" and bullets by themselves. "§ 3" and "2.1" are what others refer to, and so is the number of a heading. */
function isSignOfText(element: Element): boolean {
  const sign = element.textContent.trim();
  const isHeading = element.closest("h1, h2, h3, h4, h5, h6") !== null;
  return /\d|\p{L}.|.\p{L}/u.test(sign) && (isHeading || !numberOfItem.test(sign));
}

/** Word processors have a style of its own for the title. */
export function headingLevelOf(element: HTMLElement, name: string): number | undefined {
  const level = /^H([1-6])$/.exec(name)?.[1];
  return level ? Number(level) : element.className === "MsoTitle" ? 1 : undefined;
}

export interface ListItem {
  /** Counted from 1, where the item says it itself and its place in the page does not. */
  depth?: number;
  isNumbered?: boolean;
  /** The number or letter that stands before it, such as "3.", if it says that itself. */
  sign?: string;
  todo?: LineKind["todo"];
}

/** Nothing for an element that is no item of a list. */
export function listItemOf(element: HTMLElement, name: string): ListItem | undefined {
  const style = element.getAttribute("style") ?? "";
  const level = /mso-list:[^;"]*level(\d)/.exec(style)?.[1];
  if (level || /text-indent:\s*-/.test(style)) {
    const sign = [...element.querySelectorAll("span")].find(isListSign)?.textContent.trim();
    const depth = level ? Number(level) : Number.parseFloat(element.style.marginLeft);
    const isNumbered = numberOfItem.test(sign ?? "");
    if (level || sign) return { depth, isNumbered, ...(/^\(?(?:\d+|[a-z]+)[.)]$/i.test(sign ?? "") && { sign }) };
  }
  if (name !== "LI") return undefined;
  const indent = /\bql-indent-(\d)/.exec(element.className)?.[1];
  const { checked = element.getAttribute("aria-checked"), list, ariaLevel } = element.dataset;
  const isDone = checked === "true" || list === "checked" || element.querySelector(":scope > .checkbox-on");
  const isOpen = checked === "false" || list === "unchecked" || element.querySelector(":scope > .checkbox-off");
  return {
    depth: indent ? Number(indent) + 1 : Number(ariaLevel ?? element.getAttribute("aria-level")) || undefined,
    isNumbered: list ? list === "ordered" : undefined,
    todo: isDone ? "done" : isOpen ? "open" : undefined,
  };
}

/** The number of the next item in a list that says its numbers. Others may have empty items, or show none at all. */
export interface ListNumbers {
  next?: number;
  kind: string;
}

/** `isCut`: its first items may not have been selected. */
export function numbersOfList(list: HTMLElement, isCut: boolean): ListNumbers | undefined {
  // Some programs say it only of the items.
  const kind = signKindOf(list.querySelector<HTMLElement>(":scope > li[style*=list-style-type]") ?? list);
  if (list.nodeName !== "OL" || list.hasAttribute("reversed") || !kind) return undefined;
  const start = Number(list.getAttribute("start") ?? 1);
  return isCut || (kind === "1" && start === 1) ? { kind } : { kind, next: start };
}

/** Such as "3." and "c." To be asked for each item, in their order. */
export function signInList(item: HTMLElement, numbers: ListNumbers): string | undefined {
  if (item.hasAttribute("value")) numbers.next = Number(item.getAttribute("value"));
  const number = numbers.next;
  if (number === undefined) return undefined;
  numbers.next = number + 1;
  const kind = item.style?.listStyleType ? signKindOf(item) : numbers.kind;
  if (!kind || number < 0 || item.dataset.list) return undefined;
  if (kind === "1" || number === 0) return `${number}.`;
  const sign = listMarkerPrefix(number, /a/i.test(kind) ? 2 : 3);
  return /[ai]/.test(kind) ? sign.toLowerCase() : sign;
}

const signKinds: Record<string, string> = {
  "lower-alpha": "a",
  "lower-latin": "a",
  "upper-alpha": "A",
  "upper-latin": "A",
  "lower-roman": "i",
  "upper-roman": "I",
};

/** As the attribute `type` names them: 1, a, A, i and I. Nothing for other signs, or none. */
function signKindOf(element: HTMLElement): string | undefined {
  const { listStyleType = "" } = element.style ?? {};
  if (!/^(?:|decimal.*|inherit|initial)$/.test(listStyleType)) return signKinds[listStyleType];
  return /^[ai]$/i.exec(element.getAttribute("type") ?? "")?.[0] ?? "1";
}

/** "7.", "7a.", "a)", "(aa)", "iv.", and the bare numbers beside the paragraphs of a judgment. */
const numberOfTerm = /^(?:\d{1,3}|\(?[a-z]{1,2}\)|\(?(?:\d{1,3}[a-z]?|[a-zA-Z]|[ivx]+|[IVX]+)[.)])$/;

export const isNumberOfTerm = (term: Element): boolean => numberOfTerm.test(term.textContent.trim());

/** Laws write their lists as terms, which are numbers, and what they mean. Among words, "p." and "v." are abbreviations. */
export function hasNumbersAsTerms(list: Element): boolean {
  const terms = [...list.querySelectorAll("dt")].filter((term) => term.closest("dl") === list);
  const firstWords = terms.map((term) => term.textContent.trim().split(/\s/)[0]!);
  return firstWords.every((word) => word === "" || numberOfTerm.test(word));
}

/** Whether its rows hold data. Letters and old pages lay themselves out with tables. */
export function isTableOfData(table: HTMLElement): boolean {
  if (codeCellsIn(table)) return false;
  return table.querySelector("td + td, th + *") !== null && table.querySelector("table, pre, h1, h2, h3, h4") === null;
}

/** Pages lay out a formula and its number with a table, of which a row is one line. */
export const isEquation = (table: HTMLElement): boolean =>
  table.matches(".ltx_eqn_table, [role=presentation]") && table.querySelector("math, .mwe-math-element") !== null;

/** Pages show a typeset formula and keep its source out of sight. */
export function formulaOf(element: HTMLElement, name: string): LatexElement | undefined {
  const isHolder = name === "MATH" || element.matches(formulaHolders);
  if (!isHolder) return undefined;
  const math = name === "MATH" ? element : element.querySelector("math");
  const source =
    element.getAttribute("data-math") ??
    (name === "SCRIPT" ? element.textContent : undefined) ??
    element.querySelector('annotation[encoding="application/x-tex"]')?.textContent ??
    math?.getAttribute("alttext") ??
    element.querySelector("img")?.alt ??
    (math && sourceOfMath(math));
  const isBlock = math?.getAttribute("display") === "block" || element.matches(blockFormulas);
  return source?.trim()
    ? formulaElement(source.trim().replace(/^\{\\(?:display|text)style (.*)\}$/s, "$1"), isBlock)
    : undefined;
}

const formulaHolders =
  '.katex, .katex-display, .mwe-math-element, [data-math], [data-mathml], script[type^="math/tex"]';
const blockFormulas =
  '.katex-display, .math-block, [type*="mode=display"], .mwe-math-element-block, :has(> .mwe-math-fallback-image-display)';

/** Pages that number the rows of a program show it as a table, with nothing but signs of their own before each row. */
function codeCellsIn(table: HTMLElement): HTMLTableCellElement[] | undefined {
  const rows = [...(table as HTMLTableElement).rows].map((row) => [...row.cells]);
  const isCode = (cell: HTMLTableCellElement | undefined) =>
    cell !== undefined &&
    (/\b(?:blob-code|hljs-ln-code)\b/.test(cell.className) ||
      (cell.style.whiteSpace === "pre" && /mono/i.test(cell.style.fontFamily)));
  const areCode = rows.every(
    (cells) => isCode(cells.at(-1)) && cells.slice(0, -1).every(({ textContent }) => textContent.trim() === ""),
  );
  return areCode && rows.length > 1 ? rows.map((cells) => cells.at(-1)!) : undefined;
}

const ROW_OF_CODE = 'div, [style*="display: block"]';

/** Mail programs show what came without formatting in such an element. */
export const isPlainLetter = (element: HTMLElement) => element.matches("pre[wrap]");

/** The rows of a block of code; nothing for an element that is none. */
export function codeOf(element: HTMLElement, name: string): { rows: string[]; language: string } | undefined {
  const table = name === "TABLE" ? element : name === "PRE" ? element.querySelector("table") : null;
  const cells = table ? codeCellsIn(table) : undefined;
  if (cells) {
    const texts = cells.map(({ textContent }) => textContent.replace(/\n$/, ""));
    return { rows: rowsOfCode(texts.join("\n")), language: languageOf(element) };
  }
  const keepsRows = element.style?.whiteSpace === "pre";
  const isCode =
    (name === "PRE" && !isPlainLetter(element)) ||
    (keepsRows && (name === "CODE" || /monospace/.test(element.style.fontFamily)));
  if (!isCode || name === "SPAN") return undefined;
  // Chat programs put the name of its language and buttons above it.
  const [program, ...others] = element.querySelectorAll('code[class*="language-"]');
  const code = program && others.length === 0 ? program : element;
  // Editors give each row an element.
  for (const row of code.querySelectorAll(ROW_OF_CODE)) {
    const isEnded = row.lastChild?.nodeName === "BR" || row.textContent.endsWith("\n");
    if (!isEnded && !row.querySelector(ROW_OF_CODE)) row.append("\n");
  }
  for (const lineBreak of code.querySelectorAll("br")) lineBreak.replaceWith("\n");
  for (const button of code.querySelectorAll("button")) button.remove();
  return { rows: rowsOfCode(code.textContent), language: languageOf(element) };
}

const rowsOfCode = (text: string) => text.replaceAll("\u00A0", " ").trimEnd().split("\n");

function languageOf(element: HTMLElement): string {
  const named = [element, element.querySelector("code"), element.parentElement].map(
    (each) =>
      /\b(?:language|lang|highlight-source)-([\w+#]+)/.exec(each?.className ?? "")?.[1] ?? each?.dataset.language,
  );
  return codeLanguageOf(named.find((name) => name) ?? "") ?? "";
}

/** Nothing for what the eye does not take for an image, and for files that only the other program can read. */
export function imageOf(image: HTMLImageElement): RichTextItem | undefined {
  if (/^\p{Extended_Pictographic}[\p{Emoji}\p{Emoji_Component}]*$/u.test(image.alt)) return image.alt;
  const address = image.getAttribute("src") ?? "";
  const [width, height] = ["width", "height"].map((side) => Number(image.getAttribute(side) || Number.NaN));
  // Pages count their readers with images of one point.
  const isNoImage = width <= 2 || height <= 2 || image.getAttribute("aria-roledescription") === "checkbox";
  if (!isImageAddress(address) || isNoImage) return undefined;
  return makeImportedImageElement(image.alt, address, width ? `${width}x${height}` : "");
}
