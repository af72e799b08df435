/*
 * Runs the real QueueController over an in-memory list of due cards and checks what is on screen,
 * in which order, and what is counted and written. A fake set of ports reads its state from one
 * shared `world` object at each call, so a test can change what is due, gone, savable or loadable
 * in the middle of a run. Tests act through `answer` and the queue's own methods, and read the
 * screen as short strings through `shown`. Loads and saves finish only in later ticks, so `settle`
 * has to run before a result that depends on them is read.
 */
import { expect, test } from "vitest";
import type { Answer, RecordedAnswer } from "#client/cards/answer_cards.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { type CardItem, type ClusterBranch, isCardItem } from "../../queue_items.ts";
import { InOrderCardProvider } from "../providers/plain_orders.ts";
import { QueueController } from "./queue_controller.ts";

const { AGAIN, EASY, GOOD } = RepetitionScore;
/**
 * The cast hides that only the ids are there. Queue code that calls a method of `card`, such as
 * isNew, would throw with these cards.
 */
const card = (cardId: string) => ({ cardId, q: { _id: cardId }, card: {} }) as CardItem;
const branch = {
  root: { _id: "n" },
  // A card outside the branch gets -1, which the controller takes as not belonging to it. "n1"
  // gets 0 and "n3" gets 2, and they are sorted by that.
  placeOf: ({ q }) => ["n1", "n2!", "n3"].indexOf(q._id),
} as ClusterBranch;

/**
 * A queue over a list of due cards. `batch` is how many are loaded at a time. "a!" is given away by another card, "*a" is in
 * a deck that is being studied. "@a" needs the network. "n2" and "n1" stand in one branch that is asked as a whole, in the order of their numbers.
 */
function openQueue(due: string[], { batch = 10 } = {}) {
  const world = {
    due,
    gone: new Set<string>(),
    loads: 0,
    notReady: new Set<string>(),
    written: [] as string[],
    failures: 0,
    // `save` and `load` are looked up on `world` at each call, so a test can replace them later to
    // delay or reject.
    save: async () => {},
    load: async () => {},
  };
  // The save is awaited before anything changes, so a rejected one leaves `due` and `written` as
  // they were. A card answered AGAIN stays due; any other score takes it off the list.
  const write = async ({ cardId }: CardItem, { score, replaces }: Answer) => {
    await world.save();
    if (score !== AGAIN) world.due = world.due.filter((id) => id !== cardId);
    const before = replaces ? ` in place of ${replaces.interaction.score}` : "";
    world.written.push(`${cardId} ${score}${before}`);
    return { cardId, interaction: { score } } as RecordedAnswer;
  };
  const queue = new QueueController({
    rules: {
      leaf: new InOrderCardProvider(),
      isUnreachable: ({ cardId }) => cardId.startsWith("@"),
      bury: {
        latestSpoilerSeenAt: ({ cardId }) => (cardId.endsWith("!") ? 1 : undefined),
        isForExamTomorrow: () => false,
      },
    },
    ports: {
      // Stands in for the database: studied cards hide all others until none of them is left to
      // load. For "a", "*b", "*c!" it gives the two studied ones and an extra count of 1, because
      // that count is taken from all cards not ignored, not just those of the phase.
      async load(ignored) {
        world.loads++;
        await world.load();
        const cards = world.due.filter((id) => !ignored.includes(id));
        const studied = cards.filter((id) => id.startsWith("*"));
        const loaded = (studied.length > 0 ? studied : cards).slice(0, batch);
        const cardPhase = studied.length > 0 ? DeckActiveStatus.InAnyActive : DeckActiveStatus.NoPriority;
        return { cards: loaded.map(card), extraExternalCardsToFetch: cards.length - loaded.length, cardPhase };
      },
      waitUntilCardsAreMade: async () => {},
      isReadyToShow: ({ cardId }) => !world.notReady.has(cardId),
      async prepareToShow(items) {
        for (const { cardId } of items) world.notReady.delete(cardId);
      },
      clusterAround: ({ cardId }) => (cardId.startsWith("n") ? branch : undefined),
      isGone: ({ cardId }) => world.gone.has(cardId),
      isStillDue: ({ cardId }) => world.due.includes(cardId),
      writeAnswer: write,
      // Failed saves and failed loads share one counter, so a test should make only one kind fail.
      answerWasNotSaved: () => world.failures++,
      loadingHasFailed: () => world.failures++,
    },
  });
  const shown = () => {
    const item = queue.currentCard;
    return isCardItem(item) ? item.cardId : item?.QueueType === "Loading" ? item.message : item?.QueueType;
  };
  // The answer is submitted before the card is left, because leaving it shows the next item at
  // once and passes the pending answer on in `backData`.
  const answer = (score: RepetitionScore) => {
    const item = queue.currentCard as CardItem;
    const backData = { score, answer: queue.answers.submit(item, { score }) };
    if (score === AGAIN) queue.moveCurrentCardToBackOfQueue(backData);
    else queue.removeCurrentCardFromQueue(backData);
  };
  // A timer fires after the promise callbacks that are already queued, which is enough for fakes
  // that resolve at once. No real time has to pass.
  return { answer, queue, settle: () => new Promise((resolve) => setTimeout(resolve)), shown, world };
}

test("the card at which an earlier run was left comes first, unless it is done", async () => {
  // "c" is found in the first load and moved to the front. "x" matches nothing, so the loaded
  // order stays.
  for (const [leftCardId, expected] of [
    ["c", "c a b"],
    ["x", "a b c"],
  ]) {
    const { answer, queue, settle, shown } = openQueue(["a", "b", "c"]);
    queue.start(({ cardId }) => cardId === leftCardId);
    const seen: unknown[] = [];
    for (let i = 0; i < 3; i++) {
      await settle();
      seen.push(shown());
      answer(GOOD);
    }
    expect(seen.join(" ")).toBe(expected);
  }
});

test("cards come one after the other, forgotten ones again at the end, in as many loads as they need", async () => {
  const { answer, queue, settle, shown, world } = openQueue(["a", "b", "c", "d", "e"], { batch: 2 });
  queue.start();
  const seen: unknown[] = [];
  for (let i = 0; i < 20 && queue.currentCard; i++) {
    await settle();
    seen.push(shown());
    if (isCardItem(queue.currentCard))
      answer(shown() === "b" && seen.filter((id) => id === "b").length === 1 ? AGAIN : GOOD);
  }
  // The last answer leaves a saving item on screen, so the loop runs once more and notes an
  // undefined after it. The filter drops that.
  expect(seen.filter((id) => id !== undefined)).toEqual(["a", "b", "c", "d", "b", "e"]);
  // Six answers give five done cards, since "b" counts once. The loads bring "a b", "c d" and "e";
  // the third reports nothing further, so no empty fourth one follows.
  expect([queue.numDone.get(), queue.numRemaining.get(), world.loads]).toEqual([5, 0, 3]);
});

test("the last card of a deck that goes first, once forgotten, waits for five others, and the slide for it", async () => {
  const { answer, queue, settle, shown } = openQueue(["*a", "*b", "c", "d", "e", "f", "g", "h"]);
  queue.start();
  const seen: unknown[] = [];
  for (let i = 0; i < 30 && queue.currentCard; i++) {
    await settle();
    if (shown() === undefined) break;
    seen.push(shown());
    const isForgotten = shown() === "*b" && seen.filter((id) => id === "*b").length === 1;
    if (isCardItem(queue.currentCard)) answer(isForgotten ? AGAIN : GOOD);
    else queue.leaveSlide();
  }
  // "*b" is alone when it is forgotten, so the others are loaded early and five of them, "c" to
  // "g", come first. The slide that ends the phase is kept until "*b" is known, and only then
  // comes "h".
  expect(seen.join(" ")).toBe("*a *b c d e f g *b TransitionOutOfActive h");
});

test("slides that come at the same moment stand there one after the other", async () => {
  const { answer, queue, settle, shown } = openQueue(["a", "b"]);
  queue.start();
  await settle();
  queue.showBeforeNextCard({ QueueType: "ExamWarnings" });
  queue.showBeforeNextCard({ QueueType: "GoalReached" });
  answer(GOOD);
  const first = shown();
  queue.leaveSlide();
  const second = shown();
  queue.leaveSlide();
  expect([first, second, shown()]).toEqual(["ExamWarnings", "GoalReached", "b"]);
});

test("the cards of a cluster come together in their order, also buried ones, and a forgotten one comes again alone", async () => {
  const { answer, queue, settle, shown } = openQueue(["a", "n3", "b", "n1", "n2!"]);
  queue.start();
  const seen: string[] = [];
  const look = () => {
    const { cluster } = queue.currentCard as CardItem;
    seen.push(`${shown()}:${cluster?.cards.length ?? ""}`);
  };
  await settle();
  // These scores go to "a", "n1" and "n2!", which leaves "n3" on screen.
  for (const score of [GOOD, AGAIN, GOOD]) {
    look();
    answer(score);
  }
  // This brings "n2!" back and puts "n3" at the front of the queue, so the rest of the cluster
  // follows it.
  queue.backHistory.back();
  for (let i = 0; i < 4; i++) {
    look();
    answer(GOOD);
    await settle();
  }
  // The number is the size of the cluster. "n3" is first in line but draws in "n1" and the buried
  // "n2!". When "n1" returns, the other two are done, so its new cluster holds one card.
  expect(seen).toEqual(["a:", "n1:3", "n2!:3", "n2!:3", "n3:3", "b:", "n1:1"]);
  expect([shown(), queue.numDone.get()]).toEqual([undefined, 5]);
});

test("going back shows the earlier answer, and another one takes its place", async () => {
  const { answer, queue, settle, shown, world } = openQueue(["a", "b", "c"]);
  queue.start();
  await settle();
  expect(queue.hasAnsweredCard).toBe(false);
  answer(AGAIN);
  expect(queue.hasAnsweredCard).toBe(true);
  answer(GOOD);
  await settle();
  expect(shown()).toBe("c");
  // Only two cards were answered, so the third step back finds nothing.
  expect([queue.backHistory.back(), queue.backHistory.back(), queue.backHistory.back()]).toEqual([true, true, false]);
  expect([shown(), (queue.currentCard as CardItem).extraBackData?.score]).toEqual(["a", AGAIN]);
  // A card that is looked at again no longer counts as done. "a" is also taken from the back of
  // the queue, where AGAIN had put it, so it is not counted twice: "a", "b" and "c" make 3.
  expect([queue.numDone.get(), queue.numRemaining.get()]).toEqual([0, 3]);
  answer(EASY);
  // The other one that was gone back from, then the card that had not been answered. "a" is known now.
  expect([shown(), (queue.currentCard as CardItem).inLookbackMode]).toEqual(["b", true]);
  answer(GOOD);
  expect([shown(), (queue.currentCard as CardItem).inLookbackMode]).toEqual(["c", undefined]);
  answer(GOOD);
  await settle();
  expect([shown(), queue.numDone.get()]).toEqual([undefined, 3]);
  expect(world.written.toSorted()).toEqual([
    `a ${AGAIN}`,
    `a ${EASY} in place of ${AGAIN}`,
    `b ${GOOD}`,
    `b ${GOOD} in place of ${GOOD}`,
    `c ${GOOD}`,
  ]);
});

test("what is not ready is waited for on screen, and what is gone is left out", async () => {
  const { answer, queue, settle, shown, world } = openQueue(["a", "b", "c"]);
  world.notReady.add("a");
  queue.start();
  // Read without settling: start shows a loading item at once rather than waiting for the first
  // load.
  expect(shown()).toBe("Loading cards");
  await settle();
  expect(shown()).toBe("a");
  // "b" is already loaded and still due here, so it has to be dropped when its turn comes, not by
  // the load.
  world.gone.add("b");
  answer(GOOD);
  expect(shown()).toBe("c");
  let saved = () => {};
  // The save stays open until `saved` is called. With no card left to show, the queue has to wait
  // for it on screen.
  world.save = () => new Promise((resolve) => (saved = resolve));
  answer(GOOD);
  expect(shown()).toBe("Saving your review");
  saved();
  await settle();
  expect(shown()).toBeUndefined();
});

test("an answer that cannot be saved is told, and the queue goes on and ends", async () => {
  const { answer, queue, settle, shown, world } = openQueue(["a", "b"]);
  queue.start();
  await settle();
  world.save = () => Promise.reject(new Error("no date"));
  answer(GOOD);
  answer(GOOD);
  await settle();
  // Both cards are still due, but the controller keeps them apart as unsaved and does not take
  // them up again from a load. Otherwise the run would never end.
  expect([shown(), world.failures, world.written]).toEqual([undefined, 2, []]);
});

test("loading that failed can be tried again", async () => {
  const { queue, settle, shown, world } = openQueue(["a"]);
  world.load = () => Promise.reject(new Error("no database"));
  queue.start();
  await settle();
  expect([queue.currentCard, world.failures]).toEqual([expect.objectContaining({ hasFailed: true }), 1]);
  world.load = async () => {};
  // On a failed loading item this means trying again: the queue makes a new loading item, which
  // leaves by itself once it succeeds.
  queue.leaveSlide();
  await settle();
  expect(shown()).toBe("a");
});

test("an open queue follows what others answer and write", async () => {
  const { answer, queue, settle, shown, world } = openQueue(["a", "b", "c"]);
  queue.start();
  await settle();
  world.due = ["c", "d"];
  await queue.queueLoader.refreshItems();
  // "a" was on screen but is no longer due, so it goes as "b" does. "c" stays and "d" is added,
  // which makes 2.
  expect([shown(), queue.numRemaining.get()]).toEqual(["c", 2]);
  answer(GOOD);
  answer(GOOD);
  await settle();
  expect(shown()).toBeUndefined();
  // Answered before, and due again; a finished queue goes on with it.
  world.due = ["c"];
  // Only cards that wait in the queue or could not be saved are turned away as known. Having been
  // answered in this run does not keep "c" out.
  await queue.queueLoader.refreshItems();
  expect(shown()).toBe("c");
});

test("cards that are held back are asked about when nothing else is due, and come when the user comes back", async () => {
  const { answer, queue, settle, shown, world } = openQueue(["a!", "b", "c"], { batch: 2 });
  queue.start();
  for (const expected of ["b", "c"]) {
    await settle();
    expect(shown()).toBe(expected);
    answer(GOOD);
  }
  await settle();
  expect(shown()).toBe("PracticeBuried");
  queue.leaveSlide();
  // Leaving the slide only postpones "a!", so nothing is on screen while one card still counts as
  // remaining.
  expect([shown(), queue.numRemaining.get()]).toEqual([undefined, 1]);
  await queue.goOn();
  queue.practiceBuriedCards();
  expect(shown()).toBe("a!");
  answer(GOOD);
  await settle();
  world.due = ["b"];
  // Nothing waits in the queue this time, so goOn has to refresh from what is due to find "b".
  await queue.goOn();
  expect(shown()).toBe("b");
});

test("cards that need the network are practised without it only when the user wants them all the same", async () => {
  const { answer, queue, settle, shown } = openQueue(["@a", "b", "@c"]);
  queue.start();
  await settle();
  answer(GOOD);
  await settle();
  expect(queue.currentCard).toEqual({ QueueType: "OfflineCards", numCards: 2 });
  queue.practiceWithheldCards();
  const seen = [shown()];
  answer(GOOD);
  expect([...seen, shown()]).toEqual(["@a", "@c"]);
});

test("the decks that are studied are done before the others begin", async () => {
  const { answer, queue, settle, shown } = openQueue(["a", "*b", "*c!"]);
  queue.start();
  await settle();
  await queue.queueLoader.refreshItems();
  // Two studied cards are loaded, and "a" counts only as still to be fetched. If the refresh
  // offers it, it is turned away while "*b" is on screen.
  expect([shown(), queue.allCardsInQueue().length, queue.numRemaining.get()]).toEqual(["*b", 2, 3]);
  answer(GOOD);
  const seen = [];
  for (let i = 0; i < 3; i++) {
    await settle();
    seen.push(shown());
    queue.leaveSlide();
  }
  expect(seen).toEqual(["PracticeBuried", "TransitionOutOfActive", "a"]);
});

test("who is asked about cards that others have given away has done all others of these decks", async () => {
  const { answer, queue, settle, shown } = openQueue(["a", "*b!", "*c", "*d"], { batch: 1 });
  queue.start();
  const seen = [];
  for (let i = 0; i < 5; i++) {
    await settle();
    seen.push(shown());
    if (isCardItem(queue.currentCard)) answer(GOOD);
    else queue.leaveSlide();
  }
  // With one card per load, the first brings only "*b!", which is held back. The question about it
  // must wait until a load shows that no studied card is left, so "*c" and "*d" come before it.
  expect(seen).toEqual(["*c", "*d", "PracticeBuried", "TransitionOutOfActive", "a"]);
});

test("a load full of cards that are gone neither ends the queue nor keeps it loading", async () => {
  const { answer, queue, settle, shown, world } = openQueue(["a", "b", "c"], { batch: 2 });
  world.gone = new Set(["a", "b"]);
  queue.start();
  await settle();
  // The first load keeps none of its two cards, but it did bring some and reported one more, so
  // the queue loads again instead of ending.
  expect(shown()).toBe("c");
  answer(GOOD);
  await settle();
  expect(shown()).toBeUndefined();
});

test("going back to a card that was disabled enables it, and a card that is being edited stays", async () => {
  const { queue, settle, shown, world } = openQueue(["a", "b"]);
  queue.start();
  await settle();
  world.gone.add("a");
  queue.removeDisabledCard(queue.currentCard as CardItem, async () => world.gone.delete("a"));
  expect(shown()).toBe("b");
  // The way back shows a loading item first, which undoes the disabling and then puts "a" before
  // "b". That is why the test settles before it looks.
  queue.backHistory.back();
  await settle();
  expect([shown(), queue.numRemaining.get()]).toEqual(["a", 2]);
  // Showing any item clears this flag, so it has to be set after "a" is on screen. While it is
  // set, "a" stays even though it is gone.
  queue.isCurrentCardHeld = true;
  world.gone.add("a");
  queue.queueLoader.removeDoneCards();
  expect(shown()).toBe("a");
});
