/*
 * Brings uploaded files, recordings and drawings from older ways of storing them to the present
 * one. Most steps visit the notes with one powerup and leave a note alone when its new field or
 * powerup is there already. Where data moves, the new place is written before the old one is given
 * up, so a stop in between loses nothing. Drawings differ in that an item can lie on the document
 * or on holders below it, so those steps look at both together.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { jsonPath } from "#client/storage/local_store/property_expression.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { spreadOverHolders } from "../payloads/drawing_saves.ts";
import { fieldPath } from "../zib/field_path.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { forEachZibWithPowerup } from "./stored_documents.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

/** Uploaded files, recordings and drawings, with what was learnt from them. */

const {
  AudioRecording,
  DrawingItems,
  HandwrittenDocument,
  Header,
  LearnPDFContent,
  Link,
  PDFHighlight,
  PDFPageNumber,
  UploadedFile,
  Video,
} = BuiltInPowerupCode;
const { DRAWING, GENERATED_FLASHCARDS, KEY, LEARN_PDF_GENERATION, LEARN_PDF_STATE, TITLE_GENERATION_STATE, TYPE } =
  ZibFieldKeys;

/** Headings below a file were the numbers of its pages. */
export const pdfPageNumbers: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "pdfPageNumbers", UploadedFile, async (file) => {
    for (const child of await file.childrenZibAsync()) {
      // Only a plain child with a font size counts as such a heading. One with a type of its own
      // is left alone.
      if (child[TYPE] || !child.getFontSize()) continue;
      await child.removePowerupByCode(Header);
      await child.addPowerupByCode(PDFPageNumber);
    }
  });

/**
 * Page numbers are known by their text here, not by their size, so this also reaches pages that
 * are no headings.
 */
export const pdfPageMigration: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "pdfPageMigration", UploadedFile, async (file) => {
    // The file itself is neither a page nor a highlight.
    for (const code of [PDFPageNumber, PDFHighlight]) if (file.hasPowerup(code)) await file.removePowerupByCode(code);
    for (const child of await file.childrenZibAsync()) {
      // A test of the beginning only: "Page 12" counts, and so does "Pages to read".
      const isPage = child.getKeyAsString().trim().startsWith("Page");
      if (isPage && !child.hasPowerup(PDFPageNumber)) await child.addPowerupByCode(PDFPageNumber);
    }
  });

export const moveGeneratedFlashcardsToZibField: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "moveGeneratedFlashcardsToZibField", UploadedFile, async (file) => {
    const text = file.getPowerupProperty(UploadedFile, "gf");
    if (!text) return;
    const flashcards = file.getPowerupPropertyJSON(UploadedFile, "gf");
    // There is text, but it is no readable JSON. The file stays as it was, and the others still
    // get their turn.
    if (flashcards === null) {
      console.error(`The generated flashcards of ${file._id} can't be read`);
      return;
    }
    await file.update({ [GENERATED_FLASHCARDS]: flashcards });
    const isFile = !!file.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL);
    // Without an address there is no upload behind the note. If it is a video or a link, it had
    // this powerup without being a file, and loses it only after the flashcards have been written
    // to their own field.
    if (!isFile && (file.hasPowerup(Video) || file.hasPowerup(Link))) await file.removePowerupByCode(UploadedFile);
  });

/** Recordings were links with a list of files. */
export const migrateAudioRecordings: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "migrateAudioRecordings", Link, async (zib) => {
    // Only links with such a list are recordings. Ordinary links end here.
    const fileNames = zib.getPowerupPropertyAsRichText(Link, "a");
    if (!fileNames) return;
    // Written before the link powerup goes, since the list is a property of that powerup.
    await zib.setPowerupProperty(AudioRecording, PowerupSlotCodes.AudioRecording.AudioFileNames, fileNames);
    await zib.removePowerupByCode(Link);
    await zib.update({ [KEY]: [], migratedLinkToAudio: true });
  });

export const migratePDFTitleGenerationState: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "migratePDFTitleGenerationState", UploadedFile, async (file) => {
    // A state that is known already says more than the old property, which can only tell two cases
    // apart.
    if (file[TITLE_GENERATION_STATE]) return;
    const isComputed = !!file.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.HasAIComputedTitle);
    await file.update({ [TITLE_GENERATION_STATE]: isComputed ? "AIComputed" : "UserEdited" });
  });

/** Of items that lie on several holders of a drawing the one that was changed last stays. */
export const fixDuplicateDrawingItems: UpgradeAction = (context) =>
  withLock("fixDuplicateDrawingItemsLock", () =>
    forEachZibWithPowerup(context, "fixDuplicateDrawingItems", HandwrittenDocument, keepNewestItems),
  );

/**
 * Goes through the document first and then its holders, and remembers for each item id the newest
 * copy and where it lies. Whenever a second copy turns up, the older of the two is cleared at
 * once. With a copy changed at 5 on the document and one at 9 on a holder, the document's copy is
 * remembered first and cleared when the other is met.
 */
async function keepNewestItems(document: ZibObject): Promise<void> {
  const kept = new Map<string, { holder: ZibObject; item: DrawingItem }>();
  for (const holder of [document, ...(await document.getDrawingItemChildrenZibs())]) {
    for (const item of holder.getDirectlyStoredDrawingItems()) {
      if (item.deletedAt) continue;
      const other = kept.get(item._id);
      // A copy without a time counts as 0. At equal times the one met first stays, so the document
      // wins over its holders.
      const isNewer = !other || (item.updatedAt ?? 0) > (other.item.updatedAt ?? 0);
      if (isNewer) kept.set(item._id, { holder, item });
      // Undefined for the first copy of an item: then there is nothing to clear.
      const loser = isNewer ? other?.holder : holder;
      await loser?.update({ [fieldPath(DRAWING, item._id, "i")]: null });
    }
  }
}

/** As text. The backend may refuse a larger note, and all that wait behind it. */
const TOO_LARGE = 1_000_000;

/** Whole canvases once lay on one Zib. Of a drawing within a line only its text knows the holders: those stay as they are. */
export const fixLargeDrawingItems: UpgradeAction = async ({ knowledgeBaseId }) => {
  // Finds the notes in the database itself, so that only large ones with a drawing are loaded. The
  // length is that of the whole stored note, not of its drawing alone.
  const text = `SELECT _id FROM quanta WHERE length(doc) > ? AND json_extract(doc, ${jsonPath(DRAWING)}) IS NOT NULL`;
  const zibs = getZibCollection(knowledgeBaseId);
  for (const { _id } of await execQuery<{ _id: string }>(knowledgeBaseId, { text, values: [TOO_LARGE] })) {
    const holder = await zibs.findOneAsync(_id);
    // A holder of items belongs to the document above it. Any other note is document and holder in
    // one.
    const document = holder?.hasPowerup(DrawingItems) ? await zibs.findOneAsync(holder.parent) : holder;
    const isCanvas = document?.hasPowerup(HandwrittenDocument) || document?.hasPowerup(UploadedFile);
    // Either may be gone by now, or the parent may be something other than a canvas. Then the note
    // is left alone.
    if (holder && document && isCanvas) await spreadOverHolders(document, holder);
  }
};

/** Sections and exams stood in fields of the file, which every answer wrote anew. */
export const migrateLearnPdfContentToChildren: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "migrateLearnPdfContentToChildren", UploadedFile, (file) =>
    file.ensureLearnPdfContentMigratedToChildren(),
  );

export const removeDeprecatedOutlineFieldsFromLearnPdfState: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "removeDeprecatedOutlineFieldsFromLearnPdfState", UploadedFile, async (file) => {
    // Takes the two outlines off and keeps whatever else the state holds. Without a state both are
    // undefined, and nothing is written.
    const { filteredOutline, numberedOutline, ...state } = file[LEARN_PDF_STATE] ?? {};
    if (filteredOutline || numberedOutline) await file.update({ [LEARN_PDF_STATE]: state });
  });

/**
 * Copied only where they have a value. The order of the sections and the time of the last change
 * are not listed, because they get a default when missing.
 */
const generationFields = [
  "classification",
  "generatedAt",
  "consumedWordCount",
  "totalWordCount",
  "chapters",
  "parts",
  "chapterProgress",
  "sourceDocumentLastGenerationState",
  "bypassAiCacheAfterRegeneration",
];

export const splitLearnPdfGenerationSpineOutOfLearnPdfState: UpgradeAction = async (context) => {
  const step = "splitLearnPdfGenerationSpineOutOfLearnPdfState";
  const split = async (file: ZibObject | undefined) => {
    const state = file?.[LEARN_PDF_STATE];
    // The two passes below can reach the same file, and so can several contents of one file. The
    // first one to write wins, and the rest end here.
    if (!state || file[LEARN_PDF_GENERATION]) return;
    // Null is a value and is copied. Only undefined is left out, so that no empty fields come into
    // being. The state itself is not changed.
    const copied = generationFields.filter((field) => state[field] !== undefined).map((field) => [field, state[field]]);
    await file.update({
      [LEARN_PDF_GENERATION]: {
        ...Object.fromEntries(copied),
        sectionOrder: state.sectionOrder ?? [],
        updatedAt: state.updatedAt ?? currentTimeMs(),
      },
    });
  };
  await forEachZibWithPowerup(context, step, UploadedFile, split);
  // Reaches files through the contents below them, for a parent that the first pass has not
  // visited because it lacks the powerup of an uploaded file.
  await forEachZibWithPowerup(context, step, LearnPDFContent, async (content) =>
    split(await getZibCollection(content.owner).findOneAsync(content.parent)),
  );
};
