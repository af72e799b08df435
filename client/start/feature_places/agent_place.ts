/*
 * Registers the AI chat as a tab of the right sidebar and provides what the chat needs from the
 * rest of the application: the window, speech settings, the study session, source texts and PDF
 * pages. It also provides the opposite direction, the functions by which practice and other
 * features open the chat. Most answers are worked out at the moment of the call from the route,
 * the focused pane or a store, so they follow the user without subscriptions here. Heavier modules
 * are imported inside the functions that use them.
 */
import { tutorQuestions } from "#client/ai/needs.ts";
import { withQuote } from "#client/ai_agent/controller/quotes.ts";
import { agentWindow, pdfPages, sourceWords, studyPlaces, studySession, tutorVoice } from "#client/ai_agent/needs.ts";
import {
  isFieldAwaited,
  openAIChat,
  openAIChatWithExplanation,
  openAIChatWithLocalTurn,
} from "#client/ai_agent/open_chat.ts";
import { speechSettings } from "#client/audio/speech/speech_settings.ts";
import { learningSession } from "#client/courses/session/session_store.ts";
import { openExamSetup } from "#client/exams/provide_exams.ts";
import { sourceOnScreen, sourceReading } from "#client/learning/needs.ts";
import { isShared, sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { tutorChat } from "#client/queue/practice/needs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import {
  closeRightSidebar,
  openedRightSidebarTab,
  openRightSidebar,
  RightSidebarTabId,
  registerRightSidebarTab,
} from "#client/ui/registries/right_sidebar_tabs.ts";
import { paneControllers } from "#client/window/panes/pane_focus.ts";
import { router } from "#client/window/routes/page_router.ts";
import { getRightSidebarRouteInfo } from "#client/window/routes/screens.ts";
import { openDocumentIds, panes } from "#client/window/tabs/window_tabs.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

const { AiAgent } = RightSidebarTabId;
/**
 * Heading and actions come from one module; the second import gets the module already loaded.
 */
const loadHead = () => import("#client/ai_agent/views/chat_head.tsx");

const noteClosed = () => void recordUsage("ActivelyClosedChat");

/** The chat stands beside what it is about. Without a server there is no place for it. */
export function provideAgentPlace(): void {
  // Returning here skips each provide call below as well as the tab, so none of these services is
  // filled from here when there is no backend address.
  if (!backendBaseUrl) return;
  registerRightSidebarTab({
    id: AiAgent,
    title: () => translate("AI Tutor"),
    // Both must hold: the tutor is switched on in the settings, and the current route allows a
    // chat at its side.
    isListed: () => isAiTutorEnabled() && isAboutNotes(),
    Heading: lazyComponent(async () => (await loadHead()).ChatTitle, null),
    View: lazyComponent(async () => (await import("#client/ai_agent/views/agent_chat.tsx")).AIAgentPage),
    Actions: lazyComponent(async () => (await loadHead()).ChatActions, null),
    onChoose: () => isFieldAwaited.set(true),
    onClose: noteClosed,
  });
  // The sidebar is collapsed before the route changes, so that the full-screen chat does not share
  // the window with an expanded sidebar.
  const showChatFullScreen = () => {
    LocalReactiveDataStore.sidebar.rightSidebarCollapsed.set(true);
    router.go("AIAgent");
  };
  // Three cases, tried in this order: a phone always takes its own path, a route that allows the
  // chat gets the sidebar tab, and any other route gives way to the full-screen chat.
  const showChat = () => {
    if (Env.mobile.mode.isPhone) void showChatOnPhone();
    else if (isAboutNotes()) openRightSidebar(AiAgent);
    else showChatFullScreen();
  };
  provide(agentWindow, {
    // Away from a document route the chat is told of no open documents, even if tabs still hold
    // some.
    openDocumentIds: () => (isShowingDocuments() ? openDocumentIds() : []),
    // Without a focused pane, or a controller for it, the selection is empty rather than
    // undefined.
    selectedZibIds: () => documentOutline()?.focus.selectedNodes.map(({ zibId }) => zibId) ?? [],
    documentOutline,
    showChat,
    toggleChat() {
      // Only an open chat tab is closed. With the sidebar shut, or open on another tab, toggling
      // shows the chat instead.
      if (openedRightSidebarTab()?.id !== AiAgent) return showChat();
      closeRightSidebar();
      noteClosed();
    },
    showChatFullScreen,
    async messageSupport(text, topic) {
      const { openSupportReport } = await import("#client/support/support_report.tsx");
      await openSupportReport({ kind: "problem", topic, attachments: [], prepare: () => text });
    },
    askToSignUp: async () => (await import("#client/pages/account/sign_up_to_continue.ts")).openSignUpToContinue(),
    deleteDocument: async (zib) => (await import("#client/window/documents/delete_document.ts")).deleteDocument(zib),
  });
  provide(tutorChat, {
    openChat: openAIChat,
    // Continues from an explanation that already exists: the quoted passage with its request
    // becomes the user's message, and the given answer is placed after it as the assistant's.
    goOnFrom: (thingToExplain, assistantMessage) =>
      openAIChatWithLocalTurn({
        userMessage: withQuote(thingToExplain, translate("Explain this.")),
        assistantMessage,
        userCustomRenderer: { type: "explain", args: { thingToExplain } },
      }),
  });
  provide(tutorQuestions, {
    isOffered: isAiTutorEnabled,
    async ask(extraQuestion, thingToExplain, note) {
      // The place of the note is described before the chat opens, because that description goes
      // along as context; if describing fails, no chat is opened.
      const { describePlace } = await import("#client/ai_agent/contexts/place_of_note.ts");
      openAIChatWithExplanation({ thingToExplain, extraQuestion, contextMessage: await describePlace(note) });
    },
  });
  const { isOutputMuted, outputVolume, readContentAloud, textToSpeechRate } = speechSettings;
  provide(tutorVoice, {
    // Muting leaves the stored volume alone. With 0.8 stored, this gives 0 while muted and 0.8
    // again afterwards.
    volume: () => (isOutputMuted.get() ? 0 : outputVolume.get()),
    // Setting a volume also lifts the mute; otherwise volume() would go on answering 0 whatever
    // was chosen.
    setVolume: (volume) => void Promise.all([outputVolume.set(volume), isOutputMuted.set(false)]),
    rate: () => textToSpeechRate.get(),
    setRate: (rate) => void textToSpeechRate.set(rate),
    readsContentAloud: () => readContentAloud.get(),
    setReadsContentAloud: (reads) => void readContentAloud.set(reads),
    async microphoneId() {
      const { recordingSettings } = await import("#client/audio/recording/recording_settings.ts");
      return recordingSettings.selectedAudioInputDeviceId.getNonReactive();
    },
  });
  provide(studySession, {
    current() {
      const session = learningSession.current();
      // A session in any stage but "active" counts as none here, while describe() and goHome()
      // read it whatever its stage.
      if (session?.stage !== "active") return undefined;
      const { id, courseId, homeworkTodoId } = session;
      return { id, courseId, homeworkId: homeworkTodoId };
    },
    describe() {
      const { courseId, activities = [] } = learningSession.current() ?? {};
      const found = getZibCollection(currentKnowledgeBaseId()).findOne(courseId);
      // A course that is not shared is described as "No course", so its name stays out of the
      // text. The activities follow, one to a line.
      const course = found && isShared(found) ? found : undefined;
      return ["STUDY SESSION:", course ? `Course: ${sharedName(course)}` : "No course", ...activities].join("\n");
    },
    readCourse: async (course) => (await import("./course_text.ts")).readCourse(course),
    goHome() {
      // The session's course is home when it has one; otherwise it is the general home page.
      const { courseId } = learningSession.current() ?? {};
      if (courseId) router.go("Next.course", { zibId: courseId });
      else router.go("Next.home");
    },
    openHomework: () => router.go("Next.learningSession"),
    finish() {
      // The session is finished before the route changes, so the session page opens on the
      // finished state.
      learningSession.finish();
      router.go("Next.learningSession");
    },
    async setTiming(phase) {
      const { studyTimer } = await import("#client/courses/timer/timer_store.ts");
      // "pause" and "resume" are also the names of the timer's methods and are called as such; any
      // other value is a phase and is handed to start().
      await (phase === "pause" || phase === "resume" ? studyTimer[phase]() : studyTimer.start(phase));
    },
  });
  // Spreading the current value keeps the places provided earlier; a bare object would drop them
  // and leave only openExamSetup.
  provide(studyPlaces, { ...studyPlaces(), openExamSetup });
  provide(sourceWords, {
    async read(source) {
      const { getFileTextForSourceFile } = await import("#client/learning/plan/source_text/source_text.ts");
      return getFileTextForSourceFile(source, { htmlMode: "readable", includePageNumbers: true });
    },
    async show(source, page, sentence, context) {
      // The source has to be open at the page before a sentence in it can be shown or highlighted,
      // so this is awaited first.
      await sourceReading().openAtPage(source, page);
      // Without pages that is only near it.
      if (!source.hasPowerup(BuiltInPowerupCode.UploadedFile)) return sourceOnScreen().showSentence(source, sentence);
      // Uploaded files get a highlight that is only temporary, found by the sentence, the page and
      // the surrounding context.
      const { makeTemporaryHighlight } = await import("#client/reader/highlights/citations.ts");
      await makeTemporaryHighlight(sentence, source._id, page, context);
    },
    nameOfPlace: async (...place) =>
      (await import("#client/learning/plan/source_text/source_places.ts")).nameOfPlace(...place),
  });
  provide(pdfPages, {
    read: async (...pages) => (await import("#client/reader/text/pdf_words.ts")).wordsOfPages(...pages),
    async inView(pdf) {
      // A PDF without an open viewer, or with one that is not ready yet, yields undefined instead
      // of a guessed page.
      const viewer = (await import("#client/reader/sources/open_viewers.ts")).findPdfViewer(pdf._id);
      return viewer?.isReady() ? { page: viewer.getPageInView(), selectedText: viewer.getSelectedText() } : undefined;
    },
    drawnPages: async (pdf) => (await import("#client/drawing/occlusion/page_part.ts")).drawnPagesOf(pdf),
    async draw(pdf, pageNumber, width, height) {
      const { pictureOfDrawnPage } = await import("#client/drawing/occlusion/page_part.ts");
      // A page that has been drawn on is preferred, and its picture is returned without regard to
      // width and height. Only a page without one is rendered as a thumbnail in the requested
      // size, which needs the file's URL; with neither, the result is undefined.
      const drawn = await pictureOfDrawnPage(pdf, pageNumber);
      if (drawn) return drawn;
      const { renderPageThumbnailOnce } = await import("#client/reader/raster/thumbnails.ts");
      const { UploadedFile } = BuiltInPowerupCode;
      const rawPDFURL = pdf.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL);
      if (!rawPDFURL) return undefined;
      return renderPageThumbnailOnce({ knowledgeBaseId: pdf.owner, rawPDFURL, pageNumber, width, height });
    },
    async show({ owner: knowledgeBaseId, _id: sourceZibId }, page) {
      const { openSourceAtPage } = await import("#client/reader/sources/open_source.ts");
      await openSourceAtPage({ knowledgeBaseId, sourceZibId, page });
    },
  });
}

/**
 * Matches exactly two route names, WithTabIdDocumentTree.show and WithoutTabIdDocumentTree.show. A
 * route without a name is compared as an empty string and does not match.
 */
export const isShowingDocuments = () => /^With(out)?TabIdDocumentTree\.show$/.test(router.current().name ?? "");

/** Elsewhere the chat has the window to itself. */
const isAboutNotes = () => getRightSidebarRouteInfo().enableAIChatOnRoute;

/**
 * Looked up anew on each call, since the focus moves between panes and a kept controller would
 * belong to the wrong one.
 */
const documentOutline = () => (panes.focusedPaneId ? paneControllers.get(panes.focusedPaneId) : undefined);

/** There it takes the place of what it is about, and leads back. */
async function showChatOnPhone(): Promise<void> {
  const { openAIChatFullScreenFromPhoneSource } = await import("#client/ai_agent/phone_source.ts");
  await openAIChatFullScreenFromPhoneSource();
}
