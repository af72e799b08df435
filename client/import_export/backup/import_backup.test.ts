/*
 * Puts backups made in memory into a knowledge base on a test server, by taking the place of
 * everything or by merging, and then reads which notes, cards and settings are stored. One server
 * and one model are shared, and the tests run in order on what earlier ones left: the first
 * replacing test counts the two notes that the merging test before it has added. Many others begin
 * by replacing everything, so that they know what is there. A few smaller tests look at the parts
 * that find and split the members of an archive.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { zipOf } from "../anki/test_packages.ts";
import { BackupReader, findZipEntryByName, splitDocuments } from "./backup_reader.ts";

// As in the heavy worker, what follows writes waits for the end of an import: cards come after their notes.
vi.mock("#client/storage/locks/exclusive_moment.ts", () => ({
  async getExclusiveWriteLockConsumerTimestamp() {
    const { waitUntilFinishedAllWriteGuarantees } = await import("#client/storage/locks/write_guarantee.ts");
    await waitUntilFinishedAllWriteGuarantees("consumers");
    return Date.now();
  },
}));

const owner = "userA";
let server: TestServer;
let model: Awaited<ReturnType<typeof openModel>>;
let backups: typeof import("./import_backup.ts");
let cards: typeof import("#client/cards/card/card_collection.ts");
let schedulers: typeof import("#client/cards/schedulers/scheduler_collection.ts");
beforeAll(async () => {
  server = await TestServer.start();
  model = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  backups = await import("./import_backup.ts");
  cards = await import("#client/cards/card/card_collection.ts");
  schedulers = await import("#client/cards/schedulers/scheduler_collection.ts");
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

const textOf = (text: string) => new TextEncoder().encode(text);
/**
 * Each list becomes a member such as zib.json, and cards.json is there even where a test names no
 * cards. The name that stands before the documents contains what looks like the beginning of their
 * list, so a reader has to tell words inside a text from the real key.
 */
const backupOf = (members: Record<string, unknown[]>) =>
  zipOf(
    Object.fromEntries(
      Object.entries({ cards: [], ...members }).map(([name, docs]) => [
        `${name}.json`,
        textOf(JSON.stringify({ name: 'a "docs": [', docs })),
      ]),
    ),
  );

test("a file that was cut off is damaged, not empty", async () => {
  const { problemOfBackup } = await import("./restore_backup.ts");
  // A head as SQLite writes it: the page size of 4096 stands at byte 16, and at byte 28 the number
  // of pages, here 2. The file should therefore have 8192 bytes. One copy of the buffer is half of
  // that and counts as cut off, two in a row have the right length.
  const database = Buffer.alloc(4096);
  database.write("SQLite format 3\0\x10\0", "latin1");
  database.writeUInt32BE(2, 28);
  const archive = await backupOf({ zib: [] });
  // The directory of a zip stands at its end, so the loss of 30 bytes is enough to make it
  // unreadable. The last file is neither a zip nor a database, and gets another answer than the
  // damaged ones.
  const files = [
    archive,
    archive.slice(0, -30),
    new Blob([database]),
    new Blob([database, database]),
    new Blob(["{}"]),
  ];
  const problems = await Promise.all(files.map((file) => problemOfBackup(new File([file], "a"))));
  expect(problems.map((problem) => problem?.split(" ").slice(0, 4).join(" "))).toEqual([
    undefined,
    "A part of this",
    "A part of this",
    undefined,
    "This file contains no",
  ]);
});

const zibs = () => model.getZibCollection(owner);
const idOf = (letter: string) => letter.repeat(17);
const [country, city, card] = ["a", "b", "c"].map(idOf) as [string, string, string];
const to = (_id: string) => ({ i: "q", _id });
/**
 * The owner differs from that of the tests, so a merge that adds such a note takes it for one from
 * elsewhere and gives it a new id; replacing keeps the id. Tests about a copy of the same
 * knowledge base set the owner themselves.
 */
const note = (_id: string, fields = {}) => ({
  _id,
  owner: "x",
  v: 5,
  key: [_id],
  type: 3,
  createdAt: 5,
  u: 7,
  m: 6,
  x: 9,
  ...fields,
});

test("documents come out whole, wherever the text is cut", async () => {
  // Brackets, quotes and a backslash inside of texts must not count as the end of a document, a
  // list within a document must not end the outer one, and an empty document is one too.
  const docs = [{ a: '}"{\\' }, { b: [{ c: "]}" }] }, {}];
  // Similar words stand before the real list as a mere text, and another list follows it whose
  // document must not be taken along.
  const text = JSON.stringify({ name: '"docs":[', docs, more: [{}] });
  async function* inPiecesOf(length: number) {
    for (let at = 0; at < text.length; at += length) yield text.slice(at, at + length);
  }
  // With pieces of 1 each escape and each bracket is parted from its neighbour; 1000 is longer
  // than the text, which then comes in one piece.
  for (const length of [1, 2, 3, 7, 1000]) {
    const found = [];
    for await (const batch of splitDocuments(inPiecesOf(length))) found.push(...batch);
    expect(found).toEqual(docs);
  }
  const cut = splitDocuments(
    (async function* () {
      yield '{"docs":[{"a":1}';
    })(),
  );
  // One document is complete before the text breaks off, yet the first call already fails instead
  // of handing it out.
  await expect(cut.next()).rejects.toThrow("ends too early");
});

test("a database among the files of notes makes no daily backup of a JSON backup", async () => {
  const json = new TextEncoder().encode("[]");
  const isDaily = async (members: Record<string, Uint8Array>) =>
    (await BackupReader.open(await zipOf(members))).database !== undefined;
  expect(await isDaily({ "files/a.db": json, "zib.json": json })).toBe(false);
  expect(await isDaily({ "Kessaro_Backup_2026-03-04.db": json })).toBe(true);
});

test("a member is found in any folder but that of one system", () => {
  // The first is passed over for its folder, the second because its name merely ends alike, though
  // both stand before the right one.
  const entries = ["__MACOSX/a/zib.json", "a/xzib.json", "a/zib.json"].map((filename) => ({ filename }));
  expect(findZipEntryByName(entries, "zib.json")?.filename).toBe("a/zib.json");
});

test("a merged backup is linked in itself, keeps its times and histories, and adds nothing twice", async () => {
  const history = [{ date: 3, score: RepetitionScore.GOOD, subCardScores: [{ zibId: city, score: 1 }] }];
  // The id of a note stands in many places here: in links, as a parent, as a key of merge_history,
  // in the text of a slot and in the answers of a card. All have to follow when the notes get new
  // ids. The note of o is not in the backup, so its id must stay as it is; the second card belongs
  // to a note that is missing too, and is expected not to arrive.
  const backup = await backupOf({
    zib: [
      note(country, { alias_list: [{ aliasId: "1", alias: [to(city)] }], spaced_repetition_scheduler: "s97" }),
      note(city, {
        parent: country,
        merge_history: { [country]: { m: { d: 1 } } },
        value: [to(country)],
        powerup_slots: { ex_elr: { v: { s: `{"after":"${country}","of":["${idOf("o")}"]}` } } },
      }),
    ],
    cards: [
      { _id: card, zibId: city, cardType: "f", h: history, nextTime: 9, x: 4 },
      { _id: idOf("d"), zibId: idOf("e"), cardType: "f", nextTime: 9 },
    ],
    spaced_repetition_scheduler: [{ _id: "s97", schedulerType: "fsrs", targetRetention: 0.97 }],
  });
  const collection = schedulers.SpacedRepetitionSchedulerCollection(owner);
  // One with 0.9 is here already: a note that lost its own scheduler and took this one would not
  // show 0.97 below.
  await collection.insert({ schedulerType: "fsrs", targetRetention: 0.9 });

  const first = await backups.mergeBackup(backup, owner);
  expect(first).toMatchObject({ added: 2, remapped: 2 });
  const all = zibs().findAllNonReactive();
  const [here, below] = [country, city].map((id) => all.find(({ srcZibId }) => srcZibId === id)!);
  expect([here!._id === country, below!.parent]).toEqual([false, here!._id]);
  expect(here).toMatchObject({ alias_list: [{ alias: [to(below!._id)] }], u: 7, createdAt: 5 });
  expect(below).toMatchObject({ merge_history: { [here!._id]: { m: { d: 1 } } }, value: [to(here!._id)] });
  expect(below!.powerup_slots!.ex_elr!.v!.s).toBe(`{"after":"${here!._id}","of":["${idOf("o")}"]}`);
  const [only, ...others] = cards.Cards(owner).findAllNonReactive();
  expect(only).toMatchObject({
    _id: `${below!._id}.f`,
    zibId: below!._id,
    h: [{ subCardScores: [{ zibId: below!._id }] }],
  });
  expect(others).toEqual([]);
  expect(collection.findOne(here!.spaced_repetition_scheduler!)?.targetRetention).toBe(0.97);

  // The notes are found again by srcZibId. They count as remapped, as their ids differ here, but
  // nothing is added and no second card appears.
  expect(await backups.mergeBackup(backup, owner)).toMatchObject({ added: 0, remapped: 2 });
  expect(cards.Cards(owner).findAllNonReactive()).toHaveLength(1);

  // The way back: a note with an id of its own whose srcZibId names one that is here stands for
  // that one.
  const backFromAnotherComputer = await backupOf({ zib: [note(idOf("f"), { srcZibId: here!._id })] });
  expect(await backups.mergeBackup(backFromAnotherComputer, owner)).toMatchObject({ added: 0 });
});

test("a backup takes the place of everything, unless it is empty or damaged", async () => {
  const storedIds = async () => {
    await model.flush();
    return (await (zibs() as unknown as ClientCollection).getDatabaseStore())!.primaryKeys();
  };
  const before = await storedIds();
  expect(before).toHaveLength(2);
  // The first document is complete, but the list has no end. Replacing must notice this, and also
  // that a backup has no note, before it removes anything.
  const cut = await zipOf({ "zib.json": textOf('{"docs": [{"_id": "a"}'), "cards.json": textOf("[]") });
  for (const backup of [await backupOf({ zib: [] }), cut]) {
    await expect(backups.replaceWithBackup(backup, owner)).rejects.toThrow();
  }
  expect(await storedIds()).toEqual(before);

  const restored = await backupOf({
    zib: [note(country), note(city, { parent: country })],
    // Without an answer the upkeep of cards would remove it again: the note asks nothing.
    cards: [{ _id: card, zibId: city, cardType: "f", h: [{ date: 3, score: RepetitionScore.GOOD }], nextTime: 9 }],
    user_data: [{ _id: idOf("g"), key: "disabledAiFeatures", value: ["all"] }],
    // Two devices have begun to write each of them at the same time.
    knowledge_base_data: [
      { _id: idOf("h"), key: "maxDailyTarget", value: 31, u: 9 },
      { _id: idOf("i"), key: "maxDailyTarget", value: 5, u: 3 },
      { _id: idOf("j"), key: "scoreCountsPerDay", value: { today: { v: 2 } }, u: 9 },
      { _id: idOf("k"), key: "scoreCountsPerDay", value: { yesterday: { v: 1 } }, u: 3 },
    ],
  });
  const settings = await import("#client/storage/documents/settings_stores.ts");
  for (let times = 0; times < 2; times++) {
    await backups.replaceWithBackup(restored, owner);
    const found = await zibs().findManyAsync([country, city]);
    // Unlike a merge, this keeps the ids and the times of edits, even with another owner in the
    // notes.
    expect(found.map(({ u, parent }) => [u, parent])).toEqual([
      [7, undefined],
      [7, country],
    ]);
    expect(await cards.Cards(owner).findOneAsync(card)).toMatchObject({ zibId: city });
    const ofKnowledgeBase = settings.getSettingsCollection("SyncKB", owner).findAllNonReactive();
    // Of two records for the target, the value of the later edit counts: 31 with u 9 against 5
    // with u 3. The counts per day are joined instead, so both days are there.
    expect(Object.fromEntries(ofKnowledgeBase.map(({ key, value }) => [key, value]))).toEqual({
      maxDailyTarget: 31,
      scoreCountsPerDay: { yesterday: { v: 1 }, today: { v: 2 } },
    });
    const ofAccount = settings.getSettingsCollection("Sync").findAllNonReactive();
    expect(ofAccount).toMatchObject([{ key: "disabledAiFeatures", value: ["all"] }]);
    await model.flush();
  }
});

test("what a backup brings back wins over later edits and removals that other devices send", async () => {
  const scheduler = { _id: idOf("k"), schedulerType: "fsrs", targetRetention: 0.8 };
  const backup = await backupOf({
    zib: [note(country)],
    cards: [{ _id: card, zibId: country, cardType: "f", h: [{ date: 3, score: RepetitionScore.GOOD }], nextTime: 9 }],
    spaced_repetition_scheduler: [scheduler],
  });
  await backups.replaceWithBackup(backup, owner);
  const collections = [zibs(), cards.Cards(owner), schedulers.SpacedRepetitionSchedulerCollection(owner)];
  const changes = [{ key: ["spoilt"] }, { nextTime: 99 }, { targetRetention: 0.5 }];
  const ids = [country, card, scheduler._id];
  const all = (collections as unknown as ClientCollection[]).map((collection, i) => ({ collection, id: ids[i]!, i }));
  for (const { collection, id, i } of all) {
    await collection.findOneAsync(id);
    await collection.update(id, { $set: changes[i]! });
  }
  const edited = all.map(({ collection, id }) => structuredClone(collection.findOneRaw(id)!));
  const removedAt = Date.now();
  await backups.replaceWithBackup(backup, owner);
  for (const { collection, i } of all) {
    const doc = edited[i]!;
    // First the edit arrives and then the removal, both as the server would send them and both
    // older than the second replacing.
    for (const state of [{ doc }, { doc, removedAt }]) await collection.mergeFromServer([state]);
  }
  const found = await Promise.all(all.map(({ collection, id }) => collection.findOneRawAsync(id)));
  expect(found).toMatchObject([{ key: [country], m: 6 }, { nextTime: 9 }, { targetRetention: 0.8 }]);
});

test("a note that comes back from a backup of its own is the same one, but takes no card from the one it was merged into", async () => {
  const own = (_id: string, fields = {}) => note(_id, { owner, ...fields });
  const [merged, survivor] = [idOf("m"), idOf("n")] as [string, string];
  const history = [{ date: 3, score: RepetitionScore.GOOD }];
  const cardOf = (zibId: string) => ({ _id: `${zibId}.f`, zibId, cardType: "f", h: history, nextTime: 9 });
  const backup = await backupOf({ zib: [own(country), own(merged), own(survivor)], cards: [cardOf(merged)] });
  await backups.replaceWithBackup(backup, owner);
  // What a merge of two notes leaves behind: the card keeps an id made of the note that is gone,
  // but belongs to the survivor.
  await cards.Cards(owner).update(`${merged}.f`, { $set: { zibId: survivor } });
  await (zibs() as unknown as ClientCollection).removeMany([{ _id: country }, { _id: merged }]);
  expect(await backups.mergeBackup(backup, owner)).toMatchObject({ added: 2 });
  const found = await zibs().findManyAsync([country, merged]);
  expect(found.map(({ srcZibId }) => srcZibId)).toEqual([undefined, undefined]);
  await cards.Cards(owner).findOneAsync(`${merged}.f`);
  const ofNotes = cards.Cards(owner).findAllNonReactive();
  // The id that the card of the backup has is taken, so it comes under another one; sorting puts
  // that one first, as false stands before true.
  expect(ofNotes.map(({ _id, zibId }) => [_id === `${merged}.f`, zibId]).sort()).toEqual([
    [false, merged],
    [true, survivor],
  ]);
});

test("what was learnt elsewhere with notes that are here comes in, and an older backup takes nothing away", async () => {
  const own = (_id: string, fields = {}) => note(_id, { owner, ...fields });
  const answered = (...dates: number[]) => dates.map((date) => ({ date, score: RepetitionScore.GOOD }));
  const cardOf = (_id: string, dates: number[], fields = {}) => ({
    ...{ _id, zibId: country, cardType: "f", nextTime: 9, h: answered(...dates) },
    ...fields,
  });
  const section = (progress: object, updatedAt: number) => ({ sectionId: "s", progress, updatedAt });
  const plan = { learn_pdf_generation: { sectionOrder: ["s"], updatedAt: 4 } };
  const quiz = (number: number, updatedAt: number) => ({
    questions: [],
    attempt: { kind: "study", number },
    updatedAt,
  });
  const holder = (learn_pdf_sections: object, exam: object) =>
    own(card, { parent: city, learn_pdf_sections, learn_pdf_exam_questions: { exam } });
  // What is here: answers of 3 and 4 with 6 taken back, a card whose answer of 3 was taken back, a
  // section with null in place of one that was removed, and a second attempt.
  const before = await backupOf({
    zib: [
      own(country),
      own(city, { value: ["x"] }),
      holder({ s: section({ didQuiz: true }, 3), gone: null }, quiz(2, 3)),
    ],
    cards: [
      cardOf(`${country}.f`, [3, 4], { takenBack: [6] }),
      cardOf(`${city}.f`, [], { zibId: city, takenBack: [3] }),
    ],
  });
  // The other side has one more answer, 5, but also those that were taken back here. Its attempt
  // is the first one although it was changed later, 5 against 3, and it still has the removed
  // section.
  const elsewhere = await backupOf({
    zib: [
      own(country),
      own(city, plan),
      holder({ s: section({ didOpenRead: true }, 5), gone: section({}, 2) }, quiz(1, 5)),
    ],
    cards: [cardOf(`${country}.f`, [3, 5, 6]), cardOf(`${city}.f`, [3], { zibId: city })],
  });
  // Cards of the notes before, which have the same ids, may still be on their way.
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  await waitUntilFinishedAllConsumerJobs();
  await backups.replaceWithBackup(before, owner);
  const learnt = async () => {
    const [source, sections] = await Promise.all([city, card].map((id) => zibs().findOneAsync(id)));
    const practised = await cards.Cards(owner).findManyAsync([`${country}.f`, `${city}.f`]);
    return {
      dates: practised.map((card) => card.history.map(({ date }) => date)),
      plan: source!.learn_pdf_generation?.sectionOrder,
      progress: (sections!.learn_pdf_sections as any).s.progress,
      gone: (sections!.learn_pdf_sections as any).gone?.sectionId,
      attempt: (sections!.learn_pdf_exam_questions as any).exam.attempt.number,
    };
  };
  const progress = { didOpenRead: true, didQuiz: true };
  // Answers are joined without those taken back, so 3, 4 and 3, 5, 6 make 3, 4, 5, and the other
  // card stays empty. Both marks of progress are there, the removed section stays away, and
  // attempt 2 wins over 1 in spite of its earlier time.
  const all = { dates: [[3, 4, 5], []], plan: ["s"], progress, gone: undefined, attempt: 2 };
  expect(await backups.mergeBackup(elsewhere, owner)).toMatchObject({ added: 0, practised: 1 });
  expect(await learnt()).toEqual(all);
  for (const older of [before, elsewhere]) {
    expect(await backups.mergeBackup(older, owner)).toMatchObject({ added: 0, practised: 0 });
  }
  expect(await learnt()).toEqual(all);
});

test.each([
  ["whose copy this is", owner],
  ["from which the notes came", "another"],
])("what became private on a computer %s does so here, unless somebody has taken that back", async (_, source) => {
  const own = (_id: string, fields = {}) => note(_id, { owner: source, ...fields });
  await backups.replaceWithBackup(await backupOf({ zib: [own(idOf("z"))] }), owner);
  await backups.mergeBackup(await backupOf({ zib: [own(country)] }), owner);
  const applied_powerups = { [BuiltInPowerupCode.SuperPrivate]: { v: true } };
  const elsewhere = await backupOf({ zib: [own(country, { applied_powerups }), own(city, { parent: country })] });
  // With the same owner the note keeps its id; from elsewhere it has a new one and is found by
  // where it came from.
  const cityHere = async () => (await zibs().findOneAsync(city)) ?? (await zibs().findOneAsync({ srcZibId: city }))!;
  const isHidden = async () => (await cityHere()).getHasAncestorWithPrivatePowerup();
  await backups.mergeBackup(elsewhere, owner);
  expect(await isHidden()).toBe(true);
  // Taken back by hand here. The same backup still says private, and the second merge must not
  // heed it.
  await (await cityHere()).parentZib()!.setIsPrivate(false);
  await backups.mergeBackup(elsewhere, owner);
  expect(await isHidden()).toBe(false);
});

test("a line that was written on a page after that had moved into something private elsewhere is private here too", async () => {
  const [page, open] = ["p", "q"].map(idOf) as [string, string];
  await backups.replaceWithBackup(await backupOf({ zib: [note(page), note(open)] }), owner);
  const applied_powerups = { [BuiltInPowerupCode.SuperPrivate]: { v: true } };
  // On the other computer the page lies below something private, here it does not. One line is new
  // on that page and one on a page that is open in both places.
  const elsewhere = [
    note(country, { applied_powerups }),
    note(page, { parent: country }),
    note(city, { parent: page }),
    note(card, { parent: open }),
  ];
  await backups.mergeBackup(await backupOf({ zib: elsewhere.map((each) => ({ ...each, owner })) }), owner);
  const here = await zibs().findManyAsync([page, city, card]);
  // The page is left as it is here, so the line cannot get its privacy from there and must have it
  // by other means. The last line shows that this does not spread to everything that is new.
  expect(here.map((zib) => [zib._id, zib.getHasAncestorWithPrivatePowerup()])).toEqual([
    [page, false],
    [city, true],
    [card, false],
  ]);
});

test("notes that say something else in a backup stay, and are named, unless they came from somebody else", async () => {
  const own = (letter: string, fields = {}) => note(idOf(letter), { owner, ...fields });
  const stroke = (_id: string, fields = {}) => ({ [_id]: { i: { _id, type: "pen", ...fields }, ",u": 3 } });
  const picture = { i: "i", url: "https://a/b.png" };
  const before = [
    own("a", { key: ["Capital of France"], value: ["Lyon"] }),
    own("b", { key: ["Sketch"], drawing_items: { ...stroke("one"), ...stroke("gone", { deletedAt: 4 }) } }),
    own("c", { key: [{ ...picture, textData: "words" }, to(idOf("a"))], value: [] }),
  ];
  await backups.replaceWithBackup(await backupOf({ zib: before }), owner);
  await backups.mergeBackup(await backupOf({ zib: [note(idOf("s"), { key: ["of a friend"] })] }), owner);
  const finished = { powerup_slots: { t_s: { v: { v: ["Finished"], s: "Finished" } } } };
  const differingIn = async (zib: unknown[]) => (await backups.mergeBackup(await backupOf({ zib }), owner)).differing;

  const named = own("b", { key: ["Sk"], srcZibId: `name:${idOf("b")}` });
  // As the backup of a single document has them.
  const without = [
    own("b", { key: ["Sketch"], drawing_items: stroke("one") }),
    own("c", { key: [picture, to(idOf("a"))] }),
  ];
  // Nothing differs in the same backup, in one without erased strokes, recognised words and empty
  // lists, in a note of which no more than a name is given, and in a note from a friend, whose
  // changes are not reported.
  for (const same of [before, without, [named], [note(idOf("s"), { key: ["changed by the friend"] })]])
    expect(await differingIn(same)).toEqual({ count: 0, names: [] });

  // These have ids of their own and a srcZibId that points back here. The first has another value
  // and the second one more stroke, while the link of the third leads to the same note once ids
  // are translated, so two remain.
  const fromAnotherComputer = [
    note(idOf("A"), { srcZibId: idOf("a"), key: ["Capital of France"], value: ["Paris"] }),
    note(idOf("B"), { srcZibId: idOf("b"), key: ["Sketch"], drawing_items: { ...stroke("one"), ...stroke("two") } }),
    note(idOf("C"), { srcZibId: idOf("c"), key: [picture, to(idOf("A"))] }),
  ];
  expect(await differingIn(fromAnotherComputer)).toEqual({ count: 2, names: ["Capital of France → Lyon", "Sketch"] });
  // A to-do that is finished in the backup but open here is news that would be lost; the other way
  // round, below, it is none.
  expect(await differingIn([{ ...before[0], ...finished }])).toMatchObject({ count: 1 });
  // Done here since the backup was made.
  await zibs().update(idOf("a"), { $set: finished });
  expect(await differingIn([before[0]])).toMatchObject({ count: 0 });
  expect((await zibs().findOneAsync(idOf("a")))?.value).toEqual(["Lyon"]);
});

test("a note that another computer has added keeps getting its answers and corrections, but not those of somebody else", async () => {
  const ofHere = [country, ...["p", "q", "r"].map(idOf)];
  await backups.replaceWithBackup(await backupOf({ zib: ofHere.map((id) => note(id, { owner })) }), owner);
  // Brings one note from elsewhere, with its card and its answers, beside others that tell who is
  // sending it. By default this is a note under the very id that it has here.
  const bringIn = async (key: string, dates: number[], others = [note(country)]) => {
    const h = dates.map((date) => ({ date, score: RepetitionScore.GOOD }));
    const zib = [...others, note(city, { key: [key], value: ["x"] })];
    const cards = [{ _id: `${city}.f`, zibId: city, cardType: "f", nextTime: 9, h }];
    return backups.mergeBackup(await backupOf({ zib, cards }), owner);
  };
  expect(await bringIn("Rome", [3])).toMatchObject({ added: 1 });
  const unchanged = { practised: 0, differing: { count: 0 } };
  // Without a note from here in the backup, nothing tells that it comes from the same person, so
  // neither the new answer nor the correction is taken up.
  expect(await bringIn("Roma", [3, 4], [])).toMatchObject(unchanged);
  const differing = { count: 1, names: ["Rome → x"] };
  // The same with the note of the first time: the answer comes in and the correction is reported,
  // but the text stays Rome.
  expect(await bringIn("Roma", [3, 4])).toMatchObject({ added: 0, practised: 1, differing });
  expect(await bringIn("Rome", [3, 4])).toMatchObject(unchanged);
  const here = (await zibs().findOneAsync({ srcZibId: city }))!;
  expect((await cards.Cards(owner).findOneAsync(`${here._id}.f`))?.history).toMatchObject([{ date: 3 }, { date: 4 }]);

  // It had notes before those of here came, and has all under ids of its own.
  const fromHere = ofHere.map((id, i) => note(idOf("STUV"[i]!), { srcZibId: id, key: [id] }));
  // Somebody else has only what was shared.
  expect(await bringIn("Rome", [3, 5], fromHere.slice(0, 1))).toMatchObject({ practised: 0 });
  // A copy of one of the four notes here was not enough just before; all four are, and the answer
  // of 5 comes in.
  expect(await bringIn("Rome", [3, 5], fromHere)).toMatchObject({ practised: 1 });
});

test("answers whose times an older version wrote as texts have them as numbers", async () => {
  const h = [{ date: "2021-03-04T05:06:07.000Z", score: RepetitionScore.GOOD }];
  const backup = await backupOf({
    zib: [note(country, { value: ["x"] })],
    cards: [{ _id: card, zibId: country, cardType: "f", h, nextTime: 9 }],
  });
  await backups.replaceWithBackup(backup, owner);
  expect((await cards.Cards(owner).findOneAsync(card))?.history).toMatchObject([
    { date: Date.UTC(2021, 2, 4, 5, 6, 7) },
  ]);
});

test("of two cards that a merge has left to a note, the one that was practised more goes on in another knowledge base", async () => {
  const history = (count: number) =>
    Array.from({ length: count }, (_, i) => ({ date: i + 1, score: RepetitionScore.GOOD }));
  const cardOf = (_id: string, count: number) => ({ _id, zibId: city, cardType: "f", nextTime: 9, h: history(count) });
  await backups.replaceWithBackup(await backupOf({ zib: [note(country)] }), owner);
  // An id made of the note and the type has room for one card, and here two cards could claim it,
  // with 1 and 12 answers.
  const merged = await backupOf({ zib: [note(city, { value: ["x"] })], cards: [cardOf("old", 1), cardOf("new", 12)] });
  await backups.mergeBackup(merged, owner);
  const zib = zibs()
    .findAllNonReactive()
    .find(({ srcZibId }) => srcZibId === city)!;
  const { ensureCardsExistForZib } = await import("#client/cards/card_set/ensure_cards.ts");
  await ensureCardsExistForZib(zib);
  const inUse = cards
    .Cards(owner)
    .findAllNonReactive()
    .filter(({ noLongerNeeded, zibId }) => zibId === zib._id && !noLongerNeeded);
  expect(inUse.map(({ h }) => h?.length)).toEqual([12]);
});

test("what was written after the copy stays beside the backup that takes the place of the rest", async () => {
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { getOrCreateDailyDocument } = await import("#client/model/daily/daily_documents.ts");
  const [old, page] = [await createZib(owner), await createZib(owner)];
  const copiedAt = await backups.timeBeforeCopy(owner);
  const line = await createZib(owner, { parent: page._id, key: ["meanwhile"] });
  const day = (await getOrCreateDailyDocument(new Date(2031, 0, 5), owner))!;
  const onDay = await createZib(owner, { parent: day._id, key: ["meanwhile"] });
  await backups.replaceWithBackup(await backupOf({ zib: [note(country)] }), owner, "", { copiedAt });
  const found = await zibs().findManyAsync(
    [country, old, page, line, day, onDay].map((zib) => (typeof zib === "string" ? zib : zib._id)),
  );
  // Just old is gone. The page was written before the copy and is missing in the backup as well,
  // but it stays because a later line stands on it.
  expect(found.map(({ _id }) => _id).sort()).toEqual([country, page._id, line._id, day._id, onDay._id].sort());
});

test("a database tells how many files of its notes lie elsewhere", async () => {
  const image = (url: string) => ({ i: "i", url: `%LOCAL_FILE%${url}` });
  const backup = await backupOf({ zib: [note(country, { key: [image("a.png"), image("b.png"), image("b.png")] })] });
  for (const import_ of [backups.replaceWithBackup, backups.mergeBackup]) {
    const options = { filesHere: ["a.png"] };
    // Replacing comes first: a.png is here and b.png is missing, counted once though two pictures
    // show it. When the merge follows, the note is here already and no file is missed on its
    // account.
    expect((await import_(backup, owner, "", options)).missingFiles).toBe(import_ === backups.mergeBackup ? 0 : 1);
  }
});

test("records that nothing could read are left out, and the rest of the backup comes", async () => {
  // A null among the aliases does not cost the note. Unreadable are a key that is no list, a
  // record without an id, and a card whose history is a text, which makes 3.
  const backup = await backupOf({
    zib: [note(country, { alias_list: [null] }), note(city, { key: "no list" }), { key: [] }],
    cards: [{ _id: card, zibId: country, cardType: "f", h: "no list" }],
  });
  expect(await backups.replaceWithBackup(backup, owner)).toMatchObject({ added: 1, unreadable: 3 });
});

test("a plugin of a backup may do nothing until it is allowed to, unless it was here before", async () => {
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const { currentlyInstalled, pluginData } = UserDataStore.installedPlugins;
  const plugin = (baseUrl: string, enabled = true) => ({ v: { baseUrl, enabled, userScopes: enabled ? [{}] : [] } });
  await currentlyInstalled.set({ mine: { v: true } });
  await pluginData.set({ mine: plugin("https://a/", false) });
  const user_data = [
    { _id: idOf("i"), key: "installedPluginsInstalled", value: { mine: { v: true }, other: { v: true } } },
    { _id: idOf("j"), key: "installedPlugins", value: { mine: plugin("https://a/"), other: plugin("https://b/") } },
  ];
  const result = await backups.replaceWithBackup(await backupOf({ zib: [note(country)], user_data }), owner);
  expect(result.plugins).toEqual(["other"]);
  // The state here wins for mine, though the backup has it switched on; other comes switched off
  // and without scopes, and is named in the result.
  expect(pluginData.getNonReactive()).toEqual({
    mine: plugin("https://a/", false),
    other: plugin("https://b/", false),
  });
});

test("the sound of recordings is among the files of a backup", async () => {
  const { AudioRecording } = BuiltInPowerupCode;
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { filesNamedBy } = await import("./named_files.ts");
  const recording = await createZib(owner);
  const names = ["Qa-1.webm", "b_2.mp3"];
  const { AudioFileNames } = PowerupSlotCodes.AudioRecording;
  // The names of the sound files are no links but a list written as JSON into one slot, which has
  // to be read for them.
  await recording.setPowerupPropertyAsEnum(AudioRecording, AudioFileNames, JSON.stringify(names));
  const stored = zibs()
    .ReactiveStore.everyRawDoc()
    .find(({ _id }) => _id === recording._id)!;
  expect([...new Set(filesNamedBy([stored]))]).toEqual(names);
});

test("styles of somebody else change nothing, whichever page they stand on and whatever they repeat", async () => {
  const { CustomCSS, Todo } = BuiltInPowerupCode;
  const daily = { [`${Todo}_${PowerupSlotCodes.Todo.Recurrence}`]: { v: { v: ["Daily"], s: "Daily" } } };
  const [page, second, here] = ["p", "q", "r"].map(idOf) as [string, string, string];
  const styles = (letters: string, parents: string[]) =>
    parents.map((parent, at) => note(idOf(letters[at]!), { parent, powerup_slots: daily }));
  const pages = [note(page, { rcrt: CustomCSS }), note(second, { rcrt: CustomCSS })];
  await backups.mergeBackup(await backupOf({ zib: [...pages, ...styles("st", [page, second])] }), owner);
  const { findExistingZibForPowerup } = await import("#client/model/powerups/powerup_zibs.ts");
  const own = (await findExistingZibForPowerup(CustomCSS, owner))!;
  // Now the backup contains no page of styles: u points to the one that is here, and v to an id
  // that is none.
  await backups.mergeBackup(await backupOf({ zib: styles("uv", [own._id, here]) }), owner);
  const { findZibsByField } = await import("#client/model/zib/zib_lookup.ts");
  const { taskOfZib } = await import("#client/model/todos/tasks.ts");
  const stateOf = async (letter: string) => {
    const [line] = await findZibsByField(owner, ZibFieldKeys.SRC_ZIB_ID, idOf(letter));
    return [line!.getTodoStatus(), taskOfZib(line!).recurrence];
  };
  const states = await Promise.all([..."stuv"].map(stateOf));
  // Below pages of styles, brought along or already here, the lines arrive finished and repeat no
  // more. The last stands elsewhere and keeps its daily repetition and no status.
  expect(states).toEqual([...Array(3).fill(["Finished", "None"]), [undefined, "Daily"]]);
});

test("beside another knowledge base, what the account has for all of them stays", async () => {
  const { provide } = await import("#libs/shared/service.ts");
  const { knowledgeBaseLists } = await import("#client/storage/needs.ts");
  const { getSettingsCollection } = await import("#client/storage/documents/settings_stores.ts");
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const { currentlyInstalled, pluginData } = UserDataStore.installedPlugins;
  const settings = getSettingsCollection("Sync") as unknown as ClientCollection;
  const exam = (zibId: string, of?: string) => ({ zibId, owner: of });
  const storedAs = (wanted: string) => settings.findAllNonReactive().find(({ key }) => key === wanted)?.value;
  const records = [owner, "userB"].map((_id) => ({ _id, name: "", type: "a" as const }));
  const user_data = [
    { _id: idOf("g"), key: "upcomingExams", value: [exam(country, "userC"), exam(city)] },
    { _id: idOf("i"), key: "installedPluginsInstalled", value: {} },
  ];
  const backup = await backupOf({ zib: [note(country)], user_data });
  // First the account has a second knowledge base beside this one, then this is the sole one.
  for (const known of [records, records.slice(0, 1)]) {
    provide(knowledgeBaseLists, { synced: () => [], local: () => known as never });
    for (const { _id } of settings.findAllNonReactive()) await settings.remove(_id);
    await settings.insert({ key: "upcomingExams", value: [exam("old", owner), exam("b", "userB"), exam("c")] });
    for (const key of ["plugin|p|k", "leechThreshold"]) await settings.insert({ key, value: 7 });
    await currentlyInstalled.set({ p: { v: true } });
    await pluginData.set({ p: { v: { baseUrl: "https://p/" } } });
    await backups.replaceWithBackup(backup, owner);
    // The old exam of this knowledge base gives way, those of another one and without an owner
    // stay, and the one that comes gets the owner that it has here.
    expect(storedAs("upcomingExams")).toEqual([exam("b", "userB"), exam("c"), exam(country, owner)]);
    const isShared = known.length > 1;
    const kept = [storedAs("plugin|p|k"), storedAs("leechThreshold"), currentlyInstalled.getNonReactive()];
    // The data of the plugin stays in both rounds. The threshold and the list of plugins stay
    // while another knowledge base is there too, and otherwise go by the backup, which has no
    // threshold and an empty list.
    expect(kept).toEqual([7, isShared ? 7 : undefined, isShared ? { p: { v: true } } : {}]);
    await model.flush();
  }
  provide(knowledgeBaseLists, { synced: () => [], local: () => [] });
});

test("what two computers have of one day stands together, and what they have imported from one file is there once", async () => {
  const own = (letter: string, fields = {}) => note(idOf(letter), { owner, ...fields });
  const line = (_id: string, parent: string, f: string, ...key: unknown[]) =>
    note(idOf(_id), { parent: idOf(parent), f, key });
  /** Capital letters are the same notes on the other computer. */
  const file = (doc: string, [folder, one, below, two, rome, nero]: string, value?: string[]) => [
    note(idOf(folder!), { key: ["Bio"] }),
    note(idOf(doc), { parent: idOf(folder!), f: "a0", srcZibId: "file:Cells.md:1", key: ["Cells"] }),
    line(one!, doc, "a0", "one"),
    line(below!, one!, "a0", "in ", to(idOf(rome!)), to(idOf(nero!))),
    line(two!, doc, "a1", "one"),
    note(idOf(rome!), { key: ["Rome"] }),
    note(idOf(nero!), { key: ["Nero"], value }),
  ];
  const day = [
    own("a", { srcZibId: idOf("A"), key: ["day"] }),
    line("b", "a", "a0", "Meeting:"),
    line("c", "a", "a1", "Tom was late"),
  ];
  // The letters go to folder, one, below, two, rome and nero in turn, so e is the folder and j is
  // Nero. Two lines with the same text, one, belong to the file and must stay two.
  await backups.replaceWithBackup(await backupOf({ zib: [...day, ...file("d", "efghij")] }), owner);
  // The day here has A as its srcZibId, so both are one day. The lines have the same places in f,
  // a0 and a1, but say different things.
  const otherDay = [
    note(idOf("A"), { key: ["day"] }),
    line("B", "A", "a0", "Morning:"),
    line("C", "A", "a1", "woke at six"),
  ];
  // Its place a0V sorts between a0 and a1, so it belongs between the two equal lines.
  const more = line("J", "D", "a0V", "more");
  const other = await backupOf({ zib: [...otherDay, ...file("D", "EFGHIN", ["an emperor"]), more] });
  // The lines of the day, the one more, and what only the other computer knows of Nero.
  expect(await backups.mergeBackup(other, owner)).toMatchObject({ added: 4 });
  const textsBelow = async (letter: string) => {
    const lines = await (await zibs().findOneAsync(idOf(letter)))!.childrenZibAsync();
    return lines.map((each) => each.getKeyAsString());
  };
  expect(await textsBelow("a")).toEqual(["Meeting:", "Tom was late", "Morning:", "woke at six"]);
  expect(await textsBelow("d")).toEqual(["one", "more", "one"]);
});

test("what a document only names goes out with no more than its name, until the note itself comes", async () => {
  const { onlyName } = await import("./named_notes.ts");
  const { Document, SuperPrivate } = BuiltInPowerupCode;
  const slots = { [`${Document}_s`]: { v: { s: "Draft" } }, x_y: { v: { s: "slot 1234" } } };
  // Words to be kept back are put into a picture, the value, a slot and the singleton key, each
  // with a mark that the pattern below looks for.
  const person = note(idOf("y"), {
    key: ["Anna", { i: "i", url: "%LOCAL_FILE%a.png" }],
    value: ["PIN 1234"],
    applied_powerups: { [SuperPrivate]: { v: true }, x: { v: true } },
    powerup_slots: slots,
    singleton_key: "p.x.1234",
  });
  const named = onlyName(person as never);
  expect(JSON.stringify(named)).not.toMatch(/1234|LOCAL_FILE/);
  // That the note is private goes along, for otherwise the name would lie open where it arrives.
  expect(named).toMatchObject({ key: ["Anna"], applied_powerups: { [SuperPrivate]: { v: true } } });

  const line = note(idOf("z"), { key: ["Ask ", to(idOf("y"))] });
  await backups.mergeBackup(await backupOf({ zib: [line, named] }), owner);
  const { findZibsByField } = await import("#client/model/zib/zib_lookup.ts");
  const [{ _id } = person] = await findZibsByField(owner, ZibFieldKeys.SRC_ZIB_ID, named.srcZibId);
  expect(await backups.mergeBackup(await backupOf({ zib: [person] }), owner)).toMatchObject({ added: 0 });
  // The note that held the name is filled, not doubled: its id stays, and srcZibId changes to the
  // id of the real one.
  expect(await zibs().findOneAsync(_id)).toMatchObject({ key: person.key, value: ["PIN 1234"], srcZibId: idOf("y") });
});

test("who is named by a cell of a table whose rows have no names keeps that name", async () => {
  const { onlyName } = await import("./named_notes.ts");
  const line = note(idOf("6"), { key: ["Daughter of ", to(idOf("7"))] });
  const column = note(idOf("8"), { key: ["Mother"], applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } });
  const row = note(idOf("9"), { key: [] });
  // The key of the cell merely links to its column, and the name is in the value. Read by its key
  // the cell would be Mother, and its row has no name that could help.
  const cell = note(idOf("7"), { parent: row._id, key: [to(column._id)], value: ["Anna"] });
  const named = [onlyName(column as never), onlyName(row as never), onlyName(cell as never, { isInValue: true })];
  await backups.mergeBackup(await backupOf({ zib: [line, ...named] }), owner);
  const { findZibsByField } = await import("#client/model/zib/zib_lookup.ts");
  const [arrived] = await findZibsByField(owner, ZibFieldKeys.SRC_ZIB_ID, line._id);
  const { loadReferencedZibs } = await import("#client/model/rich_text/plain_text.ts");
  // The text is put together at once and without waiting, so the notes behind its links have to be
  // loaded before.
  await loadReferencedZibs(arrived!.key, owner);
  expect(arrived!.getKeyAsString()).toBe("Daughter of Anna");
});

test("goals and schedulers come along where no note was, and later only the reminders of new notes", async () => {
  const { getSettingsCollection } = await import("#client/storage/documents/settings_stores.ts");
  const scheduler = { _id: idOf("k"), name: "Mine", schedulerType: "fsrs", targetRetention: 0.93 };
  // Each backup has one document, the same scheduler and its own goal; a reminder is kept under
  // the id of the document, which changes on the way.
  const backupWith = (letter: string, target: number) =>
    backupOf({
      zib: [note(idOf(letter), { applied_powerups: { [BuiltInPowerupCode.Document]: { v: true } } })],
      spaced_repetition_scheduler: [scheduler],
      knowledge_base_data: Object.entries({
        maxDailyTarget: target,
        spacedRepetitionSchedulerIdKb: scheduler._id,
        hasMigratedAccountV100: true,
        taskReminders: { [`${idOf(letter)}:DUE`]: { v: [5] } },
      }).map(([key, value], i) => ({ _id: idOf(`${i}`), key, value })),
    });
  const another = "userB";
  await backups.mergeBackup(await backupWith("a", 31), another);
  await backups.mergeBackup(await backupWith("b", 77), another);
  const stored = getSettingsCollection("SyncKB", another).findAllNonReactive();
  const settings = Object.fromEntries(stored.map(({ key, value }) => [key, value]));
  const here = schedulers.SpacedRepetitionSchedulerCollection(another).findOne(settings.spacedRepetitionSchedulerIdKb);
  // The goal stays 31, as a document was here when 77 came. The scheduler is looked up by the id
  // in the settings, so that id has to lead to the one that was brought along. The mark of a
  // migration is not taken over.
  expect([settings.maxDailyTarget, here?.name, settings.hasMigratedAccountV100]).toEqual([31, "Mine", undefined]);
  const { findZibsByField } = await import("#client/model/zib/zib_lookup.ts");
  const notes = await Promise.all(
    ["a", "b"].map((letter) => findZibsByField(another, ZibFieldKeys.SRC_ZIB_ID, idOf(letter))),
  );
  expect(Object.keys(settings.taskReminders).sort()).toEqual(
    notes
      .flat()
      .map(({ _id }) => `${_id}:DUE`)
      .sort(),
  );
});

test("a backup that is gone once its notes are stored has been imported", async () => {
  const { BackupReader: reader } = await import("./backup_reader.ts");
  // Kept before the spy takes its place, or the call below would lead back to the spy itself.
  const { documents } = reader.prototype;
  let timesRead = 0;
  const reading = vi.spyOn(reader.prototype, "documents").mockImplementation(function (this: BackupReader, name) {
    // Counts the reads of cards alone. Two succeed, and the third fails as if the file had
    // vanished.
    if (name === "cards.json" && ++timesRead > 2) throw new Error("The stick is gone");
    return documents.call(this, name);
  });
  const backup = await backupOf({ zib: [note(idOf("m"))] });
  expect(await backups.mergeBackup(backup, owner)).toMatchObject({ added: 1 });
  expect(timesRead).toBe(3);
  reading.mockRestore();
});
