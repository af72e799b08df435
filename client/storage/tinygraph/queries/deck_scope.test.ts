import fc from "fast-check";
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { EmbeddedSearchKind, PortalType, SearchPortalViewType, ZibType } from "#client/records/stored_codes.ts";
import { Graph } from "../core/graph.ts";
import { NodeStatus } from "../core/node_ids.ts";
import { plainKind, type ZibKind } from "../core/zib_kinds.ts";
import { LinkType, PortalEntry } from "../graph_codes.ts";
import { KeptSlot } from "../zib_document.ts";
import { DeckScopes } from "./deck_scope.ts";
import { PortalContext, portalItems } from "./portal_context.ts";

const deck = (status: string) => ({
  powerups: [BuiltInPowerupCode.Deck],
  slotValues: { [KeptSlot.DECK_STATUS]: status },
});
const portal = { type: ZibType.PORTAL, portalType: PortalType.PORTAL };
const kinds: Record<string, ZibKind> = {
  note: plainKind,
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

test("a deck holds its subtree, sources and tagged Zibs with theirs, and what portals in them show", () => {
  fc.assert(
    fc.property(zibs, moves, (fixture, moves) => {
      const graph = new Graph();
      for (let id = 1; id <= ZIBS; id++) {
        graph.reserveZib(id);
        graph.setZibStatus(id, NodeStatus.PRESENT);
      }
      for (const [index, zib] of fixture.entries()) {
        const id = index + 1;
        const kind = kinds[zib.kind]!;
        graph.setZibAttributes(id, { kind, orderKey: undefined, createdMinutes: 0, updatedMinutes: 0 });
        graph.setLinks(id, LinkType.PARENT, [zib.parent % id]);
        graph.setLinks(id, LinkType.TAG, zib.tags);
        graph.setLinks(id, LinkType.SOURCE, zib.sources);
        if (kind.type !== ZibType.PORTAL) continue;
        graph.setLinks(id, LinkType.PORTAL_ITEM, zib.items, new Array(zib.items.length).fill(0));
        const expanded = new Array(zib.expanded.length).fill(PortalEntry.EXPANDED);
        graph.setLinks(id, LinkType.PORTAL_ENTRY, zib.expanded, expanded);
      }
      graph.preorder.ensure();
      for (const { zib, parent } of moves) graph.setLinks(zib, LinkType.PARENT, [parent % zib]);

      const scopes = new DeckScopes(graph);
      for (let deck = 1; deck <= ZIBS; deck++) {
        const scope = scopes.scopeOf(deck);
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

/** The same said plainly, one Zib at a time. */
function naiveScope(graph: Graph, deck: number): Set<number> {
  const scope = new Set<number>();
  const opened = new Set<number>();
  const shownPortals = new Set<number>();

  const isClosed = (zib: number) => {
    const kind = graph.kind(zib);
    return zib !== deck && [kinds.pausedDeck, kinds.pausedPortal, kinds.references].includes(kind);
  };
  const open = (zib: number) => {
    scope.add(zib);
    if (opened.has(zib) || isClosed(zib)) return;
    opened.add(zib);
    graph.forest.unorderedChildren(zib).forEach(open);
    showPortal(zib);
  };
  const showPortal = (zib: number) => {
    if (graph.kind(zib).type !== ZibType.PORTAL || isClosed(zib) || shownPortals.has(zib)) return;
    shownPortals.add(zib);
    if (graph.kind(zib) === kinds.table) portalItems(graph, zib).forEach(open);
    else
      for (const shown of new PortalContext(graph, zib).inView()) {
        scope.add(shown);
        showPortal(shown);
      }
  };

  const sources = (zib: number) => graph.linkedZibs(zib, LinkType.SOURCE);
  for (const root of [deck, ...sources(deck)]) {
    open(root);
    graph.linkedZibs(root, LinkType.TAGGED_WITH_THIS).forEach(open);
    sources(root).forEach(open);
  }
  return scope;
}
