/*
 * Keeps the pictures for editor commands and their categories, so that menus needn't know which
 * icon belongs to what. A command is looked up by its id first and by its category second, which
 * lets a new command appear with a fitting picture before it has one of its own. Icons that differ
 * only in colour are drawn here, by two small functions that run while the table is built.
 */
import * as icons from "#client/ui/icons/icons.ts";
import { type Icon, makeIcon } from "#client/ui/icons/make_icon.tsx";
import type { CommandId } from "../commands/command_table.ts";
import { SlashMenuCategory } from "../commands/slash_command.ts";

/**
 * Keyed by the category's name, the same string that a command carries in its category field. A
 * category without an entry, such as Debug, gives undefined, and its row has no picture.
 */
export const categoryIcons: Readonly<Record<string, Icon>> = {
  [SlashMenuCategory.InsertFlashcard]: icons.CardsIcon,
  [SlashMenuCategory.FlashcardConfiguration]: icons.CardConfigureIcon,
  [SlashMenuCategory.HeadingsHighlights]: icons.HighlightIcon,
  [SlashMenuCategory.TextStyle]: icons.AaIcon,
  [SlashMenuCategory.ImageDrawing]: icons.ImageTwoIcon,
  [SlashMenuCategory.References]: icons.ReferenceIcon,
  [SlashMenuCategory.DateTime]: icons.CalendarAltIcon,
  [SlashMenuCategory.CodeMathQuote]: icons.CodeBlockIcon,
  [SlashMenuCategory.Tables]: icons.TwoColumnsIcon,
  [SlashMenuCategory.Sources]: icons.UploadIcon,
  [SlashMenuCategory.Recording]: icons.VideoIcon,
  [SlashMenuCategory.Hierarchy]: icons.ListIcon,
  [SlashMenuCategory.AiTools]: icons.SparklesOneIcon,
};

/**
 * Entries may be missing, but a key that is no CommandId does not compile, so renaming a command
 * shows up here. The table calls letter and swatch while the module loads; they can stand below it
 * because function declarations are hoisted, which arrow functions in constants would not be.
 */
const iconsByCommand: { readonly [Id in CommandId]?: Icon } = {
  bold: icons.BoldIcon,
  italic: icons.ItalicsIcon,
  underline: icons.UnderlineIcon,
  strikethrough: icons.StrikethroughSolidIcon,
  superscript: icons.SuperscriptSolidIcon,
  subscript: icons.SubscriptSolidIcon,
  textRed: letter("red"),
  textOrange: letter("orange"),
  textYellow: letter("yellow"),
  textGreen: letter("green"),
  textBlue: letter("blue"),
  textPurple: letter("purple"),
  textGray: letter("gray"),
  textDefault: icons.TextIcon,
  cloze: icons.EditBoxIcon,
  clozeHint: icons.ClozeHintIcon,
  cardHint: icons.HintIcon,
  frontHint: icons.HintIcon,
  portal: icons.PortalOneIcon,
  link: icons.LinkV2Icon,
  selectionToTag: icons.TagIcon,
  listItem: icons.ListOrderedIcon,
  hideBullet: icons.AlignJustifyIcon,
  quote: icons.QuoteIcon,
  document: icons.TextDocumentIcon,
  folder: icons.FolderOneIcon,
  private: icons.LockIcon,
  todo: icons.SquareCheckIcon,
  editLater: icons.MarkAsEditLaterIcon,
  enableCards: icons.DisableFlashcardIcon,
  forwardCard: icons.ArrowRightIcon,
  backwardCard: icons.ArrowLeftIcon,
  cardItem: icons.CardItemIcon,
  multiLineCard: icons.MultiCardItemIcon,
  listCard: icons.ListOrderedIcon,
  multipleChoice: icons.CheckCircleActiveIcon,
  resetCards: icons.ReplayIcon,
  heading1: icons.Heading1Icon,
  heading2: icons.Heading2Icon,
  heading3: icons.Heading3Icon,
  normalText: icons.TextIcon,
  highlightGray: swatch("gray"),
  highlightRed: swatch("red"),
  highlightOrange: swatch("orange"),
  highlightYellow: swatch("yellow"),
  highlightGreen: swatch("green"),
  highlightBlue: swatch("blue"),
  highlightPurple: swatch("purple"),
  noHighlight: icons.CloseIcon,
  concept: icons.ConceptIcon,
  descriptor: icons.DescriptorIcon,
  property: icons.SlotIcon,
  tagWithParent: icons.TagIcon,
  addTag: icons.TagIcon,
  removeTag: icons.TagDeleteIcon,
  addProperties: icons.SlotIcon,
  indent: icons.IndentMobileIcon,
  outdent: icons.OutdentMobileIcon,
  moveUp: icons.MoveUpIcon,
  moveDown: icons.ArrowDownIcon,
  deleteBullet: icons.TrashIcon,
  mergeBullet: icons.MergeIcon,
  mergeDuplicate: icons.MergeIcon,
  divider: icons.MinusIcon,
  expand: icons.ExpandIcon,
  collapse: icons.CollapseIcon,
  zoomIn: icons.ZoomButtonIcon,
  zoomInPane: icons.OpenInOtherPaneIcon,
  zoomOut: icons.ZoomOutButtonIcon,
  addChild: icons.PlusIcon,
  addChildWhole: icons.PlusIcon,
  metadata: icons.InfoIcon,
  search: icons.SidebarSearchIcon,
  newDocument: icons.AddDocumentIcon,
  todaysNote: icons.TodayIcon,
};

/** Its own icon, else that of its category. */
export function iconOfCommand({ id, category }: { id: string; category: string }): Icon | undefined {
  // The cast only quiets the type: any id may come in, and an unknown one falls through to the
  // category. The palette's "search" row finds its icon by id, though its category "Navigate" has
  // none. When neither is known the answer is undefined.
  return iconsByCommand[id as CommandId] ?? categoryIcons[category];
}

/**
 * The path is an A: from (6, 18) up to (12, 5), down to (18, 18), with a bar from x = 8.3 to 15.7.
 * The colour is part of the name too, so "red" makes "text-red" and no two letters share a name.
 */
function letter(color: string): Icon {
  return makeIcon(`text-${color}`, '<path d="M6 18 12 5l6 13M8.3 13.5h7.4"/>', { color });
}

/**
 * The square reaches from 4 to 20 both ways, so its middle is at 12, the same as that of the
 * letter. Unlike the letter it asks to be filled.
 */
function swatch(color: string): Icon {
  return makeIcon(`highlight-${color}`, '<rect x="4" y="4" width="16" height="16" rx="5"/>', { color, isFilled: true });
}
