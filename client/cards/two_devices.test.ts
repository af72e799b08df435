/*
 * Checks that two devices which edit the same notes apart from each other end up with the same
 * documents and lose neither texts nor answers. openDevices sets two knowledge bases side by side
 * and puts maps in memory between them, which merge what one device sends and hand the result to
 * the other. A test writes on one or both sides, lets the changes cross with exchange or
 * exchangeAll, and then compares the devices or looks into their trash tables. Which of two edits
 * is later goes by milliseconds, hence the short sleeps between writes that compete. The first
 * test draws its edits from a seed; the others play through one chosen conflict.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { DocumentState } from "#client/storage/documents/merging/document_merge.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const { KEY, VALUE } = ZibFieldKeys;
const { AGAIN, GOOD } = RepetitionScore;
/** Other numbers bring other edits. A failed run says with which one it can be repeated. */
const RUNS = Number(process.env.KESSARO_TEST_RUNS ?? 3);
/**
 * Seeds count up from here: 1 with three runs gives 1, 2 and 3. To repeat a failed run by itself,
 * set its seed and a single run.
 */
const FIRST_SEED = Number(process.env.KESSARO_TEST_SEED ?? 1);

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  // The models are closed while the server they work with is still running.
  await closeModels();
  await server.stop();
});

/** Two knowledge bases of one thread stand for those of two devices, and what lies between them for the backend. */
async function openDevices() {
  const model = await openModel(server);
  const { Cards } = await import("./card/card_collection.ts");
  const { exchangedFields, mergeStates } = await import("#client/storage/documents/merging/document_merge.ts");
  const { readUpload } = await import("#client/storage/sync/uploads.ts");
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { checkOrphansInBackground } = await import("#client/model/repairs/orphans.ts");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  (await import("./provide_cards.ts")).provideCards();
  // What an exchange has to put right waits for these, and on a busy machine the last exchange would come before they are read.
  await Promise.all([import("#client/model/moves/undone_joins.ts"), import("#client/model/moves/unheard_texts.ts")]);
  // One map for each collection, not for each device: index 0 holds the notes and index 1 the
  // cards, in the order of `collections` below. Both devices share them. `changedAt` is the number
  // of the exchange that last brought the document, not a time.
  const backend = [0, 1].map(() => new Map<string, { state: DocumentState; changedAt: number }>());
  // Counts the exchanges of both devices and is the clock of the backend. If userA sends a note in
  // exchange 1, it is kept with changedAt 1; userB, whose lastExchange is still 0, receives it in
  // exchange 2 and then stands at 2.
  let exchanges = 0;

  const openDevice = (owner: string) => {
    // The order has to match the maps of the backend, which are found by the same index.
    const collections = [model.getZibCollection(owner), Cards(owner)] as unknown as ClientCollection[];
    // The two marks differ in kind: lastSync is a time, up to which this device has sent its own
    // changes, and lastExchange is a number of the shared counter, up to which it has received
    // those of others. They part when a device only fetches.
    let lastSync = 0;
    let lastExchange = 0;
    return {
      owner,
      notes: model.getZibCollection(owner),
      // Functions that are not told an owner go by the current knowledge base, so a test that
      // changes sides has to call this before it goes on editing.
      use: () => setCurrentKnowledgeBaseId(owner),
      /** Answers whether there was anything to send or to receive. */
      async exchange({ onlyFetches = false } = {}): Promise<boolean> {
        // Jobs set off by earlier writes may write something themselves, so they finish before the
        // span of the upload is closed.
        await waitUntilFinishedAllConsumerJobs();
        await sleep(2);
        // After the pause, whatever was written before it lies at or before this mark, and the
        // millisecond that is still running is left for the next upload. Without the gap, a write
        // in the very millisecond of the mark could be missed.
        const upTo = Date.now() - 1;
        await model.flush();
        let hasNews = false;
        // Raised before anything is stored, so that what comes in now has a higher number than the
        // lastExchange of either device.
        exchanges++;
        for (const [i, collection] of collections.entries()) {
          await collection.getDatabaseStore();
          // As after a restart. Those that are not stored yet would stay in the database.
          const unstored = collection.flush.unstoredChanges().flatMap(({ removed }) => [...removed.keys()]);
          for (const id of [...collection.deletedDocToTimestamp.keys()])
            if (!unstored.includes(id)) collection.deletedDocToTimestamp.delete(id);
          // A device that only fetches sends nothing, as if the answer of the backend had come
          // before its own changes went out. That lets a test have a conflict met on a device
          // whose edit is still unsent.
          const { documents } = onlyFetches ? { documents: [] } : await readUpload(collection, { lastSync }, upTo, 1e6);
          const stored = backend[i]!;
          // Both devices and the backend live in one thread. The copies, here and for what is
          // received, keep them from sharing objects, through which a change on one side would
          // show on the other without any exchange.
          for (const sent of structuredClone(documents)) {
            const known = stored.get(sent.doc._id);
            // A document that is already known is merged, not replaced, so the order in which the
            // devices come by does not simply decide which edit survives.
            const state = known ? mergeStates(known.state, sent) : sent;
            stored.set(sent.doc._id, { state, changedAt: exchanges });
          }
          // This takes in what the device has itself sent a moment ago, as that bears the number
          // of this exchange. It gets its own documents back in their merged form, and sending
          // alone is enough to count as news.
          const news = [...stored.values()].filter(({ changedAt }) => changedAt > lastExchange);
          hasNews ||= documents.length + news.length > 0;
          if (!onlyFetches) collection.syncState.set({ ...collection.syncDataInMemory!, lastSync: upTo });
          const received = structuredClone(news.map(({ state }) => state));
          // Here lastSync is still the mark from before this exchange, although syncState may
          // already hold the new one.
          await collection.mergeFromServer(received, { lastSync, textTimes: new Set() });
          await collection.settleReceived(lastSync);
        }
        // Moved only after the loop, so that notes and cards are handled with the same old mark.
        // After a mere fetch it stays where it was, and the unsent changes go out with the next
        // full exchange.
        if (!onlyFetches) lastSync = upTo;
        // This moves after a mere fetch too: what has been received once does not come again
        // unless it changes.
        lastExchange = exchanges;
        return hasNews;
      },
      /** Fields that are absent and those that were cleared read alike. */
      async documents(): Promise<Map<string, unknown>> {
        // The rows come from the database, not from memory, so changes have to be flushed before
        // this is called. exchangeAll ends with a flush for that reason.
        const rows = collections.map(async (collection) => {
          const store = (await collection.getDatabaseStore())!;
          const documents: StoredDocument[] = await store.bulkGet(await store.primaryKeys());
          return documents.map((document) => exchangedFields(document, collection.options.schema));
        });
        const shared = (await Promise.all(rows)).flat();
        // A property for which the replacer answers undefined is left out by JSON, so { a: null }
        // and {} both become {}. Without this, two devices could differ merely in how a field is
        // empty.
        return new Map(
          shared.map((document) => [
            document._id,
            JSON.parse(JSON.stringify(document, (_, value) => value ?? undefined)),
          ]),
        );
      },
    };
  };
  const devices = [openDevice("userA"), openDevice("userB")] as const;
  /**
   * Until both have everything, which a second quiet round shows: cards are made only when their notes are stored. What follows
   * from an exchange must not go to and fro.
   */
  async function exchangeAll(): Promise<void> {
    // If only the first round brings news, `quiet` is back at 0 after it, then 1, then 2, and the
    // loop ends after three rounds. News in a later round starts the count again.
    let rounds = 0;
    for (let quiet = 0; quiet < 2; rounds++) {
      quiet++;
      // The second device has its turn also when the first one had news, and news of either one
      // makes the round count as not quiet.
      for (const device of devices) if (await device.exchange()) quiet = 0;
      // The count starts at 0, so nine rounds may pass and a tenth fails. Two devices that keep
      // answering each other's changes thus fail the test instead of running on until its time is
      // up.
      expect(rounds).toBeLessThan(9);
    }
    await model.flush();
  }
  return { ...model, devices, exchangeAll, checkOrphansInBackground };
}

/**
 * Gives the same row of numbers for the same seed, which Math.random could not. The answers are
 * whole numbers from 0 up to, but not including, the limit; a limit of 0 gives 0.
 */
function randomNumbers(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    // Math.imul keeps the low 32 bits of the product and `>>> 0` makes the sum unsigned, so the
    // state stays below 2 ** 32. Seed 1 leads to 1015568748, a share of about 0.236: a limit of 8
    // then gives 1, and a limit of 100 gives 23.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

// Each seed makes a small outline, changes it in eight sessions on one device or the other, and
// then compares what both have. The expectations do not say which edit wins, only that both sides
// agree and that no line or answer is missing without a cause.
test(
  "whatever two devices do to the same notes while one is offline, both come to have the same, and nothing is lost",
  async () => {
    const { checkOrphansInBackground, devices, exchangeAll, undoHistory } = await openDevices();
    const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
    const { removeZibs } = await import("#client/model/removal/removal.ts");
    const { updateCardRepetitionStatus } = await import("./card/answers.ts");

    const run = async (seed: number, log: string[]) => {
      // All choices of a run come from this one row of numbers. Another draw, or a change in the
      // order of the edits, gives every seed a different course, so a seed noted earlier no longer
      // repeats the same failure.
      const random = randomNumbers(seed);
      // The seed is part of the ids because the runs follow one another on the same two devices
      // and must not meet each other's lines.
      const rootId = `doc${seed}`;
      // Holds the ids of both devices, so its size gives a new id that neither side has used: with
      // seed 2 the lines are 2n0, 2n1 and so on.
      const made = new Set<string>();
      // Lines that an edit has made disappear from the device it was done on. They are not taken
      // out again when they return, so the checks at the end allow them to be there or not.
      const gone = new Set<string>();
      // From the date of an answer to the id of its card, for looking the answer up in the card's
      // history at the end.
      const answers = new Map<number, string>();
      const linesBelow = async ({ notes }: (typeof devices)[number]) =>
        (await notes.findOneAsync(rootId))!.allDescendantsAsync();
      const make = async (parent: ZibObject, position?: number) => {
        const _id = `${seed}n${made.size}`;
        made.add(_id);
        log.push(`make ${_id} below ${parent._id}`);
        // About one line in three gets a back. The text is the id, so a wrong place or order can
        // be read from the outlines at once.
        await createChildZib(parent, { _id, [KEY]: [_id], ...(random(3) === 0 && { [VALUE]: ["back"] }) }, position);
      };
      // `one` and `other` are drawn apart and may be the same line, which an edit has to bear:
      // merging does nothing then, nor when one of them stands below the other. `property` is
      // declared further down, which works because the edits run only after it has been set.
      const edits: ((one: ZibObject, other: ZibObject, root: ZibObject) => unknown)[] = [
        (one) => make(one, random(3)),
        (one) => make(one),
        (one, other, root) => root.moveZibs([one._id], other, random(3)),
        (one, _other, root) => root.moveZibs([one._id], root, random(3)),
        (one) => removeZibs([one], RemoveReason.EDITOR_REMOVE_SINGLE_LINE, { skipLargeDeletionConfirmation: true }),
        (one) => one.updateZibProperties({ key: [`${one._id} ${random(100)}`] }),
        async (one, other) =>
          one === other || (await one.isDescendantOfAsync(other)) || (await other.isDescendantOfAsync(one))
            ? undefined
            : other.mergeAll([one], { askAboutValues: false }),
        (one, other) => one !== other && other.addTypeChildren([one]),
        (one) => one.setSlotValue(property._id, [`${random(100)}`]),
        (one) => (one.hasPowerup(BuiltInPowerupCode.Todo) ? one.toggleTodoStatus() : one.setIsTodo(true)),
        async (one) => {
          // A line without a card is left as it is, and no number is drawn for a score.
          const [card] = await one.getCards();
          if (!card) return;
          const answer = await updateCardRepetitionStatus(card, { score: random(2) ? AGAIN : GOOD });
          answers.set(answer.interaction.date, card._id);
        },
        () => undoHistory.undo(),
        () => undoHistory.redo(),
      ];
      // Undo must not reach back into the run of an earlier seed.
      undoHistory.clear();
      let device = devices[0];
      device.use();
      const document = await createZib(device.owner, { _id: rootId, [KEY]: [rootId] });
      const property = await (await createZib(device.owner, { [KEY]: ["tag"] })).createSlotForTag();
      // The first three lines stand below the document, and the next three below one of those
      // each: with i = 4 the parent is n1.
      for (let i = 0; i < 6; i++) await make(i < 3 ? document : (await device.notes.findOneAsync(`${seed}n${i - 3}`))!);
      // userA has made everything so far and comes first in the list, so it sends before userB
      // fetches, and a single round gives both the same start.
      for (const each of devices) await each.exchange();

      for (let session = 0; session < 8; session++) {
        const next = devices[random(2)]!;
        // Both devices share one undo history, as they share the thread. Without this, undo on one
        // device would try to take back what was done on the other.
        if (next !== device) undoHistory.clear();
        device = next;
        device.use();
        log.push(`on ${device.owner}`);
        // `count` starts between 0 and 7 and 0 is still a turn, so a session has one to eight
        // edits.
        for (let count = random(8); count >= 0; count--) {
          const before = await linesBelow(device);
          // Only lines that this device has at the moment. Those made on the other one and not yet
          // received are absent as well, but must not count as gone.
          const present = (await device.notes.findManyAsync([...made])).map(({ _id }) => _id);
          const root = (await device.notes.findOneAsync(rootId))!;
          // The root is not among its own descendants, so it is chosen only when no line is left.
          // The list is then empty, the limit is 0, and index 0 finds nothing.
          const [one, other] = [0, 1].map(() => before[random(before.length)] ?? root);
          const edit = edits[random(edits.length)]!;
          // With an empty document a new line is made instead of an edit, since removing or
          // merging the root would leave the rest of the run without a document.
          if (one === root) await make(root);
          else {
            // The start of the function's source serves as its name in the log, so a new edit
            // needs no label.
            log.push(`${edit.toString().slice(0, 90).replace(/\s+/g, " ")}: ${one!._id}, ${other!._id}`);
            await edit(one!, other!, root);
          }
          // Undo also takes back a line that stands below a removed one, and is out of sight until the other device has placed it.
          const left = new Set((await device.notes.findManyAsync([...present])).map(({ _id }) => _id));
          // Comparing before and after catches a loss by any edit, such as a merge or an undo, not
          // just by removal.
          for (const id of present) if (!left.has(id)) gone.add(id);
        }
        // One session in three, on average, ends without an exchange, so that edits of several
        // sessions pile up on a device before the other one hears of them.
        if (random(3) > 0) {
          log.push("exchange");
          await device.exchange();
        }
      }
      // As after the next start.
      for (const { owner } of devices) await checkOrphansInBackground(owner);
      // This comes after the search for orphans, so that what the search has moved on one device
      // reaches the other too.
      await exchangeAll();
      const outlines = [];
      for (const each of devices) {
        const lines = await linesBelow(each);
        const kept = await each.notes.findManyAsync([...made].filter((id) => !gone.has(id)));
        for (const id of made) if (!gone.has(id)) expect(kept.map(({ _id }) => _id)).toContain(id);
        // The topmost ancestor has to be a document without a parent. If it still named one, the
        // line would hang below something that is not there, and nobody could reach it.
        for (const line of kept) expect((await line.getAncestorsAsync())[0]?.parent ?? undefined).toBeUndefined();
        // Parent, id and text in the order of the outline: a line in another place, in another
        // order or with another text makes the two lists differ.
        outlines.push(lines.map((line) => `${line.parent} ${line._id} ${line.getKeyAsString()}`));
      }
      expect(outlines[1]).toEqual(outlines[0]);
      const [mine, theirs] = [await devices[0].documents(), await devices[1].documents()];
      // The ids of both sides are gone through, so a document that only one device has fails as
      // well. The id is given as the message.
      for (const id of new Set([...mine.keys(), ...theirs.keys()])) expect(theirs.get(id), id).toEqual(mine.get(id));
      for (const [date, cardId] of answers) {
        const card = mine.get(cardId) as { zibId: string; h?: { date: number }[] } | undefined;
        // One side is enough here, since both were just found equal. Where the card or its note is
        // gone, its answers may be gone too.
        if (card && !gone.has(card.zibId)) expect(card.h?.map((answer) => answer.date)).toContain(date);
      }
    };

    for (let seed = FIRST_SEED; seed < FIRST_SEED + RUNS; seed++) {
      const log: string[] = [];
      await run(seed, log).catch((error) => {
        // The seed and the edits up to the failure are printed before the error goes on, as the
        // error alone would not tell how the notes came to that state.
        console.log(`KESSARO_TEST_SEED=${seed}\n${log.join("\n")}`);
        throw error;
      });
    }
  },
  120_000 + RUNS * 10_000,
);

test("what is written on a page that another device has joined with one of the same day is on the page that is left", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const [laptop, phone] = devices;
  await createZib(laptop.owner, { _id: "days", [KEY]: ["days"] });
  for (const _id of ["day1", "day2"]) await createZib(laptop.owner, { _id, [KEY]: [_id], parent: "days" });
  await exchangeAll();
  // The phone writes below the second day while the laptop, unheard, merges that day into the
  // first. The new line arrives with a parent that no longer exists.
  await createChildZib((await phone.notes.findOneAsync("day2"))!, { _id: "call", [KEY]: ["Call mum"] });
  await (await laptop.notes.findOneAsync("day1"))!.merge((await laptop.notes.findOneAsync("day2"))!);
  await exchangeAll();
  for (const { notes } of devices) expect((await notes.findOneAsync("call"))?.parent).toBe("day1");
});

test("a new device makes no cards while those of its notes are still to come: they keep their answers and their age", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const { updateCardRepetitionStatus } = await import("./card/answers.ts");
  const { giveCards } = await import("./card_set/moved_cards.ts");
  const { Cards } = await import("./card/card_collection.ts");
  const [old, fresh] = devices;
  const cards = Cards(fresh.owner) as unknown as ClientCollection;
  const cardsOn = async ({ documents }: (typeof devices)[number]) =>
    [...(await documents())].filter(([, document]) =>
      ["first", "second"].includes((document as { zibId: string }).zibId),
    );
  const first = await createZib(old.owner, { _id: "first", [KEY]: ["Capital of Peru"], [VALUE]: ["Lima"] });
  await first.ensureCardsExistForZib();
  const [moved] = await first.getCards();
  await updateCardRepetitionStatus(moved!, { score: GOOD });
  const second = await createZib(old.owner, { _id: "second", [KEY]: first.key, [VALUE]: first.value });
  // The answered card now belongs to the second note, and the first one gets a new card for its
  // new text. A device that made cards from the notes alone would have two without answers.
  await giveCards(second, [moved!]);
  await first.updateZibProperties({ [KEY]: ["Capital of Chile"], [VALUE]: ["Santiago"] });
  await first.ensureCardsExistForZib();
  await old.exchange();
  const before = await cardsOn(old);
  expect(before).toHaveLength(2);

  // Puts the device in the state before its first sync of cards is finished. The notes then arrive
  // without their cards, and the jobs that follow have to hold back.
  cards.syncState.finishedFirstSyncFlag.set(false);
  for (const { _id, createdAt, key, value } of [first, second])
    await fresh.notes.insert({ _id, createdAt, key, value }, { fromServer: true, stampTimes: false });
  // Only after these jobs does an empty result mean anything: before, cards might just not have
  // been made yet.
  await waitUntilFinishedAllConsumerJobs();
  expect(await cardsOn(fresh)).toEqual([]);
  await fresh.exchange({ onlyFetches: true });
  cards.syncState.finishedFirstSyncFlag.set(true);
  await exchangeAll();
  // Whole card documents are compared, so new cards in place of the old ones would show by their
  // ids, histories or times.
  for (const device of devices) expect(new Map(await cardsOn(device))).toEqual(new Map(before));
});

test("what is written in a document that another device has deleted is kept, and once only", async () => {
  const { checkOrphansInBackground, devices, exchangeAll } = await openDevices();
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const [here, there] = devices;
  await createZib(here.owner, { _id: "deleted", [KEY]: ["deleted"] });
  await exchangeAll();
  await createChildZib((await there.notes.findOneAsync("deleted"))!, { _id: "written", [KEY]: ["written"] });
  await here.notes.remove("deleted");
  // The deletion goes out first and the new child after it. The second turn of `here` then brings
  // it a line whose parent it has removed itself.
  for (const device of devices) await device.exchange();
  await here.exchange();
  // Both devices look for orphans before either hears of the other's result, so both may make the
  // same places for them. After the exchange each of these texts may occur only once.
  for (const { owner } of devices) await checkOrphansInBackground(owner);
  await exchangeAll();
  for (const { notes, documents } of devices) {
    const path = await (await notes.findOneAsync("written"))!.getAncestorsAsync();
    expect(path.map(({ key }) => key![0])).toEqual([
      "Orphan",
      "Orphans Discovered ",
      expect.stringMatching("Parent"),
      "written",
    ]);
    const keys = [...(await documents()).values()].map((document) => (document as ZibObject).key?.[0]);
    for (const zib of path) expect(keys.filter((key) => key === zib.key![0])).toHaveLength(1);
  }
});

test.each([
  ["the one that comes back online", 1, "The hart pumps blood. It has four"],
  ["the other one", 0, "Private note”"],
])(
  "of two devices that write in one line, the later text stays, and the other is in the trash: %s is later",
  async (_, later, named) => {
    // `later` is an index into the devices and into `texts` alike: 0 is home and 1 is train. So
    // texts[later] has to stay, and texts[1 - later] has to be in the trash.
    const { devices, exchangeAll } = await openDevices();
    const { createZib } = await import("#client/model/zib/new_zib.ts");
    const { toasts } = await import("#client/model/needs.ts");
    const { provide } = await import("#libs/shared/service.ts");
    const messages: string[] = [];
    // Warnings are collected instead of shown; the other kinds of toast stay as they were.
    provide(toasts, { ...toasts(), warning: (text: string) => messages.push(text) });
    const [home, train] = devices;
    const id = `line${later}`;
    const write = async ({ notes }: (typeof devices)[number], text: string) => {
      await sleep(2);
      await notes.update(id, { $set: { [KEY]: [text] } });
    };
    const line = await createZib(home.owner, { _id: id, [KEY]: ["The hart pumps blood"] });
    // For a private line the warning is expected to say “Private note” in place of the text.
    if (!later) await line.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
    await exchangeAll();
    // Gives both devices a common text that is newer than the first one, so that the conflict
    // starts from an edit both have heard of.
    await write(home, "The hart pumps blood, always");
    await exchangeAll();

    const edits = [
      () => write(home, "The heart pumps blood"),
      () => write(train, "The hart pumps blood. It has four chambers"),
    ];
    // The edit that runs last is the later one. With `later` 0 the order is turned round, so that
    // home writes after train.
    for (const edit of later ? edits : edits.reverse()) await edit();
    await home.exchange();
    // The train hears of the other text while its own is still unsent, so it is the one to find
    // the conflict.
    await train.exchange({ onlyFetches: true });
    await exchangeAll();
    const texts = ["The heart pumps blood", "The hart pumps blood. It has four chambers"];
    for (const { notes } of devices) expect((await notes.findOneAsync(id))!.getKeyAsString()).toBe(texts[later]);
    const inTrash = `SELECT doc FROM deleted_quanta WHERE doc ->> 'parent' = '${id}'`;
    const trash = await server.query(`kessaro-${train.owner}`, inTrash);
    // Exactly one row is expected, although both devices go through further exchanges: the text
    // that lost must not be put away twice.
    expect(trash.map(({ doc }) => JSON.parse(doc as string).key)).toEqual([[texts[1 - later]]]);
    expect(messages).toEqual([expect.stringContaining(`“${named}`)]);

    // Who goes on writing alone hears no more of it.
    await write(train, "The heart");
    await train.exchange({ onlyFetches: true });
    await exchangeAll();
    // The line has had its conflict already, and this edit met no other, so the count stays at
    // one.
    expect(messages).toHaveLength(1);
  },
);

test("a note that two devices have given another name each has both, and a deleted name stays away", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  await createZib(devices[0].owner, { _id: "enzyme", [KEY]: ["Enzyme"] });
  await exchangeAll();
  const names = ["these proteins", "such catalysts"];
  const aliasIds: string[] = [];
  for (const [i, { notes, owner }] of devices.entries()) {
    await sleep(2);
    const aliasId = await (await notes.findOneAsync("enzyme"))!.addAlias(names[i]);
    // The text holds the id of the alias, not its words. It can only be read on the other device
    // if the alias itself has arrived there.
    const text = ["In water, ", { i: RichTextElementKind.ZIB, _id: "enzyme", aliasId }, " fold"];
    await createZib(owner, { _id: `with ${names[i]}`, [KEY]: text });
    aliasIds.push(aliasId);
  }
  await exchangeAll();
  const texts = ({ notes }: (typeof devices)[number]) =>
    Promise.all(names.map(async (name) => (await notes.findOneAsync(`with ${name}`))!.getKeyAsString()));
  for (const device of devices) expect(await texts(device)).toEqual(names.map((name) => `In water, ${name} fold`));

  // The other device still has this alias when the deletion reaches it, and joining both lists
  // must not bring it back.
  await (await devices[0].notes.findOneAsync("enzyme"))!.deleteAlias(aliasIds[0]!);
  await exchangeAll();
  for (const { notes } of devices)
    expect((await notes.findOneAsync("enzyme"))!.getAliases()).toMatchObject([{ alias: "such catalysts" }]);
});

test("a line that one device has deleted and another one corrected comes back with its strokes and the answers to its card", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const { updateCardRepetitionStatus } = await import("./card/answers.ts");
  const { ensureCardsExistForZib } = await import("./card_set/ensure_cards.ts");
  const [laptop, phone] = devices;
  const line = await createZib(laptop.owner, { _id: "city", [KEY]: ["Capital of Frence"], [VALUE]: ["Paris"] });
  const holder = { _id: "strokes", applied_powerups: { [BuiltInPowerupCode.DrawingItems]: { v: true } } } as const;
  await createChildZib(line, holder);
  await ensureCardsExistForZib(line);
  await updateCardRepetitionStatus((await line.getCards())[0]!, { score: GOOD });
  // Kept from before the deletion, to be compared with the card that comes back.
  const { history, nextTime } = (await line.getCards())[0]!;
  await exchangeAll();
  await removeZibs([line], RemoveReason.EDITOR_REMOVE_SINGLE_LINE);
  await sleep(2);
  // The correction is later than the removal, and the phone has not heard of that.
  await phone.notes.update("city", { $set: { [KEY]: ["Capital of France"] } });
  await exchangeAll();
  for (const { notes } of devices) {
    const back = (await notes.findOneAsync("city"))!;
    // If the old card had been lost, this would make a new one, whose empty history would not
    // match.
    await ensureCardsExistForZib(back);
    expect(await back.getCards()).toMatchObject([{ history, nextTime, activeNextTime: nextTime }]);
    expect((await notes.findOneAsync("strokes"))?.parent).toBe("city");
  }
});

test.each([false, true])(
  "a value that is written for a note which another device has deleted brings that back, in a list: %s",
  async (isInList) => {
    const { devices, exchangeAll } = await openDevices();
    const { createZib } = await import("#client/model/zib/new_zib.ts");
    const { removeZibs } = await import("#client/model/removal/removal.ts");
    const [laptop, phone] = devices;
    const book = await createZib(laptop.owner, { _id: "book", [KEY]: ["Book"] });
    const status = await book.createSlotForTag();
    const emma = await createZib(laptop.owner, { _id: "emma", [KEY]: ["Emma"], parent: "book" });
    await emma.addTypeParent(book);
    const quotes = await book.createSlotForTag();
    // An empty value is enough to have the child that holds the list made, and the next line
    // fetches it.
    await emma.setSlotValue(quotes._id, []);
    const list = (await emma.getSlotChildAsync(quotes._id))!;
    await createZib(laptop.owner, { _id: "first", [KEY]: ["first"], parent: list._id });
    await exchangeAll();
    if (isInList) await createZib(phone.owner, { _id: "second", [KEY]: ["second"], parent: list._id });
    else await (await phone.notes.findOneAsync("emma"))!.setSlotValue(status._id, ["read"]);
    await sleep(2);
    // Here the removal is the later of the two edits, and still what was written on the phone has
    // to bring the note back.
    await removeZibs([emma], RemoveReason.DELETE_ROW);
    await exchangeAll();
    for (const { notes } of devices) {
      const back = (await notes.findOneAsync("emma"))!;
      expect([back.parent, back.typeParentIds()]).toEqual(["book", ["book"]]);
      // The new line has to be the first child of the list, so “first”, which stood there before
      // the removal, may not come ahead of it.
      if (isInList)
        expect((await (await back.getSlotChildAsync(quotes._id))!.childrenZibAsync())[0]!._id).toBe("second");
      else expect(await back.getSlotValueAsync(status._id)).toEqual(["read"]);
    }
  },
);

test("the page of a day that one device has deleted is back with what another one has written there", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { getOrCreateDailyDocument } = await import("#client/model/daily/daily_documents.ts");
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const [laptop, phone] = devices;
  // Months count from zero in Date, so 2 is March. The page is asked for by its day, not its id,
  // so the check at the end holds for whichever page the device then opens.
  const openDay = ({ owner }: (typeof devices)[number]) => getOrCreateDailyDocument(new Date(2027, 2, 9), owner);
  const day = (await openDay(laptop))!;
  await createChildZib(day, { _id: "shops", [KEY]: ["Shops"] });
  await exchangeAll();
  await createChildZib((await phone.notes.findOneAsync("shops"))!, { _id: "bread", [KEY]: ["Buy bread"] });
  // One line stands two levels below the page and one directly below it, as both ways have to lead
  // back to the day.
  await createChildZib((await phone.notes.findOneAsync(day._id))!, { _id: "milk", [KEY]: ["Buy milk"] });
  await sleep(2);
  await removeZibs([day], RemoveReason.TEST, { skipLargeDeletionConfirmation: true });
  await exchangeAll();
  for (const device of devices)
    for (const id of ["bread", "milk"])
      expect(await (await device.notes.findOneAsync(id))!.isDescendantOfAsync(await openDay(device))).toBe(true);
});

test("a card that is forgotten on one device comes back soon, also when another one finds its time anew before it hears of that", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { recomputeCardStatus } = await import("./card/card_history.ts");
  const { updateCardRepetitionStatus } = await import("./card/answers.ts");
  const { ensureCardsExistForZib } = await import("./card_set/ensure_cards.ts");
  const [laptop, phone] = devices;
  const line = await createZib(laptop.owner, { _id: "forgotten", [KEY]: ["Capital of Peru"], [VALUE]: ["Lima"] });
  await ensureCardsExistForZib(line);
  const cardOn = async ({ notes }: (typeof devices)[number]) =>
    (await (await notes.findOneAsync("forgotten"))!.getCards())[0]!;
  for (let i = 0; i < 3; i++) await updateCardRepetitionStatus(await cardOn(laptop), { score: GOOD });
  await exchangeAll();
  await updateCardRepetitionStatus(await cardOn(phone), { score: AGAIN });
  await sleep(2);
  const card = await cardOn(laptop);
  // This write is later than the answer on the phone but knows only the good ones. If the newest
  // time simply won, the forgotten card would stay away as long as before.
  await card.update({ nextTime: card.nextTime + 1 });
  await recomputeCardStatus(card);
  await exchangeAll();
  const soon = Date.now() + 3_600_000;
  // Asked repeatedly, because the time may be worked out anew shortly after the exchange has
  // ended. The limit is one hour from now.
  for (const device of devices) await expect.poll(async () => (await cardOn(device)).nextTime).toBeLessThan(soon);
});

test("a line is in the trash with what another device had written in it, unheard of by the one that deleted it", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const [laptop, phone] = devices;
  const line = await createZib(laptop.owner, { _id: "plan", [KEY]: ["Plan"] });
  await exchangeAll();
  await phone.notes.update("plan", { $set: { [KEY]: ["Plan: meet at six"] } });
  await sleep(2);
  // The removal is the later edit and stands, but the laptop has only seen “Plan”. The trash of
  // both devices must show the longer text of the phone.
  await removeZibs([line], RemoveReason.EDITOR_REMOVE_SINGLE_LINE);
  await exchangeAll();
  for (const { owner } of devices) {
    const [removed] = await server.query(`kessaro-${owner}`, "SELECT doc FROM deleted_quanta WHERE _id = 'plan'");
    expect(JSON.parse(removed!.doc as string).key).toEqual(["Plan: meet at six"]);
  }
});

test.each([
  ["goes", { isHeardFirst: false, isMoved: false }],
  ["goes, and that is all there is to hear", { isHeardFirst: true, isMoved: false }],
  ["comes back", { isHeardFirst: false, isMoved: true }],
])(
  "what two devices wrote in a line that one of them then removed is there also when the line %s",
  async (end, { isHeardFirst, isMoved }) => {
    const { devices, exchangeAll, flush } = await openDevices();
    const { createZib } = await import("#client/model/zib/new_zib.ts");
    const { removeZibs } = await import("#client/model/removal/removal.ts");
    const [phone, laptop] = devices;
    // The ending makes the ids of the three cases differ, so the queries below find only rows of
    // their own case.
    const ids = ["phone first", "laptop first"].map((id) => `${id} ${end}`);
    const lines = [];
    for (const _id of ids) lines.push(await createZib(laptop.owner, { _id, [KEY]: ["Plan"] }));
    await exchangeAll();
    const write = async ({ notes }: (typeof devices)[number], id: string, word: string) => {
      await notes.update(id, { $set: { [KEY]: [`Plan ${word}`] } });
      await sleep(2);
    };
    await write(phone, ids[0]!, "six");
    // The first line has “six” and then “seven”, the second one “seven” and then “six”. So each
    // device has once the earlier and once the later text.
    for (const id of ids) await write(laptop, id, "seven");
    await write(phone, ids[1]!, "six");
    await removeZibs(lines, RemoveReason.EDITOR_REMOVE_SINGLE_LINE);
    await sleep(2);
    // An edit after the removal, in another field than the text, is what brings the lines back.
    if (isMoved) for (const id of ids) await phone.notes.update(id, { $set: { [VALUE]: ["late"] } });
    // The device that hears last is the one whose tables are read. If the removal is heard first,
    // no further exchange follows, and the phone has to save its own unsent text by itself.
    const [first, last] = isHeardFirst ? [laptop, phone] : [phone, laptop];
    await first.exchange();
    await last.exchange({ onlyFetches: true });
    if (!isHeardFirst) await exchangeAll();
    const textsOf = async (id: string) => {
      await flush();
      // A text may be in the line itself or in a row below it, among the notes or in the trash. It
      // only matters that both are somewhere.
      const rows = ["quanta", "deleted_quanta"].map((table) =>
        server.query(
          `kessaro-${last.owner}`,
          `SELECT doc ->> '$.key[0]' AS text FROM ${table} WHERE '${id}' IN (_id, doc ->> 'parent')`,
        ),
      );
      const texts = (await Promise.all(rows)).flat().map(({ text }) => text);
      return [...new Set(texts)].sort();
    };
    for (const id of ids) await expect.poll(() => textsOf(id)).toEqual(["Plan seven", "Plan six"]);
  },
);

test("what one device has drawn on a picture is in the trash when another one writes in its line later, unheard of", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const [home, train] = devices;
  const picture = { i: "i", url: "u", imgId: "p" } as const;
  const items = [{ _id: "c", type: "rectangle", occlusionCard: { cId: "atrium" } }];
  const drawnOn = ["covered", "painted"];
  // Two ways in which a drawing is kept with a picture: the first belongs to “covered”, the second
  // to “painted”.
  const drawings = [{ items }, { itemZibIds: ["strokes"] }];
  for (const _id of drawnOn) await createZib(home.owner, { _id, [KEY]: ["The heart", picture] });
  await exchangeAll();
  for (const [i, id] of drawnOn.entries())
    await home.notes.update(id, { $set: { [KEY]: ["The heart", { ...picture, drawingData: drawings[i] }] } });
  await sleep(2);
  // The later text still has the picture but no drawing, so taking it as it is would drop what was
  // drawn at home.
  for (const id of drawnOn) await train.notes.update(id, { $set: { [KEY]: ["The heart beats", picture] } });
  await home.exchange();
  await train.exchange({ onlyFetches: true });
  await exchangeAll();
  const inTrash = "SELECT doc FROM deleted_quanta WHERE doc ->> 'parent' IN ('covered', 'painted')";
  const trash = await server.query(`kessaro-${train.owner}`, inTrash);
  const kept = trash.map(({ doc }) => JSON.parse(doc as string).key[1].drawingData);
  // The query sets no order, so the rows may come in either one.
  expect(kept).toEqual(expect.arrayContaining(drawings));
});

test("a line from the trash and one that was written in its place stand in one order on all devices", async () => {
  const { devices, exchangeAll } = await openDevices();
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const { fetchTrashRestoreData } = await import("#client/model/trash/deleted_zibs.ts");
  const { restoreDeletedZibs } = await import("#client/model/trash/restoring.ts");
  const [laptop] = devices;
  const list = await createZib(laptop.owner, { _id: "list", [KEY]: ["list"] });
  const lines = [];
  for (const _id of ["one", "old", "three"]) lines.push(await createChildZib(list, { _id, [KEY]: [_id] }));
  await exchangeAll();
  await removeZibs([lines[1]!], RemoveReason.EDITOR_REMOVE_SINGLE_LINE);
  await exchangeAll();
  // The new line takes the place where the removed one stood, so both could claim the same index
  // once that is restored.
  await createChildZib(list, { _id: "new", [KEY]: ["new"] }, 1);
  const { deletedZib } = await fetchTrashRestoreData(laptop.owner, ["old"], false);
  await restoreDeletedZibs(deletedZib, laptop.owner);
  await exchangeAll();
  const keys = await Promise.all(
    devices.map(async ({ notes }) => (await notes.findOneAsync("list"))!.getChildrenWithFractionalIndicesAsync()),
  );
  expect(keys[1]).toEqual(keys[0]);
  // Four lines need four different indices. With two equal ones the order of those lines would not
  // be settled by the index.
  expect(new Set(keys[0]!.map(({ f }) => f)).size).toBe(4);
});
