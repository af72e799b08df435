/*
 * Builds a few decks on a test server and checks how readHomeDecks groups, nests, counts and sorts
 * them. Each deck is a document with questions below it, and the resulting tree is written out as
 * one string of names and due counts to be compared.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { HomeDeck } from "./home_decks.ts";

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  // The models are closed first, while the server is still running.
  await closeModels();
  await server.stop();
});

test("decks stand in the group of their status, each below the nearest of its group, with what is due in it", async () => {
  const { createZib, flush } = await openModel(server);
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { flattenAllRowsInTree, readHomeDecks } = await import("./home_decks.ts");
  provideCards();
  // A parent is looked up by name in decks, so it must be added before its parts. Without a parent
  // the deck stands at the top. decks is declared further down, which works because addDeck is
  // first called after that line.
  const addDeck = async (name: string, numCards: number, status?: DeckStatus, parent?: string) => {
    const above = parent && decks.get(parent);
    const deck = above ? await createChildZib(above, { key: [name] }) : await createZib("userA", { key: [name] });
    await deck.setIsDocument(true);
    if (status) await deck.setDeckStatus(status);
    for (let i = 0; i < numCards; i++) {
      const question = await createChildZib(deck, { key: [`${name} ${i}`], value: ["answer"] });
      await question.ensureCardsExistForZib();
    }
    decks.set(name, deck);
  };
  const decks = new Map<string, Awaited<ReturnType<typeof createZib>>>();
  await addDeck("small", 1, DeckStatus.Active);
  await addDeck("large", 1, DeckStatus.Active);
  await addDeck("part", 2, DeckStatus.Active, "large");
  await addDeck("old", 1, DeckStatus.Paused);
  await addDeck("loose", 1);
  await flush();

  const home = await readHomeDecks("userA");
  const nameOf = (id: string) => [...decks].find(([, deck]) => deck._id === id)?.[0];
  const drawn = (rows: readonly HomeDeck[]): string =>
    rows.map(({ due, rows: below, zibId }) => `${nameOf(zibId)} ${due}{${drawn(below)}}`).join(" ");
  // large counts its own card and the two of part, 1 + 2 = 3, and so comes before small with 1,
  // although small was added first.
  expect(drawn(home.active)).toBe("large 3{part 2{}} small 1{}");
  expect(flattenAllRowsInTree(home.active).map(({ zibId }) => nameOf(zibId))).toEqual(["large", "part", "small"]);
  expect([home.paused.map(nameOf), home.others.map(nameOf), home.numOthers]).toEqual([["old"], ["loose"], 1]);
});
