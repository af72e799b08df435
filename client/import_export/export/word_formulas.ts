import { replaceOPMLSpecialCharacters } from "./tree_formatters.ts";

/** An element of MathML, as the typesetter writes it: without comments, and all closed, some within themselves. */
interface MathNode {
  name: string;
  attributes: string;
  children: MathNode[];
  /** Escaped. */
  text: string;
}

function parseMath(markup: string): MathNode {
  const root: MathNode = { name: "", attributes: "", children: [], text: "" };
  const open = [root];
  for (const [, end, name, attributes, text] of markup.matchAll(/<(\/?)(\w+)([^>]*)>([^<]*)/g)) {
    if (end) open.pop();
    else {
      const node = { name: name!, attributes: attributes!, children: [], text: text! };
      open.at(-1)!.children.push(node);
      if (!attributes!.endsWith("/")) open.push(node);
    }
  }
  return root;
}

const element = (name: string, content: string) => `<m:${name}>${content}</m:${name}>`;
const properties = (name: string, values: Record<string, string>) =>
  element(
    `${name}Pr`,
    Object.entries(values)
      .map(([key, value]) => `<m:${key} m:val="${value}"/>`)
      .join(""),
  );

const styles: Record<string, string> = {
  normal: '<m:sty m:val="p"/>',
  bold: '<m:sty m:val="b"/>',
  "bold-italic": '<m:sty m:val="bi"/>',
  "double-struck": '<m:scr m:val="double-struck"/><m:sty m:val="p"/>',
  script: '<m:scr m:val="script"/>',
  fraktur: '<m:scr m:val="fraktur"/>',
  "sans-serif": '<m:scr m:val="sans-serif"/><m:sty m:val="p"/>',
  monospace: '<m:scr m:val="monospace"/><m:sty m:val="p"/>',
};

function run({ name, attributes, text }: MathNode): string {
  const isName = name === "mi" && /^\p{L}{2}/u.test(text);
  const variant = /mathvariant="([^"]+)"/.exec(attributes)?.[1] ?? (isName ? "normal" : "");
  const look = name === "mtext" ? "<m:nor/>" : (styles[variant] ?? "");
  return element("r", `${look && element("rPr", look)}<m:t xml:space="preserve">${text}</m:t>`);
}

/** The accents that stand directly on a letter, as Word names them. */
const accents: Record<string, string> = {
  "^": "\u0302",
  "~": "\u0303",
  "˜": "\u0303",
  "˙": "\u0307",
  "¨": "\u0308",
  ˉ: "\u0304",
  "‾": "\u0305",
  "→": "\u20D7",
  "⃗": "\u20D7",
  ˇ: "\u030C",
  "˘": "\u0306",
  "´": "\u0301",
  ˊ: "\u0301",
  "`": "\u0300",
  ˋ: "\u0300",
  "˚": "\u030A",
  "˝": "\u030B",
  "¸": "\u0327",
};

/** The typesetter takes words apart at each "ü", and sets the dots upon an "u". Of an "ï", the letter has no dot. */
const withWholeWords = (markup: string) =>
  markup
    .replace(/<mover accent="true">(<mtext[^>]*>)(.)<\/mtext><mo>(.)<\/mo><\/mover>/gu, (parts, start, letter, sign) =>
      accents[sign] ? `${start}${(letter.replace("ı", "i") + accents[sign]).normalize()}</mtext>` : parts,
    )
    .replaceAll("</mtext><mtext>", "");

const isFence = ({ name, attributes }: MathNode) => name === "mo" && attributes.includes('fence="true"');

/** Of "(a+b)²" the typesetter raises on its closing bracket alone. Some word processors show nothing of half a pair. */
function withWholeBrackets(nodes: readonly MathNode[]): MathNode[] {
  const whole: MathNode[] = [];
  const opened: number[] = [];
  for (const node of nodes) {
    const [base = node, ...scripts] = /^ms(?:up|ub|ubsup)$/.test(node.name) ? node.children : [];
    const sign = base.name === "mo" ? base.text : "";
    if (sign === "(" || sign === "[") opened.push(whole.length);
    const start = sign === ")" || sign === "]" ? opened.pop() : undefined;
    if (start === undefined || base === node) whole.push(node);
    else {
      const [open, ...inner] = whole.splice(start);
      const pair = [asFence(open!), ...inner, asFence(base)];
      whole.push({ ...node, children: [{ ...node, name: "mrow", children: pair }, ...scripts] });
    }
  }
  return whole;
}

const asFence = (node: MathNode): MathNode => ({ ...node, attributes: ' fence="true"' });

/** Brackets grow with what stands between them. */
function row(given: readonly MathNode[]): string {
  const nodes = withWholeBrackets(given);
  const [first, ...rest] = nodes;
  const last = rest.at(-1);
  // Else a box asks for something there.
  if (!first) return run({ name: "mtext", attributes: "", children: [], text: "\u200B" });
  if (!last || !isFence(first) || !isFence(last)) return nodes.map(convert).join("");
  const signs = properties("d", { begChr: first.text, endChr: last.text });
  return element("d", signs + element("e", row(rest.slice(0, -1))));
}

function convert(node: MathNode): string {
  const { name, attributes, children } = node;
  const part = (index: number, as = "e") => element(as, children[index] ? convert(children[index]) : "");
  switch (name) {
    case "mi":
    case "mn":
    case "mo":
    case "mtext":
      return children.length > 0 ? row(children) : run(node);
    case "annotation":
      return "";
    case "mspace":
      return run({ ...node, name: "mtext", text: " " });
    case "mfrac": {
      const look = /linethickness="0/.test(attributes) ? properties("f", { type: "noBar" }) : "";
      return element("f", look + part(0, "num") + part(1, "den"));
    }
    case "msqrt":
      return element("rad", `${properties("rad", { degHide: "1" })}<m:deg/>${element("e", row(children))}`);
    case "mroot":
      return element("rad", part(1, "deg") + part(0));
    case "msup":
      return element("sSup", part(0) + part(1, "sup"));
    case "msub":
      return element("sSub", part(0) + part(1, "sub"));
    case "msubsup":
      return element("sSubSup", part(0) + part(1, "sub") + part(2, "sup"));
    case "munder":
      return element("limLow", part(0) + part(1, "lim"));
    case "mover": {
      const accent = accents[children[1]?.text ?? ""];
      if (accent) return element("acc", properties("acc", { chr: accent }) + part(0));
      return element("limUpp", part(0) + part(1, "lim"));
    }
    case "munderover":
      return element("limUpp", element("e", element("limLow", part(0) + part(1, "lim"))) + part(2, "lim"));
    case "mtable": {
      const rows = children.map((each) =>
        element("mr", each.children.map((cell) => element("e", row(cell.children))).join("")),
      );
      return element("m", rows.join(""));
    }
    default:
      return row(children);
  }
}

/** Word has a form of its own for formulas. Without `markup`, which is MathML, the source stands there as it is. */
export function wordFormula(source: string, markup: string | undefined): string {
  const content = markup
    ? convert(parseMath(withWholeWords(markup)))
    : run({ name: "mtext", attributes: "", children: [], text: replaceOPMLSpecialCharacters(source) });
  return `<m:oMath>${content}</m:oMath>`;
}
