import { type RichText, RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { areBackslashesWords } from "./backslashes.ts";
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
  if (options.isFormatted) return new Reading(text, rulesOfFormattedText, options, findings).read(marks);
  const isCode = options.isPasted && signsOfCode.some((sign) => sign.test(text));
  const rules = isCode ? rulesOfCode : allRules;
  const readWith = (words: string, keepsBackslashes: boolean) =>
    new Reading(words, rules, { ...options, guardsSigns: false, keepsBackslashes }, new Findings()).read({});
  const keepsBackslashes = options.isPasted && areBackslashesWords(text, readWith);
  return new Reading(text, rules, { ...options, keepsBackslashes }, findings).read(marks);
}

/** What can be no emphasis and no formula. The limits keep long rows from taking long. */
const signsOfCode = [
  // "def __init__(self)", "__all__ = []", "self.__dict__", "Flask(__name__)"
  /__[a-z\d]{1,40}__(?:[(["']|\.\w|\s?=)|(?:[."']|\w\()__[a-z\d]{1,40}__/i,
  // "src/__tests__/a.ts", "__mocks__/fs.ts". In "__yes__/__no__" two words are marked.
  /[a-z\d.*~-]\/__[a-z\d]{1,40}__(?![a-z\d])|__[a-z\d]{1,40}__\/[a-z\d.*]/i,
  // "find \( -name", "sed 's/\(a\)/\1/'", "grep '\(a\|b\)'"
  /\\\(\s?(?:!\s)?-[a-z]{4}|\\\)[^\\]{0,100}\\\d|\\\(\w{1,40}\\\|\w/i,
];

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

const rulesOfCode: Rules = new Map([
  ...allRules,
  ["_", [emphasis("_", italic)]],
  ["\\", [formula("\\[", "\\]", true)]],
]);
