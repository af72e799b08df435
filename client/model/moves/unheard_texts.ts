import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { UnheardText } from "#client/storage/documents/made_changes.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toasts } from "../needs.ts";
import { notesWithStrokes } from "../payloads/copied_drawings.ts";
import { clozeIdentifiersInText } from "../rich_text/clozes.ts";
import { textOfItem } from "../rich_text/elements.ts";
import { makeNewZibDocument } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { DELETION_REASON, KEY, PARENT } = ZibFieldKeys;
const NOT_FOR_UNDO = { dontAddToUndoRedo: true };
const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

/**
 * Two devices have written in one line without hearing of each other, and the later text has taken the place of the other one.
 * That one is in the trash from now on, as a line that stood below, unless the later text has all its words.
 */
export async function keepInTrash(
  collection: ClientCollection<ZibObject>,
  texts: readonly UnheardText[],
): Promise<void> {
  const kept: string[] = [];
  await writeGuarantee("keepUnheardTexts", async () => {
    const ids = [...new Set(texts.map(({ _id }) => _id))];
    const living = await collection.findManyAsync(ids);
    const removed = (await collection.recallRemovals(ids)) as unknown as ZibDocument[];
    for (const zib of [...living, ...removed]) {
      const lost = texts.filter(
        ({ _id, field, text }) => _id === zib._id && hasOtherWords(text, (zib as Partial<ZibDocument>)[field]),
      );
      if (lost.length === 0) continue;
      const fields = Object.fromEntries(lost.map(({ field, text }) => [field, text]));
      // The back of a card says little without its front.
      const document = { ...makeNewZibDocument(collection.owner), [KEY]: zib.key, ...fields, [PARENT]: zib._id };
      const line = await collection.insert(document, NOT_FOR_UNDO);
      // Nobody misses it on screen where the whole line has gone.
      const shown = living.find(({ _id }) => _id === zib._id);
      // Whoever looks at the screen at that moment may not be meant to read it.
      const isPrivate = shown?.getHasAncestorWithPrivatePowerup();
      if (shown) kept.push(isPrivate ? translate("Private note") : shown.getKeyAsString() || line.getKeyAsString());
      await collection.removeMany(
        [{ _id: line._id, set: { [DELETION_REASON]: RemoveReason.EDITOR_REMOVE_TEXT } }],
        NOT_FOR_UNDO,
      );
    }
  });
  const [first, second] = kept;
  if (second) {
    toasts().warning(
      translate("{{count}} lines were changed on two devices. The other texts are in the trash.", {
        count: kept.length,
      }),
    );
  } else if (first) {
    const text = truncateTitle(first);
    toasts().warning(translate("“{{text}}” was changed on two devices. The other text is in the trash.", { text }));
  }
}

function hasOtherWords(text: unknown, than: unknown): boolean {
  const words = wordsOf(than);
  return [...wordsOf(text)].some((word) => !words.has(word));
}

/** What stands among the words, such as a reference or a picture, counts as one; so do clozes, covers, and what is drawn on a picture. */
function wordsOf(text: unknown): Set<unknown> {
  const items = Array.isArray(text) ? (text as RichText) : [];
  const words = segmenter.segment(items.map((item) => textOfItem(item) ?? " ").join(""));
  const elements = items.flatMap((item) => (textOfItem(item) === undefined ? identityOf(item as object) : []));
  const marked = [...clozeIdentifiersInText(items), ...notesWithStrokes(items)];
  return new Set([
    ...Array.from(words).flatMap((word) => (word.isWordLike ? word.segment : [])),
    ...elements,
    ...marked,
  ]);
}

const identityOf = ({ _id, url, text }: { _id?: string; url?: string; text?: string }) => _id ?? url ?? text;
