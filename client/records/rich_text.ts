import type { DrawingBounds, DrawingItem, DrawingState, OcclusionCardInfo } from "./drawing_item.ts";
import type { HighlightColor } from "./highlight_colors.ts";

/**
 * The one text value of the system: plain strings and elements in order. Never changed in place: every operation gives a
 * new list, and untouched elements are shared. An empty list is an empty text; an absent one is no text at all.
 */
export type RichText = readonly RichTextItem[];
export type RichTextItem = string | RichTextElement;

/** Stored in the field `i` of every element. Never change a code: every stored text holds them. */
export const RichTextElementKind = {
  TEXT: "m",
  ZIB: "q",
  IMAGE: "i",
  DRAWING: "r",
  LATEX: "x",
  AUDIO: "a",
  PLUGIN: "p",
  URL: "u",
  CARD_DELIMITER: "s",
  FLASHCARD_ICON: "fi",
  ADD_ICON: "ai",
  DYNAMIC_ICON: "di",
} as const;
export type RichTextElementKind = (typeof RichTextElementKind)[keyof typeof RichTextElementKind];

/** The fields of a text element that format it. Stored like the kinds: never change one. */
export const RichTextMark = {
  BOLD: "b",
  ITALIC: "l",
  UNDERLINE: "u",
  STRIKETHROUGH: "str",
  SUPERSCRIPT: "sup",
  SUBSCRIPT: "sub",
  HIGHLIGHT: "highlight",
  TEXT_COLOR: "color",
  INLINE_CODE: "q",
  CODE: "code",
  CLOZE: "cId",
  CLOZE_HINT: "clozeHint",
  HIDDEN_CLOZE: "hiddenCloze",
  REVEALED_CLOZE: "revealedCloze",
  INLINE_LINK: "qId",
  INLINE_LINK_URL: "linkUrl",
  DEPRECATED_LINK: "link",
  MULTILINE_CARD_HINT: "multilineHint",
  CARD_HINT_FRONT: "frontHint",
  CARD_HINT_BACK: "backHint",
} as const;
export type RichTextMark = (typeof RichTextMark)[keyof typeof RichTextMark];

/** Of words that belong to a card and not to the text. */
export const hintMarks = [
  RichTextMark.CLOZE_HINT,
  RichTextMark.CARD_HINT_FRONT,
  RichTextMark.CARD_HINT_BACK,
  RichTextMark.MULTILINE_CARD_HINT,
] as const;

/** The marks of a text element. An unset mark is an absent field. */
export interface RichTextMarks {
  [RichTextMark.BOLD]?: true;
  [RichTextMark.ITALIC]?: true;
  [RichTextMark.UNDERLINE]?: true;
  [RichTextMark.STRIKETHROUGH]?: true;
  /** Excludes `SUBSCRIPT`. */
  [RichTextMark.SUPERSCRIPT]?: true;
  [RichTextMark.SUBSCRIPT]?: true;
  [RichTextMark.HIGHLIGHT]?: RichTextColor;
  [RichTextMark.TEXT_COLOR]?: RichTextColor;
  [RichTextMark.INLINE_CODE]?: true;
  /** A code block, in the element's `language`. */
  [RichTextMark.CODE]?: true;
  /** The id of the cloze that this text is part of; one cloze may span several elements. */
  [RichTextMark.CLOZE]?: string;
  /** This text is the hint of the cloze whose elements it directly follows. */
  [RichTextMark.CLOZE_HINT]?: true;
  /** Set only while a card is shown. */
  [RichTextMark.HIDDEN_CLOZE]?: true;
  [RichTextMark.REVEALED_CLOZE]?: true;
  /** The id of the Zib that this text links to. */
  [RichTextMark.INLINE_LINK]?: string;
  [RichTextMark.INLINE_LINK_URL]?: string;
  /** An older link to an uploaded file, whose address is in the element's `url`. */
  [RichTextMark.DEPRECATED_LINK]?: true;
  [RichTextMark.MULTILINE_CARD_HINT]?: true;
  /** Stands directly before the card delimiter. */
  [RichTextMark.CARD_HINT_FRONT]?: true;
  /** Stands directly after the card delimiter. */
  [RichTextMark.CARD_HINT_BACK]?: true;
}

/** A highlight number, the same number as digits, or any other string as a colour of its own. */
export type RichTextColor = HighlightColor | string;

interface Element<Kind extends RichTextElementKind> {
  i: Kind;
  /** The id an open editor follows the element by. Means nothing elsewhere. */
  elementId?: string;
}

export interface TextElement extends Element<"m">, RichTextMarks {
  text: string;
  language?: string;
  /** The address of a `DEPRECATED_LINK`. */
  url?: string;
  /** The user is still typing here after the trigger of a reference, tag, portal or command. */
  workInProgressZib?: boolean;
  workInProgressTag?: boolean;
  workInProgressPortal?: boolean;
  workInProgressSlashCommand?: boolean;
}

export interface ZibElement extends Element<"q">, RichTextMarks {
  _id: string;
  /** The alias shown in place of the Zib's key. Its own `_id` here, or none, shows the key. */
  aliasId?: string;
  /** Shown as a file chip with a thumbnail. */
  pin?: boolean;
  /** Shown since the Zib was removed. */
  textOfDeletedZib?: RichText;
  /** That text is the name of a note that was private when it was removed. */
  wasPrivate?: boolean;
  /** How a search portal hides the column that this reference names. */
  _hct?: number | string;
}

export interface ImageElement extends Element<"i"> {
  url: string;
  width?: number;
  height?: number;
  title?: string;
  loading?: boolean;
  /** Display size. */
  percent?: number;
  uploadDevice?: { id: string; name: string; uploadTime: number };
  /** Of an image from an archive: its page there, its licence, and who has published it. */
  attributionUrl?: string;
  attributionLicenseName?: string;
  attributionLicenseUrl?: string;
  attributionLicenseSource?: string;
  attributionLicenseSourcePageURL?: string;
  /** The text recognised in the image. */
  textData?: unknown;
  cId?: string;
  /** With `practiceInOrder` also the id of the one card that practises all areas. */
  imgId?: string;
  practiceInOrder?: boolean;
  testInSequenceOrder?: "sequence" | "random";
  clozeOrder?: string[];
  drawingData?: StoredDrawing;
  /** Older forms of the occlusion areas. */
  drawing?: DrawingState;
  blocks?: OcclusionBlock[];
  /** The `blocks` as they were before `drawingData` replaced them. */
  legacyBlocksBackup?: OcclusionBlock[];
  label?: RichText | string;
  frontLabel?: RichText | string;
}

export interface DrawingElement extends Element<"r"> {
  imgId: string;
  width?: number;
  height?: number;
  drawing?: StoredDrawing;
  /** The older form, with the whole canvas in the element. */
  state?: DrawingState;
  clozeOrder?: string[];
  practiceInOrder?: boolean;
}

/** A canvas as an element holds it: items kept here, and the Zibs that hold the rest, at most 100 each. */
export interface StoredDrawing {
  items?: DrawingItem[];
  itemZibIds?: string[];
  bounds?: DrawingBounds;
  zOrderVersion?: number;
}

/** The oldest form of an occlusion area; its place is a fraction of the image's size. */
export interface OcclusionBlock extends OcclusionCardInfo {
  x: number;
  y: number;
  width: number;
  height: number;
  rotation?: number;
}

export interface LatexElement extends Element<"x"> {
  /** The source. A cloze in it is written "{{c1::covered source}}". */
  text: string;
  block?: boolean;
  latexClozes?: string[];
  cId?: string;
}

/** Without `url`, a placeholder that a finished recording fills. */
export interface AudioElement extends Element<"a"> {
  url?: string;
}

export interface PluginElement extends Element<"p"> {
  url: string;
}

export interface UrlElement extends Element<"u"> {
  url: string;
  title?: string;
  description?: string;
}

/** The boundary between key and value in the combined text of a line. Neither of the two ever holds it. */
export interface CardDelimiterElement extends Element<"s"> {}

export interface FlashcardIconElement extends Element<"fi"> {
  size?: string;
}

export interface AddIconElement extends Element<"ai"> {
  size?: string;
}

export interface DynamicIconElement extends Element<"di"> {
  icon: string;
  size?: string;
}

export type RichTextElement =
  | TextElement
  | ZibElement
  | ImageElement
  | DrawingElement
  | LatexElement
  | AudioElement
  | PluginElement
  | UrlElement
  | CardDelimiterElement
  | FlashcardIconElement
  | AddIconElement
  | DynamicIconElement;
