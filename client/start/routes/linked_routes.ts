/*
 * Defines the routes that links lead to, along with the message for an unknown address. The
 * actions follow a few patterns: some show a page or redirect at once, some load a module and give
 * back a function that does the showing, and some redirect first and then open a dialog over the
 * page they led to. Routes that need the server are disabled while backendBaseUrl is not set.
 * Landing and phone routes are merged in, and a loop at the end adds one route for each
 * demonstration.
 */
import { createElement } from "react";
import { FindBarPlace } from "#client/finder/find/find_bar_place.tsx";
import type { TutorialTopic } from "#client/onboarding/tutorials/topics.ts";
import { landingRoutes } from "#client/pages/landing/landing_routes.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { router } from "#client/window/routes/page_router.ts";
import { setPathToRedirectToAfterLogin } from "#client/window/routes/path_after_login.ts";
import { makeRouteDefinitionTable } from "#client/window/routes/route_table.ts";
import { openSignInPopup, openSignUpPopup } from "#client/window/routes/ways_in.ts";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { phoneOnboardingRoutes } from "./phone_onboarding_routes.tsx";

const loadTargetPage = () => import("#client/pages/phone/quick_add_target_page.tsx");
const ProfilePage = lazyComponent(
  async () => (await import("#client/pages/account/profile_page.tsx")).ProfilePage,
  null,
);
/**
 * A function, so that the address of the server is read when a route is checked and not when the
 * table is built.
 */
const withoutBackend = () => !backendBaseUrl;

/** Only links lead to these addresses, most of them from outside. */
export const linkedRoutes = makeRouteDefinitionTable()
  .route({
    name: "Community.profile",
    path: "/profile/:username",
    title: "Profile",
    disabled: withoutBackend,
    // With username as the key, another profile gets a page of its own, and editing begun on one
    // does not carry over. Only the exact text "true" begins with editing; "1" does not.
    action: ({ username = "" }, { editMode }) =>
      showScreen(createElement(ProfilePage, { key: username, username, beginsWithEditing: editMode === "true" })),
  })
  .route({
    name: "AIAgentSupportAccess",
    path: "/ai_agent_support_access/:sessionId",
    title: "AI Tutor",
    disabled: withoutBackend,
    // The import is awaited first and the showing is left to the function given back, so this
    // action itself puts nothing on the screen while the code loads.
    async action({ sessionId = "" }) {
      const { SharedChat } = await import("#client/ai_agent/views/support_view.tsx");
      return () => showScreen(createElement(SharedChat, { key: sessionId, sessionId }));
    },
  })
  .route({ name: "QueueRedirect", path: "/queue", action: () => router.redirect(router.pathFor("Flashcards")) })
  .route({
    name: "BeautifulQueue",
    path: "/beautiful_queue",
    action: async () => (await import("#client/window/screen/flashcard_actions.tsx")).switchToBeautifulQueue(),
  })
  .route({
    name: "Flashcards.standalone",
    path: "/flashcards/standalone",
    title: "Flashcards",
    // showStandaloneQueue is given back without being called, as the function that shows the page.
    // The route before this one calls its function itself.
    action: async () => (await import("#client/window/screen/flashcard_actions.tsx")).showStandaloneQueue,
  })
  .route({
    name: "WebClipper",
    path: "/web_clipper",
    action: async (_, { clipperURL, clipperTitle }) =>
      (await import("#client/pages/clipper/clip_from_address.ts")).clipFromAddress(clipperURL, clipperTitle),
  })
  .route({
    name: "NewImageOcclusion",
    path: "/new_image_occlusion",
    action: async () => (await import("./new_image_occlusion.ts")).startImageOcclusion(),
  })
  .route({
    name: "ImportInProgress",
    path: "/import",
    async action() {
      // The address is left before the dialog's code is loaded. In the other order the window
      // would stay at /import, which has no page of its own, during the wait.
      router.redirect("/");
      (await import("#client/import_export/dialog/import_dialog.tsx")).openImportPopupImpl();
    },
  })
  .route({
    name: "ExperimentOverride",
    path: "/try_onboarding/:experimentKey",
    async action({ experimentKey }) {
      router.redirect("/");
      (await import("./try_experiment.ts")).tryExperiment(experimentKey);
    },
  })
  .route({
    name: "OnboardingSurveyRoute",
    path: "/onboarding_survey",
    // They ask the same.
    action: () => router.redirect(router.coerce("OnboardingSlides")),
  })
  .route({
    name: "Article.show",
    path: "/article/:articleId",
    title: "Shared document",
    disabled: withoutBackend,
    // The address says course, the page takes courseId.
    async action({ articleId = "" }, { course: courseId }) {
      const { ArticlePage } = await import("#client/community/articles/article_page.tsx");
      return () => showScreen(createElement(ArticlePage, { key: articleId, articleId, courseId, FindBarPlace }));
    },
  })
  .route({
    name: "Article.practise",
    path: "/flashcards/article/:articleId",
    title: "Flashcards",
    disabled: withoutBackend,
    async action({ articleId = "" }) {
      const { ArticlePractice } = await import("./article_practice.tsx");
      // Both modules are there before anything is given back, so the cards and their actions
      // appear together.
      const { QueueActions } = await import("#client/queue/lazy_queue.tsx");
      const practice = createElement(ArticlePractice, { key: articleId, articleId });
      return () => showScreen(practice, { actions: createElement(QueueActions) });
    },
  })
  .route({
    name: "RunSupportTicket",
    path: "/support_ticket/:ticketId?",
    title: "Support ticket",
    disabled: withoutBackend,
    async action({ ticketId = "" }) {
      const { RunSupportTicket } = await import("#client/support/support_ticket.tsx");
      return () => showScreen(createElement(RunSupportTicket, { ticketId }));
    },
  })
  .route({
    name: "AffiliatePartner",
    path: "/partner/:partnerPath",
    disabled: withoutBackend,
    action: async ({ partnerPath }) =>
      (await import("#client/pages/account/inviters.ts")).followPartnerLink(partnerPath),
  })
  .route({
    name: "ExtensionConnect",
    path: "/extension_connect",
    disabled: withoutBackend,
    action: async () => (await import("#client/pages/account/extension_connect.tsx")).showExtensionConnect(),
  })
  .route({
    name: "PluginById",
    path: "/plugins/:id",
    disabled: withoutBackend,
    async action({ id = "" }) {
      router.redirect("/");
      await (await import("#client/plugins/marketplace/plugin_marketplace.tsx")).openPluginById(id);
    },
  })
  .route({
    name: "NativeFlashcardsHome",
    path: "/native_flashcards_home",
    async action() {
      const { showHomeOfShell } = await import("#client/pages/phone/shell/native_view.ts");
      // Flashcards.home is not registered everywhere, so the router is asked before a path is made
      // from that name.
      router.redirect(router.pathFor(router.has("Flashcards.home") ? "Flashcards.home" : "Flashcards"));
      // Outside a phone the redirect is all that happens. On a phone the shell is told only after
      // it, so the window is already at the flashcards.
      if (Env.mobile.mode.isPhone) await showHomeOfShell("flashcard_home");
    },
  })
  .route({
    name: "QuickAddTarget",
    path: "/quick_add_target",
    disabled: () => !Env.mobile.mode.isPhone,
    async action() {
      const { QuickAddTargetSelectorPage } = await loadTargetPage();
      return () => showScreen(createElement(QuickAddTargetSelectorPage));
    },
  })
  .route({
    name: "CommunityTag",
    path: "/community_tag/:id",
    async action({ id }) {
      if (isSignedOut()) {
        // Stored before the popup opens and with the id in it, so that the login can lead back to
        // this very tag.
        setPathToRedirectToAfterLogin(router.pathFor("CommunityTag", { id }));
        return openSignInPopup();
      }
      // Shown directly instead of being given back, because it has to cover the import and the
      // search for the tag that follow.
      showScreen(createElement(CenteredSpinner));
      const { openLinkedTagExample } = await import("#client/pages/notes/tag_examples.tsx");
      // With no example opened, the spinner would stay for good, hence the way to the list of
      // tags.
      if (!(await openLinkedTagExample(id))) return () => router.redirect(router.pathFor("Tags"));
    },
  })
  .route({
    name: "CommunityTags",
    path: "/community_tags",
    action() {
      // Who is signed in goes straight to the tags. For the others no path is stored, unlike with
      // a single tag, so the message asks them to use the link again.
      if (!isSignedOut()) return router.redirect(router.pathFor("Tags"));
      toast.info(translate("Sign up first, and then use that link again!"));
      openSignInPopup();
    },
  })
  .route({
    name: "EmailLinkPdfUpload",
    path: "/upload_pdf",
    async action() {
      if (isSignedOut()) {
        // After the login the same address runs this action again, and then it gets past this
        // test.
        setPathToRedirectToAfterLogin("/upload_pdf");
        return openSignInPopup();
      }
      // The notes come first, so that the upload opens over them and not over an address without a
      // page.
      router.redirect(router.pathFor("Notes"));
      (await import("#client/pages/landing/home_page_upload.tsx")).openHomePageUpload();
    },
  })
  .route({
    name: "OpenTutorial",
    path: "/tutorials/:tutorialId",
    async action({ tutorialId }) {
      router.redirect("/");
      (await import("#client/onboarding/tutorials/topics.ts")).openTutorial(tutorialId as TutorialTopic);
    },
  })
  .merge(landingRoutes)
  .merge(phoneOnboardingRoutes);

// The name serves three times: "askAi" gives the route Demo.askAi, the path /demo/askAi and the
// argument of demonstrate. as const keeps the names as literal types instead of plain strings.
for (const name of ["aiCardGeneration", "simpleTable", "aiTable", "aiTableVocab", "voiceTyping", "askAi"] as const) {
  linkedRoutes.route({
    name: `Demo.${name}`,
    path: `/demo/${name}`,
    // simpleTable does without the server: the first half is false for it, so it stays on. aiTable
    // is disabled as long as backendBaseUrl is not set.
    disabled: () => name !== "simpleTable" && !backendBaseUrl,
    async action() {
      router.redirect("/");
      // Comes after the redirect, so the popup stands over "/". The demonstration itself is not
      // loaded for signed-out visitors.
      if (isSignedOut()) return openSignUpPopup();
      await (await import("./demonstrations.ts")).demonstrate(name);
    },
  });
}

/** For an address that nobody knows. */
export function tellOfMissingPage(): void {
  toast.warning(translate("This link leads nowhere: there is no such page."));
}
