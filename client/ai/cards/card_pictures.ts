/*
 * Looks for one picture for each card, a few at a time, and gathers them in a map by card id. A
 * lookup that fails is logged and counts as finding nothing, so the other cards still get theirs.
 * What was found is cut down to the address and the attribution before it goes into the map.
 */
import { type FoundImage, getImagesForText } from "#client/ai_calls/calls/image_lookup.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { type GeneratedCardItem, toQuestionAndAnswer } from "./generated_cards.ts";

/** Beside the text of a card, with who is to be named for it. */
export type CardPicture = Omit<ImageElement, "i">;

const LOOKUPS_AT_ONCE = 4;

/** By the ids of the cards. Those for which nothing fits, or nobody could look, have none. */
export async function findCardPictures(
  cards: readonly { id: string; item: GeneratedCardItem }[],
  about: AboutNotes,
): Promise<Map<string, CardPicture>> {
  const found = new Map<string, CardPicture>();
  await someAtOnce(LOOKUPS_AT_ONCE, cards, async ({ id, item }) => {
    // An item that can't be put as question and answer gives two empty strings here.
    const { question = "", answer = "" } = toQuestionAndAnswer(item) ?? {};
    const request = { text: `${question}\n${answer}`, kind: "fast", question, answer };
    const options = { feature: AiFeature.MagicCopyPasteFlashcards, about };
    // Only the first image is used. An empty list leaves best undefined, and the card gets no
    // entry.
    const [best] = await getImagesForText(request, options).catch((error) => {
      console.warn("No picture could be looked for", error);
      return [];
    });
    if (best) found.set(id, pictureOf(best));
  });
  return found;
}

function pictureOf(found: FoundImage): CardPicture {
  // The fields are checked at runtime: anything but a string becomes undefined. For
  // attributionUrl, the address of the image then takes its place.
  const textOf = (name: keyof CardPicture) => (typeof found[name] === "string" ? found[name] : undefined);
  return {
    url: found.url,
    attributionUrl: textOf("attributionUrl") ?? found.url,
    attributionLicenseName: textOf("attributionLicenseName"),
    attributionLicenseUrl: textOf("attributionLicenseUrl"),
    attributionLicenseSource: textOf("attributionLicenseSource"),
    attributionLicenseSourcePageURL: textOf("attributionLicenseSourcePageURL"),
  };
}
