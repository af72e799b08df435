import { allCardsOf } from "#client/cards/card_set/ensure_cards.ts";
import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import { numLinesBelow, whoMisses } from "#client/editor/outline/notes/removal_question.ts";
import { readStoredFile } from "#client/model/files/stored_files.ts";
import { drawnOn } from "#client/model/merging/known_duplicates.ts";
import { toStringAsync, toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey, findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { notesBeside } from "../needs.ts";
import { automaticallyCapitalizeNewZib } from "../reader_settings.ts";
import { sourceIdOfWebHighlight } from "../web/web_highlights.ts";
import { pdfIdOfHighlight } from "./highlight_zibs.ts";
import { isAreaHighlight, type PdfHighlightContent, readPdfHighlight } from "./pdf_highlight.ts";

/* What can be done with a highlight of a PDF, an article or a recording. */

/** Leads to the last note below the highlight, which is made when there is none, or to the highlight's own line. */
export function openHighlightNotes(source: ZibObject, highlight: ZibObject, addNote: boolean): Promise<void> {
  // What is typed right behind the click is meant for that line.
  return holdingKeys(async () => {
    const notes = addNote ? await highlight.childrenZibAsync() : [];
    const line = addNote ? (notes.at(-1) ?? (await createChildZib(highlight))) : highlight;
    await notesBeside().show(source, line);
  });
}

/** The words become a note of their own, which the source's notes show. */
export async function turnIntoConcept(source: ZibObject, highlight: ZibObject): Promise<void> {
  const words = highlight.getKeyAsString().trim();
  if (!words) return;
  const text = automaticallyCapitalizeNewZib.getNonReactive() ? withCapitals(words) : words;
  const concept = await writeGuarantee("turnIntoConcept", async () => {
    const isNew = !(await findZibWithKey([text], undefined, highlight.owner));
    const zib = await asyncGetOrCreateZibWithKey([text], undefined, highlight.owner);
    // It stands in a place of its own, where nothing above says so.
    if (isNew && highlight.getHasAncestorWithPrivatePowerup()) await zib.setIsPrivate(true);
    const places = await zib.documentsInAsync();
    if (zib._id !== source._id && !places.some(({ _id }) => _id === source._id)) {
      await source.makeVisibleInDocumentOrCreatePortal(undefined, zib, 0, { forceInsertPosition: Infinity });
    }
    await zib.setType(ZibType.CONCEPT);
    return zib;
  });
  await notesBeside().show(source, concept);
}

const withCapitals = (text: string) => text.replace(/(?<!\S)\S/gu, (letter) => letter.toLocaleUpperCase());

/** All that stands below it, with something in it. The last words may still be on their way there. */
export async function countNotes(highlight: ZibObject): Promise<number> {
  await flushAllTextCaches();
  return numLinesBelow([highlight]);
}

/** Words beside the picture of a marked area, strokes on it, or covers with their cards. */
export const isWrittenOn = (area: ZibObject): boolean =>
  toStringWithoutMedia(area.getText()).trim() !== "" || area.getText().some((item) => drawnOn(item).length > 0);

/** What would go with it. */
export async function countLost({ _id, owner }: Pick<ZibObject, "_id" | "owner">): Promise<number> {
  // Since it was marked, an undo and a redo may have put another object in its place.
  const highlight = await getZibCollection(owner).findOneAsync(_id);
  if (!highlight) return 0;
  const notes = await countNotes(highlight);
  if (await placeElsewhere(highlight)) return notes + 1;
  const stored = readPdfHighlight(highlight);
  const isMoreThanMark =
    stored && isAreaHighlight(stored)
      ? isWrittenOn(highlight)
      : hasOwnWords(highlight, stored?.content) ||
        (await allCardsOf(highlight)).some(({ history }) => history.length > 0);
  return isMoreThanMark ? notes + 1 : notes;
}

/** An answer, or others than the words of the file, which can be marked again. */
function hasOwnWords(
  highlight: ZibObject,
  { text, textBefore = "", textAfter = "" }: PdfHighlightContent = {},
): boolean {
  const withoutBlanks = (words: string) => words.replace(/\s+/g, "");
  const isOfFile =
    !text || withoutBlanks(textBefore + text + textAfter).includes(withoutBlanks(highlight.getKeyAsString()));
  return !isOfFile || !!highlight.value?.length;
}

/** The document into which its line was moved, away from the notes of its source. Without a document, the topmost note there. */
async function placeElsewhere(highlight: ZibObject): Promise<ZibObject | undefined> {
  const sourceId = pdfIdOfHighlight(highlight) ?? sourceIdOfWebHighlight(highlight);
  const path = await highlight.getAncestorsAsync();
  if (!sourceId || path.some(({ _id }) => _id === sourceId)) return undefined;
  return path.slice(0, -1).findLast((above) => above.isTaggedAsDocument()) ?? path[0];
}

/** False when the person wants to keep what has been made of it. */
export async function confirmDeletion({ _id, owner }: ZibObject): Promise<boolean> {
  const highlight = await getZibCollection(owner).findOneAsync(_id);
  const place = highlight && (await placeElsewhere(highlight));
  const count = place ? await countNotes(highlight) : await countLost({ _id, owner });
  // Quotations lead to their page by it.
  const hint = highlight && (await whoMisses(highlight, { inLiveLists: false })).join(" ");
  if (!place) return confirmLosing(count, hint);
  const title = await toStringAsync(place.key, { knowledgeBaseId: owner, excludeImages: true });
  const text =
    count === 0
      ? "This highlight also stands in “{{title}}”. Delete it there, too?"
      : count === 1
        ? "This highlight also stands in “{{title}}”, with 1 note below it. Delete it there, too?"
        : "This highlight also stands in “{{title}}”, with {{count, number}} notes below it. Delete it there, too?";
  return confirmUser(translate(text, { title, count }), { hint });
}

/** `hint`: who else would miss it. */
export async function confirmLosing(notesCount: number, hint?: string): Promise<boolean> {
  if (notesCount === 0 && !hint) return true;
  const text =
    notesCount === 0
      ? "Delete this highlight?"
      : notesCount === 1
        ? "This highlight has {{notesCount,number}} note. Are you sure you want to delete it?"
        : "This highlight has {{notesCount,number}} notes. Are you sure you want to delete it?";
  return confirmUser(translate(text, { notesCount }), { hint });
}

/** Puts the words of a marked area on the clipboard. They are read on this computer. */
export async function ocrImageHighlight(imageUrl: string, owner: string): Promise<void> {
  try {
    const { convertSingleImageToText } = await import("#client/search/images/image_text.ts");
    const text = await convertSingleImageToText(await readStoredFile(imageUrl, owner));
    if (!text.trim()) {
      toast.info(translate("No text found in image"));
      return;
    }
    await navigator.clipboard.writeText(text);
    toast.success(translate("Copied the text of the image."));
  } catch (error) {
    console.error("The text of an image highlight could not be read", error);
    // Else one would paste what was copied before.
    toast.error(translate("The text of the image could not be read."));
  }
}
