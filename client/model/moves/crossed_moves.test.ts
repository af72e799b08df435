/*
 * Plays messages of several windows, and of the server, into one model that owns the local store,
 * and checks which outline is left when they contradict each other. A test opens a worker on a
 * small outline, builds changes by hand, sends them in one order or both, and compares the printed
 * tree. Removals are built from copies taken at the start, so a message can speak of a state that
 * the worker has since left behind. That is what makes the changes cross.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { MadeChanges } from "#client/storage/documents/made_changes.ts";
import type { DocumentState } from "#client/storage/documents/merging/document_merge.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  // The models were opened on this server, so they are closed before it stops.
  await closeModels();
  await server.stop();
});

const { APPLIED_POWERUPS, KEY, MERGE_HISTORY, PARENT, PARENT_FRACTIONAL_INDEX, TYPE_PARENT_DICT } = ZibFieldKeys;
type Change = Partial<Pick<MadeChanges, "whole" | "changed" | "removed">>;

/** The heavy worker with a document of lines, and windows that have not heard of each other. */
async function openWorker(outline: Record<string, string | null>) {
  const { getZibCollection, flush } = await openModel(server, { ownsLocalStore: true, hasOtherThreads: true });
  const collection = getZibCollection("userA") as unknown as ClientCollection;
  // The order of the outline's entries gives the order of siblings: in OUTLINE below, a gets a1, p
  // gets a2, z gets a4, x gets a5 and y gets a6.
  for (const [i, [_id, parent]] of Object.entries(outline).entries()) {
    await collection.insert({ _id, key: [_id], [PARENT]: parent, [PARENT_FRACTIONAL_INDEX]: `a${i}` });
  }
  // Taken once, before any message. What a test changes later is not in these copies, so a removal
  // names the parent and the tags that a line had at the start.
  const stored = structuredClone(
    Object.fromEntries(Object.keys(outline).map((id) => [id, collection.findOneRaw(id)!])),
  );
  return {
    flush,
    removal: (...ids: string[]): Change => ({ removed: ids.map((id) => structuredClone(stored[id]!)) }),
    // Messages under different client ids count as coming from different windows; a test that
    // gives none speaks as "window" throughout.
    send: (change: Change, clientId = "window") =>
      collection.applyMadeChanges({
        ...{ knowledgeBaseId: "userA", collectionName: "quanta", clientId, counter: 1 },
        ...{ whole: [], changed: [], removed: [], ...change },
      }),
    async receive(...states: DocumentState[]) {
      await collection.mergeFromServer(states);
      await collection.settleReceived(0);
    },
    isPrivate: (id: string) => getZibCollection("userA").findOne(id)!.getDirectlyHasPrivatePowerup(),
    tagsOf: (id: string) => collection.findOneRaw(id)![TYPE_PARENT_DICT],
    // Prints what stands below the given line, one space deeper for each level; the line itself is
    // left out. It calls itself through `this`, so it has to be called on the worker, whereas
    // `isPrivate` can be handed over on its own.
    lines(id = "doc", indent = ""): string {
      const zib = getZibCollection("userA").findOne(id)!;
      return zib
        .childrenZibLazy()
        .map((child) => `${indent}${child._id}\n${this.lines(child._id, `${indent} `)}`)
        .join("");
    },
  };
}

/**
 * The default key a5 lies between z at a4 and y at a6, the same as that of x.
 */
const moveTo = (_id: string, parent: string, key = "a5"): Change => ({
  changed: [{ _id, set: { [PARENT]: parent, [PARENT_FRACTIONAL_INDEX]: key } }],
});

const OUTLINE = { doc: null, a: "doc", p: "doc", p1: "p", z: "doc", x: "doc", y: "doc" };

/**
 * Lines that the worker has not seen, below p1, without a position among their siblings.
 */
const write = (...ids: string[]): Change => ({
  whole: ids.map((_id, i) => ({ _id, owner: "userA", key: [_id], [PARENT]: "p1", [X_NUMBER_ID]: 1000 + i })),
});

// The place is that of p, the outermost line removed: x comes between a and z. By its own key a5
// it would stand after z.
test.each<[what: string, edit: Change, after: string]>([
  ["moved", moveTo("x", "p1"), "a\nx\nz\ny\n"],
  ["written", write("one", "two"), "a\none\ntwo\nz\nx\ny\n"],
])("what was %s below a removed line takes its place", async (_, edit, after) => {
  for (const isRemovedFirst of [false, true]) {
    // Both orders are run with and without a flush in between, so the second message also meets a
    // first one that was already flushed.
    for (const isStoredBetween of [false, true]) {
      const worker = await openWorker(OUTLINE);
      const removal = worker.removal("p1", "p");
      await worker.send(isRemovedFirst ? removal : edit);
      if (isStoredBetween) await worker.flush();
      await worker.send(isRemovedFirst ? edit : removal);
      expect(worker.lines()).toBe(after);
    }
  }
});

test("what was written below a removed line that was private stays private", async () => {
  const worker = await openWorker(OUTLINE);
  await worker.send({ changed: [{ _id: "p", set: { "applied_powerups.k.v": true } }] });
  // These copies were made before p became private and do not say so. The mark has to come from
  // what the worker itself holds.
  await worker.send(worker.removal("p1", "p"));
  await worker.send(write("one"));
  await worker.send(worker.removal("a"));
  // The counter-check: a was not private, so x must not become so by losing its parent.
  await worker.send(moveTo("x", "a"));
  expect(["one", "x"].map(worker.isPrivate)).toEqual([true, false]);
});

test("what was written below a merged line stands at the end of the one that took it in", async () => {
  for (const isMergedFirst of [false, true]) {
    const worker = await openWorker({ ...OUTLINE, z1: "z" });
    // The merge history of z names p1, which is removed in the same message. This tells the worker
    // that lines below p1 belong to z, and not in the place of p1.
    const merge = { changed: [{ _id: "z", set: { [`${MERGE_HISTORY}.p1.m`]: { d: 1 } } }], ...worker.removal("p1") };
    await worker.send(isMergedFirst ? merge : write("one", "two"));
    await worker.send(isMergedFirst ? write("one", "two") : merge);
    expect(worker.lines()).toBe("a\np\nz\n z1\n one\n two\nx\ny\n");
  }
});

test("a line comes back to the document when two windows have removed what it stands in as parts of each other", async () => {
  const worker = await openWorker(OUTLINE);
  for (const [_id, parent] of [
    ["a", "z"],
    ["z", "a"],
  ] as const) {
    const [removed] = worker.removal(_id).removed!;
    // The removed a claims to have stood in z, and z in a, so following the parents upwards from a
    // never arrives at doc. The parent's id doubles as the client id, which makes these two
    // windows.
    await worker.send({ removed: [{ ...removed!, [PARENT]: parent }] }, parent);
  }
  await worker.send(moveTo("x", "a"));
  expect(worker.lines()).toBe("x\np\n p1\ny\n");
});

test("of two moves that put lines below each other the later one does not count", async () => {
  for (const isWhole of [false, true]) {
    const worker = await openWorker(OUTLINE);
    const [y] = worker.removal("y").removed!;
    await worker.send(moveTo("x", "y"));
    // A line comes whole when its window has removed it and brought it back before it handed that over.
    await worker.send(isWhole ? { whole: [{ ...y!, [PARENT]: "x" }] } : moveTo("y", "x"));
    // Had the second move counted too, x and y would hang only on each other, and neither would be
    // reached from doc.
    expect(worker.lines()).toBe("a\np\n p1\nz\ny\n x\n");
  }
});

test("a line stays where it is when it was moved into one that stood in it, and that another window has removed there", async () => {
  const worker = await openWorker(OUTLINE);
  await worker.send(worker.removal("p1"), "other");
  // In the window that sends this, p1 leaves p before p goes into it, so there is no circle there.
  // The worker no longer has p1, and p keeps its place.
  await worker.send({ changed: [...moveTo("p1", "doc").changed!, ...moveTo("p", "p1").changed!] });
  expect(worker.lines()).toBe("a\np\nz\nx\ny\n");
});

test("a table stays in its document when it was moved into a row of it that another window removes", async () => {
  for (const [isRemovedFirst, after] of [
    [true, "a\np\nz\nx\ny\n"],
    [false, "a\nz\nx\np\ny\n"],
  ] as const) {
    const worker = await openWorker(OUTLINE);
    // The tag p on p1 is what makes it a row of the table p.
    const removal = { removed: [{ ...worker.removal("p1").removed![0]!, [TYPE_PARENT_DICT]: { p: { t: true } } }] };
    if (isRemovedFirst) await worker.send(removal, "other");
    // If the row is still there, p follows it to the top level at a5, and then takes its place
    // after x when the row goes. If it is gone already, p stays between a and z.
    await worker.send({ changed: [...moveTo("p1", "doc").changed!, ...moveTo("p", "p1").changed!] });
    if (!isRemovedFirst) await worker.send(removal, "other");
    // A row may come back, and that is written on its own.
    await sleep(200);
    expect(worker.lines()).toBe(after);
  }
});

test("a table stays in its document when it was moved into a line that was written in a row of it, which another window has removed", async () => {
  const worker = await openWorker(OUTLINE);
  await worker.send(
    { removed: [{ ...worker.removal("p1").removed![0]!, [TYPE_PARENT_DICT]: { p: { t: true } } }] },
    "other",
  );
  await worker.send({ ...write("one"), changed: [...moveTo("p1", "doc").changed!, ...moveTo("p", "one").changed!] });
  // Here the row returns to the table with the new line below it. That need not be finished when
  // the sending is, so the outline is polled.
  await expect.poll(() => worker.lines()).toBe("a\np\n p1\n  one\nz\nx\ny\n");
});

test("a line that was removed comes back to its place when another device has moved it into one that stood in it", async () => {
  const worker = await openWorker(OUTLINE);
  await worker.send(worker.removal("p1", "p"), "other");
  const [p] = worker.removal("p").removed!;
  // The copy of p names p1 as its parent, which stood in p and is gone as well. So p returns
  // between a and z, and p1 stays away.
  await worker.send({ whole: [{ ...p!, [PARENT]: "p1" }] });
  expect(worker.lines()).toBe("a\np\nz\nx\ny\n");
});

test("a line stays in sight when nothing is heard of another device but that it has deleted what that was moved into", async () => {
  const worker = await openWorker(OUTLINE);
  await worker.send(moveTo("x", "a"));
  // The deletion is dated a second ahead, so it is later than the move made here. The server says
  // nothing of x, which has to take the place of a.
  await worker.receive({ doc: worker.removal("a").removed![0]!, removedAt: Date.now() + 1000 });
  expect(worker.lines()).toBe("x\np\n p1\nz\ny\n");
});

test("strokes that another device has deleted come back to where they stood last, and not to where they were deleted here before", async () => {
  const worker = await openWorker({ doc: null, a: "doc", z: "doc", strokes: "a" });
  // Nothing is taken from the module; it is loaded for what its loading sets up.
  await import("./undone_joins.ts");
  const [removed] = worker.removal("strokes").removed!;
  const strokes = { ...removed!, [APPLIED_POWERUPS]: { [BuiltInPowerupCode.DrawingItems]: { v: true } } };
  await worker.send(worker.removal("strokes"));
  await worker.send({ whole: [strokes] });
  await worker.send(moveTo("strokes", "z"));
  await worker.send(worker.removal("a"));
  const written = { _id: "new", key: ["new"], [PARENT]: "doc", [PARENT_FRACTIONAL_INDEX]: "a9" };
  // The server's copy still names a as the parent, although the strokes have moved to z since and
  // a is gone. The new line comes in the same batch and shows that the batch was taken in, as the
  // strokes under z alone would look as if nothing had arrived.
  await worker.receive({ doc: strokes, removedAt: Date.now() + 1000 }, { doc: written });
  await expect.poll(() => worker.lines()).toBe("z\n strokes\nnew\n");
});

test("a line that was joined with one that another window removes comes back with what stood below it", async () => {
  // In the third case the removed copy of up already carries the merge history, though it still
  // comes from the other window.
  const merged = { [MERGE_HISTORY]: { low: { m: { d: 1 } } } };
  // The news of the joining may come while the other window is about to remove the line.
  for (const [isRemovedFirst, known] of [[true], [false], [false, merged]] as const) {
    const worker = await openWorker({ doc: null, a: "doc", up: "doc", low: "doc", l1: "low", z: "doc" });
    const removal = { removed: [{ ...worker.removal("up").removed![0]!, ...known }] };
    // What a window sends on joining low to up: the longer text and the history on up, the child
    // l1 moved over, and low removed.
    const join: Change = {
      changed: [
        { _id: "up", set: { [KEY]: ["uplow"], [`${MERGE_HISTORY}.low.m`]: { d: 1 } } },
        ...moveTo("l1", "up").changed!,
      ],
      ...worker.removal("low"),
    };
    if (isRemovedFirst) await worker.send(removal, "other");
    await worker.send(join);
    if (!isRemovedFirst) await worker.send(removal, "other");
    await expect.poll(() => worker.lines()).toBe("a\nlow\n l1\nz\n");
  }
});

test("a joined line comes back to the document, and not into itself, when what it was moved into stood in it for the other window", async () => {
  const worker = await openWorker({ doc: null, a: "doc", up: "doc", low: "doc", l1: "low", inner: "low", z: "doc" });
  // For the window that joins, low stood in inner; for the other one, inner stood in low. Putting
  // low back where its copy says would hang it below its own child.
  const [low] = worker.removal("low").removed!;
  await worker.send(worker.removal("up", "inner"), "other");
  await worker.send({
    changed: [{ _id: "up", set: { [`${MERGE_HISTORY}.low.m`]: { d: 1 } } }, ...moveTo("l1", "up").changed!],
    removed: [{ ...low!, [PARENT]: "inner" }],
  });
  await expect.poll(() => worker.lines()).toBe("a\nlow\n l1\nz\n");
});

test("a joined line stays away when the other one is removed by who has seen them joined, or has removed both", async () => {
  const merged = { [MERGE_HISTORY]: { p1: { m: { d: 1 } } } };
  for (const isSeen of [false, true]) {
    const worker = await openWorker(OUTLINE);
    const join: Change = { changed: [{ _id: "a", set: merged }], ...worker.removal("p1") };
    const [a] = worker.removal("a").removed!;
    // Both messages come from the same window, unlike in the tests above, where another window
    // removes up and low comes back.
    await worker.send(isSeen ? join : worker.removal("p1", "a"));
    await worker.send(isSeen ? { removed: [{ ...a!, ...merged }] } : join);
    // The expected outline may be there at once, so polling would end too early. The wait gives a
    // line that comes back late the time to show.
    await sleep(200);
    expect(worker.lines()).toBe("p\nz\nx\ny\n");
  }
});

test("whatever has crossed in one message is settled: texts, moves, lost places and tags that were joined", async () => {
  const worker = await openWorker({ ...OUTLINE, tag: null, low: null });
  const joined = { _id: "tag", set: { [`${MERGE_HISTORY}.low.m`]: { d: 1 } } };
  // Both windows edit the text of a from the same start, which `writtenOn` carries along.
  const theirs = { _id: "a", set: { [KEY]: ["a", " of theirs"] }, writtenOn: { [KEY]: ["a"] } };
  const { removed } = worker.removal("low", "p1", "p");
  await worker.send({ changed: [joined, theirs, ...moveTo("x", "y").changed!], removed }, "other");
  const mine = { _id: "a", set: { [KEY]: ["my a"] }, writtenOn: { [KEY]: ["a"] } };
  const tagged = { _id: "z", set: { [`${TYPE_PARENT_DICT}.low.t`]: true } };
  // Each part meets something in the first message: y goes into x, which now stands in y; z goes
  // into p1, which is gone; and z is tagged with low, which was joined into tag.
  await worker.send({ changed: [mine, ...moveTo("y", "x").changed!, ...moveTo("z", "p1").changed!, tagged] });
  expect(worker.lines()).toBe("a\nz\ny\n x\n");
  expect(worker.tagsOf("z")).toMatchObject({ low: { t: false }, tag: { t: true } });
});

test("a tag that was joined with others, one after the other, leads to the last one, also when that was removed since", async () => {
  const worker = await openWorker({ ...OUTLINE, low: null, middle: null, high: null });
  for (const [survivor, merged] of [
    ["middle", "low"],
    ["high", "middle"],
  ] as const) {
    const changed = [{ _id: survivor, set: { [`${MERGE_HISTORY}.${merged}.m`]: { d: 1 } } }];
    await worker.send({ changed, ...worker.removal(merged) }, "other");
  }
  // Tags with low, which is gone by then. The way leads from low to middle and on to high, and for
  // y it must still be found after high itself was removed.
  const tag = (_id: string): Change => ({ changed: [{ _id, set: { [`${TYPE_PARENT_DICT}.low.t`]: true } }] });
  await worker.send(tag("x"));
  await worker.send(worker.removal("high"), "other");
  await worker.send(tag("y"));
  for (const id of ["x", "y"]) expect(worker.tagsOf(id)).toMatchObject({ low: { t: false }, high: { t: true } });
});
