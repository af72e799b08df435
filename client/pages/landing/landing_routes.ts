/*
 * Maps the addresses of the public pages to what they show. An action loads its page's code on
 * demand and gives back a function that puts the page on the screen, so the loading is done before
 * anything changes. Landing texts are looked up by show; an unknown slug or competitor leads to
 * "/".
 */
import { createElement } from "react";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { router } from "#client/window/routes/page_router.ts";
import { makeRouteDefinitionTable } from "#client/window/routes/route_table.ts";
import { openSignUpPopup } from "#client/window/routes/ways_in.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { loadInviteUserDataPage } from "../account/inviters.ts";
import type { LandingKind } from "./landing_pages.ts";

/** For everybody, before any knowledge base is looked at. */
async function show(kind: LandingKind, slug = ""): Promise<() => void> {
  // Loaded together, so that one does not wait for the other.
  const [{ LandingPage }, { landingTextOf }] = await Promise.all([
    import("./landing_page.tsx"),
    import("./landing_pages.ts"),
  ]);
  const text = landingTextOf(kind, slug);
  // The redirect waits for this function too, so looking up an unknown slug has no effect by
  // itself.
  return () =>
    text
      ? mount(LandingPage, { ...text, hasUpload: kind === "home" || slug === "learn-any-pdf" })
      : router.redirect("/");
}

export const landingRoutes = makeRouteDefinitionTable()
  .route({ name: "HomePageExperiment", path: "/home", action: () => show("home") })
  .route({ name: "PersonaPage", path: "/for/:persona", action: ({ persona }) => show("for", persona) })
  .route({
    name: "FeaturePage",
    path: "/features/:feature",
    action({ feature }) {
      // Read at each visit, not when the table is built. The inviter's page is loaded without
      // being awaited, so the feature page does not wait for it.
      const { featuredInviter } = launchFacts;
      // Who has an account was not invited by this page.
      if (feature === "trap-method" && featuredInviter && isSignedOut())
        loadInviteUserDataPage(featuredInviter.userId, featuredInviter.name);
      return show("features", feature);
    },
  })
  .route({ name: "SubjectPage", path: "/subjects/:subject", action: ({ subject }) => show("subjects", subject) })
  .route({
    name: "Team",
    path: "/team",
    title: "The team",
    disabled: () => !backendBaseUrl,
    async action() {
      const { TeamPage } = await import("./team_page.tsx");
      // With the way back to the notes.
      return () => showScreen(createElement(TeamPage));
    },
  })
  .route({
    name: "ProductivityBoth",
    path: "/productivity",
    async action() {
      const { MarketingPageSwitch } = await import("#client/community/landing/marketing_pages.tsx");
      return () => mount(MarketingPageSwitch, { audience: "productivity", onBegin });
    },
  })
  .route({
    name: "ComparisonPage",
    path: "/compare/:competitor",
    async action({ competitor = "" }) {
      const { CompetitorPage, competitors } = await import("#client/community/landing/competitor_page.tsx");
      // False for a name that competitors does not hold itself, "toString" included, and that
      // leads to the redirect.
      const configuration = Object.hasOwn(competitors, competitor) && competitors[competitor];
      return () => (configuration ? mount(CompetitorPage, { ...configuration, onBegin }) : router.redirect("/"));
    },
  });

/**
 * Declared after the table that uses it, which works because it is read when a page is mounted,
 * after the module has loaded.
 */
const onBegin = () => openSignUpPopup({ source: "LandingPage" });
