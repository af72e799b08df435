import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";
import { escapeHTML } from "#client/model/rich_text/html.ts";
import { renderStaticMarkup } from "../hooks/render_static_markup.ts";
import { SanitizedMarkdownView } from "./sanitized_markdown_view.tsx";

/** Parts that do not run into each other on screen, and not in a text either. */
const END_OF_PART = /<\/(?:p|div|li|pre|t[hd]|h[1-6])>|<br\/>/g;
const signs: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', "#x27": "'" };
/** Markdown leaves these letters alone. */
const placeOf = (index: number) => `\uE000${index}\uE001`;

/** Formulas stay what they are. */
function markupOf(markdown: string, isInline: boolean, write: (formula: string) => string): string {
  const parts = splitTextAndLatex(markdown);
  const isFormula = (index: number) => index % 2 === 1 && parts[index] !== "\\$";
  const text = parts.map((part, i) => (isFormula(i) ? placeOf(i) : part)).join("");
  const options = { forceInline: isInline };
  return renderStaticMarkup(() => <SanitizedMarkdownView options={options}>{text}</SanitizedMarkdownView>).replace(
    /\uE000(\d+)\uE001/g,
    (_, index) => write(parts[index]!),
  );
}

/** A line of Markdown as HTML for the clipboard. */
export const inlineMarkupOf = (markdown: string): string =>
  markupOf(markdown, true, escapeHTML).replace(/^<span class="markdown">(.*)<\/span>$/s, "$1");

/** The words that one sees of Markdown, without its signs. */
export const plainTextOf = (markdown: string, isInline = false): string =>
  markupOf(markdown, isInline, (formula) => escapeHTML(inDollars(formula)))
    .replace(END_OF_PART, " ")
    .replace(/<[^>]*>/g, "")
    .replace(/&(#?\w+);/g, (sign, name) => signs[name] ?? sign)
    .replace(/\s+/g, " ")
    .trim();

/** What a voice says of it: addresses are for the eye only. */
export const spokenTextOf = (markdown: string): string =>
  plainTextOf(markdown).replace(/https?:\/\/(?:www\.)?([^\s/?#]+)\S*/g, "$1");

const inDollars = (formula: string) =>
  formula.replace(/^\\\(([\s\S]*)\\\)$/, "$$$1$$").replace(/^\\\[([\s\S]*)\\\]$/, "$$$$$1$$$$");
