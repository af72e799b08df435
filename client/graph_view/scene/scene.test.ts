/*
 * Checks three steps on the way from stored notes to a drawn graph: which links are left once
 * notes are hidden, where a scene puts the notes, and which names find room. The first test reads
 * the result of `chooseShownGraph` as short sentences, the second measures distances in a
 * `GraphScene` built from made-up documents, and the third fills a small `LabelPlaces` step by
 * step, so the order of its calls matters.
 */
import { expect, test } from "vitest";
import { GraphEdgeType, GraphNodeBit } from "#client/storage/tinygraph/queries/graph_view.ts";
import { defaultGraphSettings } from "../graph_settings.ts";
import { GraphScene } from "./graph_scene.ts";
import { LabelPlaces } from "./label_places.ts";
import { chooseShownGraph, type ForcedNodes } from "./shown_graph.ts";

const { DOCUMENT, CONCEPT, TAG } = GraphNodeBit;
const { REFERENCE, TAG: TAGGED, PARENT } = GraphEdgeType;
/**
 * No note in the data has the id 0, so this forces nothing to be shown.
 */
const nobody: ForcedNodes = { center: 0, expanded: new Set(), added: new Set() };

/** Two documents, 1 and 5, and a tag, 8. Only 3 and 6 are concepts; 4 is a line in 3, and 7 one in 6. */
const notes = {
  nodes: Uint32Array.from([1, DOCUMENT, 2, 0, 3, CONCEPT, 4, 0, 5, DOCUMENT, 6, CONCEPT, 7, 0, 8, TAG]),
  edges: Uint32Array.from(
    [
      [2, 1, PARENT],
      [3, 2, PARENT],
      [4, 3, PARENT],
      [4, 7, REFERENCE],
      [3, 6, REFERENCE],
      [4, 3, REFERENCE],
      [4, 8, TAGGED],
      [6, 5, PARENT],
      [6, 8, TAGGED],
      [7, 6, PARENT],
    ].flat(),
  ),
};

function linksOf(changes: Partial<typeof defaultGraphSettings>, forced: Partial<ForcedNodes> = {}): string[] {
  const { ids, edges } = chooseShownGraph(notes, { ...defaultGraphSettings, ...changes }, { ...nobody, ...forced });
  const names = { [REFERENCE]: "refers to", [TAGGED]: "is tagged", [PARENT]: "stands in" } as Record<number, string>;
  const links: string[] = [];
  // Edges come in threes of start, end and type, and start and end are places in `ids`, not note
  // ids.
  for (let at = 0; at < edges.length; at += 3)
    links.push(`${ids[edges[at]!]} ${names[edges[at + 2]!]} ${ids[edges[at + 1]!]}`);
  return links.sort();
}

test("what hidden lines refer to counts for the notes that they stand in, once, and their tags for nobody", () => {
  expect(linksOf({})).toEqual(["3 refers to 6", "3 stands in 1", "6 is tagged 8", "6 stands in 5"]);
  expect(linksOf({ links: { references: true, tags: false, parents: false } })).toEqual(["3 refers to 6"]);
  // Now 3 and 4 count for document 1, and 6 and 7 for 5.
  expect(linksOf({ INCLUDE_CONCEPTS: false })).toEqual(["1 refers to 5"]);
  const aroundThree = ["2 stands in 1", "3 refers to 6", "3 stands in 2", "4 is tagged 8", "4 refers to 3"];
  // Expanding 3 brings its neighbours 2 and 4, so 3 stands in 2 instead of 1, and 4 has its own
  // links again.
  expect(linksOf({}, { expanded: new Set([3]) })).toEqual(expect.arrayContaining(aroundThree));
});

test("the note that one came from stands in the middle, with what it is linked with nearer than the rest", () => {
  // A hundred documents of 20 concepts; the first concept of the 50th refers to one of each tenth document.
  const documents = Array.from({ length: 100 }, (_, index) => 1 + 21 * index);
  const nodes = documents.flatMap((id) => [
    ...[id, DOCUMENT],
    ...Array.from({ length: 20 }, (_, line) => [id + line + 1, CONCEPT]).flat(),
  ]);
  const center = documents[50]! + 1;
  const linked = documents.filter((_, index) => index % 10 === 0).map((id) => id + 7);
  const edges = [
    ...documents.flatMap((id) => Array.from({ length: 20 }, (_, line) => [id + line + 1, id, PARENT]).flat()),
    ...linked.flatMap((id) => [center, id, REFERENCE]),
  ];
  const data = { nodes: Uint32Array.from(nodes), edges: Uint32Array.from(edges) };
  const scene = new GraphScene(data, defaultGraphSettings, { ...nobody, center });
  scene.moveOn(50);
  const { positionsXY, graph } = scene;
  const distances = Array.from(graph.ids, (_, vertex) =>
    Math.hypot(positionsXY[2 * vertex]!, positionsXY[2 * vertex + 1]!),
  );
  const distanceOf = (id: number) => distances[graph.ids.indexOf(id)]!;
  expect(distanceOf(center)).toBe(0);
  // The middle one of 2100 sorted distances, at place 1050.
  const usual = distances.toSorted((one, other) => one - other)[distances.length / 2]!;
  expect(Math.max(...linked.map(distanceOf))).toBeLessThan(usual / 2);
});

test("no name lies on another one or outside", () => {
  const places = new LabelPlaces(200, 100);
  expect(places.take(10, 10, 80, 14)).toBe(true);
  expect(places.take(60, 20, 80, 14)).toBe(false);
  expect(places.take(10, 40, 80, 14)).toBe(true);
  expect(places.take(150, 40, 80, 14)).toBe(false);
  expect(places.take(-5, 60, 20, 14)).toBe(false);
  // A covered area may reach outside. This one spans -5 to 15 across, so a name from 8 to 38 meets
  // it and one from 30 to 60 doesn't.
  places.cover(-5, 80, 20, 50);
  expect([places.take(8, 84, 30, 6), places.take(30, 84, 30, 6)]).toEqual([false, true]);
});
