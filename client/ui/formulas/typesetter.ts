import katex from "katex";
import "katex/dist/katex.min.css";
import "./typesetter.css";
import { translate } from "#client/runtime/translate.ts";

/** In em. A formula from anywhere could cover the page with one rule. */
const LARGEST_SIZE = 100;

/** Answers the formula as HTML, or why it cannot be read. Nothing in a formula makes a link or loads anything. */
export function typeset(source: string, block: boolean): { html: string } | { problem: string } {
  try {
    // A formula can define macros, which are for it alone.
    const options = { displayMode: block, macros: {}, strict: "ignore", maxSize: LARGEST_SIZE } as const;
    const limits = limitsFor(source);
    return { html: katex.renderToString(source, { ...options, ...limits }) };
  } catch (error) {
    // Also one that is nested too deeply for the stack.
    return { problem: error instanceof katex.ParseError ? inPlainWords(error.rawMessage) : String(error) };
  }
}

const DEFINITION = /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)(?![a-zA-Z])/;
/** Letters that own commands of a formula may stand for, all together. */
const MOST_WRITTEN = 30_000;
const MOST_EXPANSIONS = 1000;

/** A few letters could stand for millions, and the window would stand still. */
function limitsFor(source: string): { maxExpand?: number } {
  if (!DEFINITION.test(source)) return {};
  let [longest, begin, depth] = [1, 0, 0];
  for (const { 0: sign, index } of source.matchAll(/\\.|[{}]/gs)) {
    if (sign === "{" && depth++ === 0) begin = index;
    if (sign === "}" && depth > 0 && --depth === 0) longest = Math.max(longest, index - begin);
  }
  return { maxExpand: Math.min(MOST_EXPANSIONS, Math.ceil(MOST_WRITTEN / longest)) };
}

/** Behind "sin" and "max" stands a sign that nobody sees. A fraction would take it for what is below the bar. */
const withWholeNames = (markup: string) => markup.replace(/<mi[^>]*>[^<]*<\/mi><mo>\u2061<\/mo>/g, "<mrow>$&</mrow>");

/** The formula as other programs read it. Nothing where it cannot be read. */
export function mathMarkup(source: string, block: boolean): string | undefined {
  try {
    const options = { displayMode: block, macros: {}, strict: "ignore", output: "mathml" } as const;
    const markup = katex.renderToString(source, { ...options, ...limitsFor(source) });
    return withWholeNames(/<math.*<\/math>/s.exec(markup)?.[0] ?? "") || undefined;
  } catch {
    return undefined;
  }
}

const missing = (sign: string) => translate("“{{sign}}” is missing.", { sign });

/** The library speaks of its parser. What is rare stays as it says it. */
const plainWords: readonly [RegExp, (sign: string) => string][] = [
  [/^Unexpected end of input.* expected '(.+)'$/, missing],
  [/^Expected '(.+)', got 'EOF'$/, missing],
  [/^Expected 'EOF', got '(.+)'$/, (sign) => translate("“{{sign}}” cannot stand here.", { sign })],
  [/^Expected group .* '(.+)'$/, (sign) => translate("Something is missing after “{{sign}}”.", { sign })],
  [/^Undefined control sequence: (.+)$/, (name) => translate("There is no command “{{name}}”.", { name })],
];

function inPlainWords(problem: string): string {
  for (const [pattern, say] of plainWords) {
    const found = pattern.exec(problem);
    if (found) return say(found[1]);
  }
  return problem;
}
