/** One step of the way to an element, from the window manager down to the innermost. */
export interface FocusStep {
  type: FocusContext | FeaturePlace;
  /** Tells apart siblings of the same type: the id of a note, a pane or a portal. */
  key?: string;
  /** The element deals with undo and redo itself; those of the application stay away. */
  blockUndoRedo?: true;
}

/** The path of an element. Nothing has the focus when it is empty or absent. */
export type FocusId = readonly FocusStep[];

/** An offset past the end of every text, also of a long log. */
export const END_OF_TEXT = 1_000_000_000;

/** What is selected in the focused element. Writers add fields of their own; the manager only stores and compares. */
export interface FocusProps {
  type: FocusPropsType;
  /** Offsets in the linear text of an element. Anything beyond the text, such as `END_OF_TEXT`, is its end. */
  anchor?: number;
  focus?: number;
  /** Where a run of moves from line to line began, so that it keeps its column. */
  prevAnchor?: number;
  prevFocus?: number;
  selectedRange?: readonly string[];
  selectedRangePortal?: string;
  /** The end that moves is the first one. */
  selectedRangeReversed?: boolean;
  [field: string]: unknown;
}

export const FocusPropsType = { Text: "text", SelectedRange: "selectedRange" } as const;
export type FocusPropsType = (typeof FocusPropsType)[keyof typeof FocusPropsType];

/** The kinds of steps, by where they stand. */
export const FocusContext = {
  // Window frame, panes and chrome
  MultipleWindows: "multipleWindows",
  MultipleWindowsPanel: "multipleWindowsPanel",
  WindowManager: "windowManager",
  WindowPane: "windowPane",
  WindowOne: "windowOne",
  WindowTwo: "windowTwo",
  Tab: "tab",
  Breadcrumbs: "Breadcrumbs",
  MobileTabBar: "MobileTabBar",
  NotificationPanel: "notificationPanel",
  Dropdown: "Dropdown",
  Popup: "popup",
  NotesPopup: "notesPopup",

  // Sidebars
  RightSidebar: "rightSidebar",
  RightSidebarHelpInput: "RightSidebarHelpInput",
  LeftSidebarTutorial: "LeftSidebarTutorial",
  DocumentSidebar: "documentSidebar",
  DocumentSidebarEmoji: "documentSidebarEmoji",
  ZibDocumentSidebar: "ZibDocumentSidebar",

  // Documents and the outline editor
  Document: "document",
  Documents: "documents",
  UserDocument: "userDocument",
  DocumentHeader: "documentHeader",
  DocumentParents: "documentParents",
  DocumentSource: "documentSource",
  ZibPage: "ZibPage",
  HierarchyEditorTree: "hierarchyEditorTree",
  HierarchyEditorTreePortal: "hierarchyEditorTreePortal",
  HierarchyEditorTreeZib: "hierarchyEditorTreeZib",
  ZibHierarchyEditorTree: "zibHierarchyEditorTree",
  HierarchyEditorTemplateFields: "hierarchyEditorTemplateFields",
  HiddenChildren: "hiddenChildren",
  ExtraDate: "extraDate",
  Key: "key",
  Value: "value",
  FieldKey: "fieldKey",
  AddProperty: "addProperty",
  TemplateValueEditor: "TemplateValueEditor",
  TemplateValueTextEditor: "TemplateValueTextEditor",
  DropToOpenAsDocument: "dropToOpenAsDocument",
  HoverPreview: "HoverPreview",
  ZibEmoji: "zibEmoji",

  // Sources and tags of a document
  DocSources: "docSources",
  DocTags: "docTags",
  AddSources: "addSources",
  AddTags: "addTags",
  SourceAndTagPills: "sourceAndTagPills",
  TagBar: "tagBar",
  Tag: "tag",

  // Rich text and inline elements
  RichTextEditor: "richTextEditor",
  RichTextEditorItem: "richTextEditorItem",
  RichTextEditorAliasPopup: "richTextEditorAliasPopup",
  RichTextEditorFakeEmbed: "richTextEditorFakeEmbed",
  Alias: "alias",
  Cloze: "cloze",
  Latex: "latex",
  Image: "image",
  ImageNode: "imageNode",
  ImageSelector: "imageSelector",
  InlineLink: "inlineLink",
  InlineLinkMenu: "inlineLinkMenu",
  LinkBox: "linkBox",
  LinkContextMenu: "LinkContextMenu",
  LinkEditPopup: "LinkEditPopup",
  ZibReferenceNode: "zibReferenceNode",
  SelectedTextMenu: "selectedTextMenu",
  EmojiPicker: "EmojiPicker",
  ChangeCodeLanguage: "ChangeCodeLanguage",
  ChangeSearchableDropdown: "ChangeSearchableDropdown",
  EmbedWebsite: "embedWebsite",
  AudioVideo: "audioVideo",
  RightSideImagePopup: "RightSideImagePopup",
  RightSideUploadedImagePopup: "RightSideUploadedImagePopup",
  FocusableInput: "focusableInput",
  TextArea: "textArea",

  // Tables
  Table: "Table",
  TableTitle: "tableTitle",
  TableTagTitle: "tableTagTitle",
  TableColumnTitle: "tableColumnTitle",
  TableCellList: "tableCellList",
  TableCellPopup: "tableCellPopup",
  TableSearch: "TableSearch",
  TableImageUploadPopup: "TableImageUploadPopup",
  TableRowBulkEditPopup: "TableRowBulkEditPopup",
  ColumnConfigurationMenu: "columnConfigurationMenu",
  SimpleTableCellMenu: "simpleTableCellMenu",
  SearchExistingTable: "searchExistingTable",
  CardTableSearchQuery: "cardTableSearchQuery",

  // Search, find and replace, queries
  Omnibar: "omnibar",
  QuickAdd: "quickAdd",
  FullPageSearch: "fullPageSearch",
  ZibSearchPopup: "zibSearchPopup",
  ExamDeckZibSearchPopup: "ExamDeckZibSearchPopup",
  SelectZib: "selectZib",
  SearchResult: "searchResult",
  SearchResultItem: "searchResultItem",
  QueryBuilder: "queryBuilder",
  QueryNodeEditor: "queryNodeEditor",
  ExpressionSelect: "ExpressionSelect",
  CtrlF: "ctrlF",
  CtrlFFind: "ctrlFind",
  CtrlFReplace: "ctrlReplace",
  CtrlFFilter: "ctrlFilter",
  Find: "find",
  Replace: "replace",
  DrawingCanvasCtrlFFind: "drawingCanvasCtrlFFind",

  // Practice, cards and decks
  Queue: "queue",
  TypeAnswerBox: "typeAnswerBox",
  ArticleQueue: "articleQueue",
  QueueFolderDropdownSelector: "queueFolderDropdownSelector",
  CustomEditLaterMessage: "customEditLaterMessage",
  DeckTopicsList: "deckTopics",
  DeckTopic: "deckTopic",
  AddDeckTopic: "addDeckTopic",
  MCATFeedback: "MCATFeedback",
  GenerateCardsPopup: "GenerateCardsPopup",
  FlashcardPreview: "FlashcardPreview",
  UpvoteDownvoteFeedback: "UpvoteDownvoteFeedback",

  // Reader and drawing
  PDF: "pdf",
  PdfPageNumber: "pdfPageNumber",
  PDFUploader: "pdfUploader",
  Reader: "reader",
  AreaHighlight: "areaHighlight",
  Drawing: "drawing",
  PDFDrawingCanvas: "PDFDrawingCanvas",
  DocumentDrawingCanvas: "DocumentDrawingCanvas",
  PDFLearningPageHeaderMenu: "PDFLearningPageHeaderMenu",

  // Published content and articles
  PublishedKnowledgeBase: "publishedKnowledgeBase",
  ArticleViewer: "articleViewer",
  Article: "article",

  // Plug-ins
  PluginZibRichTextEditor: "pluginZibRichTextEditor",
  PluginRichTextViewer: "pluginRichTextViewer",
  PluginQueue: "pluginQueue",

  // AI and learning
  AIChatContainer: "AIChatContainer",
  AIChatPortal: "AIChatPortal",
  AskAIInput: "AskAIInput",
  InteractiveTutorDoneButton: "InteractiveTutorDoneButton",
  NewSemesterClassNameInput: "newSemesterClassNameInput",

  // General elements
  Toolbar: "toolbar",
  Controls: "controls",
  Menu: "menu",
  HelpMessage: "helpMessage",
  Screenshot: "screenshot",
  Debugger: "debugger",
  Title: "title",
  Date: "date",
  Merge: "merge",
  AddNode: "addNode",
  EditEdge: "editEdge",
} as const;
export type FocusContext = (typeof FocusContext)[keyof typeof FocusContext];
/** A feature names its own places itself, with its folder in front: "graph_view:search". */
export type FeaturePlace = `${string}:${string}`;

/** Steps are the same when all their fields are, whatever their order; a field without a value is as good as none. */
export function isSameStep(a: FocusStep | undefined, b: FocusStep | undefined): boolean {
  return a === b || (a !== undefined && b !== undefined && stepToText(a) === stepToText(b));
}

/** The whole path equals the other one; an absent path equals only an absent one. */
export function isSamePath(a: FocusId | undefined, b: FocusId | undefined): boolean {
  if (a === b) return true;
  return a !== undefined && b !== undefined && a.length === b.length && startsWithPath(a, b);
}

export function startsWithPath(path: FocusId, prefix: FocusId): boolean {
  return prefix.length <= path.length && prefix.every((step, i) => isSameStep(step, path[i]));
}

/** The steps after the prefix, none when the path is not below it. */
export function focusIdDiff(prefix: FocusId, path: FocusId): FocusId {
  return startsWithPath(path, prefix) ? path.slice(prefix.length) : [];
}

export function extractWindowPaneFocusElements(path: FocusId | undefined): FocusId {
  return (path ?? []).filter(({ type }) => type === FocusContext.WindowManager || type === FocusContext.WindowPane);
}

/** The key under which a path is watched. */
export function pathToText(path: FocusId | undefined): string {
  return path ? path.map(stepToText).join("\n") : "absent";
}

function stepToText({ type, key, blockUndoRedo }: FocusStep): string {
  return JSON.stringify([type, key, blockUndoRedo]);
}

/** The path of a pill that names a source or a tag of a document, and of the input beside it. */
export function getFocusIdForSourceAndTagPill(
  prefix: FocusId,
  pillKind: string,
  withInput: boolean,
  documentId?: string,
  tab?: string,
): FocusId {
  const path: FocusStep[] = [...prefix, { type: FocusContext.DocSources, key: `${pillKind}-${documentId ?? ""}` }];
  if (tab) path.push({ type: FocusContext.Tab, key: `${tab}-${documentId ?? ""}` });
  if (withInput) path.push({ type: FocusContext.FocusableInput, blockUndoRedo: true });
  return path;
}

export function getFocusIdForSourcesBar(prefix: FocusId): FocusId {
  return [...prefix, { type: FocusContext.DocSources }];
}
