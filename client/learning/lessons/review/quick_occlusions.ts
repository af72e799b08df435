import { PromptPipelineRunConnection } from "#client/ai_calls/runs/run_connection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { readOcclusionFigures } from "#client/records/lessons/lesson.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { LessonPdfPages } from "../page/lesson_pdf_pages.ts";
import { showLessonErrorToast } from "../run/lesson_errors.ts";
import { refusePrivate } from "../run/lesson_run.ts";
import { type LessonSource, loadLessonSource } from "../run/lesson_source.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { saveOcclusionFigures } from "./saved_figures.ts";

const PIPELINE = "interactive-learn-quick-occlusions";
/** On the section, the deck for which this was offered already. */
const OFFERED = "quick-occlusions-offered";
/** Cards without a lesson: one that comes later leaves them alone. */
const QUICK_FIGURE = "quick-occlusion";

/**
 * After the cards of a section were written: its drawings can become cards too. Offered once for each deck, and only where a page has a
 * drawing with a name.
 */
export async function offerQuickPdfOcclusions(zib: ZibObject, sectionId: string, deckId: string): Promise<void> {
  if (!zib.hasPowerup(BuiltInPowerupCode.UploadedFile)) return;
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF))) return;
  const source = await loadLessonSource(zib.owner, zib._id, sectionId);
  const storage = await InteractiveLearnLessonStorage.open(zib, sectionId);
  if (Tracker.nonreactive(() => storage.getItem(OFFERED)) === deckId) return;
  const { pageNumbers = [] } = source.section;
  const withFigures = await withPages(zib, (pages) => pages.figurePages(pageNumbers));
  if (withFigures.length === 0) return;
  const id = `quick-occlusions-${sectionId}`;
  const make = async () => {
    storage.setItem(OFFERED, deckId);
    toast.info(translate("Making diagram cards…"), { id, autoClose: false });
    try {
      const added = await makeQuickOcclusions(
        source,
        deckId,
        withFigures.map(({ page }) => page),
      );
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
    }
  };
  toast.info(translate("This section has diagrams. Do you want cards for them too?"), {
    id,
    autoClose: 20_000,
    action: { label: translate("Add diagram cards"), run: () => void make() },
  });
}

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
    return await use(pages);
  } finally {
    pages.close();
  }
}
