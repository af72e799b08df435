/*
 * Leads from a card or a cited sentence to its place in an open PDF and marks it there.
 * `showSourceOf` finds and opens the source, then hands the sentence to `makeTemporaryHighlight`,
 * which has the mark made and sets a timer to take it away. Marks are made under one lock: wait
 * for the viewer, find the page, match the sentence on it, write the highlight, scroll. When one
 * of these steps finds nothing or throws, the caller gets undefined and the reason goes to the
 * console.
 */
import { learnedPlaceOf } from "#client/model/payloads/learned_place.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { waitForPdfViewer } from "../sources/open_viewers.ts";
import type { SentenceContext } from "../text/sentence_finder.ts";
import { findPageOfSentence } from "../text/sentence_page_worker.ts";
import { showAsText } from "../text_mode.ts";
import { createHighlightOnPDFZib, findSameHighlight, removeTemporaryHighlight } from "./highlight_zibs.ts";
import { openBesideNotes } from "./open_passage.ts";

const { SOURCE_SENTENCE, SOURCE_SENTENCE_ZIB_ID } = ZibFieldKeys;
/**
 * Counted from when the mark is written and scrolled to, not from the click.
 */
const SHOWN_FOR_MS = 2000;
const LONGEST_WAIT_MS = 3000;

/** One after the other: each scrolls the viewer. */
const addHighlightForSentenceFlag = new WaitableFlag("addHighlightForSentenceFlag");

interface SentenceMark {
  zib: ZibObject;
  isNew: boolean;
}

interface SentenceOptions extends SentenceContext {
  pdfZibId?: string;
  temp?: boolean;
  pageNumber?: number;
  scrollToHighlightInSource?: boolean;
}

/** Opens what a card was made of, at the sentence that it comes from, or at the pages that were learned. */
export async function showSourceOf(
  card: ZibObject,
  open: (source: ZibObject) => unknown = openBesideNotes,
): Promise<void> {
  const { [SOURCE_SENTENCE]: sentence, [SOURCE_SENTENCE_ZIB_ID]: sourceId } = card;
  const named = sourceId ? await getZibCollection(card.owner).findOneAsync(sourceId) : undefined;
  // The learned place is looked up only when the card names no source that still exists. With a
  // named one, `!named` is false, the empty object is taken, and the defaults give `source =
  // named` and no pages.
  const { source = named, pages = [] } = (!named && (await learnedPlaceOf(card))) || {};
  if (!source) toast.error(translate("The source of this card is not there any more."));
  else if (!source.hasPowerup(BuiltInPowerupCode.UploadedFile)) await source.goToZib();
  else {
    await showAsText(source, false);
    // Pages that were learned open with the plan that they belong to.
    await (named ? open : openBesideNotes)(source);
    // Without a sentence or a page there is nowhere to go in the file, so the viewer is not waited
    // for.
    const viewer = sentence || pages[0] ? await waitForPdfViewer(source._id) : undefined;
    if (viewer && sentence) await makeTemporaryHighlight(sentence, source._id);
    else if (pages[0]) viewer?.setPage(pages[0]);
  }
}

/** Shows for a moment where a cited sentence stands. It stays if somebody has begun to write below it. */
export async function makeTemporaryHighlight(
  citedSentence: string,
  pdfZibId?: string,
  pageNumber?: number,
  context?: SentenceContext,
): Promise<void> {
  // Line breaks and runs of blanks in a citation become one blank: "It  stops." is looked for as
  // "It stops."
  const sentence = citedSentence.replace(/\s+/g, " ").trim();
  const place = { pdfZibId, pageNumber, ...context };
  const mark = await addPdfHighlightForSentence(sentence, { ...place, temp: true, scrollToHighlightInSource: true });
  // Not awaited: the caller goes on while the mark still shows. Without a mark no timer is set.
  if (mark) setTimeout(() => void removeTemporaryHighlight(mark.zib), SHOWN_FOR_MS);
}

/** The mark that the sentence has already, or a new one. Nothing where no open PDF has the sentence. */
export function addPdfHighlightForSentence(
  sentence: string,
  options: SentenceOptions,
): Promise<SentenceMark | undefined> {
  // The lock is held until the scrolling is over, so a second sentence cannot turn the page while
  // the first is still being matched.
  return addHighlightForSentenceFlag.withLock(() => addHighlight(sentence, options));
}

async function addHighlight(
  sentence: string,
  { pdfZibId, temp = false, pageNumber, scrollToHighlightInSource = false, ...context }: SentenceOptions,
): Promise<SentenceMark | undefined> {
  try {
    const viewer = await waitForPdfViewer(pdfZibId, LONGEST_WAIT_MS);
    // The note is looked up by what the viewer shows, since `pdfZibId` may have been left out.
    const pdfZib = viewer && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(viewer.sourceId));
    if (!pdfZib) return warn("No open PDF for a cited sentence");
    // A page that the caller knows saves reading the texts of the whole file.
    const page = pageNumber ?? (await findPageOfSentence(await viewer.getPageTexts(), sentence));
    if (page === undefined) return warn("No page has the cited sentence");
    // Before the match, so that the reader is on the right page even when the sentence is not
    // found on it.
    if (scrollToHighlightInSource) viewer.setPage(page);
    const match = await viewer.getClosestSentenceMatchOnPage(page, sentence, context);
    if (!match) return warn("The page has nothing like the cited sentence");
    const { position, ...content } = match;
    // A temporary mark does not reuse a highlight that is there already: the timer would then be
    // set on one that somebody made to keep. It therefore always counts as new.
    const known = temp ? undefined : await findSameHighlight(pdfZib, { content, position });
    const zib = known ?? (await createHighlightOnPDFZib(pdfZib, { content, position, isTemporary: temp }));
    if (scrollToHighlightInSource) await viewer.scrollToHighlight(zib._id);
    return { zib, isNew: !known };
  } catch (error) {
    console.error(`Failed to add PDF highlight for sentence: ${error}`, error);
    return undefined;
  }
}

function warn(message: string): undefined {
  console.warn(message);
}
