import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";

const CODE = /(```[\s\S]*?(?:```|$)|`[^`\n]+`)/;

/**
 * Writes the signs of a question so that Markdown shows them. "2*3*4" is a product there, "[0, 1, 2]" a list of numbers and no
 * formula, and an exhibit that was never saved is nothing.
 */
export function withLiteralSigns(markdown: string): string {
  const text = markdown.replace(/!\[[^\]]*\]\(learn-pdf-image:\d+\)/g, "");
  return outside(text, CODE, (piece) =>
    splitTextAndLatex(piece.replace(/^([^\S\n]*)\[(.+)\]([^\S\n]*)$/gm, "$1&#91;$2&#93;$3"))
      .map((part, n) => (n % 2 === 1 ? part : part.replace(/(?<=[\p{L}\p{N})])\*(?=[\p{L}\p{N}(])/gu, "&#42;")))
      .join(""),
  );
}

const outside = (text: string, pattern: RegExp, change: (piece: string) => string): string =>
  text
    .split(pattern)
    .map((piece, n) => (n % 2 === 0 ? change(piece) : piece))
    .join("");
