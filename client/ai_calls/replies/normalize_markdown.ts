import { decodeUri } from "#libs/shared/decode_uri.ts";
import { isHtmlTag } from "./html_tags.ts";
import { BETWEEN_DOLLARS, splitTextAndLatex } from "./split_latex.ts";

export interface NormalizeOptions {
  /** Formulas on lines of their own become part of the text. */
  inlineMath?: boolean;
  /** The text is no Markdown: it shows as it stands, but for its formulas. */
  plainText?: boolean;
}

/** What the tutor writes to have something shown. Models spell these tags with "_". */
const actionTags = [
  "show_help",
  "show_article_help_link",
  "show_shared",
  "show_support",
  "ask_to_upload_file",
  "prepare_practice_exam_from_document",
  "show_command",
  "report_ai_feedback",
  "set_exam_date",
  "tutor_image",
  "tutor_diagram",
];
/** As they come out. */
export const tagsOfActions = actionTags.map((tag) => tag.replaceAll("_", "-"));
/** Beside HTML. */
const ownTags = new Set([
  ...tagsOfActions,
  ...[
    "inline-latex",
    "fillinblank",
    "zib-pin",
    "zib_pin",
    "zib",
    "steps",
    "step",
    "alt_steps",
    "alt-steps",
    "remember",
    "concept",
  ],
  ...["key_concept", "citation", "selection", "check_understanding", "quantity", "sentence-card"],
]);

/**
 * Makes the one Markdown that the views draw of what models write: formulas between many kinds of signs, tables with holes, fences left
 * open. Formulas become `<inline-latex>` and fenced blocks "latex". What stands in them and in code comes out percent-encoded, so that no
 * later rule takes it for Markdown; whoever draws it decodes it.
 */
export function normalizeAiMarkdown(
  text: string,
  { inlineMath = false, plainText = false }: NormalizeOptions = {},
): string {
  if (plainText) return formulasOfPieces(text, escapeMarkdown);
  const steps: ((text: string) => string)[] = [
    encodeCodeSpans,
    encodeFences,
    codeElementsToSpans,
    closeTables,
    plainSpacesAfterMarkers,
    (text) => text.replace(/\[\$\]((?:(?!\[\$\])[\s\S])+?)\[\/\$\]/g, (_, formula) => inlineFormula(formula)),
    (text) => text.replace(/\\?\\\[((?:(?!\\\[)[\s\S])+?)\\?\\\]/g, "$$$$$1$$$$"),
    bracketLinesToFormulas,
    inlineMath ? (text) => text : displayFormulas,
    (text) => text.replace(PARENTHESISED, (_, formula) => inlineFormula(formula)),
    inlineMath
      ? formulasOfPieces
      : (text) => text.replace(BETWEEN_DOLLARS, (found) => inlineFormula(found.slice(1, -1))),
    fillInBlanks,
    (text) => text.replace(/(\*\*|\*|__|_|~~)[ \t]{2,}\n/g, "$1<br>\n"),
    renameTags,
    (text) =>
      text.replace(/<inline-latex>((?:(?!<inline-latex>)[\s\S])*?)<\/inline-latex>/g, (_, formula) =>
        inlineFormula(decodeUri(formula)),
      ),
    (text) => text.replace(/(\*\*|__|~~|[`*_])[ \t]([ \t]*<inline-latex>)/g, "$1&nbsp;$2"),
    escapeOtherTags,
  ];
  return steps.reduce((current, step) => step(current), text);
}

// A formula begins after, and ends before, what can stand beside a word. So "$5 and $10" is none.
const PARENTHESISED = /(?<=^|[\s\p{P}>])\\\(((?:(?!\\[()]).)+)\\\)(?=$|[\s\p{P}<])/gu;
const DISPLAY = /(?<=^|[\s\p{P}])\$\$((?:(?!\$\$)[\s\S])+)\$\$(?=$|[\s\p{P}])/gu;

const FENCE = "```";
const FENCED = /(```[\s\S]*?```)/;

/** The pieces between fenced blocks have even numbers. */
function outsideFences(text: string, change: (piece: string) => string, fenced = FENCED): string {
  return text
    .split(fenced)
    .map((piece, n) => (n % 2 === 0 ? change(piece) : piece))
    .join("");
}

function encodeCodeSpans(text: string): string {
  // A sign that is alone must not find another one far below.
  return outsideFences(text, (piece) =>
    piece.replace(/`((?:(?!\n[ \t]*\n)[^`])+)`/g, (_, code) => `\`${encode(code)}\``),
  );
}

function encodeFences(text: string): string {
  const fenceLines = text.split("\n").filter(isFence).length;
  const isOpen = fenceLines % 2 === 1;
  const closed = isOpen ? `${text}${text === "" || text.endsWith("\n") ? "" : "\n"}${FENCE}` : text;
  const pieces = closed.split(FENCED);
  return pieces
    .map((piece, n) => {
      const indentation = n % 2 === 1 ? /(?:^|\n)([ \t]*)$/.exec(pieces[n - 1])?.[1] : undefined;
      return indentation === undefined ? piece : encodeFence(piece.slice(3, -3).replaceAll("\r\n", "\n"), indentation);
    })
    .join("");
}

function encodeFence(content: string, indentation: string): string {
  const lineEnd = content.indexOf("\n");
  const hasNoInfo = lineEnd >= 0 && content.slice(0, lineEnd).trim() === "";
  const [info, ...lines] = hasNoInfo ? [""] : content.trim().split("\n");
  const body = hasNoInfo ? content.slice(lineEnd + 1).replace(/\n[ \t]*$/, "") : lines.join("\n");
  return `${FENCE}${info}\n${encode(body)}\n${indentation}${FENCE}`;
}

function codeElementsToSpans(text: string): string {
  const toSpans = (piece: string) =>
    piece.replace(
      /<code(?:\s[^>]*)?>((?:(?!<code[\s>])[\s\S])*?)<\/code>/gi,
      (_, code) => `\`${encode(decodeReferences(code))}\``,
    );
  return outsideFences(text, toSpans, /(```[\s\S]*?```|<pre(?:\s[^>]*)?>(?:(?!<pre[\s>])[\s\S])*?<\/pre>)/i);
}

/** Models put blank lines between the rows of a table, which end it. */
function closeTables(text: string): string {
  if (!text.includes("|")) return text;
  const lines = text.split("\n");
  const kept: string[] = [];
  let isInFence = false;
  /** The first line from there on that is not blank. */
  const after = (n: number) => {
    let next = n;
    while (next < lines.length && visible(lines[next]) === "") next++;
    return next;
  };
  for (let n = 0; n < lines.length; n++) {
    kept.push(lines[n]);
    if (isFence(lines[n])) isInFence = !isInFence;
    if (isInFence || !isTableRow(lines[n]) || isSeparatorRow(lines[n])) continue;
    const separator = after(n + 1);
    if (separator >= lines.length || !isSeparatorRow(lines[separator])) continue;
    kept.push(lines[separator]);
    n = separator;
    for (let row = after(n + 1); row < lines.length && isTableRow(lines[row]); row = after(n + 1)) {
      kept.push(lines[row]);
      n = row;
    }
  }
  return kept.join("\n");
}

const isFence = (line: string) => line.trimStart().startsWith(FENCE);
const visible = (line: string) => line.replace(/[\u200B-\u200D\u2060\uFEFF]/g, "").trim();
const isTableRow = (line: string) => !isFence(line) && visible(line).includes("|");
const isSeparatorRow = (line: string) =>
  isTableRow(line) &&
  visible(line)
    .replace(/^\||\|$/g, "")
    .split("|")
    .every((cell) => /^\s*:?-{3,}:?\s*$/.test(cell));

function plainSpacesAfterMarkers(text: string): string {
  const markers = /^([ \t]*(?:#{1,6}|[>+*-]|\d+[.)]))[\u00A0\u1680\u2000-\u200A\u202F\u205F\u3000]+/gm;
  return outsideFences(text, (piece) => piece.replace(markers, "$1 "));
}

/** "[ a+b ]" on a line of its own. "[Your address]" and "[1, 2, 3]" are none. */
function bracketLinesToFormulas(text: string): string {
  return text.replace(/^([^\S\n]*)\[(.+)\]([^\S\n]*)$/gm, (line, before, content, after) => {
    const isFormula = /^\s.*\s$/.test(content) || /[\\^_=+]/.test(content);
    return isFormula && !/^\[.*\]$/.test(content) ? `${before}$$${content}$$${after}` : line;
  });
}

function displayFormulas(text: string): string {
  return text.replace(DISPLAY, (_, formula) => `\n\n${FENCE}latex\n${encode(formula.trim())}\n${FENCE}\n`);
}

function fillInBlanks(text: string): string {
  return text
    .replaceAll("{?}", "<FillInBlank/>")
    .replace(/\{\?\s+([^}]*)\}/g, (_, hint) => `<FillInBlank hint="${hint.trim().replaceAll('"', "&quot;")}"/>`);
}

const ACTION_TAG = new RegExp(`<(/?)(${actionTags.join("|")})\\u200B*(?=[\\s>/])`, "g");

function renameTags(text: string): string {
  return text
    .replace(/<\s*b\s*>/gi, "<strong>")
    .replace(/<\s*\/\s*b\s*>/gi, "</strong>")
    .replace(/<(\/?)(inline_latex|zib_pin)>/g, (_, slash, tag) => `<${slash}${tag.replace("_", "-")}>`)
    .replace(ACTION_TAG, (_, slash, tag) => `<${slash}${tag.replaceAll("_", "-")}`);
}

/** "a<b and c>d" and "List<String>" are no tags, and would be lost as such. */
function escapeOtherTags(text: string): string {
  if (!text.includes("<")) return text;
  const tag =
    /^<\/?([a-z][\w-]*)(?:\s+(?:[a-z][\w:-]*\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>]+)|open|checked|disabled|reversed|readonly))*\s*\/?>/i;
  return text.replace(/<[^<]*/g, (piece) => {
    const name = tag.exec(piece)?.[1].toLowerCase();
    const isTag = name !== undefined && (isHtmlTag(name) || ownTags.has(name));
    return isTag || /^<(?:https?:\/\/|mailto:)[^\s<>]+>|^<!--/.test(piece) ? piece : `&lt;${piece.slice(1)}`;
  });
}

function formulasOfPieces(text: string, ofText: (piece: string) => string = (piece) => piece): string {
  return splitTextAndLatex(text)
    .map((piece, n) => {
      if (n % 2 === 0) return ofText(piece).replaceAll("$", "&#36;");
      if (piece === "\\$") return "&#36;";
      const length = /^\$(?!\$)/.test(piece) ? 1 : 2;
      return inlineFormula(piece.slice(length, -length));
    })
    .join("");
}

const escapeMarkdown = (text: string) =>
  text.replace(/[<>\\`*_{}[\]()#+.!|~:/&-]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** Also what Markdown would read in it. */
function inlineFormula(latex: string): string {
  const encoded = encode(latex.trim()).replace(
    /[*_~!']/g,
    (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return `<inline-latex>${encoded}</inline-latex>`;
}

function encode(text: string): string {
  // Half a sign cannot be encoded.
  return encodeURIComponent(text.replace(/\p{Surrogate}/gu, "\uFFFD"));
}

const signsByReference: Record<string, string> = { lt: "<", gt: ">", amp: "&", quot: '"', apos: "'", nbsp: "\u00A0" };

function decodeReferences(html: string): string {
  return html.replace(/&(?:#(\d{1,6})|#x([\da-f]{1,5})|(\w+));/gi, (reference, decimal, hexadecimal, name) => {
    if (name) return signsByReference[name] ?? reference;
    return String.fromCodePoint(decimal ? Number(decimal) : Number.parseInt(hexadecimal, 16));
  });
}
