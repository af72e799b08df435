import type { Graph } from "../core/graph.ts";
import type { KindTest } from "../core/zib_kinds.ts";
import { LinkType } from "../graph_codes.ts";
import { isEmbeddedSearch, isPowerup, isSearchPortal, isSlot, isTemplate, isUsedAsTag } from "./kind_tests.ts";
import { descendantsInOrder, slotOfPropertyChild } from "./tree.ts";

/** What something is tagged with, and what was made to be a tag. */
export function tagsOfUser(graph: Graph): number[] {
  const [meantAsTag, powerups] = [graph.kinds.select(isUsedAsTag), graph.kinds.select(isPowerup)];
  const tags: number[] = [];
  for (let zib = 1; zib <= graph.zibs.last; zib++) {
    const kind = graph.kindOf[zib]!;
    if (!graph.zibs.isPresent(zib) || powerups[kind] === 1) continue;
    if (meantAsTag[kind] === 1 || graph.linkedZibs(zib, LinkType.TAGGED_WITH_THIS).length > 0) tags.push(zib);
  }
  return tags;
}

export function templatesOfTag(graph: Graph, tag: number): number[] {
  const templates = graph.kinds.select(isTemplate);
  return graph.forest.orderedChildrenThat(tag, (child) => templates[graph.kindOf[child]!] === 1);
}

/**
 * The properties that a tag declares: slots below it and below its templates, with the slots below those unless told not. Each new row
 * and cell asks for them, and the other rows stand beside them.
 */
export function slotsOfTag(graph: Graph, tag: number, onlyFirstLevel: boolean): number[] {
  const declares = graph.kinds.select(isSlotOrTemplate);
  const goesBelow = (zib: number): boolean => {
    const kind = graph.kind(zib);
    if (isTemplate(kind)) return true;
    if (isEmbeddedSearch(kind)) return false;
    // The children of a slot are its options; only its own slots matter, and only beyond the first level.
    return isSlot(kind) ? !onlyFirstLevel : isInsideTemplate(graph, zib, tag);
  };
  return graph.forest
    .orderedChildrenThat(tag, (child) => declares[graph.kindOf[child]!] === 1)
    .flatMap((child) => [child, ...descendantsInOrder(graph, child, goesBelow)])
    .filter((zib) => isSlot(graph.kind(zib)));
}

const isSlotOrTemplate: KindTest = (kind) => isSlot(kind) || isTemplate(kind);

/** Which Zib below the instance was made from which template item, and the values of properties among them. */
export function templateInstances(
  graph: Graph,
  instance: number,
): { template_instance_map: [number, number][]; present_slot_instances: number[] } {
  const template_instance_map: [number, number][] = [];
  const present_slot_instances: number[] = [];
  for (const zib of descendantsInOrder(graph, instance)) {
    const slot = slotOfPropertyChild(graph, zib);
    const source = graph.links.linked(zib, LinkType.TEMPLATE_SOURCE)[0] ?? slot;
    if (slot !== 0) present_slot_instances.push(zib);
    if (source !== 0) template_instance_map.push([source, zib]);
  }
  return { template_instance_map, present_slot_instances };
}

/** The search portals that list the Zib and are about one of the Zibs that it is linked to by the types. */
export function searchPortalsListing(graph: Graph, zib: number, types: readonly number[]): number[] {
  const about = new Set(types.flatMap((type) => graph.links.linked(zib, type)));
  return graph.linkedZibs(zib, LinkType.PORTALS_WITH_THIS).filter((portal) => {
    if (!isSearchPortal(graph.kind(portal))) return false;
    const named = [LinkType.TAG, LinkType.KEY_REFERENCE, LinkType.SLOT_REFERENCE].flatMap((type) =>
      graph.links.linked(portal, type),
    );
    return [graph.forest.parent[portal]!, ...named].some((subject) => about.has(subject));
  });
}

function isInsideTemplate(graph: Graph, zib: number, tag: number): boolean {
  const path = graph.forest.path(zib);
  return path.slice(path.indexOf(tag) + 1).some((ancestor) => isTemplate(graph.kind(ancestor)));
}
