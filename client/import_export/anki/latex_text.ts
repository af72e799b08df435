/** What begins a formula or ends a line, as LaTeX has it. A formula is taken whole: what is in it stays. */
const formulaOrBreak = new RegExp(
  [
    String.raw`\\begin\{(displaymath|equation\*?|math)\}(?<plain>.*?)\\end\{\1\}`,
    String.raw`\\begin\{eqnarray(\*?)\}(?<equations>.*?)\\end\{eqnarray\3\}`,
    String.raw`(?<aligned>\\begin\{((?:align|gather)\*?)\}.*?\\end\{\6\})`,
    String.raw`\$\$(?<block>.+?)\$\$`,
    String.raw`\$(?<inline>(?:\\.|[^$\\])+)\$`,
    String.raw`\\\[.*?\\\]`,
    String.raw`\\\(.*?\\\)`,
    String.raw`(?<end>\\\\(?:\s*\[[^\]]*\])?)`,
    // An escaped sign begins nothing.
    String.raw`\\[$%&#_{}]`,
  ].join("|"),
  "gs",
);

/** A text in LaTeX with its formulas between the signs that other fields have, and its lines as a page has them. */
export function withLatexFormulas(field: string): string {
  return field.replace(formulaOrBreak, (found, ...rest) => {
    const { aligned, block, end, equations, inline, plain } = rest.at(-1) as Record<string, string | undefined>;
    if (end) return "<br>";
    if (inline) return `\\(${inline}\\)`;
    const shown = equations ? `\\begin{array}{rcl}${equations}\\end{array}` : (plain ?? aligned ?? block);
    return shown ? `\\[${shown}\\]` : found;
  });
}

const marks: Readonly<Record<string, string>> = {
  ...{ textbf: "b", bf: "b", bfseries: "b", underline: "u", uline: "u" },
  ...{ textit: "i", textsl: "i", emph: "i", em: "i", it: "i", itshape: "i" },
};
const words: Readonly<Record<string, string>> = {
  dots: "…",
  ldots: "…",
  newline: "<br>",
  par: "<br>",
  ss: "ß",
  quad: " ",
};
const accents: Readonly<Record<string, string>> = { '"': "\u0308", "'": "\u0301", "`": "\u0300", "^": "\u0302" };
/** They show their argument as it is, or change only how the page looks. */
const plainCommand = /^(text\w*|mbox|(sub)*section|paragraph|footnote|url)$/;
const layoutCommand =
  /^(noindent|centering|hfill|hline|(small|med|big)skip|(new|clear)page|tiny|scriptsize|footnotesize|small|normalsize|large|huge)$/i;
const layoutWithSize = /\\(?:[hv]space|label|color|setlength)\*?\{[^{}]*\}/g;

/** The words between the formulas, whose signs become those of a page. What is unknown here can only be a piece of a formula. */
export function latexAsPage(html: string): string {
  const formulas: string[] = [];
  const keep = (formula: string) => `\uFDD6${formulas.push(formula) - 1}\uFDD7`;
  let page = html
    .replace(/\\\(.*?\\\)|\\\[.*?\\\]/gs, keep)
    .replace(/\\([%$#_&{}])/g, (_, sign: string) => (/[{}]/.test(sign) ? keep(sign) : sign))
    .replace(/\\(["'`^])\{?([a-z])\}?/gi, (_, accent: string, letter: string) => (letter + accents[accent]).normalize())
    .replace(/\\begin\{[^}]*\}(\s*\[[^\]]*\])?|\\end\{[^}]*\}/g, "")
    .replace(layoutWithSize, "")
    .replace(/\\item\b\s*(?:\[([^\]]*)\])?\s*/g, (_, label = "") => `<br>${label && `${label} `}`);
  const marked = (name: string, text: string) => `<${marks[name]}>${text}</${marks[name]}>`;
  // From the innermost one.
  for (let before = ""; before !== page; ) {
    before = page;
    page = page
      .replace(/\\([a-z]+)\*?\{([^{}]*)\}/gi, (all, name: string, text: string) =>
        marks[name] ? marked(name, text) : plainCommand.test(name) ? text : all,
      )
      .replace(/\{\s*\\([a-z]+)\s+([^{}]*)\}/gi, (all, name: string, text: string) =>
        marks[name] ? marked(name, text) : all,
      )
      .replace(/(?<![\w}*])\{([^{}\\]*)\}/g, "$1");
  }
  return page
    .replace(/\\([a-z]+)((?:\{[^{}]*\})*)( ?)/gi, (_, name: string, values: string, blank: string) =>
      layoutCommand.test(name) ? "" : (words[name] ?? keep(`\\(\\${name}${values}\\)`)) + blank,
    )
    .replace(/\\(?=[ !,/:;-])/g, "")
    .replace(/\uFDD6(\d+)\uFDD7/g, (_, number: string) => formulas[Number(number)]!);
}
