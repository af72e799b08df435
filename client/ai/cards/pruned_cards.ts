import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import type { GeneratedCardItem } from "./generated_cards.ts";
import { saveGeneratedCards } from "./save_cards.ts";

/** Cards that a model found less useful when it wrote them. They wait until somebody wants more. */
export interface StoredPrunedFlashcards {
  badNotExtremelyUsefulCards?: readonly unknown[];
  badDoesntNeedMemoryCards?: readonly unknown[];
}

/** The more useful ones first. */
const lists = ["badNotExtremelyUsefulCards", "badDoesntNeedMemoryCards"] as const;

const headingOf = (list: (typeof lists)[number]): string =>
  list === "badNotExtremelyUsefulCards" ? translate("Extra Cards") : translate("Low Importance Cards");

/** Which of them come next. Nothing when none are left. */
export const getNextPrunedCategory = (stored: StoredPrunedFlashcards | undefined): (typeof lists)[number] | undefined =>
  lists.find((list) => stored?.[list]?.some(isCard));

/** Writes the next ones below a heading of their own, at the end of a document with cards. Answers what waits on. */
export async function enablePrunedCards(
  stored: StoredPrunedFlashcards | undefined,
  deck: ZibObject,
): Promise<{ stored: StoredPrunedFlashcards; heading: ZibObject; enabledCardsCount: number } | undefined> {
  const next = getNextPrunedCategory(stored);
  if (!next) return undefined;
  const cards = stored![next]!.filter(isCard);
  const { result } = await undoHistory.apart("enablePrunedCards", async () => {
    await createChildZib(deck, { key: [] });
    const heading = await createChildZib(deck, { key: [headingOf(next)] });
    await heading.setFontSize(3);
    await saveGeneratedCards(cards, { parent: heading });
    return { stored: { ...stored, [next]: [] }, heading, enabledCardsCount: cards.length };
  });
  return result;
}

const isCard = (item: unknown): item is GeneratedCardItem =>
  typeof (item as Partial<GeneratedCardItem> | undefined)?.card?.type === "string";
