import type { FocusId, FocusProps } from "#client/records/focus_id.ts";
import { declareSession, SessionFamily, SessionValue } from "./session_var.ts";

/**
 * What screens and services of one page share for as long as the page lives: every load starts from these defaults.
 * Values are kept by reference. What all windows must know of is in `TabSyncedSession`.
 */
export const FastSession = declareSession({
  // Updates and reloads
  hotReload: { updateAvailable: value(false) },
  hotReloadAvailable: value(false, "hotReload.updateAvailable"),
  desktopAppUpdateInProgress: value(false),
  enablePageBundleUpdater: value(false),
  needToRefreshToSync: value(false),
  forceRerenderPanes: value(0),
  pendingUpgrade: unset<any>(),

  // Window, layout and routing
  windowInnerWidth: unset<number>(),
  windowInnerHeight: unset<number>(),
  smallWindow: unset<boolean>(),
  showUI: unset<boolean>(),
  blurScreen: value(false),
  hideTopToolbar: value(false),
  currentRouteName: unset<string>(),
  traceRoutingChanges: value(false),
  /** The window and pane tree of the current tab. */
  currentWindowTree: unset<any>(),
  /** Only the tab store writes it. */
  currentTabId__READ_ONLY__: unset<string>("currentTabId"),
  triggerRenameCurrentTab: value(false),
  focusedPaneDocumentId: unset<string>(),
  focusedPaneOneDocumentId: unset<string>(),
  focusedPaneTwoDocumentId: unset<string>(),
  /** A tab of the right sidebar that was asked for while the sidebar did not list it yet. */
  lazyOpenRightSidebarTab: orNull<string>("lazyOpenRightSidebar"),
  lastRightSidebarSummaryScrollTop: value(0),
  numCardsAddedToRightSidebarEditor: value(0),
  temporarilyOpenWikipediaRightPane: unset<any>(),
  disableGlobalKeyboardShortcuts: value(false),
  disableSwipeToGoBack: value(false),
  isNativeViewVisible: value(false),

  // Left sidebar and tutorials
  leftSidebar: {
    /** The tutorial topic to show. */
    showVideo: value<string | false>(false),
    tutorialId: orNull<string>(),
  },
  openLeftSidebarTutorial: unset<any>(),
  openLeftSidebarTutorialCategory: unset<any>(),
  leftSidebarForceSkipInitialOnboardingShowAnkiGuide: value(false),
  tutorialsPageActiveTutorialId: unset<string>(),
  tutorialsPageActiveTutorialSectionId: unset<string>(),
  tutorialsPageAutoplayVideoId: unset<string>(),
  tutorialsPageAutoplayVideoSectionId: unset<string>(),
  tutorialsPageQuickstartSidebarClicked: value(false),
  highlightedFolderButtonType: orNull<string>(),

  // Account, demo mode and knowledge bases
  signIn: { email: unset<string>(), displayName: unset<string>(), password: unset<string>() },
  invite: { token: unset<string>() },
  redirectToLogin: value(false),
  deleteUnsyncedChangesOnLogout: value(false),
  redirectToPrivacyConsentPage: value(false),
  autoReSignUp: value(false),
  isInDemoMode: value(false),
  demoClearedQueue: value(false),
  /** Background work that finds it true stops. */
  switchingKnowledgebase: value(false),
  noKnowledgeBaseAccess: value(false),
  shouldDisplayPrivateZib: value(false),
  forceAllowStats: unset<boolean>(),

  // Focus and editing
  /** Written by the focus manager. */
  focusedElementId: value<FocusId | undefined>([]),
  /** What had the focus when it left the note that was edited last. */
  editedPrevFocusedElementId: value<FocusId | undefined>([]),
  focusedElementProps: unset<FocusProps>(),
  currentZibBeingEdited: unset<string>(),
  activeFocusBlurringAction: orNull<string>(),
  /** The key that was pressed while such an action ran. */
  focusBlurringActionKey: orNull<string>(),
  isFocusedOnTableListCell: value(false),
  lastFocusedTableCellNodeId: orNull<string>(),
  currentFocusedPortal: unset<any>(),
  currentFocusedPortalSurroundingPortal: unset<any>(),
  currentHoveredPortal: unset<any>(),
  activePortalHeader: unset<any>(),
  activeHoveredZibBody: unset<any>(),
  activeHoveredTableNodeId: orNull<string>(),
  simpleTableNodeActiveRowOrColumnDrag: orNull<any>(),
  highlightedZib: unset<string>(),
  activeClickReferenceGlowAnchor: unset<any>(),
  activeCategory: unset<any>(),
  currentFocusedZibId: orNull<string>(),
  currentFocusedFlashcardNodeId: orNull<string>(),
  currentFocusedFlashcardType: orNull<string>(),
  moveFocusToThisCurrentZibGeneration: orNull<any>(),
  preventNativeSelectionChangeForParkedCursor: value(false),
  preventEditorScrollIntoViewIfFocusPointCovered: value(false),
  blockScrollingForNextNodeUpdate: value(false),
  isContinousEnterPressedToAddZib: value(false),
  isMultiSelectModeActiveOnDocument: value(false),
  isBulletMenuOpened: value(false),
  isSixDotMenuOpened: value(false),
  hasInlineMenuOnEditor: value(false),
  forceEnableEditorSwipeInReadOnly: value(false),
  forceMarkdownMode: value(false),
  reRenderBlankDocumentAddTag: value(0),
  deletedZibNotice: unset<any>(),
  otherZibStack: unset<any>(),
  otherZibStackOpen: value(false),
  hierarchicalSearchPinnedContext: unset<any>(),
  zoomAnimation: { dontAnimateNext: unset<boolean>() },
  propertyZibCellZibIdForGlowingOnGenerateCardsButton: orNull<string>(
    "propertyTableZibIdForGlowingOnGenerateCardsButton",
  ),
  hasClickedSubcardButton: value(false),
  hasSeenSubcardInstructions: value(false),

  // Clipboard and capture
  /** What was copied inside the page, by media type, where the system's clipboard cannot carry all of it. */
  virtualClipboardData: value<Record<string, string>>({}),
  skipNextCopyEvent: value(false),
  copiedToClipboardIndicatorInfo: orNull<any>("copiedToClipboardIndicatorPosition"),
  capturedText: value(""),
  capturedTextBlurred: value(false),
  isMagicCopyPasteOpen: value(false),

  // Drag and drop
  activeDragContext: unset<any>(),
  dragDropCursor: unset<any>(),
  dragPreviewRenderContextDropPosition: unset<any>(),
  dragPreviewRenderContextFadeOut: unset<any>(),
  /** Where the line is drawn that shows the place of a drop. */
  blueDropPositionIndicator: unset<any>(),

  /** What the omnibar acts on. */
  omnibar: {
    query: value<any[]>([]),
    zibId: unset<string>(),
    currentlyFocusedNode: unset<any>(),
    zibTextCache: unset<any>(),
    editorCommands: unset<any>(),
    addPortalMode: value(false),
    prevFocusId: unset<any>(),
    prevFocusProps: unset<any>(),
    selectedRange: unset<any>(),
    selectedDeepZibHighestLevelIds: unset<string[]>(),
    selectedRangeRecursively: unset<any>(),
    portalId: unset<string>(),
    controller: unset<any>(),
    rootFocusId: unset<any>(),
  },

  // Documents, PDFs, learning pages and AI
  showUploadPDF: unset<any>(),
  showUploadPDFSource: unset<any>(),
  showUploadPDFTip: value(false),
  fakePDFBarNumberOfSeconds: unset<number>(),
  pdfHighlightMode: value(true),
  lastPDFZoom: value<string | number>("auto"),
  isPdfDrawingCanvasActive: value(false),
  isDocumentDrawingCanvasActive: value(false),
  preventImageOcclusionLoadForBrowserPrint: value(false),
  unifiedLearningPageToolbarsVisible: value(true),
  openLearningPageTab: value("PDF"),
  currentLearningPageController: unset<any>(),
  /** The pages of a section that somebody reads now. */
  guidedReading: orNull<GuidedReading>(),
  lastOpenedChapterId: orNull<string>(),
  lastOpenedChapterScrollTop: orNull<number>(),
  learnSummaryAIChatContext: orNull<any>(),
  aiChatMode: value("normal"),
  isAICardGenerationActive: value(false),
  isAIRateLimited: value(false),
  lastUsedAutoSuggestedWikiImage: orNull<any>("lastSuggestedImageAdded"),
  forceSyncFiles: { progress: unset<any>() },
  bulkLoginDownloadDownloaderProgress: unset<any>(),

  // Audio
  audioViewerTranscriptType: orNull<string>(),
  audioViewerImmediatePostTranscribeRequest: value(false),
  isListeningInQueue: value(false),
  /** Also while it pauses. */
  isReadingAloud: value(false),

  // Practice, cards and question bank
  blockQueueSwiping: value(false),
  cardTableFilter: value<CardTableFilter>({
    documents: [],
    tags: [],
    search: "",
    query: null,
    quickFilter: null,
    showDisabledCards: false,
  }),
  currentMCATQbankPassage: unset<any>(),
  currentMCATQbankPassageQuestionIndex: value(0),
  currentMCATQbankTimeTaken: value(0),
  forceOpenSpecificQBankQuestionId: unset<string>(),
  forceOpenSpecificQBankQuestionAnswerIndex: unset<number>(),

  // Pages and their searches
  tagsPageSearchQuery: value(""),
  alzIvadoSearchQuery: value(""),
  /** The kind of notes that the list of all notes shows: the name of a field of its records. */
  alzIvadoRequestedFilter: value(""),
  lastCommunityCategoryPage: unset<any>(),
  lastCommunityPageToKeepOpen: unset<any>(),

  // Onboarding
  mobileOnboardingStart: unset<any>(),
  mobileOnboardingFlashcardsParentZibId: unset<string>(),
  currentOnboardingWidget: orNull<any>(),
  onboardingDec2025OpenFolderUploadPopupOnce: value(false, "onboardingDec2025.openFolderUploadPopupOnce"),
  onboardingDec2025OpenFolderCreateDocMenuOnce: value(false, "onboardingDec2025.openFolderCreateDocMenuOnce"),
  onboardingDec2025ShowNotesDocInfographic: value(false, "onboardingDec2025.showNotesDocInfographic"),
  onboardingDec2025ShowUploadPillTooltip: value(false, "onboardingDec2025.showUploadPillTooltip"),

  // Help and support
  savedHelp: {
    requestType: value("accountIssue", "savedHelpRequestType"),
    screenshot: value<any[]>([], "savedHelpScreenshot"),
    message: value<any[]>([], "savedHelpMessage"),
  },
  isIntercomDebugToolbarOpen: value(false),
  intercomReport: orNull<any>(),

  plugins: {
    numberOfInstalledPlugins: value(0),
    /** Raised when the index widget of an installed plugin runs. */
    numberOfInstalledPluginsLoaded: value(0),
    numberOfInstalledPluginsCheckedForUpdate: value(0, "plugins.numberOfInstalledPluginsLoaded"),
    completedInitialLoad: value(false),
  },

  // Debug and developer tools
  debug: {
    forceLegacyPDFLearningTools: value(false),
    componentFocus: value(false),
    beautifulQueueNewbieTipThresholdBypass: value(false),
    drawingCanvas: value(false),
    showDrawingCanvasHitTargetVisualizer: value(false),
    showDrawingCanvasBorders: value(false),
    drawingCanvasTabletMode: value(false),
    forceDrawingCanvasWritingWindow: value(false),
    drawingCanvasInputTypeOverride: orNull<string>(),
    recordTest: value(false),
    zibData: value(false),
    boxFocusedElement: value(false),
    eventTables: value(false),
    performanceDevTool: value(false, "debug.performance"),
    syncingDevTool: value(false, "debug.syncing"),
    undoStack: value(false),
    demoDocs: value(false),
    aiTools: value(false),
  },
  enableEventTables: value(false),
  showDropTargetDebugger: value(false, "showDropTargetDeugger"),
  showDocumentScrollBoundaries: value(false),
  consoleTimeHierarchyTree: value(false),
  consoleTimePreciseHierarchyTree: value(false),
  consoleTimePerformanceTrackers: value(false),

  // By the id of a Zib, a deck or something else
  hasRunFunctionOnPageLoad: family(false),
  /** Set to a new random number when a Zib's text changed outside its editor: open editors of it then read it again. */
  externalTextUpdateVersion: family<number | undefined>(undefined),
  showDeckListDocument: family(false),
  showDeckDocumentForDeck: family(false, "showDeckUIForDeck"),
  currentBlocks: family<any>(undefined),
  inLazyLoadState: family(false),
});

export interface GuidedReading {
  learnPdfSectionId: string;
  sourcesToRead: readonly { sourceZibId: string; pages: readonly number[] }[];
}

export interface CardTableFilter {
  documents: string[];
  tags: string[];
  search: string;
  query: any;
  quickFilter: any;
  showDisabledCards: boolean;
}

type Widened<T> = T extends boolean ? boolean : T extends number ? number : T extends string ? string : T;

function value<T>(defaultValue: T, key?: string): SessionValue<Widened<T>> {
  return new SessionValue(defaultValue as Widened<T>, key);
}

function unset<T>(key?: string): SessionValue<T | undefined> {
  return new SessionValue<T | undefined>(undefined, key);
}

function orNull<T>(key?: string): SessionValue<T | null> {
  return new SessionValue<T | null>(null, key);
}

function family<T>(defaultValue: T, key?: string): SessionFamily<Widened<T>> {
  return new SessionFamily(defaultValue as Widened<T>, key);
}
