import katex from "katex";
import "katex/dist/katex.min.css";

let hasChemistry = false;

/** Answers the formula as HTML, or why it cannot be read. Nothing in a formula makes a link or loads anything. */
export async function typeset(source: string, block: boolean): Promise<{ html: string } | { problem: string }> {
  if (!hasChemistry && /\\(ce|pu)\b/.test(source)) {
    await import("katex/contrib/mhchem");
    hasChemistry = true;
  }
  try {
    // A formula can define macros, which are for it alone.
    return { html: katex.renderToString(source, { displayMode: block, macros: {}, strict: "ignore" }) };
  } catch (error) {
    if (error instanceof katex.ParseError) return { problem: error.message.replace(/^KaTeX parse error: /, "") };
    throw error;
  }
}
