import { saveImage } from "#client/model/files/stored_images.ts";
import { drawnOn } from "#client/model/merging/known_duplicates.ts";
import { createRichTextWithSingleImage, isRichTextImageItem } from "#client/model/rich_text/rich_text_store.ts";
import { createChildZib, idForOnly } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { derivedId, generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import {
  type PdfHighlightContent,
  type PdfHighlightPosition,
  readPdfHighlight,
  type StoredPdfHighlight,
} from "./pdf_highlight.ts";

const { PDFHighlight, PDFPageNumber } = BuiltInPowerupCode;
const { Data, PdfId } = PowerupSlotCodes.PDFHighlight;
const { APPLIED_POWERUPS, KEY } = ZibFieldKeys;

/** That of the next highlight, in this PDF and all others. */
export const lastPDFHighlightColor = createSetting<HighlightColorName>({
  key: "lastPDFHighlightColor",
  syncType: SettingSyncType.Sync,
  defaultValue: "Yellow",
});

/** Of those that show a cited sentence. */
const TEMPORARY_COLOR = "Blue";

export interface NewHighlight {
  content: PdfHighlightContent;
  position: PdfHighlightPosition;
  color?: HighlightColorName;
  isTemporary?: boolean;
}

/**
 * A note for the highlight, below the note of its page. Pages stand in their order and highlights from the top of the page
 * down. The reader's canvas keeps its own history, so the notes' history does without it.
 */
export function createHighlightOnPDFZib(pdfZib: ZibObject, highlight: NewHighlight): Promise<ZibObject> {
  const { content, position, isTemporary } = highlight;
  const color = isTemporary ? TEMPORARY_COLOR : (highlight.color ?? lastPDFHighlightColor.getNonReactive());
  const stored: StoredPdfHighlight = { id: generateId(), content, position, ...(isTemporary && { isTemporary }) };
  // Two quick ones on a new page must not make two notes for it.
  return withLock(`pdfHighlights:${pdfZib._id}`, () =>
    writeGuarantee("createHighlightOnPDFZib", { pauseUndoRedo: true }, async () => {
      const page = await getOrCreatePageZib(pdfZib, position.pageNumber);
      const others = await page.childrenZibAsync();
      const next = others.findIndex((other) => isBehind(readPdfHighlight(other), stored));
      const key = content.imageUrl ? createRichTextWithSingleImage(content.imageUrl) : [content.text ?? ""];
      const fields = { [KEY]: key, [APPLIED_POWERUPS]: { [PDFHighlight]: { v: true } } };
      const zib = await createChildZib(page, fields, next === -1 ? undefined : next);
      // What makes it a highlight comes last: nobody finds a half one.
      await zib.setHighlightColor(color);
      await zib.setPowerupPropertyAsId(PDFHighlight, PdfId, pdfZib._id);
      await writeData(zib, stored);
      if (!isTemporary) void recordUsage("highlightPDF", undefined, { onlyRecordOnce: true });
      return zib;
    }),
  );
}

/** An area that was moved shows something else. The note keeps what was written below the picture, and beside it. */
export async function updateImageHighlightZib(
  zib: ZibObject,
  position: PdfHighlightPosition,
  { imageBlob }: { imageBlob: Blob },
): Promise<void> {
  const before = readPdfHighlight(zib);
  if (!before) return;
  const imageUrl = await saveImage(imageBlob, zib.owner);
  await writeGuarantee("updateImageHighlightZib", { pauseUndoRedo: true }, async () => {
    await writeData(zib, { id: before.id, content: { imageUrl }, position });
    const present = await getZibCollection(zib.owner).findOneAsync(zib._id);
    await present?.update({ [KEY]: withPicture(present[KEY] ?? [], before.content.imageUrl, imageUrl) });
  });
}

function withPicture(text: RichText, before: string | undefined, url: string): RichText {
  // Somebody may have put another one in its place. Older highlights don't name theirs.
  const old = text.filter(isRichTextImageItem).find(({ url: shown }) => before === undefined || shown === before);
  // Covers and strokes belong to what they lie on: cards would ask for other words.
  if (!old || drawnOn(old).length > 0) return text;
  // The size was that of the other picture.
  const { width: _width, height: _height, ...fields } = old;
  return text.flatMap((item) => (item === old ? createRichTextWithSingleImage(url, fields) : [item]));
}

/** Shown for a moment, and then gone, unless somebody has made it their own: by notes below it, another colour or other words. */
export async function removeTemporaryHighlight(zib: ZibObject): Promise<void> {
  const present = await getZibCollection(zib.owner).findOneAsync(zib._id);
  const highlight = present && readPdfHighlight(present);
  if (!present || !highlight?.isTemporary) return;
  const { id, content, position, color } = highlight;
  const isUntouched = color === TEMPORARY_COLOR && isSameText(present.getKeyAsString(), content.text ?? "");
  if (isUntouched && (await present.childrenZibAsync()).length === 0) {
    await removeHighlightZib(present, RemoveReason.TEMP);
    return;
  }
  await writeGuarantee("keepTemporaryHighlight", { pauseUndoRedo: true }, () =>
    writeData(present, { id, content, position }),
  );
}

const isSameText = (a: string, b: string) => a.replace(/\s+/g, " ").trim() === b.replace(/\s+/g, " ").trim();

/** Wherever they are by now: a highlight can be moved into other notes. */
export async function highlightZibsOf(pdfZib: ZibObject): Promise<ZibObject[]> {
  return (await pdfZib.powerupSlotReferenceZibsAsync()).filter((zib) => zib.hasPowerup(PDFHighlight));
}

/** Whatever has become of its line since, it marks the same words. */
export async function findSameHighlight(
  pdfZib: ZibObject,
  { content, position }: NewHighlight,
): Promise<ZibObject | undefined> {
  return (await highlightZibsOf(pdfZib)).find((zib) => {
    const known = readPdfHighlight(zib);
    if (!known || known.isTemporary || known.content.text !== content.text) return false;
    const isSamePage = known.position?.pageNumber === position.pageNumber;
    return isSamePage && Math.abs(topOf(known) - topOf({ position })) < 0.01;
  });
}

export const pdfIdOfHighlight = (zib: ZibObject): string | undefined =>
  zib.getPowerupPropertyReferencedZibId(PDFHighlight, PdfId);

export async function removeHighlightZib(zib: ZibObject, reason: RemoveReason): Promise<boolean> {
  const present = await getZibCollection(zib.owner).findOneAsync(zib._id);
  if (!present) return true;
  return writeGuarantee("removeHighlightZib", { pauseUndoRedo: true }, () =>
    present.remove(reason, { skipLargeDeletionConfirmation: true }),
  );
}

export async function chooseHighlightColor(zib: ZibObject | undefined, color: HighlightColorName): Promise<void> {
  void lastPDFHighlightColor.set(color, NOT_FOR_UNDO);
  await zib?.setHighlightColor(color);
}

const writeData = (zib: ZibObject, stored: StoredPdfHighlight) =>
  zib.setPowerupProperty(PDFHighlight, Data, [JSON.stringify(stored)], { storeInHistory: false });

async function getOrCreatePageZib(pdfZib: ZibObject, pageNumber: number): Promise<ZibObject> {
  const children = await pdfZib.childrenZibAsync();
  const pages = children.filter((child) => child.hasPowerup(PDFPageNumber));
  const existing = pages.find((page) => numberOf(page) === pageNumber);
  if (existing) return existing;
  // Another window may mark the same page at the same moment. What it has just made is not among the children yet.
  const name = `${pdfZib._id}:page:${pageNumber}`;
  const made = await getZibCollection(pdfZib.owner).findOneAsync(await derivedId(name));
  if (made?.parent === pdfZib._id && made.hasPowerup(PDFPageNumber)) return made;
  const id = await idForOnly(pdfZib.owner, name);
  const next = pages.find((page) => numberOf(page) > pageNumber);
  const fields = { ...id, [KEY]: [`Page ${pageNumber}`], [APPLIED_POWERUPS]: { [PDFPageNumber]: { v: true } } };
  return createChildZib(pdfZib, fields, next && children.indexOf(next));
}

const numberOf = (page: ZibObject) => Number(/\d+/.exec(page.getKeyAsString())?.[0] ?? Number.NaN);

type Placed = Pick<StoredPdfHighlight, "position">;

/** Of two that stand in columns beside each other, the text tells. Else it may be in another order than it is shown, as on slides. */
function isBehind(one: StoredPdfHighlight | undefined, other: StoredPdfHighlight): boolean {
  const [place, otherPlace] = [one?.content.place, other.content.place];
  if (place !== undefined && otherPlace !== undefined && areBeside(one!, other)) return place > otherPlace;
  return topOf(one) > topOf(other);
}

function areBeside(one: Placed, other: Placed): boolean {
  const [a, b] = [one, other].map(beginningOf);
  return !!a && !!b && (a.x2 / a.width < b.x1 / b.width || b.x2 / b.width < a.x1 / a.width);
}

function topOf(highlight: Placed | undefined): number {
  const beginning = highlight && beginningOf(highlight);
  return beginning ? beginning.y1 / beginning.height : 0;
}

/** One that goes on in the next column has both within its bounds. */
const beginningOf = ({ position }: Placed) => position?.rects?.[0] ?? position?.boundingRect;
