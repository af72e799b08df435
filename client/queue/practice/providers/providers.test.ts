/*
 * These tests run the provider chain and its leaves on small made-up cards, written as short
 * strings. Most compare lists of item keys, with a fixed or seeded random function so that the
 * order is the same in each run. Tests of the whole chain go through chainOver, whose world object
 * stands for what the user has seen and allowed. The rules read that object at each call, so a
 * test can change it between two pops.
 */
import { expect, test } from "vitest";
import { type CardItem, isCardItem, isWithheldCardsItem, type QueueItem, queueItemKey } from "../../queue_items.ts";
import type { CardProvider } from "./card_provider.ts";
import { ClustererCardProvider } from "./clusterer.ts";
import { InOrderCardProvider, RandomCardProvider } from "./plain_orders.ts";
import { buildProviderChain, type ChainRules } from "./provider_chain.ts";

/**
 * An undefined item stays undefined, so the end of the queue can be compared too.
 */
const keys = (items: readonly (QueueItem | undefined)[]) => items.map((item) => item && queueItemKey(item));

/**
 * Reads a name as a number in base 36, so "a" is 10 and "d" is 13. Names must keep to digits and
 * letters.
 */
const numberOf = (name: string) => Number.parseInt(name, 36);

/** "doc1 a.f" is the forward card of the note "a" in "doc1". */
function card(text: string): CardItem {
  // Reversing puts the card first and then its clusters from the nearest outwards: "folder x a.f"
  // gives "a.f" with the ids of x and folder, in that order.
  const [cardId, ...clusterIds] = text.split(" ").reverse() as [string, ...string[]];
  return {
    cardId,
    cardType: cardId.split(".")[1],
    q: { _id: cardId.split(".")[0], x: numberOf(cardId.split(".")[0]!) },
    clusterIds: clusterIds.map(numberOf),
  } as unknown as CardItem;
}

/** A generator that gives the same numbers each time. */
function seeded(seed: number) {
  // The state lives in the parameter, so each call to seeded starts a sequence of its own. The
  // products stay below 2^53 and are therefore exact.
  return () => (seed = (seed * 16807) % 2147483647) / 2147483647;
}

/** Cards of the note "p" are private; a card is given away by any other of its note that was seen. */
function chainOver(leaf: CardProvider, rules: Partial<ChainRules> = {}) {
  const world = { seenAt: new Map<string, number>(), showsPrivate: false };
  // The dot after the note's id keeps "b" from matching "b2.f". The card itself is left out, as
  // seeing it doesn't give it away.
  const latestSpoilerSeenAt = ({ cardId, q }: CardItem) =>
    [...world.seenAt].findLast(([id]) => id !== cardId && id.startsWith(`${q._id}.`))?.[1];
  const chain = buildProviderChain({
    leaf,
    bury: { latestSpoilerSeenAt, isForExamTomorrow: ({ q }) => q._id === "exam" },
    // The rules of the test come after this, so they can replace the defaults.
    isHiddenAsPrivate: ({ q }) => q._id === "p" && !world.showsPrivate,
    ...rules,
  });
  const pop = () => {
    const item = chain.head.popCard();
    // Slides are not recorded. The numbers grow with each new card, which gives the order in which
    // cards were seen.
    if (isCardItem(item)) world.seenAt.set(item.cardId, world.seenAt.size + 1);
    return isWithheldCardsItem(item) ? `${item.QueueType} ${item.numCards}` : item && queueItemKey(item);
  };
  return { ...chain, world, pop, popSome: (count: number) => Array.from({ length: count }, pop) };
}

test.each<[string, () => CardProvider, Partial<ChainRules>]>([
  ["in order", () => new InOrderCardProvider(), {}],
  ["random", () => new RandomCardProvider(seeded(7)), {}],
  ["clusterer", () => new ClustererCardProvider(seeded(7)), {}],
  [
    "with slides",
    () => new InOrderCardProvider(),
    { isWithoutAccount: () => true, isTimeToAskForGradingButtons: () => true },
  ],
])("%s: popping gives what looking ahead has shown, and every card once", (_, leaf, rules) => {
  const { buried, head, moveToEnd, world } = chainOver(leaf(), rules);
  head.addCards(["d a.f", "d a.b", "p.f", "d b.f", "e c.f", "e c.b", "p.b", "d.f", "d e.f"].map(card));
  moveToEnd.addCardsToEndOfQueue([card("z.f")]);
  head.addCardsToFront([card("y.f")]);
  const popped: string[] = [];
  for (let i = 0; i < 40; i++) {
    // Asks for 1, 2 and 3 items in turn, because the first one must not depend on how many are
    // asked for.
    const [peeked] = head.peekNextCards(1 + (i % 3));
    const item = head.popCard();
    expect(keys([item])).toEqual(keys([peeked]));
    // Answers the slide as a user would. Without this the same slide would come at each further
    // pop and its cards would stay behind.
    if (item?.QueueType === "PracticeBuried") buried!.practiceBuriedCards = true;
    if (item?.QueueType === "PrivateCards") world.showsPrivate = true;
    if (!isCardItem(item)) continue;
    popped.push(item.cardId);
    world.seenAt.set(item.cardId, i);
  }
  // Nine cards were added, one at the end and one in front, which makes 11. The equal size of the
  // set shows that none came twice.
  expect([popped.length, new Set(popped).size, head.numRemainingCards()]).toEqual([11, 11, 0]);
});

test("a card tells with which cluster it came", () => {
  const leaf = new ClustererCardProvider(seeded(7));
  leaf.addCards(["d a.f", "d b.f", "d c.f"].map(card));
  // One card is expected as an extra without a cluster id, and the other two share a cluster that
  // counts two cards.
  const sources = leaf.peekNextCards(3).map((item) => leaf.sourceClusterOf(item as CardItem)!);
  expect(sources.map(({ cards, how, id }) => [how, id, cards.length])).toEqual([
    ["extra", undefined, 1],
    ["recent", numberOf("d"), 2],
    ["recent", numberOf("d"), 2],
  ]);
});

test("the other direction of a note waits until all others are done, behind one question", () => {
  const { buried, head, pop, popSome, world } = chainOver(new InOrderCardProvider());
  head.addCards(["c.f", "a.f", "a.b", "b.f", "b.b", "exam.f", "exam.b", "c.b"].map(card));
  // a.b, b.b and c.b are held back since their forward cards were seen, hence the 3. The note
  // "exam" is exempt, so both its cards come in their place.
  expect(popSome(6)).toEqual(["c.f", "a.f", "b.f", "exam.f", "exam.b", "PracticeBuried 3"]);
  // Enough time has passed for one of them.
  world.seenAt.delete("b.f");
  expect(popSome(2)).toEqual(["b.b", "PracticeBuried 2"]);
  buried!.practiceBuriedCards = true;
  // c.b comes before a.b although it was added later: c.f was seen before a.f.
  expect([pop(), pop(), pop()]).toEqual(["c.b", "a.b", undefined]);
});

test("private cards that are left for later don't keep the others from coming", () => {
  const { head, pop, popSome, withholding } = chainOver(new InOrderCardProvider());
  head.addCards(["p.f", "a.f", "a.b"].map(card));
  expect(popSome(2)).toEqual(["a.f", "PrivateCards 1"]);
  // The first withholding link is the private one, as no rule for unreachable cards is given. Once
  // postponed it reports its end, and the link around it can show its own slide for a.b.
  withholding[0]!.isPostponed = true;
  expect([keys(head.peekNextCards(1)), pop()]).toEqual([["PracticeBuried"], "PracticeBuried 1"]);
});

test("without an account every third item asks for one, and nobody sees beyond that", () => {
  const { head, popSome } = chainOver(new InOrderCardProvider(), { isWithoutAccount: () => true });
  head.addCards(["a.f", "b.f", "c.f", "d.f", "e.f"].map(card));
  // Nine are asked for, but the third pop is a slide, so the look ahead ends after two.
  expect(keys(head.peekNextCards(9))).toEqual(["a.f", "b.f"]);
  expect([popSome(2), keys(head.peekNextCards(9)), head.peekNextCards(0)]).toEqual([
    ["a.f", "b.f"],
    ["SignUpToSaveProgress"],
    [],
  ]);
  expect(popSome(4)).toEqual(["SignUpToSaveProgress", "c.f", "d.f", "SignUpToSaveProgress"]);
});

test("related cards come together, the largest of equally related clusters first", () => {
  const provider = new ClustererCardProvider(() => 0.999);
  provider.addCards(["x y a.f", "b.f", "x c.f", "y d.f", "y e.f", "b2.f"].map(card));
  // a.f belongs to x with 2 cards and to y with 3, so it goes with y. That leaves c.f alone in x,
  // and the cards without a cluster come last.
  expect(keys(provider.peekNextCards(9))).toEqual(["a.f", "d.f", "e.f", "c.f", "b.f", "b2.f"]);
});

test("what a card refers to comes before it, also in a circle", () => {
  const provider = new ClustererCardProvider(() => 0.999);
  const naming = (cardId: string, ...names: string[]) => ({ ...card(cardId), dependencyIds: names.map(numberOf) });
  // a.f refers to b, b.f to c, and c.f back to a. The name "gone" belongs to no card and must not
  // disturb the order.
  provider.addCards([naming("a.f", "b", "gone"), naming("b.f", "c"), naming("c.f", "a"), card("d.f")]);
  expect(keys(provider.peekNextCards(9))).toEqual(["c.f", "b.f", "a.f", "d.f"]);

  // Each of the 20,000 cards refers to the next one, so the last must come first. A walk that
  // called itself once per link could run out of stack here.
  const links = Array.from({ length: 20_000 }, (_, i) => naming(`${i.toString(36)}.f`, (i + 1).toString(36)));
  const longChain = new ClustererCardProvider(() => 0.999);
  longChain.addCards(links);
  expect(keys(longChain.peekNextCards(2))).toEqual(keys(links.slice(-2).reverse()));
});

test("looking for matching cards goes on behind those that don't match", () => {
  const provider = new InOrderCardProvider();
  provider.addCards(["a.f", "b.f", "c.b", "d.f", "e.b"].map(card));
  const backward = (count: number) => {
    const found = provider.peekNextCardsMatching(count, (item) => queueItemKey(item).endsWith(".b"));
    return [keys(found.cards), keys(found.skippedCards), found.exhausted];
  };
  // d.f counts as skipped although it stands behind the match, so the search may look further than
  // it needs. It is not exhausted, as e.b is still to come.
  expect(backward(1)).toEqual([["c.b"], ["a.f", "b.f", "d.f"], false]);
  expect(backward(3)).toEqual([["c.b", "e.b"], ["a.f", "b.f", "d.f"], true]);
  expect(backward(0)).toEqual([[], [], false]);
});

test("within a cluster each branch stays together, a line before those below it", () => {
  const provider = new ClustererCardProvider(() => 0.999);
  const at = (cardId: string, ...placeInTree: number[]) => ({ ...card(`doc ${cardId}`), placeInTree });
  provider.addCards([at("x.f", 1, 9), at("b1.f", 1, 3, 5), at("a1.f", 1, 2, 4), at("b.f", 1, 3), at("a2.f", 1, 2, 6)]);
  // Branches follow the card that was added first in them: x, then 1-3, then 1-2. b.f moves ahead
  // of b1.f because its place is the beginning of the other's.
  expect(keys(provider.peekNextCards(9))).toEqual(["x.f", "b.f", "b1.f", "a1.f", "a2.f"]);
});

test("a topic that the user chooses comes next, also where the order was settled", () => {
  const provider = new ClustererCardProvider(() => 0.999);
  provider.addCards(["folder x a.f", "folder x b.f", "folder y c.f", "d.f"].map(card));
  // Settles the order first, so that the choice below has to change it.
  provider.peekNextCards(9);
  expect(provider.randomlySampleClusters((id) => id !== numberOf("folder"))).toEqual([
    { clusterId: numberOf("x"), numCards: 2 },
    { clusterId: numberOf("y"), numCards: 1 },
  ]);
  provider.setNextClusterAndLoadCards(numberOf("y"));
  expect(keys(provider.peekNextCards(9))).toEqual(["c.f", "a.f", "b.f", "d.f"]);
});
