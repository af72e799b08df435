/*
 * Checks `classifyGraphNode` against a table of notes. Each row is classified twice with the same
 * settings, first as the legend decides and then as forced, so a row shows at once what the legend
 * leaves out and what asking for the note brings back.
 */
import { expect, test } from "vitest";
import { GraphNodeBit } from "#client/storage/tinygraph/queries/graph_view.ts";
import { classifyGraphNode, defaultGraphSettings, GraphNodeKind, type GraphSettings } from "./graph_settings.ts";

const { DOCUMENT, CONCEPT, TAG, HEADER, FLASHCARD, EMPTY, DAILY_DOCUMENT, HIDDEN_IN_EDITOR, PORTAL } = GraphNodeBit;

// Columns: name, bits, changes to the defaults, kind by the legend, kind when forced. In the third
// row the legend skips documents and finds CONCEPT, while forcing ignores that setting and stops
// at DOCUMENT, which is 0.
test.each<[string, number, Partial<GraphSettings>, GraphNodeKind | undefined, GraphNodeKind | undefined]>([
  ["a document", DOCUMENT, {}, GraphNodeKind.DOCUMENT, GraphNodeKind.DOCUMENT],
  ["a concept that is a document, too", DOCUMENT | CONCEPT, {}, GraphNodeKind.DOCUMENT, GraphNodeKind.DOCUMENT],
  ["the same without documents", DOCUMENT | CONCEPT, { INCLUDE_DOCUMENTS: false }, GraphNodeKind.CONCEPT, 0],
  ["a tag", TAG | FLASHCARD, {}, GraphNodeKind.TAG, GraphNodeKind.TAG],
  ["a heading", HEADER, {}, undefined, GraphNodeKind.HEADER],
  ["a line", 0, {}, undefined, GraphNodeKind.NORMAL],
  ["a line, with all others", 0, { INCLUDE_ALL: true }, GraphNodeKind.NORMAL, GraphNodeKind.NORMAL],
  ["the page of a day", DOCUMENT | DAILY_DOCUMENT, {}, undefined, GraphNodeKind.DOCUMENT],
  ["an empty concept", CONCEPT | EMPTY, { TIDY_GRAPH: false }, GraphNodeKind.CONCEPT, GraphNodeKind.CONCEPT],
  ["a hidden note", DOCUMENT | HIDDEN_IN_EDITOR, {}, undefined, GraphNodeKind.DOCUMENT],
  ["a portal", DOCUMENT | PORTAL, {}, undefined, undefined],
])("%s is shown as what the legend says, and in any case where it is asked for", (_, bits, changes, kind, forced) => {
  const settings = { ...defaultGraphSettings, ...changes };
  // `toBe` keeps kind 0, a document, apart from `undefined`, a note that isn't shown.
  expect(classifyGraphNode(settings, bits, false)).toBe(kind);
  expect(classifyGraphNode(settings, bits, true)).toBe(forced);
});
