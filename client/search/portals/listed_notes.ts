import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ZibMark } from "#client/storage/tinygraph/core/zib_kinds.ts";
import { hasMark, isPortal, isTemplate } from "#client/storage/tinygraph/queries/kind_tests.ts";
import { isPowerupProperty, slotOfPropertyChild } from "#client/storage/tinygraph/queries/tree.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";

/**
 * No portals, and nothing of templates but what stands in the portal itself, such as the rows of a table there. What a note lists about
 * itself leaves out the cells of tables too.
 */
export function mayBeListed({ graph }: TinyGraph, zib: number, portal: ZibObject): boolean {
  const isEmbedded = !!portal[ZibFieldKeys.EMBEDDED_SEARCH_ID];
  if (!graph.zibs.isPresent(zib) || isPortal(graph.kind(zib))) return false;
  if (isEmbedded && slotOfPropertyChild(graph, zib) !== 0) return false;
  const path = graph.forest.path(zib);
  return path.includes(portal[X_NUMBER_ID] ?? 0) || !path.some((each) => isTemplate(graph.kind(each)));
}

/** The note itself or, for one that no outline shows, the nearest above it that can be seen. */
export function shownFor({ graph }: TinyGraph, zib: number): number {
  const isHidden = (each: number) =>
    hasMark(graph.kind(each), ZibMark.NOT_SHOWN_IN_EDITOR) || isPowerupProperty(graph, each);
  return graph.forest.path(zib).findLast((each) => !isHidden(each)) ?? zib;
}
