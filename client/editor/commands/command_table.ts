/*
 * Holds the rows of all commands: name, place in the menus, quick code, the condition under which
 * each is offered, and the details for keys and search. The rows are built once, when the module
 * loads, by `command` and `windowCommand`, from categories and conditions that must be ready by
 * then. The keys of the table become the type `CommandId`, by which other modules name a command
 * and attach what it does. Nothing here runs a command or looks at the outline. The order of the
 * rows carries meaning, so a new row belongs beside its kin and not simply at the end.
 */
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { ShortcutActionId } from "../keys/default_keys.ts";
import type { Brought } from "../line/text_place.ts";
import {
  all,
  always,
  atCaret,
  belowAnotherNote,
  belowFirstLevelOfPortal,
  belowTag,
  type Condition,
  cards,
  debugging,
  inChosenPortal,
  inEditableDocument,
  inEditLater,
  inOutline,
  inPortal,
  inTableCell,
  onCardText,
  onFoldableRows,
  onLines,
  onLinesOrTableRow,
  onNotes,
  onOneEditableNote,
  onOneLine,
  onOneLineOrTableRow,
  onOneNote,
  onOneRow,
  onOneRowOrTitle,
  onRows,
  onSelectedLines,
  onSelectedText,
  onText,
  outsideBacklinks,
  outsideTableCells,
  tagged,
  templates,
  withBack,
  withChildren,
  withClozes,
  withTabs,
} from "./conditions.ts";
import { SlashMenuCategory } from "./slash_command.ts";

/** A command as the user finds it. What it does stands elsewhere: `slash_command_controller.ts` brings both together. */
export interface CommandRow {
  /** In English, and unique, as are the quick codes. */
  name: string;
  /**
   * The heading under which lists group the command. It comes from `SlashMenuCategory` or from the
   * plain strings further down, and the type is an ordinary string, so a misspelt one would
   * quietly open a group of its own. Rows of one category need not stand together in the table:
   * the date is among the commands for text at the caret, while the to-do, of the same category,
   * stands among those that move and mark lines.
   */
  category: string;
  /** Sorts the commands of a category, in the order of the table. */
  subCategory?: string;
  quickCode: string;
  /**
   * Every row has to name one; `always` is for commands that ask for nothing. Several are joined
   * with `all`, as in `all(onLines, belowTag)` for a property. `withClozes` is not a condition
   * itself but makes one from a number: hiding all and testing one takes 1, while merging takes 2,
   * since a single cloze has nothing to be merged with. What a row cannot express here can be
   * added by the action's own `isOffered`, which narrows the offer and does not widen it.
   */
  when: Condition;
  /** What has to find room where the text stands. Without it, the command changes only what is there. */
  brings?: Brought;
  /** Its default key stands in `default_keys.ts`. */
  keycode?: ShortcutActionId;
  /**
   * Says what the name leaves open, and most rows do without it. It may point to something that
   * the name does not suggest: that of `zoomIn` tells that the page of a to-do has its dates and
   * how it repeats. Longer explanations go into `tooltip`, as for the card cluster, where the
   * description is a few words and the tooltip a whole sentence about the queue.
   */
  description?: string;
  /** More than fits into the list: shown while the pointer rests on the name. */
  tooltip?: string;
  /**
   * Words parted by spaces by which the command is found besides its name and code: "task" leads
   * to the to-do, whose name and code do not have it. Adding a word can break the tests on
   * purpose. "trash" must find nothing, so it may not be added to the command that deletes.
   * "flashcards" in one of the hint commands would raise the number of commands that these
   * searches expect before the card settings. Without keywords a command is still found by its
   * name and code.
   */
  keywords?: string;
  /** Offered in the palette, not in a line. */
  isOmnibarOnly?: true;
  /** Without one it has that of `command_icons.ts`. */
  icon?: Icon;
  /** Everybody knows its key. The menu leaves it out until somebody searches for it. */
  isFrequent?: true;
}

/**
 * Taken out of `SlashMenuCategory` so that a row can name its category in one word. These are used
 * in the rows as they are, without a subcategory. They have to stand above `commands`, because the
 * rows read them while the module loads, and a constant cannot be read before its own line has
 * run.
 */
const { CodeMathQuote, DateTime, Debug, ImageDrawing, InsertFlashcard, Recording, References, Sources, Tables } =
  SlashMenuCategory;
/**
 * Rows use `AiTools` and `TextStyle` directly. The other three are only passed to `subCategories`
 * below, and the rows then name one of the parts. A row that took `Hierarchy` itself would have
 * the category but no subcategory, and so would stand apart from the others of that group.
 */
const { AiTools, FlashcardConfiguration, HeadingsHighlights, Hierarchy, TextStyle } = SlashMenuCategory;
/**
 * Names and labels are paired by position alone: `CardSettings` gets "Settings", `CardOptions`
 * gets "Cards" and `CardMetadata` gets "Metadata". All three have the same type, so swapping two
 * labels is no type error and would only show in the menus. The category stays in a field of its
 * own, so code that compares it with `FlashcardConfiguration`, as the tests of the search do,
 * finds the rows of all three parts.
 */
const [CardSettings, CardOptions, CardMetadata] = subCategories(
  FlashcardConfiguration,
  "Settings",
  "Cards",
  "Metadata",
);
/**
 * The highlight commands are named by their color alone, "Red" or "Gray", and can be so short
 * because this label stands with them. The text colors have no such label and say "Red Text" in
 * full, which also keeps the names unique. Because the name does not say it, the keywords of each
 * highlight repeat "background", "color" and "highlight". `Headings` also holds "Normal Text",
 * which takes the heading away again.
 */
const [Headings, Highlights] = subCategories(HeadingsHighlights, "Headings", "Highlight");
/**
 * The second part is wider than its label: it also takes in adding and removing tags, merging, and
 * removing lines from a portal. The first has what lines are in the hierarchy, such as document,
 * folder or concept, and also zooming, folding and sorting. Both are used in several stretches of
 * the table, so a row's neighbors there need not be its neighbors in a grouped list.
 */
const [HierarchyAdvanced, HierarchyMove] = subCategories(Hierarchy, "Advanced", "Move & Delete");
/**
 * Categories that are not taken from `SlashMenuCategory`, again paired by position. `Navigate` and
 * `PanesTabs` have window commands only, whereas `Document` has rows made with `command`, from
 * finding text to the wide layout. `Settings` here is a category of its own and not the part of
 * the card settings that has the same label. Inside this module `Document` as a value is this
 * string and hides the browser's global of that name.
 */
const [Document, ImportExport, Navigate, PanesTabs, Settings] = [
  "Document",
  "Import / Export",
  "Navigate",
  "Panes & Tabs",
  "Settings",
];

/**
 * The usual condition for commands that change the cards of a line. It can be narrowed further, as
 * in `all(onCards, withBack)` for the direction of a card. Rows that differ spell their conditions
 * out: typing in the answer and disabling descendants take `onNotes` instead of `onLines`, editing
 * later does without `cards`, and editing the SRS data does without `outsideTableCells`. A change
 * here reaches every row that uses the constant, from the card cluster to resetting cards, but
 * none of those.
 */
const onCards = all(onLines, cards, outsideTableCells);

/** In the order in which lists show them and keys try them. */
const commands = {
  // Text at the caret
  bold: command("Bold", TextStyle, "b", onText, { keycode: "Bold", keywords: "strong thick", isFrequent: true }),
  italic: command("Italic", TextStyle, "i", onText, {
    keycode: "Italicize",
    keywords: "slanted emphasis",
    isFrequent: true,
  }),
  underline: command("Underline", TextStyle, "u", onText, { keycode: "Underline", isFrequent: true }),
  strikethrough: command("Strikethrough", TextStyle, "st", onText, { keycode: "Strikethrough", keywords: "cross out" }),
  superscript: command("Superscript", TextStyle, "sup", onText, { keycode: "Superscript", keywords: "power exponent" }),
  subscript: command("Subscript", TextStyle, "sub", onText, { keycode: "Subscript", keywords: "index" }),
  textRed: command("Red Text", TextStyle, "tcr", onText, { keycode: "TextColorLevelRed", keywords: "text color font" }),
  textOrange: command("Orange Text", TextStyle, "tco", onText, {
    keycode: "TextColorLevelOrange",
    keywords: "text color font",
  }),
  textYellow: command("Yellow Text", TextStyle, "tcy", onText, {
    keycode: "TextColorLevelYellow",
    keywords: "text color font",
  }),
  textGreen: command("Green Text", TextStyle, "tcg", onText, {
    keycode: "TextColorLevelGreen",
    keywords: "text color font",
  }),
  textBlue: command("Blue Text", TextStyle, "tcb", onText, {
    keycode: "TextColorLevelBlue",
    keywords: "text color font",
  }),
  textPurple: command("Purple Text", TextStyle, "tcp", onText, {
    keycode: "TextColorLevelPurple",
    keywords: "text color font",
  }),
  textGray: command("Gray Text", TextStyle, "tcgr", onText, {
    keycode: "TextColorGray",
    keywords: "text color font grey",
  }),
  textDefault: command("Default Text Color", TextStyle, "tcc", onText, {
    keycode: "TextColorClear",
    keywords: "text color clear remove black",
  }),
  basicCard: command("Basic Flashcard", InsertFlashcard, "card", all(atCaret, cards), {
    keywords: "question answer front back cards flashcards",
  }),
  cloze: command("Cloze", InsertFlashcard, "c", all(atCaret, cards), {
    keycode: "Cloze",
    keywords: "blank fill gap deletion flashcards",
  }),
  clozeHint: command("Cloze Hint", InsertFlashcard, "ch", all(atCaret, cards), { keywords: "clue" }),
  cardHint: command("Card Hint", InsertFlashcard, "hint", all(onCardText, cards), { keywords: "clue back multi-line" }),
  frontHint: command("Front Hint", InsertFlashcard, "fh", all(onCardText, cards), { keywords: "clue question" }),
  reference: command("Reference", References, "ref", atCaret, {
    brings: "reference",
    keycode: "InsertZibReference",
    keywords: "link mention backlink bullet",
  }),
  portal: command("Portal", References, "p", atCaret, {
    brings: "portal",
    keycode: "OpenAddAPortal",
    keywords: "embed transclude synced",
  }),
  link: command("Link", References, "l", onSelectedText, {
    keycode: "LinkSelectedText",
    keywords: "url web address hyperlink",
  }),
  selectionToReference: command("Turn Selection Into Reference", References, "sr", onSelectedText, {
    brings: "reference",
    keycode: "ReferenceSelectedText",
    keywords: "link mention",
  }),
  selectionToTag: command("Selected Text as Tag", References, "sat", onSelectedText, {
    brings: "tag",
    keycode: "TagSelectedText",
    keywords: "tag label",
  }),
  date: command("Date", DateTime, "d", atCaret, {
    brings: "reference",
    keycode: "InsertDate",
    keywords: "day calendar today tomorrow daily",
  }),
  emoji: command("Emoji", ImageDrawing, "e", atCaret, { keycode: "InsertEmoji", keywords: "smiley symbol icon" }),
  image: command("Image", ImageDrawing, "img", atCaret, {
    brings: "picture",
    keycode: "EmbedImage",
    keywords: "picture photo screenshot",
  }),
  drawing: command("Drawing", ImageDrawing, "dr", atCaret, { brings: "picture", keywords: "sketch pen handwriting" }),
  latex: command("Math", CodeMathQuote, "tex", atCaret, {
    keycode: "InsertLatex",
    keywords: "latex formula equation tex",
  }),
  inlineCode: command("Inline Code", CodeMathQuote, "ic", onText, {
    keycode: "InsertInlineCode",
    keywords: "monospace snippet",
  }),
  audio: command("Audio", Recording, "au", atCaret, { keycode: "EmbedAudio", keywords: "sound recording" }),
  video: command("Video", Recording, "vid", atCaret, {
    brings: "picture",
    keycode: "EmbedVideo",
    keywords: "movie youtube clip",
  }),
  voiceTyping: command("Voice Typing", Recording, "vt", atCaret, {
    keywords: "dictate dictation speak speech microphone",
    description: "Write by speaking",
  }),
  explain: command("Explain Selection", AiTools, "ex", onSelectedText, {
    keycode: "ExplainSelectedText",
    keywords: "ask ai meaning define",
  }),

  // The window and what is in it
  search: windowCommand("Search", Navigate, "find", always, {
    keycode: "OpenDocument",
    keywords: "open go to document bullet",
  }),
  newDocument: windowCommand("New Document", Navigate, "nd", always, {
    keycode: "AddDocument",
    keywords: "create note page add",
  }),
  todaysNote: windowCommand("Today's Note", Navigate, "tn", always, {
    keycode: "AddTodaysDocument",
    keywords: "daily journal document",
  }),
  todaysNoteInPane: windowCommand("Today's Note in New Pane", Navigate, "tnp", always, {
    keycode: "AddTodaysDocumentInNewPane",
    keywords: "daily journal split",
  }),
  quickAdd: windowCommand("Quick Add", Navigate, "qa", always, { keycode: "QuickAdd", keywords: "capture inbox" }),
  allNotes: windowCommand("All Notes", Navigate, "an", always, {
    keycode: "OpenDocumentsPage",
    keywords: "documents home folders",
  }),
  switchKnowledgeBase: windowCommand("Switch Knowledge Base", Navigate, "kb", always, {
    keycode: "openKnowledgeBaseAndResetDBSwitcher",
    keywords: "database account workspace",
  }),
  goBack: windowCommand("Back", Navigate, "back", always, { keycode: "GoBack", keywords: "previous history" }),
  goForward: windowCommand("Forward", Navigate, "fwd", always, { keycode: "GoForward", keywords: "next history" }),
  flashcardsHome: windowCommand("Flashcards Home", Navigate, "fc", cards, {
    keycode: "OpenFlashcardsHome",
    keywords: "cards decks exams goals statistics",
  }),
  practice: windowCommand("Practice Flashcards", Navigate, "pf", cards, {
    keycode: "OpenGlobalQueue",
    keywords: "queue study learn review",
  }),
  editLaterQueue: windowCommand("Edit Later Queue", Navigate, "elq", cards, {
    keycode: "OpenEditLaterQueue",
    keywords: "fix improve",
  }),
  toggleSidebar: windowCommand("Toggle Left Sidebar", PanesTabs, "ls", always, {
    keycode: "ToggleSidebar",
    keywords: "hide show",
  }),
  toggleRightSidebar: windowCommand("Toggle Right Sidebar", PanesTabs, "rs", always, {
    keycode: "ToggleRightSidebar",
    keywords: "hide show tutor",
  }),
  splitRight: windowCommand("Split Pane Right", PanesTabs, "spr", always, {
    keycode: "SplitPaneHorizontally",
    keywords: "window side by side",
  }),
  splitDown: windowCommand("Split Pane Down", PanesTabs, "spd", always, {
    keycode: "SplitPaneVertically",
    keywords: "window below",
  }),
  closePane: windowCommand("Close Pane", PanesTabs, "cp", always, { keycode: "ClosePane", keywords: "window" }),
  focusPaneLeft: windowCommand("Focus Pane Left", PanesTabs, "fpl", always, {
    keycode: "ShiftPaneFocusLeft",
    keywords: "window go",
  }),
  focusPaneRight: windowCommand("Focus Pane Right", PanesTabs, "fpr", always, {
    keycode: "ShiftPaneFocusRight",
    keywords: "window go",
  }),
  focusPaneUp: windowCommand("Focus Pane Above", PanesTabs, "fpu", always, {
    keycode: "ShiftPaneFocusUp",
    keywords: "window go",
  }),
  focusPaneDown: windowCommand("Focus Pane Below", PanesTabs, "fpd", always, {
    keycode: "ShiftPaneFocusDown",
    keywords: "window go",
  }),
  movePaneLeft: windowCommand("Move Pane Left", PanesTabs, "mpl", always, {
    keycode: "MovePaneLeft",
    keywords: "window swap",
  }),
  movePaneRight: windowCommand("Move Pane Right", PanesTabs, "mpr", always, {
    keycode: "MovePaneRight",
    keywords: "window swap",
  }),
  movePaneUp: windowCommand("Move Pane Up", PanesTabs, "mpu", always, {
    keycode: "MovePaneUp",
    keywords: "window swap",
  }),
  movePaneDown: windowCommand("Move Pane Down", PanesTabs, "mpd", always, {
    keycode: "MovePaneDown",
    keywords: "window swap",
  }),
  resizePaneLeft: windowCommand("Resize Pane Left", PanesTabs, "rpl", always, {
    keycode: "ResizePaneLeft",
    keywords: "window width height",
  }),
  resizePaneRight: windowCommand("Resize Pane Right", PanesTabs, "rpr", always, {
    keycode: "ResizePaneRight",
    keywords: "window width height",
  }),
  resizePaneUp: windowCommand("Resize Pane Up", PanesTabs, "rpu", always, {
    keycode: "ResizePaneUp",
    keywords: "window width height",
  }),
  resizePaneDown: windowCommand("Resize Pane Down", PanesTabs, "rpd", always, {
    keycode: "ResizePaneDown",
    keywords: "window width height",
  }),
  toggleNotesPane: windowCommand("Toggle Notes Pane", PanesTabs, "np", always, { keywords: "source editor split" }),
  newTab: windowCommand("New Tab", PanesTabs, "nt", withTabs, { keycode: "AddTabDesktop" }),
  closeTab: windowCommand("Close Tab", PanesTabs, "ct", withTabs, { keycode: "CloseTabDesktop" }),
  reopenTab: windowCommand("Reopen Closed Tab", PanesTabs, "rt", withTabs, {
    keycode: "RestoreLastClosedTab",
    keywords: "undo",
  }),
  renameTab: windowCommand("Rename Tab", PanesTabs, "ren", withTabs, { keycode: "RenameTab", keywords: "title" }),
  find: command("Find in Document", Document, "fid", always, { keycode: "Find", keywords: "search ctrl f text" }),
  filter: command("Filter Document", Document, "fd", always, { keycode: "Filter", keywords: "search narrow" }),
  pinDocument: command("Pin Document", Document, "pin", always, { keycode: "PinDocument", keywords: "favorite star" }),
  keyboardShortcuts: windowCommand("Keyboard Shortcuts", Settings, "ks", always, {
    keycode: "ToggleHelp",
    keywords: "keys hotkeys help bindings",
  }),
  beautifulQueue: windowCommand("Toggle Beautiful Queue Variant", CardSettings, "", cards, {
    keywords: "beautiful queue variant display mode compact alpha experimental",
    description: "Switches the queue variant between Compact and Beautiful (Experimental).",
  }),
  resetQueueSize: windowCommand("Reset Queue Size", CardSettings, "rqs", cards, { keywords: "window width height" }),
  import: windowCommand("Import", ImportExport, "", always, {
    keywords: "files pdf upload bring",
  }),
  export: windowCommand("Export", ImportExport, "", always, {
    keywords: "anki package markdown html word opml backup save download",
  }),
  aiChat: windowCommand("AI Tutor", AiTools, "ai", always, { keycode: "ToggleAiChat", keywords: "ask tutor agent" }),
  newAiChat: windowCommand("New AI Tutor Chat", AiTools, "nai", always, {
    keycode: "NewAiChat",
    keywords: "ask tutor agent",
  }),
  aiTutorFullScreen: windowCommand("AI Tutor in Full Screen", AiTools, "aif", always, {
    keycode: "OpenAiTutorFullScreen",
    keywords: "ask agent",
  }),
  copyDebugInfo: windowCommand("Copy Debug Info", Debug, "cdi", always, {
    keycode: "CopyDebugInfo",
    keywords: "support diagnostics",
  }),
  reloadSearchCache: windowCommand("Prepare Search Again", Debug, "psa", always, {
    keywords: "reload rebuild search cache index missing notes",
  }),
  disableCustomCss: windowCommand("Toggle Custom CSS", Debug, "css", always, {
    keycode: "DisableCustomCSS",
    keywords: "style theme",
  }),
  downloadCommands: windowCommand("Download Command List", Debug, "csv", debugging, { keywords: "commands export" }),
  testRecorder: windowCommand("Open Test Recorder", Debug, "rec", debugging, { keycode: "OpenTestRecorder" }),
  answerDueAgain: windowCommand("Answer Due Cards: Again", Debug, "ada", debugging, { keywords: "bulk queue" }),
  answerDueHard: windowCommand("Answer Due Cards: Hard", Debug, "adh", debugging, { keywords: "bulk queue" }),
  answerDueGood: windowCommand("Answer Due Cards: Good", Debug, "adg", debugging, { keywords: "bulk queue" }),
  answerDueEasy: windowCommand("Answer Due Cards: Easy", Debug, "ade", debugging, { keywords: "bulk queue" }),
  answerGoalAgain: windowCommand("Answer Cards Up to the Goal: Again", Debug, "aga", debugging, {
    keywords: "bulk queue",
  }),
  answerGoalHard: windowCommand("Answer Cards Up to the Goal: Hard", Debug, "agh", debugging, {
    keywords: "bulk queue",
  }),
  answerGoalGood: windowCommand("Answer Cards Up to the Goal: Good", Debug, "agg", debugging, {
    keywords: "bulk queue",
  }),
  answerGoalEasy: windowCommand("Answer Cards Up to the Goal: Easy", Debug, "age", debugging, {
    keywords: "bulk queue",
  }),

  // States of lines that are on or off
  listItem: command("Numbered List Item", TextStyle, "li", onLines, {
    keycode: "TurnIntoListItem",
    keywords: "ordered numbers",
  }),
  hideBullet: command("No Bullet", TextStyle, "nb", onLines, { keywords: "hide bullet paragraph plain" }),
  quote: command("Quote", CodeMathQuote, "q", onLines, { keycode: "InsertQuote", keywords: "citation blockquote" }),
  callout: command("Callout", CodeMathQuote, "co", onLines, {
    keycode: "ToggleCallout",
    keywords: "box note tip info",
  }),
  codeBlock: command("Code Block", CodeMathQuote, "cb", onLines, {
    keycode: "InsertBlockCode",
    keywords: "snippet program monospace",
  }),
  document: command("Document", HierarchyAdvanced, "doc", onNotes, {
    keycode: "TagAsDocument",
    keywords: "page turn into",
  }),
  folder: command("Folder", HierarchyAdvanced, "fol", onNotes, { keycode: "TagAsFolder", keywords: "turn into" }),
  private: command("Private", HierarchyAdvanced, "pri", onNotes, {
    keycode: "TogglePrivate",
    keywords: "secret hide lock",
  }),
  cardCluster: command("Card Cluster", HierarchyAdvanced, "cl", onCards, {
    keywords: "together slide",
    description: "Turn this bullet into a card cluster",
    tooltip: "Test this bullet and all of its descendant cards together on a single slide in your queue.",
  }),

  // What lines are turned into
  heading1: command("Heading 1", Headings, "h1", onLines, { keycode: "HeaderLevel1", keywords: "title size header" }),
  heading2: command("Heading 2", Headings, "h2", onLines, { keycode: "HeaderLevel2", keywords: "title size header" }),
  heading3: command("Heading 3", Headings, "h3", onLines, { keycode: "HeaderLevel3", keywords: "title size header" }),
  heading4: command("Heading 4", Headings, "h4", onLines, { keycode: "HeaderLevel4", keywords: "title size header" }),
  heading5: command("Heading 5", Headings, "h5", onLines, { keycode: "HeaderLevel5", keywords: "title size header" }),
  heading6: command("Heading 6", Headings, "h6", onLines, { keycode: "HeaderLevel6", keywords: "title size header" }),
  normalText: command("Normal Text", Headings, "h0", onLines, {
    keycode: "HeaderClear",
    keywords: "clear heading size",
  }),
  highlightGray: command("Gray", Highlights, "bggr", onLinesOrTableRow, {
    keycode: "HighlightLevelGray",
    keywords: "background color highlight gray",
  }),
  highlightRed: command("Red", Highlights, "bgr", onLinesOrTableRow, {
    keycode: "HighlightLevelRed",
    keywords: "background color highlight red",
  }),
  highlightOrange: command("Orange", Highlights, "bgo", onLinesOrTableRow, {
    keycode: "HighlightLevelOrange",
    keywords: "background color highlight orange",
  }),
  highlightYellow: command("Yellow", Highlights, "bgy", onLinesOrTableRow, {
    keycode: "HighlightLevelYellow",
    keywords: "background color highlight yellow",
  }),
  highlightGreen: command("Green", Highlights, "bgg", onLinesOrTableRow, {
    keycode: "HighlightLevelGreen",
    keywords: "background color highlight green",
  }),
  highlightBlue: command("Blue", Highlights, "bgb", onLinesOrTableRow, {
    keycode: "HighlightLevelBlue",
    keywords: "background color highlight blue",
  }),
  highlightPurple: command("Purple", Highlights, "bgp", onLinesOrTableRow, {
    keycode: "HighlightLevelPurple",
    keywords: "background color highlight purple",
  }),
  noHighlight: command("No Highlight", Highlights, "bgc", onLinesOrTableRow, {
    keycode: "HighlightClear",
    keywords: "background color highlight white",
  }),
  concept: command("Concept", HierarchyAdvanced, "con", onLines, {
    keycode: "SetTypeToConcept",
    keywords: "type term",
  }),
  descriptor: command("Descriptor", HierarchyAdvanced, "des", onLines, {
    keycode: "SetTypeToDescriptor",
    keywords: "type attribute",
  }),
  question: command("Question", HierarchyAdvanced, "que", onLines, { keycode: "SetTypeToQuestion", keywords: "type" }),
  property: command("Property", HierarchyAdvanced, "pro", all(onLines, belowTag), {
    keycode: "SetTypeToSlot",
    keywords: "field column slot",
  }),
  template: command("Template", HierarchyAdvanced, "tpl", all(onLines, belowTag), { keywords: "tag content begin" }),
  automaticTemplate: command(
    "Apply Template Automatically",
    HierarchyAdvanced,
    "ata",
    all(onOneEditableNote, templates),
    {
      keywords: "tag default",
    },
  ),
  tagWithParent: command("Parent as Tag", References, "twp", onRows, { keycode: "TagWithParent", keywords: "label" }),
  addProperties: command("Add All Properties", References, "aap", all(onNotes, tagged), {
    keycode: "AddAllSlots",
    keywords: "slots fields",
  }),
  aiFlashcards: command("Make AI Flashcards", AiTools, "aic", onNotes, { keywords: "generate create cards" }),

  // Several lines together
  wrapInPortal: command("Wrap In Portal", References, "wip", all(onSelectedLines, outsideBacklinks), {
    keywords: "embed group",
  }),
  removeSelectionFromPortal: command(
    "Remove Selection From Portal",
    HierarchyMove,
    "rsp",
    all(onSelectedLines, inChosenPortal),
    { keywords: "hide" },
  ),

  // Moving, marking and removing lines
  indent: command("Indent", HierarchyMove, "in", onRows, {
    keycode: "Indent",
    keywords: "tab right nest",
    isFrequent: true,
  }),
  outdent: command("Outdent", HierarchyMove, "out", onRows, {
    keycode: "Outdent",
    keywords: "shift tab left unindent",
    isFrequent: true,
  }),
  outdentInPlace: command("Outdent in Place", HierarchyMove, "oip", onRows, {
    keywords: "shift tab left unindent keep following below",
    description: "After an outdent: the lines that followed go below, and all stand where they were",
  }),
  moveUp: command("Move Up", HierarchyMove, "up", onRows, {
    keycode: "SwapUp",
    keywords: "swap order",
    isFrequent: true,
  }),
  moveDown: command("Move Down", HierarchyMove, "dn", onRows, {
    keycode: "SwapDown",
    keywords: "swap order",
    isFrequent: true,
  }),
  todo: command("To-Do", DateTime, "todo", onLinesOrTableRow, {
    keycode: "ToggleTodoStatus",
    keywords: "task checkbox check done",
  }),
  moveBullet: command("Move Bullet", HierarchyMove, "m", onNotes, {
    keycode: "MoveZib",
    keywords: "parent location place",
    description: "Select a new parent for this bullet",
  }),
  moveAndFinish: command("Move Bullet and Finish Editing", HierarchyMove, "mf", all(onLines, inEditLater), {
    keycode: "MoveZibAndRemoveEditLater",
    keywords: "edit later parent",
  }),
  addTag: command("Add Tag", HierarchyMove, "at", onNotes, {
    keywords: "tag",
    description: "Add a tag to this bullet.",
  }),
  removeTag: command("Remove Tag", HierarchyMove, "rmt", all(onNotes, tagged), {
    keywords: "tag delete remove untag",
    description: "Remove a tag from this bullet.",
  }),
  deleteBullet: command("Delete Bullet", HierarchyMove, "del", onRows, {
    keycode: "DeleteZib",
    keywords: "remove",
  }),
  removeFromPortal: command("Remove From Portal", HierarchyMove, "rfp", all(onRows, inChosenPortal), {
    keycode: "HideZib",
    keywords: "hide",
  }),
  mergeBullet: command("Merge Into Another Bullet", HierarchyMove, "mi", onOneRowOrTitle, {
    keycode: "MergeZib",
    keywords: "combine join duplicate",
  }),
  mergeDuplicate: command("Merge Bullet With Duplicate Name", HierarchyMove, "mdn", onOneRow, {
    keycode: "MergeZibWithDuplicateName",
    keywords: "combine join",
  }),

  // One line
  multiLineCard: command("Multi-Line Flashcard", InsertFlashcard, "ml", all(onOneLine, cards), {
    keywords: "list set answer flashcards",
  }),
  listCard: command("Numbered-Answer Flashcard", InsertFlashcard, "lc", all(onOneLine, cards), {
    keywords: "ordered numbered sequence steps flashcards",
  }),
  multipleChoice: command("Multiple-Choice Flashcard", InsertFlashcard, "mcq", all(onOneLine, cards), {
    keywords: "quiz options flashcards",
  }),
  newTable: command("Table", Tables, "t", onOneRow, { brings: "table", keywords: "database rows columns properties" }),
  existingTable: command("Table of an Existing Tag", Tables, "tt", onOneRow, {
    brings: "table",
    keywords: "database view",
  }),
  simpleTable: command("Simple Table", Tables, "grid", onOneRow, { brings: "table", keywords: "grid cells" }),
  divider: command("Divider", Tables, "hr", onOneRow, { brings: "divider", keywords: "line separator rule" }),
  twoColumns: command("Two Columns", Tables, "col2", onOneRow, { brings: "divider", keywords: "layout" }),
  threeColumns: command("Three Columns", Tables, "col3", onOneRow, { brings: "divider", keywords: "layout" }),
  cellToList: command("Turn Cell Into List", Tables, "ctl", inTableCell, { keywords: "bullets" }),
  searchPortal: command("Search Portal", References, "sp", onOneRow, {
    brings: "portal",
    keywords: "query filter view embed",
  }),
  childPortal: command("Portal as Child", References, "pac", onOneLine, {
    brings: "portal",
    keycode: "AddChildPortal",
    keywords: "embed",
  }),
  alias: command("Add Alias", References, "al", onOneEditableNote, {
    keycode: "AddAlias",
    keywords: "synonym other name",
  }),
  showReferences: command("Show References", References, "sref", all(onOneNote, inOutline), {
    keycode: "DisplayReferences",
    keywords: "backlinks mentions",
  }),
  copyReference: command("Copy Reference", References, "cr", onOneNote, {
    keycode: "CopyReference",
    keywords: "link clipboard",
  }),
  copyReferenceWithContent: command("Copy Reference with Content", References, "crc", onOneNote, {
    keywords: "clipboard",
  }),
  copyReferenceAsPin: command("Copy Reference as a Pin", References, "crp", onOneNote, { keywords: "clipboard" }),
  copyPortal: command("Copy Portal", References, "cpo", onOneNote, {
    keycode: "CopyPortalReference",
    keywords: "clipboard embed",
  }),
  copyTag: command("Copy Tag", References, "cta", onOneNote, { keycode: "CopyTagReference", keywords: "clipboard" }),
  copyDesktopLink: command("Copy Desktop Link", References, "cdl", onOneNote, {
    keycode: "CopyReferenceDesktopApp",
    keywords: "address url clipboard",
  }),
  graph: command("Graph View", References, "gv", onOneNote, { keywords: "network map" }),
  sideImage: command("Right Side Image", ImageDrawing, "rsi", onOneLine, {
    keycode: "TurnIntoRightSideImage",
    keywords: "picture photo",
  }),
  addSource: command("Add Source", Sources, "src", onOneLine, {
    keycode: "AddSource",
    keywords: "upload file pdf link web video",
  }),
  examDate: command("Set Exam Date", DateTime, "exam", all(onOneNote, cards), {
    keywords: "test schedule deck",
  }),
  zoomIn: command("Zoom Into Bullet", HierarchyAdvanced, "zi", onOneLineOrTableRow, {
    keycode: "ZoomIntoZib",
    keywords: "open focus due date repeat monthly remind priority",
    description: "The page of a to-do has its dates, and how it repeats",
  }),
  zoomInPane: command("Zoom Into Bullet in Other Pane", HierarchyAdvanced, "zip", onOneLineOrTableRow, {
    keycode: "ZoomIntoZibInOtherPane",
    keywords: "open beside",
  }),
  zoomOut: command("Zoom Out", HierarchyAdvanced, "zo", belowAnotherNote, {
    keycode: "ZoomOutOfZib",
    keywords: "parent up",
  }),
  zoomOutPane: command("Zoom Out in Other Pane", HierarchyAdvanced, "zop", belowAnotherNote, {
    keycode: "ZoomOutOfZibInOtherPane",
    keywords: "parent up",
  }),
  expand: command("Expand", HierarchyAdvanced, "exp", onFoldableRows, {
    keycode: "Expand",
    keywords: "open unfold show",
    isFrequent: true,
  }),
  collapse: command("Collapse", HierarchyAdvanced, "col", onFoldableRows, {
    keycode: "Collapse",
    keywords: "close fold hide",
    isFrequent: true,
  }),
  collapseAll: command("Collapse All Below", HierarchyAdvanced, "cab", inOutline, {
    keycode: "CollapseAllDescendants",
    keywords: "fold descendants",
  }),
  toggleAll: command("Expand or Collapse All Below", HierarchyAdvanced, "eab", inOutline, {
    keycode: "CollapseChildrenDescendantShift",
    keywords: "fold unfold descendants",
  }),
  sortChildren: command("Sort Children A to Z", HierarchyAdvanced, "saz", all(onNotes, withChildren), {
    keywords: "order alphabet ascending lines",
  }),
  sortChildrenDown: command("Sort Children Z to A", HierarchyAdvanced, "sza", all(onNotes, withChildren), {
    keywords: "order alphabet descending lines",
  }),
  showHiddenChildren: command("Show Hidden Children", HierarchyAdvanced, "shc", all(onOneLine, inPortal), {
    keycode: "Include All Hidden Children",
    keywords: "include portal",
  }),
  showAllDescendants: command("Show All Descendants", HierarchyAdvanced, "sad", all(onOneLine, inPortal), {
    keycode: "IncludeAllDescendants",
    keywords: "include portal",
  }),
  removeParentFromPortal: command(
    "Remove Parent From Portal",
    HierarchyAdvanced,
    "rpp",
    all(onOneLine, belowFirstLevelOfPortal),
    {
      keycode: "HideParentZib",
      keywords: "hide",
    },
  ),
  searchDescendants: command("Search Below This Bullet", HierarchyAdvanced, "sbb", all(onOneNote, inOutline), {
    keycode: "SearchDescendants",
    keywords: "find children hidden",
  }),
  addChild: command("Add Child", HierarchyAdvanced, "ac", onOneLine, {
    keycode: "AddChild",
    keywords: "new bullet nested",
    isFrequent: true,
  }),
  addChildWhole: command("Add Empty Child", HierarchyAdvanced, "aec", onOneLine, {
    keycode: "AddChildWithoutSplittingText",
    keywords: "new bullet nested",
    isFrequent: true,
  }),
  openInNewTab: command("Open in New Tab", HierarchyAdvanced, "ont", all(withTabs, onOneNote), {
    keycode: "OpenSelectedZibInNewTab",
  }),

  // Cards that are there already. Whoever types "flashcard" rather wants a new one.
  typeInAnswer: command("Type In Answer", CardOptions, "tia", all(onNotes, cards, outsideTableCells), {
    keywords: "type answer keyboard flashcards cards spelling language text",
    description:
      "When practicing this flashcard and its descendants, compare your typed answer to the answer on the back of the card",
  }),
  editLater: command("Edit Later", CardOptions, "pel", all(onLines, outsideTableCells), {
    description: "Mark this bullet as needing correction or improvement.",
    keycode: "ToggleEditLater",
    keywords: "fix improve correct",
  }),
  enableCards: command("Enable Flashcards", CardOptions, "ef", onCards, {
    keycode: "TogglePractice",
    keywords: "disable practice cards",
  }),
  forwardCard: command("Forward Flashcard", CardOptions, "ff", all(onCards, withBack), {
    keycode: "TogglePracticeForwards",
    keywords: "direction front practice",
  }),
  backwardCard: command("Backward Flashcard", CardOptions, "fb", all(onCards, withBack), {
    keycode: "TogglePracticeBackwards",
    keywords: "direction reverse practice both",
  }),
  cardItem: command("Card Item", CardOptions, "ci", onCards, {
    keycode: "TurnIntoCardItem",
    keywords: "multi-line answer",
  }),
  extraDetail: command("Extra Card Detail", CardOptions, "xd", onCards, { keywords: "context note back" }),
  hideAllTestOne: command("Hide All, Test One", CardOptions, "hato", all(onCards, withClozes(1)), {
    keycode: "ToggleHideAllTestOne",
    keywords: "cloze occlusion",
  }),
  disableDescendants: command("Disable Descendant Cards", CardOptions, "ddc", all(onNotes, cards, outsideTableCells), {
    keywords: "pause folder stop",
  }),
  mergeClozes: command("Merge All Clozes", CardOptions, "mac", all(onCards, withClozes(2)), {
    keycode: "MergeAllClozes",
    keywords: "join one card",
  }),
  resetCards: command("Reset Flashcards for Bullet", CardSettings, "reset", onCards, {
    keywords: "reset rep history schedule",
    description: "Reset scheduling for this bullet's cards, as if you'd never seen them before",
  }),
  resetCardsDeep: command(
    "Reset Flashcards for Bullet and Descendants",
    CardSettings,
    "resetd",
    all(onOneEditableNote, cards),
    { keywords: "reset rep history schedule" },
  ),
  editSrsData: command("Edit Spaced Repetition System (SRS) Data", CardSettings, "srs", all(onLines, cards), {
    keycode: "EditSrsData",
    keywords: "edit manage srs flashcard spaced repetition card",
  }),
  metadata: command("View Bullet Metadata", CardMetadata, "meta", onOneNote, {
    keycode: "ViewMetadata",
    keywords: "metadata info card flashcard history",
    description: "Info about the bullet and its flashcards, including practice history",
  }),

  // The whole document
  hideBullets: command("Hide Bullets", Document, "hb", inEditableDocument, {
    keywords: "document style hide bullets hide bullet remove bullet no bullet",
  }),
  wideLayout: command("Wide Layout", Document, "wl", inEditableDocument, {
    keywords: "document style wide layout full width",
  }),
};

/**
 * The union of all keys above, such as "bold" or "wideLayout". It can be this exact only because
 * `commands` has no type of its own: annotated as a record with string keys, it would make this a
 * plain string, and a misspelt id would pass. A new row adds its id by itself. `CommandActions`
 * has every id as optional, so a row whose action was forgotten is no type error. The tests also
 * name ids, some as plain strings, which a renamed key does not reach.
 */
export type CommandId = keyof typeof commands;
/**
 * The same object under a wider type. Here each row is checked to be a `CommandRow`, and readers
 * see the optional fields on every row, also where the row leaves them out. `Readonly` keeps typed
 * code from replacing a row; it does not freeze the object, nor does it cover the fields within a
 * row. `Object.entries` gives the rows in the order in which they are written, which holds for
 * keys that are words; a key that is a whole number would come before all others.
 */
export const commandTable: Readonly<Record<CommandId, CommandRow>> = commands;

/**
 * Where a command stands in the lists: a category alone, or a category together with one of its
 * parts. Both forms exist so that a row can pass either in the same position, `TextStyle` as well
 * as `Headings`. `command` tells them apart by whether the value is a string, so a third form
 * would need a branch there. The field names are those of `CommandRow`, because the object is
 * spread into the row as it is.
 */
type Place = string | { category: string; subCategory: string };
/**
 * The fields that a row may leave out, picked from `CommandRow` so that their types cannot drift
 * apart. Two optional fields are missing on purpose of the type: `isOmnibarOnly` is set by
 * `windowCommand` and cannot be passed along with the details, and `icon` cannot be given in this
 * way either. A new optional field of `CommandRow` has to be added to this list before a row can
 * use it.
 */
type Details = Pick<CommandRow, "brings" | "keycode" | "description" | "tooltip" | "keywords" | "isFrequent">;

/**
 * Builds one row. What every command must have is passed by position, so a row without a code or
 * condition does not compile; the rest comes by name at the end. Name and quick code are both
 * strings, so the compiler would not notice if the two were swapped. The table calls this before
 * the line is reached, which works because function declarations are ready from the start of the
 * module. As a constant holding an arrow function it would throw while the module loads.
 */
function command(name: string, place: Place, quickCode: string, when: Condition, details?: Details): CommandRow {
  // A string becomes `category`; an object brings `category` and `subCategory`. So "Red" gets the
  // category `HeadingsHighlights`, the subcategory "Highlight" and the code "bgr", while "Bold"
  // gets `TextStyle` and no `subCategory` field at all. Missing details spread to nothing. The
  // details come last, yet their type has none of the required fields, so they are not meant to
  // replace any. The place is copied into the row, so rows of one part do not share an object.
  return { name, ...(typeof place === "string" ? { category: place } : place), quickCode, when, ...details };
}

/**
 * For commands that are offered in the palette and not in a line. Its parameters are taken from
 * `command`, so both accept the same row and switching between them is a matter of the name. The
 * choice also matters for keys: while a dialog is open, `actionsMeantBy` drops the keys of such
 * commands, apart from the few that it lists itself. A condition of `always` does not call for
 * this function: finding, filtering and pinning use `command`, so that they are offered in a line
 * too.
 */
function windowCommand(...row: Parameters<typeof command>): CommandRow {
  // The mark is added after the spread, to a new object, and is either `true` or absent. Rows made
  // by `command` do not have it as `false`, so readers test whether it is truthy.
  return { ...command(...row), isOmnibarOnly: true };
}

/**
 * Makes one place for each name, in the order of the names, for the caller to take apart by
 * position. Taking out more constants than there are names leaves the last ones undefined, and
 * `command` would then build rows without a category, since spreading undefined adds nothing. Like
 * `command`, it is called above its own declaration and has to remain a function declaration.
 */
function subCategories(category: string, ...names: string[]): Place[] {
  // With `Hierarchy`, "Advanced" and "Move & Delete" this gives two objects that have the same
  // category and differ in `subCategory`.
  return names.map((subCategory) => ({ category, subCategory }));
}
