/*
 * Shows the summary of one section in a pane, with the tutor beside it or a bar for questions
 * below. `LearnSummaryPage` derives a summary id from source and slug, then follows the source
 * reactively and loads the summary data asynchronously. Until both are there for the current id it
 * draws a skeleton; afterwards `LoadedSummary` takes over, or `MissingSummary` when no data was
 * found.
 */
import { type ReactElement, useEffect, useMemo } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { summaryWindow } from "../../needs.ts";
import { findLearningSource } from "../../plan/state/source_state.ts";
import { afterReadActionOf } from "../../plan/summaries/open_summary.ts";
import { learnSummaryPageGetData, type SummarySubject } from "../../plan/summaries/summary_data.ts";
import { summaryKeyOfPane } from "../../plan/summaries/summary_keys.ts";
import { TutorQuestionBar } from "./questions/question_bar.tsx";
import { SummaryBody } from "./summary_body.tsx";
import { SummarySkeleton } from "./summary_loading.tsx";
import { isTutorBesideSummary } from "./summary_settings.ts";
import { titlesOfSummaries } from "./summary_states.ts";

const TutorBesideSummary = lazyComponent(async () => (await import("./tutor_beside.tsx")).TutorBesideSummary, null);

/** The pane with the summary of a section. */
export function LearnSummaryPage({ paneId, zibId, slug = "" }: SourceViewProps): ReactElement {
  // A slug that yields no key becomes an empty id, so the code below can count on a string.
  const summaryId = useMemo(() => summaryKeyOfPane(zibId, slug) ?? "", [zibId, slug]);
  const source = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId),
    [zibId],
    "sourceOfSummary",
  );
  const loaded = useAsync(async () => {
    // It knows whether the source stands below a private note.
    await (await findLearningSource(zibId))?.getTinyGraphAsync();
    // The id travels with the result, so that an answer for an earlier section can be told from
    // one for the current section.
    return { summaryId, subject: await learnSummaryPageGetData(summaryId) };
  }, [zibId, summaryId]);
  // When the pane moves from summary A to B, `loaded` may still hold the result of A. Its id
  // differs, so the skeleton shows instead of A's text under B's id.
  const isLoaded = source && loaded?.summaryId === summaryId;
  const title = loaded?.summaryId === summaryId ? loaded.subject?.section.title : undefined;
  // The map is shared, and its key is source id and slug joined by a blank; readers must build it
  // the same way. Without a title an earlier entry stays.
  useEffect(() => {
    if (title) titlesOfSummaries.set(`${zibId} ${slug}`, title);
  }, [zibId, slug, title]);
  const hasTutor = useReactive(isTutorBesideSummary, [], "isTutorBesideSummary");
  // The `key` on `LoadedSummary` mounts it afresh for another summary, so no local state carries
  // over.
  const column = (
    <div className="@container/summary min-h-0 min-w-0 flex-1 overflow-auto px-8 pt-7 pb-16 [scrollbar-gutter:stable] max-sm:px-4">
      {isLoaded && loaded.subject ? (
        <LoadedSummary key={summaryId} {...{ paneId, summaryId, source }} subject={loaded.subject} />
      ) : isLoaded ? (
        <MissingSummary onBack={() => summaryWindow().openSource(source, paneId)} />
      ) : (
        <div className="mx-auto max-w-[832px]">
          <div className="max-w-[600px] pt-24">
            <SummarySkeleton />
          </div>
        </div>
      )}
    </div>
  );
  // A summary that was not found falls through to the layout with the question bar. From 880px of
  // container width the tutor stands at the side, below that under the text.
  if (hasTutor && loaded?.subject) {
    return (
      <div className="@container/withTutor h-full">
        <div className="flex h-full flex-col @min-[880px]/withTutor:flex-row">
          {column}
          <TutorBesideSummary key={summaryId} summaryId={summaryId} />
        </div>
      </div>
    );
  }
  return (
    <div className="flex h-full flex-col">
      {column}
      <TutorQuestionBar summaryId={summaryId} />
    </div>
  );
}

interface LoadedSummaryProps {
  paneId: string;
  summaryId: string;
  source: ZibObject;
  subject: SummarySubject;
}

function LoadedSummary({ paneId, summaryId, source, subject }: LoadedSummaryProps): ReactElement {
  const { sectionId } = subject.section;
  // The stored section wins over the loaded one and follows later changes. `subject.section` fills
  // in while the content of the source has no entry for this id.
  const stored = useReactive(
    () => getLearningContentReactive(source).sections.get(sectionId),
    [source, sectionId],
    "sectionOfSummary",
  );
  return (
    <SummaryBody
      {...{ paneId, summaryId, source }}
      section={stored ?? subject.section}
      initialFocusedTopics={subject.focusedTopics}
      afterReadAction={afterReadActionOf(paneId, summaryId)}
    />
  );
}

function MissingSummary({ onBack }: { onBack(): void }): ReactElement {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-4 text-md">
      {translate("Summary not found")}
      <div className="flex gap-2">
        <Button onClick={onBack}>{translate("Go Back")}</Button>
        <Button onClick={() => pages().open("Notes", {})}>{translate("Go to Notes")}</Button>
      </div>
    </div>
  );
}
