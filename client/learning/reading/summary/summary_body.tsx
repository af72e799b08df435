/*
 * Puts together the reading view of one section. The outline and the settings decide which summary
 * is asked for, and its text is prepared, cut into lines and drawn while it grows. Concepts,
 * sentence cards and page links are added only after the text is complete. The tutor works from
 * the same summary, and a sentence it finds is marked in the lines and scrolled into view.
 * Obstacles, errors and empty results each have their own branch, and the ways on close the page.
 */
import { type ReactElement, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { getStandardAiErrorMessage } from "#client/ai_calls/calls/ai_call_error.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures, isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { ReEnableAiFeatureButton } from "#client/ui/controls/ai_feature_notice.tsx";
import { CalloutBox } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronLeftIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { savedStudyDecks, summaryWindow } from "../../needs.ts";
import { stripPagesBulletsFromOutline } from "../../plan/outline/numbered_outline.ts";
import { normalizeHeaderKey } from "../../plan/outline/outline_lines.ts";
import { privatePdfRefusal } from "../../plan/pipeline/failure_words.ts";
import { isPrivateReactive } from "../../plan/pipeline/learning_prompt.ts";
import { changeSection } from "../../plan/state/plan_sections.ts";
import type { AfterReadAction } from "../../plan/summaries/open_summary.ts";
import { AfterReading, type WayOn } from "./after_reading.tsx";
import { useConceptCards, useConcepts } from "./enrichments/use_concepts.ts";
import { useFocusedHeaders } from "./enrichments/use_focused_headers.ts";
import { usePagesOfHeaders, useSourcePages } from "./enrichments/use_source_pages.ts";
import { explainInChat } from "./explain.ts";
import { ExplainFormula } from "./parts/explain_formula.tsx";
import { KnownConceptsContext } from "./parts/known_concepts.tsx";
import { SentenceCardsContext, useSentenceCards } from "./parts/sentence_cards.tsx";
import { openSourcePdfPagePopup } from "./parts/source_page.tsx";
import { LearnSummarySections } from "./parts/summary_sections.tsx";
import { practiseSection } from "./practise_section.ts";
import { SummaryControls } from "./summary_controls.tsx";
import { GeneratingSummary } from "./summary_loading.tsx";
import { isTutorBesideSummary, summarySettings } from "./summary_settings.ts";
import { normalizeConceptName } from "./text/concept_names.ts";
import { narrowOutlineToTopics, plainTextOfSummary } from "./text/summary_markdown.ts";
import { useSummaryInWindow } from "./use_summary_in_window.ts";
import { usePreparedSummary, useShownLines } from "./use_summary_text.ts";
import { useSummaryTutor } from "./use_summary_tutor.ts";
import { type SummaryToRead, useWrittenSummary } from "./use_written_summary.ts";

interface SummaryBodyProps {
  paneId: string;
  /** Names it in all that is shared with other views. */
  summaryId: string;
  source: ZibObject;
  /** As it is stored now. */
  section: LearnPdfSection;
  /**
   * Only the starting value of the state: the reader can remove topics afterwards, and a later
   * change of this prop has no effect while the view stays mounted.
   */
  initialFocusedTopics: readonly string[];
  afterReadAction?: AfterReadAction;
}

/**
 * One shared array, because a fresh [] at each render would look like a change to whatever
 * compares by identity.
 */
const NO_TOPICS: readonly string[] = [];

/** The summary of a section: text first, and controls when they are needed. */
export function SummaryBody(props: SummaryBodyProps): ReactElement {
  const { paneId, summaryId, source, section, initialFocusedTopics, afterReadAction } = props;
  const [focusedTopics, setFocusedTopics] = useState(initialFocusedTopics);
  const isFocused = focusedTopics.length > 0;
  const { title } = section;
  const aiObstacle = useObstacle(source);
  // Stricter than having no obstacle below: a saved study deck can show its text with AI switched
  // off, but nothing may be asked of a model then.
  const canUseAi = !aiObstacle;
  // What a person has written needs only the server.
  const obstacle = backendBaseUrl && savedStudyDecks().isOne(source) ? undefined : aiObstacle;
  const isDetailed = summarySettings.mode.useHook() === "long";
  const outlines = useOutlines(section, focusedTopics);

  // A summary that has to be written anew is asked for once without what the backend remembers.
  const staleField = isDetailed ? "summaryNeedsRefreshDetailed" : "summaryNeedsRefreshCompact";
  // Kept as it was at mounting. Success clears the stored flag, and reading it live would change
  // the options of a request that has just finished.
  const [stale] = useState({
    summaryNeedsRefreshCompact: section.summaryNeedsRefreshCompact === true,
    summaryNeedsRefreshDetailed: section.summaryNeedsRefreshDetailed === true,
  });
  const written = useWrittenSummary({
    source,
    outline: outlines.ofSummary,
    summaryVariant: isDetailed ? "detailed" : "compact",
    mayAsk: canUseAi,
    dontReadCache: stale[staleField],
    onSuccess() {
      // Without a stale flag there is nothing to clear, so the section is not written to.
      if (!stale[staleField]) return;
      // Only the variant that was just written loses its flag. After a detailed summary, a stale
      // compact one is still marked and will be written anew in its turn. The change starts from
      // the current section, so other fields keep what they have by then.
      void changeSection(source._id, section.sectionId, (current) => ({ ...current, [staleField]: false }));
    },
  });
  // A request can end without any text, so being finished is not enough. What needs the complete
  // summary waits for this value, while the choice between the empty notice and the loading view
  // uses written.done alone.
  const isDone = written.done && !written.error && written.text !== "";
  const { summary, imageUrlsByHeader } = usePreparedSummary({
    ...{ text: written.text, done: isDone, contentSource: written.isAuthored ? "authored" : "ai" },
    title: section.includedH1Sections.length === 1 && !isFocused ? title : undefined,
  });

  // Answers for a chosen set of topics are kept apart from those for the whole section. Sorting
  // makes the order irrelevant: for section s1, both [B, A] and [A, B] give "s1:focused:A|B". The
  // copy is needed because sort() works in place and would reorder the state.
  const answerKey = isFocused
    ? `${section.sectionId}:focused:${[...focusedTopics].sort().join("|")}`
    : section.sectionId;
  const hasTutorBeside = useReactive(isTutorBesideSummary, [], "isTutorBesideSummary");
  // Questions are off when the other tutor stands beside the summary, so the reader does not get
  // both.
  const isAsked = canUseAi && !hasTutorBeside;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each summary
  useEffect(() => {
    // The text and the tutor need the room.
    if (hasTutorBeside) summaryWindow().closeSidebar();
  }, [hasTutorBeside, summaryId]);
  // Has to come before the lines: the sentence found here is what useShownLines marks, and
  // useScrollToFound then looks for that mark in the region.
  const tutor = useSummaryTutor({
    ...{ source, section, answerKey, summary },
    outline: outlines.ofTutor,
    isOn: isAsked,
  });
  const lines = useShownLines(summary, isDone, tutor.found?.sentence);
  const region = useRef<HTMLDivElement>(null);
  useScrollToFound(region, tutor.found);
  // A way on without a handler is not available. Flashcards stay on offer in spite of an obstacle
  // if the section already has its document, since they need not be made. The quiz depends on an
  // action handed in by whoever opened the summary, and missing card ids become an empty list.
  const wayOn: WayOn = {
    onFlashcards:
      obstacle && !section.flashcardsDocZibId ? undefined : () => practiseSection(source, section, written.deck),
    onQuiz:
      afterReadAction &&
      (() => summaryWindow().continueToQuiz(afterReadAction.documentZibId, afterReadAction.cardIds ?? [])),
  };
  useSummaryInWindow({ paneId, summaryId, source, section, tutor, isTutorOn: isAsked, summary, wayOn });

  // Half a text would give enrichments that no longer fit when the rest arrives, so they wait for
  // all of it. An authored summary without AI stays plain.
  const isEnriched = isDone && canUseAi;
  const concepts = useConcepts(source, outlines.ofSummary, isEnriched);
  const conceptCards = useConceptCards(source, concepts);
  // This is a context value: a new object at each render would redraw all of its consumers. Note
  // names are stored under normalized concept names, so a lookup has to normalize its name in the
  // same way.
  const knownConcepts = useMemo(
    () => ({
      conceptCards,
      noteNames: new Map(
        [...(concepts?.noteNameByConcept ?? [])].map(([name, noteName]) => [normalizeConceptName(name), noteName]),
      ),
    }),
    [conceptCards, concepts],
  );
  const sentenceCards = useSentenceCards(source, isEnriched);
  const isPdf = source.hasPowerup(BuiltInPowerupCode.UploadedFile);
  // Only an uploaded file has pages to link to. For other sources the mapping is switched off,
  // whatever the state of the text.
  const mapping = usePagesOfHeaders(source, { outline: outlines.ofPages, summary }, isEnriched && isPdf);
  // Does not wait for the complete text, unlike the mapping: the last argument merely tells
  // whether some text is there. An error in the summary switches it off.
  const pages = useSourcePages(source, mapping, canUseAi && isPdf && !written.error, summary !== "");
  const focusedHeaders = useFocusedHeaders(source, summary, focusedTopics, isEnriched);
  // The headers are undefined until they are known, so the scroll happens when they arrive and not
  // at the first drawing.
  useScrollToFocus(region, focusedHeaders);

  // A setting of its own, apart from canUseAi: explanations can be off while summaries are on, and
  // the reverse.
  const canExplain = useReactive(isAiTutorEnabled, [], "isAiTutorEnabled");
  const openSource = () => summaryWindow().openSource(source, paneId);
  const { fontFamily, fontSize, lineHeight } = summarySettings;
  // Each useHook() runs at every render, as React requires. Without the serif choice the family is
  // undefined, and the text inherits the font around it.
  const style = {
    fontFamily: fontFamily.useHook() === "serif" ? "Palatino, 'Palatino Linotype', Georgia, serif" : undefined,
    fontSize: fontSize.useHook(),
    lineHeight: lineHeight.useHook(),
  };
  // An obstacle replaces the controls and the text, but the title, the way back and the ways on
  // remain. An error does not replace text that has already come: it is shown below it, with a
  // button to ask again.
  return (
    <article className="mx-auto max-w-[832px]" aria-label={title}>
      <nav className="-ms-1 flex h-6 items-center gap-1.5 text-ui zq-clr-content-tertiary print:hidden">
        <button
          type="button"
          className="flex min-w-0 items-center gap-1 font-medium zq-clr-content-secondary hover:zq-clr-content-primary"
          onClick={openSource}
        >
          <ChevronLeftIcon size={16} className="shrink-0 rtl:-scale-x-100" />
          <span className="truncate">{titleOrUntitled(source)}</span>
        </button>
        ·<span className="shrink-0">{translate("Read Summary")}</span>
      </nav>
      <header className="mt-1 mb-5 flex flex-wrap items-center justify-between gap-x-6 gap-y-2">
        <h1 className="min-w-0 flex-1 basis-80 font-[650] text-3xl">{title}</h1>
        {!obstacle && (
          <SummaryControls
            {...{ paneId, source, isAuthored: written.isAuthored, sectionTitle: title, text: region }}
            summary={isDone ? summary : undefined}
          />
        )}
      </header>
      {isFocused && <FocusedTopics topics={focusedTopics} onChange={setFocusedTopics} />}
      {obstacle}
      {mapping.error !== undefined && (
        <Button size="small" className="mb-4 print:hidden" onClick={mapping.askAgain}>
          {translate("Retry source pages")}
        </Button>
      )}
      {!obstacle && (
        <div ref={region} style={style}>
          {summary ? (
            <KnownConceptsContext value={knownConcepts}>
              <SentenceCardsContext value={sentenceCards}>
                <ExplainFormula isOn={canExplain}>
                  <LearnSummarySections
                    source={source}
                    markdownLines={lines}
                    isGrowing={!written.done}
                    focusedHeaders={focusedHeaders ?? NO_TOPICS}
                    conceptNames={concepts?.names}
                    pages={pages}
                    imageUrlsByHeader={imageUrlsByHeader}
                    onPageClick={(page, text) =>
                      pages?.pictures && openSourcePdfPagePopup({ pictures: pages.pictures, page, text })
                    }
                    onExplainMore={canExplain ? (text) => explainInChat(plainTextOfSummary(text)) : undefined}
                  />
                </ExplainFormula>
              </SentenceCardsContext>
            </KnownConceptsContext>
          ) : (
            !written.error && (written.done ? <EmptySummary {...written} /> : <GeneratingSummary />)
          )}
          {written.error && (
            <div role="alert" className="mt-6 first:mt-0 flex max-w-[600px] flex-col items-start gap-3 text-md">
              {getStandardAiErrorMessage(written.error)}
              <Button onClick={written.askAgain}>{translate("Try Again")}</Button>
            </div>
          )}
        </div>
      )}
      {(written.done || obstacle) && <AfterReading keyTopics={section.keyTopics} {...wayOn} />}
    </article>
  );
}

/** What models get of the section. */
function useOutlines({ outlineText, outlineTextWithPages }: LearnPdfSection, topics: readonly string[]) {
  // Memoized on the stored arrays and the topics, so that the outlines are not worked out again
  // each time the growing text redraws the view.
  return useMemo(() => {
    const ofSummary = stripPagesBulletsFromOutline(outlineText.join("\n")).outlineWithoutPages.trim();
    // Both sides are normalized before they are compared, so a topic still matches when its
    // spelling differs from the outline only in what normalizing removes.
    const chosen = new Set(topics.map(normalizeHeaderKey));
    // Topics narrow just the outline for the tutor. With one topic left, the questions are about
    // that topic, while ofSummary still covers the whole section and the text stays the same.
    const narrowed = narrowOutlineToTopics(ofSummary.split("\n"), (title) => chosen.has(normalizeHeaderKey(title)));
    // Not stripped of pages like ofSummary, since it serves to match headers to pages. Sections
    // without the version with pages fall back to the plain outline.
    const ofPages = (outlineTextWithPages ?? outlineText).join("\n").trim();
    return { ofSummary, ofTutor: topics.length > 0 ? narrowed.join("\n") : ofSummary, ofPages };
  }, [outlineText, outlineTextWithPages, topics]);
}

/** Why there can be no summary. What else is known of the section shows all the same. */
function useObstacle(source: ZibObject): ReactNode {
  // Both settings are read before the first return, because hooks must run in the same order
  // whichever reason applies.
  const isOn = useReactive(() => enableAIFeatures(AiFeature.LearnPDF), [], "isLearnPdfOn");
  const isPrivate = useReactive(() => isPrivateReactive(source), [source], "isPrivate");
  const lookOfText = "flex max-w-[600px] flex-col items-start gap-3 text-md zq-clr-content-secondary";
  // The order matters: the button that switches AI on is offered only where that would be enough.
  // For a private source with AI off, the refusal comes first, as switching AI on would not lift
  // it.
  if (!backendBaseUrl) return <p className={lookOfText}>{translate("Summaries are written by a server.")}</p>;
  if (isPrivate) return <p className={lookOfText}>{privatePdfRefusal()}</p>;
  // Callers test the result for truth, so undefined is what stands for a free way.
  if (isOn) return undefined;
  return (
    <div className={lookOfText}>
      {translate("Summaries are written by AI, which is switched off.")}
      <ReEnableAiFeatureButton feature={AiFeature.LearnPDF} size="medium" />
    </div>
  );
}

/**
 * Shown when the request has ended without an error and without text. Only a summary that is not
 * authored gets a button to ask again.
 */
function EmptySummary({ isAuthored, askAgain }: SummaryToRead): ReactElement {
  if (isAuthored) {
    return (
      <CalloutBox label={translate("Summary unavailable")} className="max-w-[600px]">
        {translate("This saved study deck does not have a server summary available yet.")}
      </CalloutBox>
    );
  }
  return (
    <div className="flex flex-col items-start gap-3 text-md">
      {translate("No summary has come.")}
      <Button onClick={askAgain}>{translate("Try Again")}</Button>
    </div>
  );
}

interface FocusedTopicsProps {
  topics: readonly string[];
  /**
   * Receives the complete new list, not the topic that was removed.
   */
  onChange(topics: readonly string[]): void;
}

/** Without the last one it is the summary of the whole section. */
function FocusedTopics({ topics, onChange }: FocusedTopicsProps): ReactElement {
  // A topic is removed by its text, which is also its key, so the topics have to be distinct. The
  // button for the whole section appears from two topics on: with a single one, removing it does
  // the same.
  return (
    <div className="mb-5 flex flex-wrap items-center gap-1.5 text-ui print:hidden">
      <span className="zq-clr-content-secondary">{translate("Topics to review:")}</span>
      {topics.map((topic) => (
        <Button
          key={topic}
          size="small"
          endEnhancer={CloseIcon}
          aria-label={translate("Leave out {{topic}}", { topic })}
          onClick={() => onChange(topics.filter((other) => other !== topic))}
        >
          {topic}
        </Button>
      ))}
      {topics.length > 1 && (
        <Button kind="quiet" size="small" onClick={() => onChange(NO_TOPICS)}>
          {translate("Show the whole section")}
        </Button>
      )}
    </div>
  );
}

/**
 * Only the readable side of a ref: the hooks below can look into the element but cannot replace
 * it.
 */
type Region = { readonly current: HTMLElement | null };

function useScrollToFocus(region: Region, headers: readonly string[] | undefined): void {
  useEffect(() => {
    // Covers headers that are not known yet as well as a focus that matched none.
    if (!headers?.length) return;
    // Waits a frame so that the sections can carry their marks, then goes to the first marked one
    // in document order. It does nothing if the region is gone or holds no mark.
    const frame = requestAnimationFrame(() =>
      region.current?.querySelector("[data-focused-section]")?.scrollIntoView({ behavior: "smooth", block: "start" }),
    );
    // New headers or leaving the view cancel a scroll that has not run yet.
    return () => cancelAnimationFrame(frame);
  }, [region, headers]);
}

/** The text is drawn with its mark by then. */
const DRAWN_AFTER_MS = 150;

/** The marked sentence comes into view and pulses once, also when it is the same again. */
function useScrollToFound(region: Region, found: { pulse: number } | undefined): void {
  // The effect compares found by identity, so a new object with the same sentence makes it scroll
  // and pulse again.
  useEffect(() => {
    if (!found) return;
    const timer = setTimeout(() => {
      // Looked up inside the timer, since the mark may not exist when the effect starts. If it is
      // still missing, nothing moves.
      const mark = region.current?.querySelector("[data-found-sentence]");
      mark?.scrollIntoView({ behavior: "smooth", block: "center" });
      // Readers who want less motion are still taken to the sentence and miss only the pulse.
      if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
      mark?.animate([{ opacity: 1 }, { opacity: 0.35 }, { opacity: 1 }], { duration: 700, easing: "ease-in-out" });
    }, DRAWN_AFTER_MS);
    // A newer find within the delay replaces the older one, so the view does not go to both.
    return () => clearTimeout(timer);
  }, [region, found]);
}
