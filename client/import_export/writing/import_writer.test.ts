/*
 * Runs imports into a test server's database and checks what they add, what they leave as it was,
 * and what remains after a failure. `run` sends one batch through `runImport` and gives back the
 * counts of the writer. The tests share one owner and one database, so notes of earlier tests are
 * still there and new tests need ids of their own. The failure tests call `open` again to read
 * with a fresh model, as after a restart.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const owner = "userA";
let server: TestServer;
let model: Awaited<ReturnType<typeof openModel>>;
let importing: typeof import("./import_writer.ts");
let cards: typeof import("#client/cards/card/card_collection.ts");
beforeAll(async () => {
  server = await TestServer.start();
  await open();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * Replaces the shared variables. The helpers below read them when they are called, so after a
 * second `open` they work with the new model and modules.
 */
async function open(): Promise<void> {
  model = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  importing = await import("./import_writer.ts");
  cards = await import("#client/cards/card/card_collection.ts");
}

const note = (_id: string, fields = {}) => ({ ...model.makeNewZibDocument(owner), _id, key: [_id], ...fields });
const answers = (...dates: number[]) => dates.map((date) => ({ date, score: RepetitionScore.GOOD }));
/**
 * The id is made of the note and the card type, so `card("a", "f")` is "a.f", the name by which
 * tests find it again.
 */
const card = (zibId: string, cardType: string, h = answers(1)) => ({
  _id: `${zibId}.${cardType}`,
  zibId,
  cardType,
  h,
  nextTime: 5,
  activeNextTime: 5,
});
const run = (notes: ReturnType<typeof note>[], ofNotes: ReturnType<typeof card>[] = []) =>
  importing.runImport(owner, {}, async (writer) => {
    await writer.add({ notes, cards: ofNotes });
    return writer.result;
  });

test("a second import adds what is new, and takes no answer from anybody", async () => {
  const [first, second] = [note("a", { value: ["A"] }), note("b", { parent: "a", value: ["B"] })];
  expect(await run([first, second], [card("a", "f")])).toEqual({ addedNotes: 2, addedCards: 1 });
  await model.getZibCollection(owner).update("a", { $set: { key: ["mine"] } });
  const collection = cards.Cards(owner);
  // Between the two imports somebody renames "a", gets a card "b.f" without answers, and answers
  // "a.f" a second time.
  await collection.insert(card("b", "f", []));
  await collection.update("a.f", { $set: { h: answers(1, 2) } });

  const again = [card("a", "f"), card("a", "b"), card("b", "f")];
  // Only "c" is a new note. Of the cards, "a.b" is new and "b.f" had no answers yet, so both
  // count, while "a.f" keeps its two answers instead of the one imported.
  expect(await run([first, second, note("c")], again)).toEqual({ addedNotes: 1, addedCards: 2 });
  expect(model.getZibCollection(owner).findOne("a")!.key).toEqual(["mine"]);
  const all = await collection.findManyAsync(["a.f", "a.b", "b.f"]);
  // The total of 3 shows that "b.f" was not doubled. It counts all cards of the owner, so a test
  // that adds some before this one would change it.
  expect([all.map(({ h }) => h?.length), collection.findAllNonReactive().length]).toEqual([[2, 1, 1], 3]);
  // Nobody is asked backwards here.
  expect(all.map((each) => !!each.activeNextTime)).toEqual([true, false, true]);
});

test("a note whose answer stands in a property gets it as its back, once", async () => {
  const answer = note("answer", { parent: "question", key: [{ i: "q", _id: "slot" }], value: ["typed"] });
  await run([note("slot"), note("question"), answer]);
  const backs = [{ zibId: "question", slotId: "slot" }];
  // The first round moves the typed text to the question and leaves it without children. The
  // second finds no answer note any more and must keep the back as it is.
  for (const _ of ["first", "again"]) {
    await importing.runImport(owner, {}, (writer) => writer.add({ notes: [], backs }));
    const question = (await model.getZibCollection(owner).findOneAsync("question"))!;
    expect([question.value, await question.childrenZibAsync()]).toEqual([["typed"], []]);
  }
});

test("a deck is found again beside a tag of its name, which never becomes a document itself", async () => {
  const { findNotePlace } = await import("./import_sessions.ts");
  const find = () => findNotePlace(owner, "Polski", undefined, { otherSources: "anki:type:" });
  await run([note("type", { key: ["Polski"], srcZibId: "anki:type:1" })]);
  expect(await find()).toBeUndefined();
  // `find` is not called between these two runs, since `findNotePlace` makes a document of the
  // note it finds, and "word" would then compete with "deck".
  await run([note("word", { key: ["Polski"] })]);
  await run([note("deck", { key: ["Polski"], applied_powerups: { [BuiltInPowerupCode.Document]: { v: true } } })]);
  expect((await find())?.id).toBe("deck");
});

test("nothing of an import that fails is left after a restart", async () => {
  const failing = importing.runImport(owner, {}, async (writer) => {
    // The batch is written before the error, so there is something to take back.
    await writer.add({ notes: [note("half")], cards: [card("half", "f")] });
    throw new Error("unreadable file");
  });
  await expect(failing).rejects.toThrow("unreadable file");
  await open();
  expect(await model.getZibCollection(owner).findOneAsync("half")).toBeUndefined();
  expect(await cards.Cards(owner).findOneAsync("half.f")).toBeUndefined();
  expect(await run([note("half")])).toMatchObject({ addedNotes: 1 });
});

test("an import for which there is no room ends, and leaves nothing behind", async () => {
  const [{ page_count: pages }] = await server.query("kessaro-userA", "PRAGMA page_count");
  // With SQLite's usual pages of 4096 bytes, 100 more hold about 410 KB, too little for a note of
  // a million characters.
  await server.query("kessaro-userA", `PRAGMA max_page_count = ${Number(pages) + 100}`);
  await expect(run([note("large", { value: ["a".repeat(1e6)] })])).rejects.toThrow("disk is full");
  // The limit is raised again before anything else is written, or later tests would meet it too.
  await server.query("kessaro-userA", "PRAGMA max_page_count = 1000000");
  await open();
  expect(await model.getZibCollection(owner).findOneAsync("large")).toBeUndefined();
});

test("a note that was merged into another one since is known by that", async () => {
  const { notesBySource } = await import("./import_sessions.ts");
  await run([note("old", { srcZibId: "file:a:1" }), note("new", { srcZibId: "file:a:2" })]);
  const [old, later] = await model.getZibCollection(owner).findManyAsync(["old", "new"]);
  await old!.merge(later!);
  // "new" went into "old", so its source leads there as well. Sources of merged notes come before
  // those of present ones.
  expect(await notesBySource(owner, "file:")).toEqual([
    ["file:a:2", "old"],
    ["file:a:1", "old"],
  ]);
});
