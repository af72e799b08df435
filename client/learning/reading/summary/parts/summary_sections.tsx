/*
 * Renders the markdown of a summary as a row of sections, with `SectionPictures` beside the text.
 * `LearnSummarySections` does what needs the whole text: it inserts the markers for stopping to
 * think, splits at headers, finds the focused parts and distributes the concept names.
 * `SummaryPart` then cuts its own markdown at the markers and renders the pieces as text or as a
 * button. The marker ids tie the two steps together, and the markers are taken out again wherever
 * the text is passed on as plain context.
 */
import { type ReactElement, useContext, useMemo } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { LightbulbOutlineIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import type { ExplainedText } from "#client/ui/needs.ts";
import { normalizeHeaderKey } from "../../../plan/outline/outline_lines.ts";
import type { SourcePages } from "../enrichments/use_source_pages.ts";
import {
  insertCheckUnderstandingMarkers,
  splitMarkdownAtCheckUnderstandingMarkers,
  withoutCheckUnderstandingMarkers,
} from "../text/check_understanding.ts";
import { assignConceptNamesToSummaryBlocks, markConceptNames } from "../text/concept_names.ts";
import {
  type HeaderSection,
  normalizeSummaryMarkdown,
  splitSummaryIntoHeaderSections,
} from "../text/summary_markdown.ts";
import { CONCEPT_ELEMENT, elementsOfSummary } from "./known_concepts.tsx";
import { SectionPictures } from "./section_pictures.tsx";
import { markSentences, SentenceCardsContext } from "./sentence_cards.tsx";

export interface SummarySectionsProps {
  source: ZibObject;
  /**
   * The splitting is memoized on the identity of this array, so a new array with equal lines does
   * the work again.
   */
  markdownLines: readonly string[];
  contentSource?: "ai" | "authored";
  /** More of it is coming. */
  isGrowing?: boolean;
  /** Their parts stand out, and the others fade. */
  focusedHeaders?: readonly string[];
  /**
   * For the whole summary when given to `LearnSummarySections`. `SummaryPart` gets the names
   * assigned to it under the same prop, which works because that prop comes after the spread.
   */
  conceptNames?: readonly string[];
  pages?: SourcePages;
  /** Of a text that a person wrote, by the keys of its headers. */
  imageUrlsByHeader?: ReadonlyMap<string, readonly string[]>;
  onPageClick?(page: number, sectionText: string): void;
  /** Offered where the text says that its reader should stop and think. */
  onExplainMore?(sectionText: string): void;
}

/** The text of a summary, part by part, with pages of its source beside them. */
export function LearnSummarySections(props: SummarySectionsProps): ReactElement {
  const { markdownLines, focusedHeaders = [], conceptNames = [] } = props;
  const { parts, textsByMarker, namesByPart } = useMemo(() => {
    const marked = insertCheckUnderstandingMarkers(markdownLines);
    // Both the wanted headers and the titles in the text go through `normalizeHeaderKey`;
    // comparing raw titles would miss those that differ just in what it evens out.
    const focusedKeys = new Set(focusedHeaders.map(normalizeHeaderKey));
    const sections = splitSummaryIntoHeaderSections(marked.markdownLinesWithMarkers, (title) =>
      focusedKeys.has(normalizeHeaderKey(title)),
    );
    const whole = { headerTitle: "", headerLine: "", startLineIndex: 0, isFocused: false };
    // A text in which no header section is found becomes one part without a title and without
    // focus. Otherwise nothing of it would be shown.
    const all = sections.length > 0 ? sections : [{ ...whole, contentLines: marked.markdownLinesWithMarkers }];
    // The index keeps sections of the same title apart: "Causes" as the first and the fourth part
    // gives "Causes-0" and "Causes-3". The same key serves React and the lookup in `namesByPart`,
    // so both must use it unchanged.
    const parts = all.map((section, i) => ({
      ...section,
      key: `${section.headerTitle}-${i}`,
      markdown: normalizeSummaryMarkdown(section.contentLines),
    }));
    const blocks = parts.map(({ key, markdown }) => ({ blockKey: key, blockMarkdown: markdown }));
    return {
      parts,
      textsByMarker: marked.markerSectionTextById,
      namesByPart: assignConceptNamesToSummaryBlocks(blocks, conceptNames),
    };
  }, [markdownLines, focusedHeaders, conceptNames]);
  // Parts fade just when some other part is in focus. With no focused header found in the text,
  // they all keep their full strength.
  const isAnyFocused = parts.some(({ isFocused }) => isFocused);
  return (
    <>
      {parts.map((part, i) => (
        <SummaryPart
          key={part.key}
          {...props}
          part={part}
          conceptNames={namesByPart.get(part.key)}
          textsByMarker={textsByMarker}
          isFaded={isAnyFocused && !part.isFocused}
          hasBadge={part.isFocused && !parts[i - 1]?.isFocused}
        />
      ))}
    </>
  );
}

interface SummaryPartProps extends SummarySectionsProps {
  part: HeaderSection & { key: string; markdown: string };
  /**
   * By marker id, the text that is handed to `onExplainMore` when the button in the marker's place
   * is clicked.
   */
  textsByMarker: ReadonlyMap<string, string>;
  isFaded: boolean;
  /**
   * On the first of neighbouring focused parts: if parts 2, 3 and 5 are focused, 2 and 5 carry the
   * badge.
   */
  hasBadge: boolean;
}

function SummaryPart(props: SummaryPartProps): ReactElement {
  const { part, conceptNames, textsByMarker, isFaded, hasBadge, isGrowing, source, onExplainMore } = props;
  const { headerTitle, headerLine, isFocused, markdown } = part;
  // While the text grows its last line keeps changing, and a mark there would sit behind half a
  // sentence. The marks wait until it is complete.
  const hasSentenceCards = useContext(SentenceCardsContext) !== undefined && !isGrowing;
  // The page underlines the terms itself.
  const explained = useMemo((): ExplainedText => {
    // The markers are there for splitting and are no words of the summary, so they must not get
    // into the context of an explanation.
    const contextText = withoutCheckUnderstandingMarkers(markdown).trim();
    return { surface: "queue", zib: source, contextText, selectsSentences: true };
  }, [source, markdown]);
  // A part without a header line also gets "h2" here, but the heading is drawn just where there is
  // a title.
  const Heading = headerLine.startsWith("###") ? "h3" : "h2";
  const focus = "relative before:absolute before:inset-y-0 before:-start-4 before:w-1 before:rounded-full";
  // `|| undefined` leaves the data attribute out on other parts. React would write false as the
  // text "false", and a selector that asks for the attribute alone would match it.
  return (
    <section
      data-focused-section={isFocused || undefined}
      className={`mb-6 grid scroll-mt-6 gap-x-8 transition-opacity @min-[732px]/summary:grid-cols-[minmax(0,600px)_200px] ${isFocused ? `${focus} before:bg-(--hue-yellow)` : ""} ${isFaded ? "opacity-40" : ""}`}
    >
      <div className="min-w-0 self-start">
        {hasBadge && (
          <span className="mb-1 inline-block rounded-xs bg-(--warning-soft) px-2 py-0.5 font-medium text-sm text-(--warning)">
            {translate("Topic to Review")}
          </span>
        )}
        {headerTitle && (
          <Heading className={`mb-1 font-[650] ${Heading === "h2" ? "text-[1.27em]/[1.47] tracking-[-.01em]" : ""}`}>
            <ReplyView inline>{headerTitle}</ReplyView>
          </Heading>
        )}
        {splitMarkdownAtCheckUnderstandingMarkers(markdown).map((segment, i) => {
          if (segment.type === "check_understanding") {
            // Without a text for this id, or without a handler, nothing is drawn. The marker
            // itself is gone from the output either way.
            const text = textsByMarker.get(segment.markerId);
            return text && onExplainMore ? (
              <ExplainMoreButton key={segment.markerId} onExplainMore={() => onExplainMore(text)} />
            ) : null;
          }
          // A part to which no names were assigned has undefined here and keeps its text as it is.
          // The sentence marks are added afterwards, to the result of this step.
          const text = conceptNames
            ? markConceptNames(segment.markdown, conceptNames, CONCEPT_ELEMENT)
            : segment.markdown;
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: a text that grows keeps the order of its pieces
            <ReplyView key={i} isGrowing={isGrowing} elements={elementsOfSummary} explained={explained}>
              {hasSentenceCards ? markSentences(text) : text}
            </ReplyView>
          );
        })}
      </div>
      <SectionPictures
        headerKey={normalizeHeaderKey(headerTitle)}
        sectionText={withoutCheckUnderstandingMarkers(`${headerLine}\n${markdown}`).trim()}
        {...props}
      />
    </section>
  );
}

function ExplainMoreButton({ onExplainMore }: { onExplainMore(): void }): ReactElement {
  return (
    <div className="mt-2 -mr-2.5 mb-6 flex justify-end print:hidden">
      <Button kind="quiet" size="small" startEnhancer={LightbulbOutlineIcon} onClick={onExplainMore}>
        {translate("Explain more")}
      </Button>
    </div>
  );
}
