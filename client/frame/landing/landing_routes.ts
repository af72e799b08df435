/*
 * Maps the public addresses of the landing pages to one function that loads and mounts them. Each
 * route gives a kind and a slug, and the text found for the two decides between the page and the
 * start page. The page and its texts are imported only when such a route is visited.
 */
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { isInExperiment } from "#client/settings/experiments/experiments.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { loadInviteUserDataPage } from "../account/inviters.ts";
import { mount } from "../routes/mount.tsx";
import { router } from "../routes/page_router.ts";
import { makeRouteDefinitionTable } from "../routes/route_table.ts";
import type { LandingKind } from "./landing_pages.ts";

/** For everybody, before any knowledge base is looked at. */
async function show(kind: LandingKind, slug: string): Promise<void> {
  // Remembered before the imports, to be compared after them. If the user has gone elsewhere
  // meanwhile, mounting would cover the newer page.
  const { context } = router.current();
  const [{ LandingPage }, { landingTextOf }] = await Promise.all([
    import("./landing_page.tsx"),
    import("./landing_pages.ts"),
  ]);
  if (router.current().context !== context) return;
  const text = landingTextOf(kind, slug);
  if (text) mount(LandingPage, text);
  else router.redirect("/");
}

export const landingRoutes = makeRouteDefinitionTable()
  .route({ name: "PersonaPage", path: "/for/:persona", action: ({ persona }) => show("for", persona) })
  .route({
    name: "FeaturePage",
    path: "/features/:feature",
    action({ feature }) {
      // Started without waiting, so the page does not depend on the inviter's data.
      const { featuredInviter } = launchFacts;
      // Who has an account was not invited by this page.
      if (feature === "trap-method" && featuredInviter && isSignedOut())
        loadInviteUserDataPage(featuredInviter.userId, featuredInviter.name);
      return show("features", feature);
    },
  })
  .route({ name: "SubjectPage", path: "/subjects/:subject", action: ({ subject }) => show("subjects", subject) })
  .route({
    name: "ProductivityBoth",
    path: "/productivity",
    // Asked at each visit, not when the table is built, so the answer is that of the moment.
    action: () => show("productivity", isInExperiment(ExperimentKeys.MarketingProductivityPage) ? "b" : "a"),
  });
