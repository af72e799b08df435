/*
 * Checks deck contents and deck statuses on random graphs of 14 Zibs. The first test compares
 * `DeckScopes` with `naiveScope`, a plain recursive walk by the same rules; the second changes a
 * graph step by step and compares the statuses of a `KeptDecks` that is held as long as it is
 * current with those of a fresh one. Both get their graphs from `makeGraph`, which turns generated
 * records into links.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { EmbeddedSearchKind, PortalType, SearchPortalViewType, ZibType } from "#client/records/stored_codes.ts";
import { Graph } from "../core/graph.ts";
import { NodeStatus } from "../core/node_ids.ts";
import { plainKind, type ZibKind, ZibMark } from "../core/zib_kinds.ts";
import { LinkType, PortalEntry } from "../graph_codes.ts";
import { KeptSlot } from "../zib_document.ts";
import { DeckScopes } from "./deck_scope.ts";
import { KeptDecks } from "./kept_decks.ts";
import { PortalContext, portalItems } from "./portal_context.ts";

const deck = (status: string) => ({
  powerups: [BuiltInPowerupCode.Deck],
  slotValues: { [KeptSlot.DECK_STATUS]: status },
});
const portal = { type: ZibType.PORTAL, portalType: PortalType.PORTAL };
/**
 * `naiveScope` compares what `graph.kind` returns with these very objects, so a kind must be
 * passed on as it stands here, not as a copy.
 */
const kinds: Record<string, ZibKind> = {
  note: plainKind,
  hidden: { ...plainKind, marks: ZibMark.NOT_SHOWN_IN_EDITOR },
  activeDeck: { ...plainKind, ...deck("Active") },
  pausedDeck: { ...plainKind, ...deck("Paused") },
  portal: { ...plainKind, ...portal },
  pausedPortal: { ...plainKind, ...portal, ...deck("Paused") },
  table: { ...plainKind, ...portal, viewType: SearchPortalViewType.TABLE },
  references: { ...plainKind, ...portal, embeddedSearch: EmbeddedSearchKind.TEXT_REFERENCE },
  taggedWith: { ...plainKind, ...portal, embeddedSearch: EmbeddedSearchKind.TYPE_CHILD },
};

const ZIBS = 14;
const anyZib = fc.integer({ min: 1, max: ZIBS });
const listOf = fc.array(anyZib, { maxLength: 3 });
/**
 * Exactly 14 records, so that index + 1 is the id. About seven in nine are plain notes: three
 * quarters by weight, and one ninth of the remaining quarter.
 */
const zibs = fc.array(
  fc.record({
    /** Taken modulo the Zib's own id, so that nobody stands below itself. */
    parent: fc.integer({ min: 0, max: ZIBS }),
    kind: fc.oneof({ weight: 3, arbitrary: fc.constant("note") }, fc.constantFrom(...Object.keys(kinds))),
    tags: listOf,
    sources: listOf,
    items: listOf,
    expanded: listOf,
  }),
  { minLength: ZIBS, maxLength: ZIBS },
);
const moves = fc.array(fc.record({ zib: anyZib, parent: fc.integer({ min: 0, max: ZIBS }) }), { maxLength: 4 });

/**
 * Apart from the kind, the attributes are constant, so giving a Zib another kind later changes
 * none of the others.
 */
function setKind(graph: Graph, id: number, kind: ZibKind): void {
  graph.setZibAttributes(id, { kind, orderKey: undefined, createdMinutes: 0, updatedMinutes: 0 });
}

function makeGraph(fixture: typeof zibs extends fc.Arbitrary<infer Zibs> ? Zibs : never): Graph {
  const graph = new Graph();
  // All Zibs exist before the first link is set, since a tag, source or item may have a higher id
  // than its owner.
  for (let id = 1; id <= ZIBS; id++) {
    graph.reserveZib(id);
    graph.setZibStatus(id, NodeStatus.PRESENT);
  }
  for (const [index, zib] of fixture.entries()) {
    const id = index + 1;
    const kind = kinds[zib.kind]!;
    setKind(graph, id, kind);
    // For Zib 5 a drawn 12 becomes parent 2, and for Zib 1 any number becomes 0, which is no Zib.
    // Parents thus have lower ids, and no circle can form.
    graph.setLinks(id, LinkType.PARENT, [zib.parent % id]);
    graph.setLinks(id, LinkType.TAG, zib.tags);
    graph.setLinks(id, LinkType.SOURCE, zib.sources);
    if (kind.type !== ZibType.PORTAL) continue;
    graph.setLinks(id, LinkType.PORTAL_ITEM, zib.items, new Array(zib.items.length).fill(0));
    const expanded = new Array(zib.expanded.length).fill(PortalEntry.EXPANDED);
    graph.setLinks(id, LinkType.PORTAL_ENTRY, zib.expanded, expanded);
  }
  graph.preorder.ensure();
  return graph;
}

test("a deck holds its subtree, sources and tagged Zibs with theirs, and what portals in them show", () => {
  fc.assert(
    fc.property(zibs, moves, (fixture, moves) => {
      const graph = makeGraph(fixture);
      for (const { zib, parent } of moves) graph.setLinks(zib, LinkType.PARENT, [parent % zib]);

      // Made after the moves, because the constructor reads the positions of portals and decks
      // once.
      const scopes = new DeckScopes(graph);
      for (let deck = 1; deck <= ZIBS; deck++) {
        const scope = scopes.scopeOf(deck);
        // A list and not a set, so a Zib that is visited twice makes the comparison fail.
        const listed: number[] = [];
        scope.forEachZib((zib) => listed.push(zib));
        const expected = [...naiveScope(graph, deck)].sort((one, other) => one - other);
        expect(listed.sort((one, other) => one - other)).toEqual(expected);
        expect(Array.from({ length: ZIBS }, (_, index) => index + 1).filter((zib) => scope.has(zib))).toEqual(expected);
      }
    }),
    { numRuns: 500 },
  );
});

const change = fc.oneof(
  fc.record({ do: fc.constant("move" as const), zib: anyZib, parent: fc.integer({ min: 0, max: ZIBS }) }),
  fc.record({ do: fc.constant("kind" as const), zib: anyZib, kind: fc.constantFrom("note", "hidden", "activeDeck") }),
  fc.record({ do: fc.constant("come or go" as const), zib: anyZib }),
);

test("what is known of decks outlives the changes that concern none", () => {
  let outlived = 0;
  fc.assert(
    fc.property(zibs, fc.array(change, { minLength: 1, maxLength: 6 }), (fixture, changes) => {
      const graph = makeGraph(fixture);
      // Copied, and cut to ids 0 to 14, because the array has room for further Zibs.
      const statusesOf = (decks: KeptDecks) => Array.from(decks.statuses.ofZib.subarray(0, ZIBS + 1));
      let decks = new KeptDecks(graph);
      statusesOf(decks);
      for (const step of changes) {
        if (step.do === "move") graph.setLinks(step.zib, LinkType.PARENT, [step.parent % step.zib]);
        else if (step.do === "kind") setKind(graph, step.zib, kinds[step.kind]!);
        else graph.setZibStatus(step.zib, graph.zibs.isPresent(step.zib) ? NodeStatus.MISSING : NodeStatus.PRESENT);
        // Replaced only when out of date; otherwise the old one faces the next change too.
        if (decks.isCurrent()) outlived++;
        else decks = new KeptDecks(graph);
        expect(statusesOf(decks)).toEqual(statusesOf(new KeptDecks(graph)));
      }
    }),
    { numRuns: 1000 },
  );
  // Were `isCurrent` false each time, fresh statuses would be compared with fresh ones and prove
  // nothing.
  expect(outlived).toBeGreaterThan(100);
});

/** The same said plainly, one Zib at a time. */
function naiveScope(graph: Graph, deck: number): Set<number> {
  const scope = new Set<number>();
  // Kept apart from `scope`, since a Zib that a portal merely showed can later be opened with its
  // subtree.
  const opened = new Set<number>();
  const shownPortals = new Set<number>();

  const isClosed = (zib: number) => {
    const kind = graph.kind(zib);
    return zib !== deck && [kinds.pausedDeck, kinds.pausedPortal, kinds.references].includes(kind);
  };
  const open = (zib: number) => {
    // A closed Zib counts itself; the walk just doesn't go on from it.
    scope.add(zib);
    if (opened.has(zib) || isClosed(zib)) return;
    opened.add(zib);
    graph.forest.unorderedChildren(zib).forEach(open);
    showPortal(zib);
  };
  const showPortal = (zib: number) => {
    if (graph.kind(zib).type !== ZibType.PORTAL || isClosed(zib) || shownPortals.has(zib)) return;
    shownPortals.add(zib);
    // Table rows are opened with everything below them, whereas a Zib in view of another portal
    // comes without its children.
    if (graph.kind(zib) === kinds.table) portalItems(graph, zib).forEach(open);
    else
      for (const shown of new PortalContext(graph, zib).inView()) {
        scope.add(shown);
        showPortal(shown);
      }
  };

  const sources = (zib: number) => graph.linkedZibs(zib, LinkType.SOURCE);
  // Being tagged with a root brings in a Zib's subtree, but not its sources.
  for (const root of [deck, ...sources(deck)]) {
    open(root);
    graph.linkedZibs(root, LinkType.TAGGED_WITH_THIS).forEach(open);
    sources(root).forEach(open);
  }
  return scope;
}
