import katex from "katex";
import "katex/dist/katex.min.css";

/** In em. A formula from anywhere could cover the page with one rule. */
const LARGEST_SIZE = 100;

/** Answers the formula as HTML, or why it cannot be read. Nothing in a formula makes a link or loads anything. */
export function typeset(source: string, block: boolean): { html: string } | { problem: string } {
  try {
    // A formula can define macros, which are for it alone.
    const options = { displayMode: block, macros: {}, strict: "ignore", maxSize: LARGEST_SIZE } as const;
    return { html: katex.renderToString(source, options) };
  } catch (error) {
    // Also one that is nested too deeply for the stack.
    return { problem: error instanceof katex.ParseError ? error.rawMessage : String(error) };
  }
}
