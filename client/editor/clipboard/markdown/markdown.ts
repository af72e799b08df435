import { type RichText, RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { imageOcclusion } from "./images.ts";
import { angledAddress, bareAddress, footnote, image, link } from "./links.ts";
import {
  cloze,
  code,
  colored,
  element,
  emphasis,
  formula,
  reference,
  roundReference,
  superscript,
  tag,
  wordTag,
} from "./pairs.ts";
import { Findings, Reading, type ReadingOptions, type Rule, type Rules } from "./reading.ts";

/** Reads what is marked within one line. What has no closing mark is text. `marks` are those of the text around it. */
export function readMarkdown(
  text: string,
  options: ReadingOptions = {},
  { marks = {}, findings = new Findings() }: { marks?: RichTextMarks; findings?: Findings } = {},
): RichText {
  return new Reading(text, options.isFormatted ? rulesOfFormattedText : allRules, options, findings).read(marks);
}

const bold = { [RichTextMark.BOLD]: true } as const;
const italic = { [RichTextMark.ITALIC]: true } as const;
const highlight = { [RichTextMark.HIGHLIGHT]: 3 } as const;

/** What people also write into a text that has its own formats. Of two that fit, the longer one comes first. */
const ownSigns: Record<string, Rule[]> = {
  h: [bareAddress],
  $: [formula("$$", "$$", true), formula("$", "$", false)],
  "\\": [formula("\\[", "\\]", true), formula("\\(", "\\)", false)],
  "{": [cloze],
  "#": [tag],
  "[": [reference],
};

const rulesOfFormattedText: Rules = new Map(Object.entries(ownSigns));

const allRules: Rules = new Map(
  Object.entries({
    ...ownSigns,
    "#": [tag, imageOcclusion, wordTag],
    "@": [wordTag],
    "[": [link, reference],
    "!": [image],
    "%": [footnote],
    "(": [roundReference],
    "`": [code],
    "*": [emphasis("***", { ...bold, ...italic }), emphasis("**", bold), emphasis("*", italic)],
    _: [emphasis("__", italic), emphasis("_", italic)],
    "~": [emphasis("~~", { [RichTextMark.STRIKETHROUGH]: true })],
    "^": [emphasis("^^", highlight), superscript],
    "=": [emphasis("==", highlight)],
    "<": [
      angledAddress,
      element("b", bold),
      element("i", italic),
      element("u", { [RichTextMark.UNDERLINE]: true }),
      element("sub", { [RichTextMark.SUBSCRIPT]: true }),
      element("sup", { [RichTextMark.SUPERSCRIPT]: true }),
      element("mark", highlight),
      colored,
    ],
  }),
);
