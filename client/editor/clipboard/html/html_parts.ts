/** How pages and word processors write what HTML has no single element for. */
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
  return element.style?.display === "none" || element.style?.visibility === "hidden" || isListSign(element);
}

/** Pages write questions that unfold their answers, and columns that sort their table, as buttons with no words beside them. */
export function isFoldingTitle(element: HTMLElement, name: string): boolean {
  const title = name === "BUTTON" ? element.closest("h1, h2, h3, h4, h5, h6, dt, summary, td, th") : null;
  return title !== null && title.textContent.trim() === element.textContent.trim();
}

function isListSign(element: Element): boolean {
  return /mso-list:\s*Ignore/i.test(element.getAttribute("style") ?? "");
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
  todo?: LineKind["todo"];
}

/** Nothing for an element that is no item of a list. */
export function listItemOf(element: HTMLElement, name: string): ListItem | undefined {
  const levelOfParagraph = /mso-list:[^;"]*level(\d)/.exec(element.getAttribute("style") ?? "")?.[1];
  if (levelOfParagraph) {
    const sign = [...element.querySelectorAll("span")].find(isListSign)?.textContent.trim() ?? "";
    return { depth: Number(levelOfParagraph), isNumbered: /^\(?\w+(\.\w+)*[.)]$/.test(sign) };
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

/** Whether its rows hold data. Letters and old pages lay themselves out with tables. */
export function isTableOfData(table: HTMLElement): boolean {
  if (codeCellsIn(table)) return false;
  return table.querySelector("td + td, th + *") !== null && table.querySelector("table, pre, h1, h2, h3, h4") === null;
}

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

const formulaHolders = '.katex, .katex-display, .mwe-math-element, [data-math], script[type^="math/tex"]';
const blockFormulas = '.katex-display, .math-block, [type*="mode=display"]';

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

/** The rows of a block of code; nothing for an element that is none. */
export function codeOf(element: HTMLElement, name: string): { rows: string[]; language: string } | undefined {
  const table = name === "TABLE" ? element : name === "PRE" ? element.querySelector("table") : null;
  const cells = table ? codeCellsIn(table) : undefined;
  if (cells) {
    const texts = cells.map(({ textContent }) => textContent.replace(/\n$/, ""));
    return { rows: rowsOfCode(texts.join("\n")), language: languageOf(element) };
  }
  const keepsRows = element.style?.whiteSpace === "pre";
  const isCode = name === "PRE" || (keepsRows && (name === "CODE" || /monospace/.test(element.style.fontFamily)));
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
