/** Pages keep the source of a formula beside its MathML, but browsers copy the MathML alone. This writes a source for it. */
export function sourceOfMath(element: Element): string {
  const parts = [...element.children];
  const sources = parts.map(sourceOfMath);
  const [first = "", second = "", third = ""] = sources;
  switch (element.localName) {
    case "mi":
      return sourceOfName(signsOf(element), element.getAttribute("mathvariant") ?? "");
    case "mn":
      return signsOf(element);
    // Some pages write the names of functions with limits as signs, such as "lim" and "lim sup".
    case "mo":
      return signsOf(element).replace(/^[a-z\s]{2,}$/i, (name) => sourceOfName(name.replace(/\s/g, ""), ""));
    case "mtext":
      return element.textContent.trim() ? `\\text{${signsOf(element, element.textContent)}}` : "\\ ";
    case "mphantom":
      return "";
    case "mspace":
      return Number.parseFloat(element.getAttribute("width") ?? "") >= 1 ? "\\quad " : "\\,";
    case "semantics":
      return first;
    case "mfrac":
      return element.getAttribute("linethickness")?.startsWith("0")
        ? `{${first} \\atop ${second}}`
        : `\\frac{${first}}{${second}}`;
    case "msqrt":
      return `\\sqrt{${joined(sources)}}`;
    case "mroot":
      return `\\sqrt[${second}]{${first}}`;
    case "msub":
      return `${asBase(first)}_${asScript(second)}`;
    case "msup":
      return `${asBase(first)}^${asScript(second)}`;
    case "msubsup":
    case "munderover":
      return `${asBase(first)}_${asScript(second)}^${asScript(third)}`;
    case "munder":
    case "mover":
      return withSignOver(first, second, element.localName === "munder");
    case "mtr":
    case "mlabeledtr":
      return sources.join(" & ");
    case "mtable":
      return `\\begin{matrix} ${sources.join(" \\\\ ")} \\end{matrix}`;
    default:
      return withFences(parts, sources);
  }
}

const commandsBySign: Readonly<Record<string, string>> = {
  "{": "\\{",
  "}": "\\}",
  "\\": "\\backslash ",
  "\u2032": "\\prime ",
  "\u2212": "-",
  "\u2223": "|",
  "\u2225": "\\|",
};

/** Without what only programs read, such as the sign for "applied to". */
function signsOf(element: Element, text = element.textContent.trim()): string {
  const seen = text.normalize("NFC").replace(/[\u2061-\u2064]/g, "");
  return seen.replace(/[{}\\\u2032\u2212\u2223\u2225]|[%#&$_]/g, (sign) => commandsBySign[sign] ?? `\\${sign}`);
}

const functions = new Set(
  "arccos arcsin arctan arg cos cosh cot coth csc deg det dim exp gcd hom inf ker lg lim liminf limsup ln log max min Pr sec sin sinh sup tan tanh".split(
    " ",
  ),
);
const alphabets: Readonly<Record<string, string>> = {
  bold: "mathbf",
  "double-struck": "mathbb",
  fraktur: "mathfrak",
  script: "mathcal",
};

function sourceOfName(name: string, variant: string): string {
  if (functions.has(name)) return `\\${name}`;
  if (alphabets[variant]) return `\\${alphabets[variant]}{${name}}`;
  if (/^[a-z]{2,}$/i.test(name)) return `\\operatorname{${name}}`;
  return variant === "normal" && /^[a-z]$/i.test(name) ? `\\mathrm{${name}}` : name;
}

const accents: Readonly<Record<string, string>> = {
  "^": "hat",
  "~": "tilde",
  "\u02C9": "bar",
  "\u00AF": "bar",
  "\u203E": "overline",
  "\u20D7": "vec",
  "\u2192": "overrightarrow",
  "\u02D9": "dot",
  "\u00A8": "ddot",
  "\u23DE": "overbrace",
  "\u23DF": "underbrace",
};

function withSignOver(base: string, sign: string, isUnder: boolean): string {
  if (accents[sign] && base !== sign) return `\\${accents[sign]}{${base}}`;
  // What belongs to a function or a sum stands where that wants it.
  if (/^(\\[a-z]+|[\u2200-\u22FF])$/i.test(base) || /^\\(over|under)brace/.test(base)) {
    return `${base}${isUnder ? "_" : "^"}${asScript(sign)}`;
  }
  return `\\${isUnder ? "underset" : "overset"}{${sign}}{${base}}`;
}

/** Brackets that grow with what they hold are written as a pair, of which one may be missing. */
function withFences(parts: readonly Element[], sources: readonly string[]): string {
  // Around a table they grow without being told to.
  const holdsTable = parts.length < 4 && parts.some(({ localName }) => localName === "mtable");
  const isFence = (part: Element | undefined, place: string) =>
    part?.localName === "mo" &&
    (part.getAttribute("fence") === "true" ||
      part.getAttribute("data-mjx-texclass") === place ||
      (holdsTable && /^[()[\]{}|]$/.test(part.textContent.trim())));
  const hasOpening = isFence(parts[0], "OPEN");
  const hasClosing = parts.length > 1 && isFence(parts.at(-1), "CLOSE");
  if (!hasOpening && !hasClosing) return joined(sources);
  const inner = joined(sources.slice(hasOpening ? 1 : 0, hasClosing ? -1 : undefined));
  const [opening, closing] = [hasOpening && signsOf(parts[0]), hasClosing && signsOf(parts.at(-1)!)];
  return `\\left${opening || "."} ${inner} \\right${closing || "."}`;
}

/** A command ends where something else than a letter begins. */
function joined(sources: readonly string[]): string {
  return sources.reduce(
    (text, next) => (/\\[a-z]+$/i.test(text) && /^[a-z]/i.test(next) ? `${text} ${next}` : text + next),
    "",
  );
}

const asBase = (source: string) => (/^(.|\d+|\\[a-z]+(\{[^{}]*\})?)$/i.test(source) ? source : `{${source}}`);
const asScript = (source: string) => (source.length === 1 ? source : `{${source}}`);
