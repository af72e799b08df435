/*
 * Runs random changes on `Graph` and on a slow model made of maps, and compares the two after the
 * changes, after a round trip through a snapshot, and after the same changes have been applied
 * again to the graph that was read back. `apply` makes each change on both sides and `expectEqual`
 * compares what they answer. Separate tests cover unreadable snapshots, the reuse of ids and the
 * refusal of a huge id.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { LinkType } from "../graph_codes.ts";
import { noCard } from "./card_table.ts";
import { Graph } from "./graph.ts";
import { NodeStatus } from "./node_ids.ts";
import { type ByteReader, readSnapshot, writeSnapshot } from "./snapshot.ts";

/**
 * Few ids make the random steps meet often: shared targets, rings of parents, repeated moves of
 * one card.
 */
const ZIBS = 12;
const CARDS = 6;
/**
 * PARENT is left out because a parent is a single value with its own step, "move", and the model
 * keeps it outside `links`.
 */
const types = [
  LinkType.TAG,
  LinkType.KEY_REFERENCE,
  LinkType.VALUE_REFERENCE,
  LinkType.VALUE_TEXT_LINK,
  LinkType.SOURCE,
];
/**
 * A missing key sorts as "a0", so both together test the tie that the id decides. By code unit
 * "Zz" comes before "a0".
 */
const orderKeys = [undefined, "Zz", "a0", "a0V", "a1"];

/** The same graph as maps and lists, written for being right. */
class NaiveGraph {
  /**
   * Keyed by source and type, such as "3.1", with targets in the order they were first given.
   */
  links = new Map<string, number[]>();
  parent = new Map<number, number>();
  orderKey = new Map<number, string>();
  status = new Map<number, NodeStatus>();
  zibOfCard = new Map<number, number>();

  isPresent = (zib: number) => this.status.get(zib) === NodeStatus.PRESENT;
  all = () => Array.from({ length: ZIBS }, (_, index) => index + 1);

  children(parent: number): number[] {
    const key = (zib: number) => this.orderKey.get(zib) ?? "a0";
    return this.all()
      .filter((zib) => this.parent.get(zib) === parent && this.isPresent(zib))
      .sort((one, other) => (key(one) < key(other) ? -1 : key(one) > key(other) ? 1 : one - other));
  }

  /**
   * Ascending, since it filters `all()`. Sources that are not present are included, and callers
   * filter them where the graph does.
   */
  sources(target: number, ofTypes: number[]): number[] {
    return this.all().filter((zib) => ofTypes.some((type) => this.links.get(`${zib}.${type}`)?.includes(target)));
  }

  isNamed(zib: number): boolean {
    return this.sources(zib, types).length > 0 || [...this.parent.values(), ...this.zibOfCard.values()].includes(zib);
  }

  /**
   * Does not remove duplicates: [3, 5] with 3 sent to 5 would become [5, 5]. `apply` rules this
   * out by skipping targets that are already named.
   */
  redirect(from: number, to: number): void {
    const follow = (target: number) => (target === from ? to : target);
    for (const [name, targets] of this.links) this.links.set(name, targets.map(follow));
    for (const [zib, parent] of this.parent) this.parent.set(zib, follow(parent));
    for (const [card, zib] of this.zibOfCard) this.zibOfCard.set(card, follow(zib));
  }

  /**
   * A Zib counts as below itself, and 0 is below nothing. `seen` ends the walk when parents form a
   * ring.
   */
  isBelow(zib: number, top: number): boolean {
    const seen = new Set<number>();
    for (let at = zib; at && !seen.has(at); at = this.parent.get(at) ?? 0) {
      if (at === top) return true;
      seen.add(at);
    }
    return false;
  }
}

const zib = fc.integer({ min: 1, max: ZIBS });
/**
 * Targets may repeat or name the Zib itself, and a move may close a ring; parent 0 means the top
 * level. "number" calls `preorder.ensure` between other changes, so that moves also come after it.
 */
const step = fc.oneof(
  fc.record({
    do: fc.constant("link" as const),
    zib,
    type: fc.constantFrom(...types),
    targets: fc.array(zib, { maxLength: 5 }),
  }),
  fc.record({ do: fc.constant("move" as const), zib, parent: fc.integer({ min: 0, max: ZIBS }) }),
  fc.record({ do: fc.constant("key" as const), zib, key: fc.constantFrom(...orderKeys) }),
  fc.record({ do: fc.constant("status" as const), zib, status: fc.constantFrom(1 as const, 2 as const) }),
  fc.record({ do: fc.constant("clear" as const), zib }),
  fc.record({ do: fc.constant("card" as const), card: fc.integer({ min: 1, max: CARDS }), zib }),
  fc.record({ do: fc.constant("removeCard" as const), card: fc.integer({ min: 1, max: CARDS }) }),
  fc.record({ do: fc.constant("redirect" as const), zib, to: zib }),
  fc.record({ do: fc.constant("number" as const) }),
);

test("any changes leave the graph equal to a plain model, before and after storing it", async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 20, maxLength: 200 }), async (steps) => {
      const graph = new Graph();
      const naive = new NaiveGraph();
      for (const id of naive.all()) {
        graph.reserveZib(id);
        graph.setZibStatus(id, NodeStatus.PRESENT);
        naive.status.set(id, NodeStatus.PRESENT);
      }
      graph.reserveCard(CARDS);
      for (const change of steps) apply(change, graph, naive);
      expectEqual(graph, naive);
      // Reading back must restore more than the answers, which is why the steps run a second time
      // on the stored graph below.
      const stored = await readSnapshot(readerOf(writeSnapshot(graph, 5)));
      expectEqual(stored!.graph, naive);
      // Freed rows and chains that only a change follows have to be whole too.
      for (const change of steps) apply(change, stored!.graph, naive);
      expectEqual(stored!.graph, naive);
    }),
    { numRuns: 300 },
  );
});

function apply(change: typeof step extends fc.Arbitrary<infer Step> ? Step : never, graph: Graph, naive: NaiveGraph) {
  if (change.do === "link") {
    const name = `${change.zib}.${change.type}`;
    const before = naive.links.get(name) ?? [];
    // Repeated targets count once. With [2, 3] before, the targets [3, 3, 4] must report 4 as
    // gained and 2 as lost.
    const after = [...new Set(change.targets)];
    const report = graph.setLinks(change.zib, change.type, change.targets);
    expect(new Set(report.gained)).toEqual(new Set(after.filter((target) => !before.includes(target))));
    expect(new Set(report.lost)).toEqual(new Set(before.filter((target) => !after.includes(target))));
    naive.links.set(name, after);
  } else if (change.do === "move") {
    graph.setLinks(change.zib, LinkType.PARENT, [change.parent]);
    naive.parent.set(change.zib, change.parent);
  } else if (change.do === "key") {
    graph.forest.setOrderKey(change.zib, change.key);
    if (change.key) naive.orderKey.set(change.zib, change.key);
    else naive.orderKey.delete(change.zib);
  } else if (change.do === "status") {
    graph.setZibStatus(change.zib, change.status);
    naive.status.set(change.zib, change.status);
  } else if (change.do === "clear") {
    // Only what the Zib itself says goes away. Its status, its cards, its children and the links
    // of others to it stay, so the model leaves them alone.
    graph.clearZib(change.zib);
    for (const type of types) naive.links.delete(`${change.zib}.${type}`);
    naive.parent.delete(change.zib);
    naive.orderKey.delete(change.zib);
  } else if (change.do === "card") {
    // Without this status `ofZib` would leave the card out, while the model lists each card that
    // has an owner.
    graph.setCardStatus(change.card, NodeStatus.PRESENT);
    graph.setCard(change.card, { ...noCard, zib: change.zib });
    naive.zibOfCard.set(change.card, change.zib);
  } else if (change.do === "removeCard") {
    // `noCard` has Zib 0, which takes the card out of its chain; the answer must be the former
    // owner, or 0.
    expect(graph.setCard(change.card, noCard)).toBe(naive.zibOfCard.get(change.card) ?? 0);
    naive.zibOfCard.delete(change.card);
  } else if (change.do === "redirect") {
    // `Graph.redirect` needs two different Zibs, since its loop over the children ends only once
    // they have left the first one.
    if (change.zib === change.to || naive.isNamed(change.to)) return;
    graph.redirect(change.zib, change.to);
    naive.redirect(change.zib, change.to);
  } else graph.preorder.ensure();
}

function expectEqual(graph: Graph, naive: NaiveGraph): void {
  // Parents are not in this sum: the graph keeps them in the forest and not in the link table.
  const linkCount = [...naive.links.values()].reduce((sum, targets) => sum + targets.length, 0);
  expect(graph.links.count).toBe(linkCount);
  for (const id of naive.all()) {
    // `linked` answers targets whether present or not, in the order given, whereas `linkedZibs`
    // below leaves out those that are not present.
    for (const type of types) expect(graph.links.linked(id, type)).toEqual(naive.links.get(`${id}.${type}`) ?? []);
    expect(graph.linkedZibs(id, LinkType.TAGGED_WITH_THIS)).toEqual(
      naive.sources(id, [LinkType.TAG]).filter(naive.isPresent),
    );
    // This reverse type covers two forward types, and a source that points here through both must
    // appear once.
    expect(graph.linkedZibs(id, LinkType.BACK_VALUE_REFERENCE)).toEqual(
      naive.sources(id, [LinkType.VALUE_REFERENCE, LinkType.VALUE_TEXT_LINK]).filter(naive.isPresent),
    );
    expect(graph.forest.orderedChildren(id)).toEqual(naive.children(id));
    const cards = [...naive.zibOfCard].filter(([, owner]) => owner === id).map(([card]) => card);
    // `sort()` without a comparison orders as text, which matches number order only while card ids
    // have one digit.
    expect(graph.cards.ofZib(id)).toEqual(cards.sort());
    const isNamed = naive.sources(id, types).length > 0 || cards.length > 0;
    // Children that are not present count as well, because `hasChildren` looks at the raw chain.
    const hasChild = naive.all().some((other) => naive.parent.get(other) === id);
    expect(graph.canTurnZibIntoHole(id)).toBe(!naive.isPresent(id) && !isNamed && !hasChild);

    // A Zib that is below its own parent closes a ring, for example 1 under 2 under 1. One ring
    // anywhere skips the subtree comparison for all ids, so that comparison has to stay last in
    // the loop.
    const isRing = naive.all().some((other) => naive.isBelow(naive.parent.get(other) ?? 0, other));
    if (isRing) continue;
    const below: number[] = [];
    graph.preorder.forEachIn(graph.preorder.rangeOf(id), (node) => below.push(node));
    // The range must hold the Zib itself and everything under it, present or not. Sorting leaves
    // the order within the range unchecked.
    expect(below.sort((one, other) => one - other)).toEqual(naive.all().filter((other) => naive.isBelow(other, id)));
  }
}

/**
 * Moves `place` on even when the bytes run out, so after one failed read the later ones fail too.
 * Each answer is a copy and does not share memory with the stored parts.
 */
function readerOf(parts: Uint8Array<ArrayBuffer>[]): ByteReader {
  const bytes = Buffer.concat(parts);
  let place = 0;
  return {
    readExact: async (length) => {
      place += length;
      return place <= bytes.length ? new Uint8Array(bytes.subarray(place - length, place)) : undefined;
    },
  };
}

test("a stored graph that is cut off or spoilt counts as unreadable", async () => {
  const graph = new Graph();
  // So many Zibs make sure that one part is longer than 20,000 bytes, which the search for a part
  // to spoil relies on.
  graph.reserveZib(20_000);
  for (let id = 1; id <= 20_000; id++) graph.setZibStatus(id, NodeStatus.PRESENT);
  graph.setLinks(20_000, LinkType.PARENT, [1]);
  const parts = writeSnapshot(graph, 7);
  expect((await readSnapshot(readerOf(parts)))?.flushTime).toBe(7);
  expect(await readSnapshot(readerOf(parts.slice(0, -2)))).toBeUndefined();
  // Flips a single bit in place, so the reads that need intact parts have to come before it.
  parts.findLast((part) => part.length > 20_000)![100]! ^= 1;
  expect(await readSnapshot(readerOf(parts))).toBeUndefined();
});

test("numbers that nobody uses are handed out before new ones", () => {
  const graph = new Graph();
  graph.reserveZib(4);
  for (const id of [1, 2, 4]) graph.setZibStatus(id, NodeStatus.PRESENT);
  expect(graph.zibs.nextFree()).toBe(3);
  // The test passed in refuses 3, the only gap, so the answer is the first id after the last one
  // used.
  expect(graph.zibs.nextFree((id) => id === 3)).toBe(5);
  graph.setZibStatus(1, NodeStatus.HOLE);
  expect(graph.zibs.nextFree()).toBe(1);
  // Id 3 was reserved but never given a status and still counts as a hole, together with 1; 2 and
  // 4 are present.
  expect([graph.zibs.count(NodeStatus.PRESENT), graph.zibs.count(NodeStatus.HOLE)]).toEqual([2, 2]);
});

test("an absurd number from a damaged document is refused", () => {
  // The id would still fit into 32 unsigned bits, which reach 4,294,967,295, so the column type
  // alone would not stop it.
  expect(() => new Graph().reserveZib(4_000_000_000)).toThrow("Invalid number id 4000000000");
});
