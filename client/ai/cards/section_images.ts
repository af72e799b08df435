import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { addressOfImageForAi, knowledgeBaseOf, seenFileOf } from "#client/ai_calls/calls/sent_files.ts";
import { readStoredFile } from "#client/model/files/stored_files.ts";
import { isForCards } from "#client/records/drawing_item.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { CardSection } from "./card_run.ts";

const PLACEHOLDER = /<img(\d+)>/g;
const MOST_IMAGES = 1000;
const SENT_AT_ONCE = 4;

/** Where the next one stands in a text. */
export const placeholderOfNext = (images: readonly ImageElement[]): string => `<img${images.length + 1}>`;

/** A card that shows it must not have the cards which are drawn on it. What is cut off or painted over stays so. */
export function imageAlone(image: ImageElement): ImageElement {
  const { blocks, cId, clozeOrder, drawing, drawingData, legacyBlocksBackup, ...others } = image;
  const { frontLabel, imgId, label, practiceInOrder, testInSequenceOrder, ...alone } = others;
  const drawn = { bounds: drawing?.bounds, ...drawingData };
  if (!drawingData && !drawn.bounds) return alone;
  const items = drawn.items?.filter((item) => !isForCards(item)) ?? [];
  return { ...alone, imgId: `p_${generateId()}`, drawingData: { ...drawn, items } };
}

/**
 * Makes the images of a text ready for a model. Of those that cannot leave this computer, the words are read here and take their places,
 * so that what the text names and what is sent agree.
 */
export async function sendImages(
  section: CardSection,
  about: AboutNotes,
  signal: AbortSignal,
): Promise<{ section: CardSection; imageUrls: string[] }> {
  const { images = [], text } = section;
  if (images.length === 0) return { section, imageUrls: [] };
  type Sent = { url?: string; words?: string };
  const found = await someAtOnce(SENT_AT_ONCE, images.slice(0, MOST_IMAGES), async (image): Promise<Sent> => {
    const url = await addressOfImageForAi(image, about, signal);
    const sent = url ? { url } : { words: await wordsIn(image, knowledgeBaseOf(about)) };
    signal.throwIfAborted();
    return sent;
  });
  const sent: ImageElement[] = [];
  const imageUrls: string[] = [];
  const written = text.replace(PLACEHOLDER, (_, number) => {
    const index = Number(number) - 1;
    const { url, words = "" } = found[index] ?? {};
    if (!url) return words;
    const placeholder = placeholderOfNext(sent);
    sent.push(images[index]!);
    imageUrls.push(url);
    return placeholder;
  });
  return { section: { ...section, text: written, images: sent }, imageUrls };
}

async function wordsIn(image: ImageElement, owner: string): Promise<string> {
  try {
    const { convertSingleImageToText } = await import("#client/search/images/image_text.ts");
    const file = (await seenFileOf(image, owner)) ?? (await readStoredFile(image.url, owner));
    return (await convertSingleImageToText(file)).replace(/\s+/g, " ").trim();
  } catch (error) {
    console.warn("A picture could not be read", error);
    return "";
  }
}
