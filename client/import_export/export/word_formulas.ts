import { replaceOPMLSpecialCharacters } from "./tree_formatters.ts";

/** An element of MathML, as the typesetter writes it: without comments, and all closed, some within themselves. */
interface MathNode {
  name: string;
  attributes: string;
  children: MathNode[];
  /** Escaped. */
  text: string;
  /** Nothing but a sign: it neither joins what stands beside it, nor holds anything. */
  isLiteral?: boolean;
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

/** Some word processors read a formula as a program, where these would be commands, as would names like "sup". */
const COMMAND = /^(?:[#_|/\\]|&amp;)$/;

function run({ name, attributes, text, isLiteral }: MathNode): string {
  const isName = name === "mi" && /^\p{L}{2}/u.test(text);
  const variant = /mathvariant="([^"]+)"/.exec(attributes)?.[1] ?? (isName ? "normal" : "");
  const literal = isLiteral || isName || COMMAND.test(text) ? "<m:lit/>" : "";
  const look = name === "mtext" ? "<m:nor/>" : literal + (styles[variant] ?? "");
  return element("r", `${look && element("rPr", look)}<m:t xml:space="preserve">${text}</m:t>`);
}

/** The accents that stand directly on a letter, as Word names them. */
const accents: Record<string, string> = {
  "^": "\u0302",
  ˆ: "\u0302",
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

/** The typesetter sets the dots of an "ü" upon an "u". Of an "ï", the letter has no dot. */
const withWholeLetters = (markup: string) =>
  markup.replace(
    /<mover accent="true">(<mtext[^>]*>)(.)<\/mtext><mo>(.)<\/mo><\/mover>/gu,
    (parts, start, letter, sign) =>
      accents[sign] ? `${start}${(letter.replace("ı", "i") + accents[sign]).normalize()}</mtext>` : parts,
  );

const isWord = ({ name, children }: MathNode) => name === "mtext" && children.length === 0;

/** The typesetter takes words apart at each "ü". */
function withWholeWords(nodes: readonly MathNode[]): MathNode[] {
  const whole: MathNode[] = [];
  for (const node of nodes) {
    const last = whole.at(-1);
    if (last && isWord(last) && isWord(node)) whole[whole.length - 1] = { ...last, text: last.text + node.text };
    else whole.push(node);
  }
  return whole;
}

/** Of brackets that grow with what stands between them. */
const FENCE = ' fence="true"';
const asFence = (node: MathNode): MathNode => ({ ...node, attributes: FENCE });

/**
 * Of "(a+b)²" the typesetter raises its closing bracket alone. Some word processors show nothing of half a pair, nor of "[0,1)"
 * whose halves are not alike. Where a bracket has no other half, as in "]0,1]", it is only a sign.
 */
function withWholeBrackets(nodes: readonly MathNode[]): MathNode[] {
  const whole: MathNode[] = [];
  const opened: number[] = [];
  for (const node of nodes) {
    const [base = node, ...scripts] = /^ms(?:up|ub|ubsup)$/.test(node.name) ? node.children : [];
    const sign = base.name === "mo" ? base.text : "";
    if (sign === "(" || sign === "[") opened.push(whole.length);
    const isEnd = sign === ")" || sign === "]";
    const start = isEnd ? opened.pop() : undefined;
    if (start === undefined) whole.push(isEnd ? { ...node, isLiteral: true } : node);
    else if (base === node && !isLarge(node) && PLAIN_PAIR.test(whole[start]!.text + sign)) whole.push(node);
    else {
      const [open, ...inner] = whole.splice(start);
      const pair = { ...node, name: "mrow", children: [asFence(open!), ...inner, asFence(base)] };
      whole.push(base === node ? pair : { ...node, children: [pair, ...scripts] });
    }
  }
  for (const index of opened) whole[index] = { ...whole[index]!, isLiteral: true };
  return whole;
}

const isLarge = ({ attributes }: MathNode) => attributes.includes("minsize");
const PLAIN_PAIR = /^(?:\(\)|\[\])$/;

/** Of all that can be added or compared, "a". */
const signOf = (node?: MathNode) => node && ((node.name === "mo" && !node.isLiteral && node.text) || "a");

/** Some word processors ask for what is missing in "3+" and "=5". "&" begins "<" and ">", which are escaped. */
function withoutOpenEnds(nodes: readonly MathNode[]): MathNode[] {
  return nodes.map((node, i) => {
    const [before = "(", sign = "", after = ")"] = [nodes[i - 1], node, nodes[i + 1]].map(signOf);
    const isOpen = (/^[+=&]/.test(sign) && /^[=&)\]]/.test(after)) || (/^[=&]/.test(sign) && /^[+=&([]/.test(before));
    return isOpen ? { ...node, isLiteral: true } : node;
  });
}

const isTall = ({ name, children }: MathNode): boolean =>
  /^m(?:frac|table|under|over)/.test(name) || children.some(isTall);

/** Signs that the format knows by another letter where they grow. */
const fences: Record<string, string> = { "∣": "|", "&lt;": "⟨", "&gt;": "⟩" };

function row(nodes: readonly MathNode[]): string {
  // Else a box asks for something there.
  if (nodes.length === 0) return run({ name: "mtext", attributes: "", children: [], text: "\u200B" });
  const [open, close] = [nodes[0]!, nodes.at(-1)!].map(({ name, attributes, text }) =>
    nodes.length > 1 && name === "mo" && attributes === FENCE ? (fences[text] ?? text) : "",
  );
  // Some word processors know brackets that are turned outwards only as signs, which don't grow.
  const isTurned = /[)\]]/.test(open) || /[([]/.test(close);
  if ((!open && !close) || (isTurned && !nodes.some(isTall))) {
    return withoutOpenEnds(withWholeBrackets(withWholeWords(nodes)))
      .map(convert)
      .join("");
  }
  const signs = properties("d", { begChr: open, endChr: close });
  return element("d", signs + element("e", row(nodes.slice(open ? 1 : 0, close ? -1 : undefined))));
}

function convert(node: MathNode): string {
  const { name, attributes, children } = node;
  const part = (index: number, as = "e") => element(as, children[index] ? row([children[index]]) : "");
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
      if (children[1]?.text === "⏟") return element("groupChr", part(0));
      return element("limLow", part(0) + part(1, "lim"));
    case "mover": {
      const accent = accents[children[1]?.text ?? ""];
      if (accent) return element("acc", properties("acc", { chr: accent }) + part(0));
      if (children[1]?.text === "⏞") {
        return element("groupChr", properties("groupChr", { chr: "⏞", pos: "top", vertJc: "bot" }) + part(0));
      }
      return element("limUpp", part(0) + part(1, "lim"));
    }
    case "munderover":
      return element("limUpp", element("e", element("limLow", part(0) + part(1, "lim"))) + part(2, "lim"));
    case "mtable": {
      // A row may end early. Some word processors show nothing of such a table.
      const columns = Array.from({ length: Math.max(...children.map((each) => each.children.length)) });
      const rows = children.map((each) =>
        element("mr", columns.map((_, i) => element("e", row(each.children[i]?.children ?? []))).join("")),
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
    ? convert(parseMath(withWholeLetters(markup)))
    : run({ name: "mtext", attributes: "", children: [], text: replaceOPMLSpecialCharacters(source) });
  return `<m:oMath>${content}</m:oMath>`;
}
