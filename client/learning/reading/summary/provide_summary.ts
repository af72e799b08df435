/*
 * Makes summaries reachable for the rest of the app: as the view of sources opened with the prefix
 * "summary", and as the study guide of `studyPlaces`. The page, its actions and the opener are
 * imported on first use, which keeps them out of start-up.
 */
import { studyPlaces } from "#client/ai_agent/needs.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { BookOpenTextIcon } from "#client/ui/icons/icons.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { provide } from "#libs/shared/service.ts";
import { provideSourceSummary } from "../source_summary/provide_source_summary.ts";
import { titlesOfSummaries } from "./summary_states.ts";

/** Called once, at start-up. */
export function provideSummary(): void {
  provideSourceSummary();
  // The entries provided so far are spread first, so `openStudyGuide` alone is replaced.
  provide(studyPlaces, {
    ...studyPlaces(),
    openStudyGuide: async (source) =>
      (await import("../../plan/summaries/open_summary.ts")).openSummaryOfWholeSource(source),
  });
  sourceViews.add("summary", {
    matches: (_, prefix) => prefix === "summary",
    View: lazyComponent(async () => (await import("./summary_page.tsx")).LearnSummaryPage),
    icon: BookOpenTextIcon,
    // Undefined as long as no title is stored under exactly this id, a space and the slug.
    titleOf: ({ _id }, slug) => titlesOfSummaries.get(`${_id} ${slug}`),
    Actions: lazyComponent(async () => (await import("./summary_actions.tsx")).SummaryActions, null),
    hidesLeftSidebar: true,
  });
}
