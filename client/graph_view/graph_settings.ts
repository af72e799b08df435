import { GraphEdgeType, GraphNodeBit } from "#client/storage/tinygraph/queries/graph_view.ts";

/** What a vertex is shown as. Each kind has a row in the legend. */
export const GraphNodeKind = {
  DOCUMENT: 0,
  CONCEPT: 1,
  TAG: 2,
  TOP_LEVEL: 3,
  HEADER: 4,
  FLASHCARD: 5,
  NORMAL: 6,
} as const;

export type GraphNodeKind = (typeof GraphNodeKind)[keyof typeof GraphNodeKind];

/** What the legend lets people choose. */
export interface GraphSettings {
  INCLUDE_DOCUMENTS: boolean;
  INCLUDE_CONCEPTS: boolean;
  INCLUDE_TAG_EDGES: boolean;
  INCLUDE_TOP_LEVEL_ZIB: boolean;
  INCLUDE_HEADERS: boolean;
  INCLUDE_FLASHCARDS: boolean;
  INCLUDE_ALL: boolean;
  /** Without empty notes and the pages of days. */
  TIDY_GRAPH: boolean;
  /** The types of links that are drawn and pull. */
  links: { references: boolean; tags: boolean; parents: boolean };
  /** How far linked notes stand from each other, as a share of the usual distance. */
  distance: number;
  /** How hard links pull. */
  pull: number;
}

export const defaultGraphSettings: GraphSettings = {
  INCLUDE_DOCUMENTS: true,
  INCLUDE_CONCEPTS: true,
  INCLUDE_TAG_EDGES: true,
  INCLUDE_TOP_LEVEL_ZIB: false,
  INCLUDE_HEADERS: false,
  INCLUDE_FLASHCARDS: false,
  INCLUDE_ALL: false,
  TIDY_GRAPH: true,
  links: { references: true, tags: true, parents: true },
  distance: 1,
  pull: 1,
};

export const linkOfEdgeType: Record<number, keyof GraphSettings["links"]> = {
  [GraphEdgeType.REFERENCE]: "references",
  [GraphEdgeType.SOURCE]: "references",
  [GraphEdgeType.TAG]: "tags",
  [GraphEdgeType.PARENT]: "parents",
};

/** In this order: a tag that is a document is shown as a document. */
const kindTests: [GraphNodeKind, number, keyof GraphSettings][] = [
  [GraphNodeKind.DOCUMENT, GraphNodeBit.DOCUMENT, "INCLUDE_DOCUMENTS"],
  [GraphNodeKind.CONCEPT, GraphNodeBit.CONCEPT, "INCLUDE_CONCEPTS"],
  [GraphNodeKind.TAG, GraphNodeBit.TAG, "INCLUDE_TAG_EDGES"],
  [GraphNodeKind.TOP_LEVEL, GraphNodeBit.TOP_LEVEL, "INCLUDE_TOP_LEVEL_ZIB"],
  [GraphNodeKind.HEADER, GraphNodeBit.HEADER, "INCLUDE_HEADERS"],
  [GraphNodeKind.FLASHCARD, GraphNodeBit.FLASHCARD, "INCLUDE_FLASHCARDS"],
];

const NEVER = GraphNodeBit.NEVER_SHOWN | GraphNodeBit.PORTAL | GraphNodeBit.POWERUP;
const UNTIDY = GraphNodeBit.EMPTY | GraphNodeBit.DAILY_DOCUMENT;

/**
 * As what a note with these bits is shown, if at all. `isForced`: the graph was opened from it, or somebody asked for it;
 * the legend doesn't leave it out then.
 */
export function classifyGraphNode(settings: GraphSettings, bits: number, isForced: boolean): GraphNodeKind | undefined {
  if (bits & NEVER) return undefined;
  if (!isForced && (bits & GraphNodeBit.HIDDEN_IN_EDITOR || (settings.TIDY_GRAPH && bits & UNTIDY))) return undefined;
  const test = kindTests.find(([, bit, setting]) => bits & bit && (isForced || settings[setting]));
  if (test) return test[0];
  return isForced || settings.INCLUDE_ALL ? GraphNodeKind.NORMAL : undefined;
}
