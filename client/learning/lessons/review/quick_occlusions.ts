/*
 * Offers to turn the drawings in a section of an uploaded file into cards, and makes them once the
 * student accepts. The quick checks come first; only then is the source loaded and searched for
 * pages with figures. Accepting uploads those pages, runs the pipeline and hands the figures it
 * answers with to `saveOcclusionFigures`. Two marks steer repeats: `beingMade`, in memory, names
 * decks at work now, and the stored `WAITING` value names a deck whose cards were begun but not
 * finished.
 */
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { PromptPipelineRunConnection } from "#client/ai_calls/runs/run_connection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { readOcclusionFigures } from "#client/records/lessons/lesson.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { LessonPdfPages } from "../page/lesson_pdf_pages.ts";
import { showLessonErrorToast } from "../run/lesson_errors.ts";
import { refusePrivate } from "../run/lesson_run.ts";
import { type LessonSource, loadLessonSource } from "../run/lesson_source.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { saveOcclusionFigures } from "./saved_figures.ts";

const PIPELINE = "interactive-learn-quick-occlusions";
/** On the section, the deck whose drawings are to become cards, until they are. */
const WAITING = "quick-cards-intent";
/** Cards without a lesson: one that comes later leaves them alone. */
const QUICK_FIGURE = "quick-occlusion";
/** Decks. */
const beingMade = new Set<string>();

/**
 * When the cards of a section are there: its drawings can become cards too. Offered once for each deck, and again when it
 * has failed or the window was closed meanwhile. Only where a page has a drawing with a name.
 */
export async function offerQuickPdfOcclusions(
  zib: ZibObject,
  sectionId: string,
  deckId: string,
  { isNew }: { isNew: boolean },
): Promise<void> {
  if (!zib.hasPowerup(BuiltInPowerupCode.UploadedFile)) return;
  if (beingMade.has(deckId) || !Tracker.nonreactive(() => mayUseAi([zib], AiFeature.LearnPDF))) return;
  const storage = await InteractiveLearnLessonStorage.open(zib, sectionId);
  // An older deck is offered again only while the mark names it. The mark is set when making
  // starts, so an offer that nobody took up doesn't come back this way.
  if (!isNew && Tracker.nonreactive(() => storage.getItem(WAITING)) !== deckId) return;
  const source = await loadLessonSource(zib.owner, zib._id, sectionId);
  const { pageNumbers = [] } = source.section;
  const withFigures = await withPages(zib, (pages) => pages.figurePages(pageNumbers));
  if (withFigures.length === 0) return;
  const id = `quick-occlusions-${sectionId}`;
  const make = async () => {
    // Set before any waiting, so an offer that begins meanwhile for the same deck returns at the
    // check above.
    beingMade.add(deckId);
    void storage.setItem(WAITING, deckId);
    toast.info(translate("Making diagram cards…"), { id, autoClose: false });
    try {
      const added = await makeQuickOcclusions(
        source,
        deckId,
        withFigures.map(({ page }) => page),
      );
      // Cleared even when `added` is 0, or a section without usable diagrams would be offered
      // again. An error skips this line, and the mark stays for the next offer.
      void storage.setItem(WAITING, null);
      toast.success(
        added > 0
          ? translate("Diagrams were added to the cards")
          : translate("These pages have no diagram to be asked about."),
        { id },
      );
    } catch (error) {
      toast.dismiss(id);
      const reason = translate("Making diagram cards needs AI credits.");
      showLessonErrorToast(error, translate("Diagram cards could not be made."), reason);
    } finally {
      beingMade.delete(deckId);
    }
  };
  toast.info(translate("This section has diagrams. Do you want cards for them too?"), {
    id,
    autoClose: 20_000,
    action: { label: translate("Add diagram cards"), run: () => void make() },
  });
}

/**
 * The deck's id serves as the generation id, so the saved node ids read
 * `quick-occlusion:<deck>:<figure>` and a second run for the deck skips figures whose ids are
 * there already. Saving happens inside `withPages` because it still draws the pictures from the
 * open pages.
 */
function makeQuickOcclusions(source: LessonSource, generationId: string, pageNumbers: readonly number[]) {
  const { section, zib } = source;
  refusePrivate(zib);
  return withPages(zib, async (pages) => {
    const sent = await pages.upload(pageNumbers, new AbortController().signal, PIPELINE);
    const input = { zibId: zib._id, sectionId: section.sectionId, generationId, pages: sent };
    const run = new PromptPipelineRunConnection(PIPELINE, { input, about: [zib] });
    const output = (await run.runUntilDone()) as { figures?: unknown } | undefined;
    return saveOcclusionFigures(source, pages, generationId, readOcclusionFigures(output?.figures), QUICK_FIGURE);
  });
}

async function withPages<T>(zib: ZibObject, use: (pages: LessonPdfPages) => Promise<T>): Promise<T> {
  const pages = new LessonPdfPages(zib);
  try {
    // The `await` matters: without it, `finally` would close the pages while `use` is still
    // working with them.
    return await use(pages);
  } finally {
    pages.close();
  }
}
