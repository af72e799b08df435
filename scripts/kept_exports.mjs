/** Names that stay although nothing in this project imports them: by what they are for, and where they stand. */
const names = {
  "The build, the measurements and the window tests call these by their names": {
    "bench/main.ts": "main",
    "client/start/load_again_plugin.ts": "__vitePreload",
    "scripts/virtual_screen.mjs": "startVirtualScreen",
  },
  "Packing on macOS and Windows takes these": {
    "libs/desktop/packaging/settings.mjs": "mac windows",
  },
  "The host has these calls: each channel has its own function": {
    "client/runtime/window/desktop_host.ts": `
      ipcClearHttpCache ipcGetDataUrlFromPath ipcMaximize ipcMinimize ipcOpenFile ipcPathJoin ipcQuit
      ipcShowFileInFolder`,
  },
  "The phone's shell has these beside its own screens": {
    "client/pages/phone/shell/device.ts": "useNativeToolbarItems vibrateLight",
    "client/pages/phone/shell/native_view.ts":
      "blockNativeSwitchFromSheet rememberNativeReturnRoute waitForDocumentVisible",
    "client/pages/phone/shell/today_data.ts": "buildNativeDeckSummary",
    "client/ui/sheets/transcript_menu.ts": `
      closeMobileTranscriptMenuSheet mobileTranscriptMenuSheetOpen mobileTranscriptShowKeyMoments
      openMobileTranscriptMenuSheet`,
  },
  "A backend sends or expects these, with the rest of their set": {
    "client/ai_calls/calls/procedures.ts": "parseRpcServerCaptureInfo",
    "client/ai_calls/grading/grading.ts": "GradingPayload",
    "client/ai_calls/runs/pipeline_requests.ts": "readPromptPipelineFrames",
    "client/pages/account/desktop_login_crypto.ts": "getDesktopLoginKey",
    "client/settings/account/account_facts.ts": "isCommunityModerator isLegacyAccount isLegacyAccount2021",
    "client/settings/account/account_forms.ts": "hasJobOffers INVITABLE_ENTITY_TYPES",
    "client/settings/account/request_keys.ts": "requestKey requestWithBodyKey",
    "client/storage/backend/backend_request.ts": "hasDomainErrorCode",
    "client/storage/backend/long_polling_jobs.ts": "getLongPollingJobInfo",
    "client/storage/backend/sign_in.ts": "storeLoginFromResponse",
    "client/window/routes/current_route.ts": "ALIAS_ID_QUERY_PREFIX",
    "client/window/updates/update_check.ts": "runRequestedClientUpdate",
    "libs/shared/domain_error.ts": "summarizeRequestError",
  },
  "A backend may switch these on for some accounts": {
    "client/settings/experiments/feature_switches.ts": `
      inFrozenBundleOff inFrozenBundleOn inResurrectionSlidesBundle inShortenedOnboardingBundle inSlidesOnboardingBundle
      inStudentOnboardingExperimentBundle inSurveySlidesExperimentBundle INTERACTIVE_LEARN_DESKTOP_VERSIONS
      isInLaterOnboardingExperiments isInNewOnboardingExperiments useInteractiveLearnOn`,
  },
  "For people who look for a fault, in the console or a report": {
    "client/diagnostics/console.ts": "originalConsoleWarn",
    "client/diagnostics/error_metadata.ts": "setErrorMetadata",
    "client/diagnostics/iteration_warning.ts": "ThrottledTriggerMap",
    "client/reader/raster/start_raster_client.ts": "getRasterWorkerInitializationFailureDiagnostics",
    "client/search/ranking.ts": "SearchCostBreakdown",
    "client/storage/documents/knowledge_base_load_status.ts": "getAllKnowledgeBaseLoadStatuses",
    "client/storage/sqlite/debug_info.ts": "getSqlLastRunJobsForFlamegraph",
    "libs/shared/origins.ts": "listLoadedStaticAssetUrls",
  },
  "The operations on texts, notes and cards are whole families, of which features use what they need": {
    "client/cards/card/card_history.ts": `
      recomputeCardStatusAndCheckDisabled removeLastInteraction`,
    "client/cards/card/need_to_learn.ts": "isNeedToLearnCardInNewState",
    "client/cards/exams/behind_warning.ts": "examWarningReviewCopy",
    "client/cards/learning_plan/need_to_learn_queue.ts": "goToNeedToLearnSelector",
    "client/cards/learning_plan/spreading.ts": "addThisWeeksLearnedCards",
    "client/cards/scheduling/phase_scheduler.ts": "clonePhaseSchedulerState",
    "client/cards/todays_cards.ts": "getNotYetLearnedQueueCards",
    "client/editor/line/items/transforms.ts": "move",
    "client/editor/line/items/visual_moves.ts": "moveByVisualLines moveToVisualLineBoundary",
    "client/model/daily/calendar_events.ts": "requestCalendarCreateEvent",
    "client/model/decks/deck_cards.ts": "allCramItemsCountForSources",
    "client/model/documents/sources.ts": "audioRecordingSourceOf",
    "client/model/powerups/powerup_reading.ts": "getPowerupPropertyZib",
    "client/model/powerups/registry.ts":
      "enumPowerupSlotKeys isPowerupSlotHiddenOnPowerupPage subscribeToPowerupOptions",
    "client/model/rich_text/clozes.ts": "findElementRuns",
    "client/model/rich_text/elements.ts": "filterOutRichTextImageItems isRichTextElementItem strToRichText",
    "client/model/rich_text/markdown.ts": "toMarkdownAsync",
    "client/model/rich_text/parsing.ts": "asyncParseFromHTML",
    "client/model/rich_text/rich_text_store.ts": "deepGetZibIdsFromRichText",
    "client/model/rich_text/splitting.ts": "replaceAllWithRichText",
    "client/model/tags/tag_names.ts": "isNotTaggedWithAnyName",
    "client/model/upgrades/upgrade_runner.ts": "waitUntilHasFinishedUpgradeChecks",
    "client/model/zib/lazy_relations.ts": "markRelationsLoaded",
    "client/model/zib/writing_fields.ts": "updateZibById",
    "client/search/query/matching/matches.ts": "cardMatchesSearchQuery",
    "client/storage/tinygraph/queries/kind_tests.ts": "isTagList",
  },
  "So are the codes of what is stored, and the ways to it": {
    "client/drawing/ink/stroke_config.ts": "isStrokeType",
    "client/records/focus_id.ts":
      "extractWindowPaneFocusElements getFocusIdForSourceAndTagPill getFocusIdForSourcesBar",
    "client/records/repetition_scores.ts": "answerKindToScore",
    "client/records/search_query.ts": "SearchQueryNodeKind",
    "client/records/stored_codes.ts": "hiddenExplicitlyIncludedStateFromGraphCode zibTypeFromGraphCode",
    "client/settings/ai_features.ts": "isAiCardCreationEnabled setAIFeaturesEnabledSetting setDisabledAiFeatures",
    "client/settings/page_counters.ts": "bumpKnowledgeBaseCounter reactiveCounter watchKnowledgeBaseCounter",
    "client/settings/privacy_settings.ts": "isNotYetInitialized",
    "client/storage/documents/collection_accessors.ts": "getZibCollectionCache",
    "client/storage/documents/initial_page_load.ts":
      "markLoadedOnce setInitialPageLoadKeys waitForInitialPageLoadFinish",
    "client/storage/documents/knowledge_base_load_status.ts": `
      hasKnowledgeBaseLoadStatus isKnowledgeBaseUnusable setKnowledgeBaseLoadStatus`,
    "client/storage/documents/settings_stores.ts": "clearFastSession",
    "client/storage/jobs/database_error.ts": "useGetDatabaseStoreError",
    "client/storage/local_store/migrations.ts": "withMigrations",
  },
  "Small tools that any folder may take": {
    "client/runtime/values/numbers.ts": "MAX_SORT_VALUE roundToDigits",
    "client/runtime/values/records.ts": "dottedKeyStubs identity",
    "client/runtime/values/texts.ts": "replaceLast textBeforeLast",
    "client/runtime/waiting/filter_async.ts": "filterAsync",
    "client/runtime/window/app_start.ts": "isInFirstTicks",
    "client/runtime/window/first_load.ts": "hasFinishedFirstLoad",
  },
  "The kit for screens: hooks, blocks, registries and focus": {
    "client/ui/display/initial_state.tsx": "InitialStateProvider useInitialState",
    "client/ui/display/notices.tsx": "BoxDiv ConditionalComponent MacTrafficLightGap PageContainer VariantCycler",
    "client/ui/display/page_rect.ts": "toPageRectCorners",
    "client/ui/display/sizes.ts": "cornerOffsetClasses getQueueFontSize",
    "client/ui/focus/cursor_park.ts": `
      cursorPark preventNativeSelectionChangeForParkedCursor releaseNativeSelectionLockForParkedCursor`,
    "client/ui/focus/first_child.ts": "createFirstChildAndFocus",
    "client/ui/focus/voice_typing.ts": "hideVoiceTypingCursor setVoiceTypingActiveWithoutRefresh",
    "client/ui/hooks/after_mount.ts": "ClientOnly useEffectAfterMount",
    "client/ui/hooks/breakpoints.ts": "useBreakpoints useElementBreakpoints",
    "client/ui/hooks/store_context.ts": "useStoreGetter useStoreSelector",
    "client/ui/hooks/use_async.ts": "useAsyncEffect",
    "client/ui/hooks/use_browser_notification_permission.ts": "useBrowserNotificationPermission",
    "client/ui/hooks/use_reactive.ts": "useReactiveVariant",
    "client/ui/hooks/window_size.ts": "toCssSize useWindowInnerWidth useWindowResize vwToPx",
    "client/ui/hooks/with_tracker.tsx": "withTrackerForComponent",
    "client/ui/illustrations/emoji_assets.ts": "isDefaultEmojiAsset",
    "client/ui/registries/crash_listeners.ts": "useCrashListener",
    "client/ui/registries/current_closable.ts": "closeCurrentClosable",
    "client/ui/registries/load_progress.ts": "loadProgressStore useLoadProgress",
    "client/ui/registries/self_resetting_flag.ts": "SelfResettingFlag",
    "client/ui/registries/shared_entries.ts": `
      deletePairEntry getPairEntry isIdRegistered registerId setPairEntry unregisterId`,
    "client/ui/registries/speech_sources.ts": "useHideSpeechSources",
    "client/ui/sound/media_preferences.ts": "useVideoVolumePreference",
    "client/ui/usage/demo_mode.ts": "isDemoMode setDemoMode",
    "client/ui/usage/record_usage_after_seconds.ts": "RecordUsageAfterSeconds",
  },
  "What a feature offers to others beside what they use today": {
    "client/ai/model_looks.tsx": "AiModelLogo",
    "client/ai/queue_tutor/queue_tutor.ts": `
      clearActiveQueueTutorOwner getActiveQueueTutorOwner isQueueTutorShown isQueueTutorVisible setActiveQueueTutorOwner`,
    "client/ai_agent/controller/local_actions.ts": "appendLocalRendererTurn",
    "client/ai_agent/open_chat.ts": "openAIChatWithSession",
    "client/ai_agent/skills/tool_sets.ts": "CORE_AGENT_TOOL_NAMES",
    "client/ai_agent/voice/lesson_voice.ts": "getLiveVoiceLessonUpdate",
    "client/ai_calls/calls/video_questions.ts": "getAdditionalRightAnswers",
    "client/ai_calls/models/model_information.ts": "isLLMCompletionModelInformation",
    "client/ai_calls/models/prompt_models.ts": "getModelForSummary getReasoningConfigForSummary",
    "client/audio/player/current_player.ts": "useIsActiveRecordingTimestamp",
    "client/audio/recording/sound_levels.ts": "getSharedAudioDestination resumeSharedAudioContext",
    "client/editor/references/select_view.tsx": "SelectView",
    "client/exams/setup/open_exam_setup.tsx": "openExamContentEditor",
    "client/learning/plan/outline/numbered_outline.ts": `
      deriveNumberedOutlineFromFilteredOutline outlineHasExplicitLeadingBulletNumbers`,
    "client/queue/overview/streaks/practice_history.ts": "useCardsPracticedCounts",
    "client/reader/ocr/pdf_ocr.ts": "replacePdfAfterSupportUpload",
    "client/reader/raster/pdf_text.ts": "normalizeSentenceEnds",
    "client/reader/sources/websites.ts": "getWebsiteFaviconUrl",
    "client/reader/text/shared_lookup.ts": "lookupPdfSentenceShared",
    "client/window/documents/create_menu.ts": "emitOpenCreateMenu",
    "client/window/documents/document_controllers.ts": `
      focusZibInDocumentPane magicCopyPasteOntoDocument paneFocusIdForDocument`,
    "client/window/language/interface_language.ts": "setStudyInterfaceLanguage waitForTranslationsLoaded",
  },
  "Every icon is also a file of its own, and `NamedIcon` draws it by its name": {
    "client/ui/icons/icons.ts": `
      AddCircleOutlineIcon AddDocument1Icon AddGroupIcon AirplaneTiltIcon AiSparkleCancelIcon AiSparkleColoredIcon
      AlertTriangleWithGradientIcon AllColoredIcon BeautifulQueueHintIcon BlockMathIcon BookFilledIcon
      BookmarkOutlineIcon BusinessIcon CalendarRedIcon CashIcon CenterAlignedIcon CheckCircleActiveOneIcon
      CheckmarkSquiggleIcon CheckpointIcon ChevronDoubleRightIcon ClockFillIcon CollapseDiagonalIcon
      CommunityV2CursorPointingHandIcon CommunityV2ExpandQuickPracticeIcon CommunityV2QuickPracticeIcon CreditCardIcon
      CreditCardOutlineIcon CurrentlyPlayingIcon CurvyLeftArrowIcon DailyStreakV2FilledIcon DayIcon
      DesktopIcon DocumentAddIcon DocumentsIcon DownvoteIcon DrawingCanvasDrawToolsIcon DrawingColoredFlashcardsIcon
      DrawingColoredHighlightPenIcon DrawingColoredPasteIcon DrawingColoredPenIcon DrawingColoredTextIcon
      DrawingImageIcon DueCardsFilledIcon ExistingZibPortalIcon FacebookIcon FeedbackOutlineIcon FewCardsStudiedIcon
      FinalReviewCheckmarkIcon FinalReviewUpdatedIcon FlagCheckeredIcon FlagSharpIcon FlashcardGenerateIcon
      FolderSimplePlusIcon ForgotCardIcon GenerateCardIcon GiftOutlineIcon GithubIcon GraphIcon GroupFillColoredIcon
      HandIcon HandwritingToTextIcon HelpDocsIcon HitDailyTargetCardsStudiedIcon InboxIcon InlineMathIcon
      InsertIntoDocumentIcon InstagramIcon LatexIcon LearnPdfReviewAccuracyIcon LearnPdfReviewBackIcon
      LearnPdfReviewBackSectionsIcon LearnPdfReviewCheckmarkIcon LearnPdfReviewChevronRightIcon LearnPdfReviewCloseIcon
      LearnPdfReviewConfettiIcon LearnPdfReviewCorrectIcon LearnPdfReviewCrossOutlineIcon LearnPdfReviewHeroSuccessIcon
      LearnPdfReviewHeroZeroIcon LearnPdfReviewMoreQuestionsIcon LearnPdfReviewRetryIcon LearnPdfReviewSummaryIcon
      LearnPdfReviewTimeIcon LeftAlignedIcon LessThanDailyTargetCardsStudiedIcon LineHeightIcon LinkedinIcon LogoutIcon
      McqExpDisableCorrectIcon McqExpDisableIcon McqExpEnableIcon MediumMonogramIcon MenuIcon NextSidebarCreateIcon
      NoCardsStudiedIcon NotHitStreakIcon OnlineIcon PaneAddLeftIcon PlaneIcon PlaybackSpeedIcon PlayCircleOutlineIcon
      PlayOutlineIcon QuickAddV2FilledIcon QuickAddV2Icon QuoteTwoIcon RecorderBookmarkIcon RecorderFolderIcon
      RecorderHintIcon RecorderListCheckIcon RecorderMicResumeFilledIcon RecorderNotesIcon RecorderRedoIcon
      RectangleTextMagnifyingglassIcon RedAlertIcon RedditColoredIcon RedditIcon ReferenceTabIcon RevisionIcon
      RightAlignedIcon SaveOneIcon SkipForwardIcon SlashIcon SnapIcon SplitIcon StopOutlineIcon SyncDownIcon SyncUpIcon
      TagGreenFilledIcon Text2Icon Text3Icon ThanksIcon ThumbsUpIcon TiktokIcon TranslateIcon TwitterIcon
      TwoPersonsColoredIcon WatchedFlashcardDueIcon WaveIcon WeekIcon WhatsNewIcon WhyTrueShowAllIcon
      WhyTrueShowForgottenIcon WikipediaIcon XpIcon YoutubeColoredIcon ZibDocumentAdaptiveIco ZibFolderAdaptiveIcon`,
  },
};

/** Each as "file: name". */
export const keptExports = new Set(
  Object.values(names).flatMap((files) =>
    Object.entries(files).flatMap(([file, list]) => list.match(/[\w$]+/g).map((name) => `${file}: ${name}`)),
  ),
);
