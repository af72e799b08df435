/*
 * Checks the order in which the card providers hand out cards, alone and stacked on one another.
 * Cards are built from short strings, and chance is replaced by fixed generators, so exact orders
 * can be expected. The first test runs the same pop-and-peek loop over several providers; the
 * others each pin down one rule with a small, hand-traced queue.
 */
import { expect, test } from "vitest";
import { type CardItem, type QueueItem, queueItemKey } from "../queue_items.ts";
import { BuriedCardProvider } from "./buried.ts";
import type { CardProvider } from "./card_provider.ts";
import { ClustererCardProvider } from "./clusterer.ts";
import { MoveToEndCardProvider } from "./move_to_end.ts";
import { InOrderCardProvider, RandomCardProvider } from "./plain_orders.ts";

/**
 * An undefined item stays undefined, so an empty pop can be compared with a missing first peeked
 * card.
 */
const keys = (items: readonly (QueueItem | undefined)[]) => items.map((item) => item && queueItemKey(item));

/** "doc1 a.f" is the forward card of the note "a" in "doc1". */
function card(text: string): CardItem {
  // Reversing puts the card id first and leaves the clusters: "x y a.f" gives "a.f" with ["y",
  // "x"], and "d.f" gives no clusters.
  const [cardId, ...clusterIds] = text.split(" ").reverse() as [string, ...string[]];
  return {
    cardId,
    cardType: cardId.split(".")[1],
    q: { _id: cardId.split(".")[0] },
    clusterIds,
  } as unknown as CardItem;
}

/** A generator that gives the same numbers each time. */
function seeded(seed: number) {
  // The parameter itself holds the state between calls. Seed 7 becomes 117649 and yields about
  // 0.00005; a seed of 0 would stay 0 forever.
  return () => (seed = (seed * 16807) % 2147483647) / 2147483647;
}

const providers: Record<string, (seen: Set<string>) => CardProvider> = {
  "in order": () => new InOrderCardProvider(),
  random: () => new RandomCardProvider(seeded(7)),
  clusterer: () => new ClustererCardProvider(seeded(7)),
  "whole chain": (seen) => {
    const moved = new MoveToEndCardProvider(new ClustererCardProvider(seeded(7)));
    moved.addCardsToEndOfQueue([card("z.f")]);
    // A card is spoiled once another card of its note was seen: "a.f" holds back "a.b" but not
    // itself. The dot keeps note "a" from matching a note whose id merely begins with "a".
    return new BuriedCardProvider(moved, ({ q, cardId }) => {
      return [...seen].some((id) => id !== cardId && id.startsWith(`${q._id}.`)) ? 1 : undefined;
    });
  },
};

test.each(Object.keys(providers))("%s: popping gives what looking ahead has shown", (name) => {
  const seen = new Set<string>();
  const provider = providers[name]!(seen);
  provider.addCards(["d a.f", "d a.b", "d b.f", "e c.f", "e c.b", "d.f", "d e.f"].map(card));
  const total = provider.numRemainingCards();
  const popped: unknown[] = [];
  // The limit only stops a provider that never runs dry; normally the loop ends at the first empty
  // pop, after that too was compared with the peek.
  for (let i = 0; i < 20; i++) {
    const peeked = provider.peekNextCards(1 + (i % 3));
    const item = provider.popCard();
    expect(keys([item])).toEqual(keys([peeked[0]]));
    if (!item) break;
    // The question stays in place until it is answered, so without this flag each further pop
    // would return it again.
    if (item.QueueType === "PracticeBuried") (provider as BuriedCardProvider).practiceBuriedCards = true;
    else popped.push(queueItemKey(item));
    // Marked only after peek and pop were compared, because it changes which cards are spoiled.
    seen.add(queueItemKey(item));
  }
  expect(new Set(popped).size).toBe(total);
  expect([popped.length, provider.numRemainingCards()]).toEqual([total, 0]);
});

test("the other direction of a note waits until all others are done, behind one question", () => {
  const seen = new Map<string, number>();
  const cards = new InOrderCardProvider();
  const provider = new BuriedCardProvider(cards, ({ q, cardId }) => {
    return seen.get(cardId === `${q._id}.f` ? `${q._id}.b` : `${q._id}.f`);
  });
  provider.addCards(["a.f", "a.b", "b.f", "b.b", "c.f"].map(card));
  const popped: unknown[] = [];
  for (let item = provider.popCard(); item; item = provider.popCard()) {
    popped.push(item.QueueType === "PracticeBuried" ? `ask for ${item.numBuriedCards}` : queueItemKey(item));
    seen.set(queueItemKey(item), popped.length);
    if (item.QueueType === "PracticeBuried") {
      // Enough time has passed for one of them.
      seen.delete("b.f");
      // The first question is left unanswered, so "b.b" returns because its spoiler was forgotten.
      // The second is accepted, which releases "a.b" although it is still spoiled.
      if (provider.numRemainingCards() === 1) provider.practiceBuriedCards = true;
    }
  }
  expect(popped).toEqual(["a.f", "b.f", "c.f", "ask for 2", "b.b", "ask for 1", "a.b"]);
});

test("related cards come together, the largest of equally related clusters first", () => {
  const provider = new ClustererCardProvider(() => 0.999);
  provider.addCards(["x y a.f", "b.f", "x c.f", "y d.f", "y e.f", "b2.f"].map(card));
  // With 0.999 the shuffle swaps each card with itself, so the order stays as given. "a.f" counts
  // once for both x and y; y has two cards left and x one, so y comes first.
  expect(keys(provider.peekNextCards(9))).toEqual(["a.f", "d.f", "e.f", "c.f", "b.f", "b2.f"]);
});

test("what a card refers to comes before it, also in a circle", () => {
  const provider = new ClustererCardProvider(() => 0.999);
  const naming = (cardId: string, ...dependencyIds: string[]) => ({ ...card(cardId), dependencyIds });
  provider.addCards([naming("a.f", "b", "gone"), naming("b.f", "c"), naming("c.f", "a"), card("d.f")]);
  // Visiting a leads to b, then c, whose reference back to a is already visited. They are
  // therefore placed c, b, a, and the unknown "gone" matches nothing.
  expect(keys(provider.peekNextCards(9))).toEqual(["c.f", "b.f", "a.f", "d.f"]);
});

test("looking for matching cards goes on behind those that don't match", () => {
  const provider = new InOrderCardProvider();
  provider.addCards(["a.f", "b.f", "c.b", "d.f", "e.b"].map(card));
  const backward = (count: number) => {
    const found = provider.peekNextCardsMatching(count, (item) => queueItemKey(item).endsWith(".b"));
    return [keys(found.cards), keys(found.skippedCards), found.exhausted];
  };
  // "d.f" is among the skipped cards although it stands behind the match, so a caller can't take
  // skippedCards to end at the last one found.
  expect(backward(1)).toEqual([["c.b"], ["a.f", "b.f", "d.f"], false]);
  expect(backward(3)).toEqual([["c.b", "e.b"], ["a.f", "b.f", "d.f"], true]);
  expect(backward(0)).toEqual([[], [], false]);
});
