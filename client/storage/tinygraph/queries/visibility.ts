import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalType } from "#client/records/stored_codes.ts";
import type { Graph } from "../core/graph.ts";
import { LinkType } from "../graph_codes.ts";
import { isDocument, isPortal, isUsedAsTag, showsSearchResults } from "./kind_tests.ts";
import { PortalContext } from "./portal_context.ts";
import { nearestAncestor } from "./tree.ts";

/** What is opened to show a Zib, and the portal in it through which the Zib is reached. */
export interface DocumentAndPortal {
  document: number;
  portal: number;
}

/** With so many children a Zib is opened itself rather than the document around it. */
const CHILDREN_OF_OWN_PAGE = 10;

/** The ancestors and portals in whose outline the Zib is shown: ancestors from the top, then portals. */
export function contextsShowing(graph: Graph, zib: number): number[] {
  const path = graph.forest.path(zib);
  const portals = path.flatMap((ancestor) => graph.linkedZibs(ancestor, LinkType.PORTALS_WITH_THIS));
  return [...new Set([...path, ...portals])].filter(
    (context) => graph.zibs.isPresent(context) && new PortalContext(graph, context).shows(zib),
  );
}

/** The documents that a Zib lies in. A portal stands for the document around it, search results for none. */
export function documentsIn(graph: Graph, zib: number, excludeAncestors: boolean): number[] {
  const ancestors = new Set(graph.forest.path(zib).slice(0, -1));
  const documents = contextsShowing(graph, zib).flatMap((context) => {
    const kind = graph.kind(context);
    if (isDocument(kind)) return [context];
    if (!isPortal(kind) || showsSearchResults(kind)) return [];
    const document = nearestAncestor(graph, context, (ancestor) => isDocument(graph.kind(ancestor)));
    if (document !== 0) return [document];
    const top = graph.forest.path(context)[0]!;
    return top === context ? [] : [top];
  });
  return [...new Set(documents)].filter((document) => !excludeAncestors || !ancestors.has(document));
}

export function zoomInformation(graph: Graph, zib: number): DocumentAndPortal {
  const itself = { document: zib, portal: zib };
  if (graph.forest.unorderedChildren(zib).length >= CHILDREN_OF_OWN_PAGE || isOpenedDirectly(graph, zib)) return itself;
  const page = nearestAncestor(
    graph,
    zib,
    (ancestor) => isOpenedDirectly(graph, ancestor) && new PortalContext(graph, ancestor).shows(zib),
  );
  if (page !== 0) return { document: page, portal: page };
  const shownThrough = documentsAndPortals(graph, zib, new Set()).at(-1);
  if (shownThrough) return shownThrough;
  const top = graph.forest
    .path(zib)
    .find((ancestor) => ancestor !== zib && new PortalContext(graph, ancestor).shows(zib));
  return top === undefined ? itself : { document: top, portal: top };
}

function isOpenedDirectly(graph: Graph, zib: number): boolean {
  const kind = graph.kind(zib);
  if (isDocument(kind) || isUsedAsTag(kind)) return true;
  const parent = graph.forest.parent[zib]!;
  if (parent === 0) return false;
  const parentKind = graph.kind(parent);
  if (parentKind.representsPowerup === BuiltInPowerupCode.UsedAsTag) return true;
  return isUsedAsTag(parentKind) && graph.links.linked(zib, LinkType.TAG).includes(parent);
}

function documentsAndPortals(graph: Graph, zib: number, visited: Set<number>): DocumentAndPortal[] {
  if (visited.has(zib)) return [];
  return contextsShowing(graph, zib).flatMap((context) => {
    const kind = graph.kind(context);
    if (isDocument(kind)) return [{ document: context, portal: context }];
    if (!isPortal(kind) || showsSearchResults(kind) || kind.portalType === PortalType.EMBEDDED_QUEUE) return [];
    visited.add(zib);
    return documentsAndPortals(graph, context, visited).map(({ document }) => ({ document, portal: context }));
  });
}
