import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";
import { renderStaticMarkup } from "../hooks/render_static_markup.ts";
import { SanitizedMarkdownView } from "./sanitized_markdown_view.tsx";

/** Parts that do not run into each other on screen, and not in speech either. */
const END_OF_PART = /<\/(?:p|div|li|pre|t[hd]|h[1-6])>|<br\/>/g;
const signs: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', "#x27": "'" };
/** Markdown leaves these letters alone. */
const placeOf = (index: number) => `\uE000${index}\uE001`;

/** What a voice says of Markdown: the words that one sees, without addresses and the signs of tables. Formulas stay what they are. */
export function spokenTextOf(markdown: string): string {
  const parts = splitTextAndLatex(markdown);
  const isFormula = (index: number) => index % 2 === 1 && parts[index] !== "\\$";
  const text = parts.map((part, i) => (isFormula(i) ? placeOf(i) : part)).join("");
  return renderStaticMarkup(() => <SanitizedMarkdownView>{text}</SanitizedMarkdownView>)
    .replace(END_OF_PART, " ")
    .replace(/<[^>]*>/g, "")
    .replace(/&(#?\w+);/g, (sign, name) => signs[name] ?? sign)
    .replace(/https?:\/\/(?:www\.)?([^\s/?#]+)\S*/g, "$1")
    .replace(/\s+/g, " ")
    .replace(/\uE000(\d+)\uE001/g, (_, index) => inDollars(parts[index]!))
    .trim();
}

const inDollars = (formula: string) =>
  formula.replace(/^\\\(([\s\S]*)\\\)$/, "$$$1$$").replace(/^\\\[([\s\S]*)\\\]$/, "$$$$$1$$$$");
