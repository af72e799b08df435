/*
 * Keeps figures as image notes in the deck of a section, and finds their cards again later. Saving
 * draws the pictures first and then enters `changeDeck`, where each figure that has no note yet
 * gets one, with a cover on the image for each label. The mark on the note holds a node id, by
 * which both the check for duplicates and `findSavedOcclusionZib` go. Each cover keeps the text of
 * its label, which leads `getOcclusionClozeIdForLabel` from a label to its card.
 */
import { saveImage } from "#client/model/files/stored_images.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { OcclusionFigure } from "#client/records/lessons/lesson.ts";
import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { LessonPdfPages } from "../page/lesson_pdf_pages.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { changeDeck, contentHashOf, findDeck, LESSON_FIGURE } from "./saved_cards.ts";

const { INTERACTIVE_LEARN_SAVED_CARD: MARK, KEY } = ZibFieldKeys;

/**
 * `removeStale` splits this at the colons and reads the first two parts as kind and generation, so
 * their order must stay and neither may contain a colon.
 */
const nodeIdOf = (kind: string, generationId: string, figureId: string) => `${kind}:${generationId}:${figureId}`;

/**
 * Keeps drawings of the source in the deck of its section, with their labels covered: each is a card. Those that are there already are
 * not made again. Answers how many were added.
 */
export async function saveOcclusionFigures(
  source: LessonSource,
  pages: LessonPdfPages,
  generationId: string,
  figures: readonly OcclusionFigure[],
  kind = LESSON_FIGURE,
): Promise<number> {
  // Drawn before `changeDeck`, so the lock on the section isn't held meanwhile. A figure without
  // labels would have no cover and so no card.
  const drawn = await Promise.all(
    figures
      .filter(({ labels }) => labels.length > 0)
      .map(async (figure) => ({ figure, picture: await pages.figure(figure.page, figure.crop) })),
  );
  const ready = drawn.flatMap(({ figure, picture }) => (picture ? [{ figure, picture }] : []));
  // Leaves before `changeDeck`, which would make a deck even with nothing to put in it.
  if (ready.length === 0) return 0;
  let added = 0;
  await changeDeck(source, async (deck, lines) => {
    for (const { figure, picture } of ready) {
      const nodeId = nodeIdOf(kind, generationId, figure.id);
      if (lines.some((line) => line[MARK]?.nodeId === nodeId)) continue;
      const image = await coveredImage(figure, picture, source.zib.owner);
      const mark = { sectionId: source.section.sectionId, nodeId, complete: true };
      await writeGuarantee("saveLessonFigure", { pauseUndoRedo: true }, async () => {
        const zib = await createChildZib(deck, { [KEY]: [image], [MARK]: mark }, undefined, {
          dontAddToUndoRedo: true,
        });
        // The hash is taken from the note as it was made, hence the second write. `isUntouched`
        // compares it later: without it, the note would count as edited and never be removed as
        // stale.
        const generatedContentHash = await contentHashOf(zib);
        await zib.update({ [MARK]: { ...mark, generatedContentHash } }, { dontAddToUndoRedo: true });
      });
      added++;
    }
  });
  return added;
}

/** The note of a figure, once it is there. */
export async function findSavedOcclusionZib(
  source: LessonSource,
  generationId: string,
  figureId: string,
): Promise<ZibObject | undefined> {
  const lines = (await (await findDeck(source))?.childrenZibAsync()) ?? [];
  // Looks for the lesson's own kind only, so figures saved under another `kind` are not found
  // here.
  return lines.find((line) => line[MARK]?.nodeId === nodeIdOf(LESSON_FIGURE, generationId, figureId));
}

/** Which card asks for a label. Several may read alike: the n-th of them is the n-th area with that text. */
export function getOcclusionClozeIdForLabel(
  zib: Pick<ZibObject, "key">,
  { labels }: OcclusionFigure,
  labelIndex: number,
): string | undefined {
  const label = labels[labelIndex]?.label;
  if (label === undefined) return undefined;
  const occurrence = labels.slice(0, labelIndex).filter((each) => each.label === label).length;
  const images = (zib.key ?? []).filter(
    (element): element is ImageElement => typeof element === "object" && element.i === RichTextElementKind.IMAGE,
  );
  const covers = images.flatMap(({ drawingData }) => drawingData?.items ?? []);
  const clozeIds = covers.flatMap(({ occlusionCard }) =>
    occlusionCard?.detectedText === label ? [occlusionCard.cId] : [],
  );
  // One card may have several covers, so each id counts once, in order of first appearance. Ids 1,
  // 1, 3 become 1, 3, and the second label with that text gets 3; with the repeat left in it would
  // get 1. Past the end the answer is undefined.
  return [...new Set(clozeIds)][occurrence];
}

async function coveredImage(
  { crop: [left, top, cropWidth, cropHeight], labels }: OcclusionFigure,
  picture: string,
  knowledgeBaseId: string,
): Promise<ImageElement> {
  const blob = await (await fetch(picture)).blob();
  const bitmap = await createImageBitmap(blob);
  const { width, height } = bitmap;
  // The size is read before this, since a closed bitmap reports 0 for both sides.
  bitmap.close();
  // Moves each label from the page to the corner of the crop and scales it to the picture's
  // pixels. With left 20, crop width 50 and a picture 1000 wide, a label at x 30 with width 10
  // lands at 200 and is 200 wide. Each label gets a `cId` of its own, so labels that read alike
  // are still separate cards.
  const items = labels.map(({ label, rect: [x, y, w, h] }, zIndex) => ({
    _id: generateId(),
    ...{ type: "shape", shape: "rect", createdAt: currentTimeMs(), rotation: 0, opacity: 1, color: 0, thickness: 1 },
    x: Math.round(((x - left) / cropWidth) * width),
    y: Math.round(((y - top) / cropHeight) * height),
    width: Math.round((w / cropWidth) * width),
    height: Math.round((h / cropHeight) * height),
    zIndex,
    occlusionCard: { cId: generateId(), detectedText: label },
  }));
  return {
    i: RichTextElementKind.IMAGE,
    url: await saveImage(blob, knowledgeBaseId),
    width,
    height,
    drawingData: { items, bounds: { type: "fixed", width, height } },
  };
}
