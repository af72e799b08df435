/** Names that stay although nothing in this project imports them, by what they are for. */
const names = {
  "The build, the measurements and the window tests call these by their names": `
    __vitePreload main startVirtualScreen`,
  "Packing on macOS and Windows takes these": `
    mac windows`,
  "The host has these calls: each channel has its own function": `
    ipcClearHttpCache ipcGetDataUrlFromPath ipcMaximize ipcMinimize ipcOpenFile ipcOpenPath ipcPathJoin ipcQuit
    ipcShowFileInFolder`,
  "The phone's shell has these beside its own screens": `
    blockNativeSwitchFromSheet buildNativeDeckSummary closeMobileTranscriptMenuSheet mobileTranscriptMenuSheetOpen
    mobileTranscriptShowKeyMoments openMobileTranscriptMenuSheet rememberNativeReturnRoute useNativeToolbarItems vibrateLight
    waitForDocumentVisible`,
  "A backend sends or expects these, with the rest of their set": `
    ALIAS_ID_QUERY_PREFIX getDesktopLoginKey getLongPollingJobInfo GradingPayload hasDomainErrorCode hasJobOffers INVITABLE_ENTITY_TYPES
    isCommunityModerator isLegacyAccount isLegacyAccount2021 parseRpcServerCaptureInfo readPromptPipelineFrames
    requestKey requestWithBodyKey runRequestedClientUpdate storeLoginFromResponse summarizeRequestError`,
  "A backend may switch these on for some accounts": `
    inFrozenBundleOff inFrozenBundleOn inResurrectionSlidesBundle inShortenedOnboardingBundle inSlidesOnboardingBundle
    inStudentOnboardingExperimentBundle inSurveySlidesExperimentBundle INTERACTIVE_LEARN_DESKTOP_VERSIONS
    isInLaterOnboardingExperiments isInNewOnboardingExperiments useInteractiveLearnOn`,
  "For people who look for a fault, in the console or a report": `
    getAllKnowledgeBaseLoadStatuses getRasterWorkerInitializationFailureDiagnostics getSqlLastRunJobsForFlamegraph listLoadedStaticAssetUrls
    originalConsoleWarn SearchCostBreakdown setErrorMetadata ThrottledTriggerMap`,
  "The operations on texts, notes and cards are whole families, of which features use what they need": `
    addThisWeeksLearnedCards allCramItemsCountForSources asyncParseFromHTML audioRecordingSourceOf cardMatchesSearchQuery
    clonePhaseSchedulerState deepGetZibIdsFromRichText enumPowerupSlotKeys examWarningReviewCopy filterOutRichTextImageItems findElementRuns
    getNotYetLearnedQueueCards getPowerupPropertyZib getZibAndAliasIdsFromRichText goToNeedToLearnSelector isNeedToLearnCardInNewState
    isNotTaggedWithAnyName isPowerupSlotHiddenOnPowerupPage isRichTextElementItem isTagList markRelationsLoaded move moveByVisualLines
    moveFocusToEnd moveToVisualLineBoundary overrideSetRepetitionHistory recomputeCardStatusAndCheckDisabled
    removeLastInteraction replaceAllWithRichText requestCalendarCreateEvent strToRichText subscribeToPowerupOptions
    toMarkdownAsync updateZibById waitUntilHasFinishedUpgradeChecks`,
  "So are the codes of what is stored, and the ways to it": `
    answerKindToScore bumpKnowledgeBaseCounter clearFastSession extractWindowPaneFocusElements getFocusIdForSourceAndTagPill
    getFocusIdForSourcesBar getZibCollectionCache hasKnowledgeBaseLoadStatus hiddenExplicitlyIncludedStateFromGraphCode
    isAiCardCreationEnabled isKnowledgeBaseUnusable isNotYetInitialized isStrokeType markLoadedOnce reactiveCounter SearchQueryNodeKind
    setAIFeaturesEnabledSetting setDisabledAiFeatures setInitialPageLoadKeys setKnowledgeBaseLoadStatus
    useGetDatabaseStoreError waitForInitialPageLoadFinish watchKnowledgeBaseCounter withMigrations zibTypeFromGraphCode`,
  "Small tools that any folder may take": `
    dottedKeyStubs filterAsync hasFinishedFirstLoad identity isInFirstTicks MAX_SORT_VALUE replaceLast roundToDigits textBeforeLast`,
  "The kit for screens: hooks, blocks, registries and focus": `
    BoxDiv ClientOnly closeCurrentClosable ConditionalComponent cornerOffsetClasses createFirstChildAndFocus cursorPark deletePairEntry
    getPairEntry getQueueFontSize hideVoiceTypingCursor InitialStateProvider isDefaultEmojiAsset isDemoMode isIdRegistered loadProgressStore
    MacTrafficLightGap PageContainer preventNativeSelectionChangeForParkedCursor RecordUsageAfterSeconds registerId
    releaseNativeSelectionLockForParkedCursor SelfResettingFlag setDemoMode setPairEntry setVoiceTypingActiveWithoutRefresh toCssSize
    toPageRectCorners unregisterId useAsyncEffect useBreakpoints useBrowserNotificationPermission useCrashListener useEffectAfterMount
    useElementBreakpoints useHideSpeechSources useInitialState useLoadProgress useReactiveVariant useStoreGetter useStoreSelector
    useVideoVolumePreference useWindowInnerWidth useWindowResize VariantCycler vwToPx withTrackerForComponent`,
  "What a feature offers to others beside what they use today": `
    AiModelLogo appendLocalRendererTurn clearActiveQueueTutorOwner CORE_AGENT_TOOL_NAMES
    deriveNumberedOutlineFromFilteredOutline emitOpenCreateMenu focusZibInDocumentPane getActiveQueueTutorOwner getAdditionalRightAnswers
    getLiveVoiceLessonUpdate getModelForSummary getReasoningConfigForSummary getSharedAudioDestination getWebsiteFaviconUrl
    isLLMCompletionModelInformation isQueueTutorShown isQueueTutorVisible lookupPdfSentenceShared magicCopyPasteOntoDocument
    normalizeSentenceEnds openAIChatWithSession openExamContentEditor outlineHasExplicitLeadingBulletNumbers paneFocusIdForDocument
    replacePdfAfterSupportUpload resumeSharedAudioContext SelectView setActiveQueueTutorOwner setStudyInterfaceLanguage
    useCardsPracticedCounts useIsActiveRecordingTimestamp waitForTranslationsLoaded`,
  "Every icon is also a file of its own, and `NamedIcon` draws it by its name": `
    AddCircleOutlineIcon AddDocument1Icon AddGroupIcon AirplaneTiltIcon AiSparkleCancelIcon AiSparkleColoredIcon
    AlertTriangleWithGradientIcon AllColoredIcon BeautifulQueueHintIcon BlockMathIcon BookFilledIcon BookmarkOutlineIcon
    BusinessIcon CalendarRedIcon CashIcon CenterAlignedIcon CheckCircleActiveOneIcon CheckmarkSquiggleIcon
    CheckpointIcon ChevronDoubleRightIcon ClockFillIcon CollapseDiagonalIcon CommunityV2CursorPointingHandIcon
    CommunityV2ExpandQuickPracticeIcon CommunityV2QuickPracticeIcon CreditCardIcon CreditCardOutlineIcon CurrentlyPlayingIcon
    CurvyLeftArrowIcon DailyStreakIcon DailyStreakV2FilledIcon DayIcon DesktopIcon DocumentAddIcon DocumentsIcon DownvoteIcon
    DrawingCanvasDrawToolsIcon DrawingColoredFlashcardsIcon DrawingColoredHighlightPenIcon DrawingColoredPasteIcon DrawingColoredPenIcon
    DrawingColoredTextIcon DrawingImageIcon DueCardsFilledIcon ExistingZibPortalIcon FacebookIcon
    FeedbackOutlineIcon FewCardsStudiedIcon FinalReviewCheckmarkIcon FinalReviewUpdatedIcon FlagCheckeredIcon FlagSharpIcon
    FlashcardGenerateIcon FolderSimplePlusIcon ForgotCardIcon GenerateCardIcon GiftOutlineIcon GithubIcon GraphIcon GroupFillColoredIcon
    HandIcon HandwritingToTextIcon HelpDocsIcon HitDailyTargetCardsStudiedIcon InboxIcon InlineMathIcon InsertIntoDocumentIcon
    InstagramIcon LatexIcon LearnPdfReviewAccuracyIcon LearnPdfReviewBackIcon LearnPdfReviewBackSectionsIcon LearnPdfReviewCheckmarkIcon
    LearnPdfReviewChevronRightIcon LearnPdfReviewCloseIcon LearnPdfReviewConfettiIcon LearnPdfReviewCorrectIcon
    LearnPdfReviewCrossOutlineIcon LearnPdfReviewHeroSuccessIcon LearnPdfReviewHeroZeroIcon LearnPdfReviewMoreQuestionsIcon
    LearnPdfReviewRetryIcon LearnPdfReviewSummaryIcon LearnPdfReviewTimeIcon LeftAlignedIcon LessThanDailyTargetCardsStudiedIcon
    LineHeightIcon LinkedinIcon LogoutIcon McqExpDisableCorrectIcon McqExpDisableIcon McqExpEnableIcon MediumMonogramIcon MenuIcon
    NextSidebarCreateIcon NoCardsStudiedIcon NotHitStreakIcon OnlineIcon PaneAddLeftIcon PlaneIcon PlaybackSpeedIcon PlayCircleOutlineIcon
    PlayOutlineIcon QuickAddV2FilledIcon QuickAddV2Icon QuoteTwoIcon RecorderBookmarkIcon RecorderFolderIcon RecorderHintIcon
    RecorderListCheckIcon RecorderMicResumeFilledIcon RecorderNotesIcon RecorderRedoIcon RectangleTextMagnifyingglassIcon RedAlertIcon
    RedditColoredIcon RedditIcon ReferenceTabIcon RevisionIcon RightAlignedIcon SaveOneIcon SkipForwardIcon SlashIcon
    SnapIcon SplitIcon StopOutlineIcon SyncDownIcon SyncUpIcon TagGreenFilledIcon Text2Icon Text3Icon ThanksIcon ThumbsUpIcon TiktokIcon
    TranslateIcon TwitterIcon TwoPersonsColoredIcon WatchedFlashcardDueIcon WaveIcon WeekIcon WhatsNewIcon WhyTrueShowAllIcon
    WhyTrueShowForgottenIcon WikipediaIcon XpIcon YoutubeColoredIcon ZibDocumentAdaptiveIco ZibFolderAdaptiveIcon`,
};

export const keptExports = new Set(
  Object.values(names)
    .join(" ")
    .match(/[\w$]+/g),
);
