/*
 * Builds one small graph from named notes and compares the whole path that `pathToDeck` gives,
 * step by step and in order, with the one written down for each case.
 */
import { expect, test } from "vitest";
import { LinkType } from "../graph_codes.ts";
import { makeGraph } from "../test_graph.ts";
import { pathToDeck } from "./deck_path.ts";

test("a card leads to its deck by the shortest way, through what it stands in before its tags", async () => {
  const zibs = {
    topic: {},
    deck: {},
    other: {},
    chapter: { parent: "topic" },
    "below and tagged": { parent: "topic", tags: ["topic"] },
    "deep but tagged": { parent: "chapter", tags: ["other"] },
    below: { parent: "deck" },
    deeper: { parent: "below" },
    elsewhere: { parent: "other" },
  };
  const { graph, numberOf } = await makeGraph(zibs);
  // With topic as a source of deck, a way that reaches topic ends there with two steps: topic,
  // then deck.
  graph.graph.setLinks(numberOf("deck"), LinkType.SOURCE, [numberOf("topic")]);
  const nameOf = (zib: number) => Object.keys(zibs).find((name) => numberOf(name) === zib);
  // "below and tagged" has topic both as parent and as tag; parents are queued first, so its step
  // is zib. "elsewhere" climbs to other and gets no further, which gives the empty path.
  const cases: [string, string | undefined, string[]][] = [
    ["deeper", "deck", ["zib deeper", "zib below", "deck deck"]],
    ["deck", "deck", ["deck deck"]],
    ["below and tagged", "deck", ["zib below and tagged", "topic topic", "deck deck"]],
    ["deep but tagged", "other", ["has_tag deep but tagged", "deck other"]],
    ["elsewhere", "deck", []],
    // A tag at the top is nearer than the top of the tree.
    ["deep but tagged", undefined, ["has_tag deep but tagged", "zib other"]],
  ];
  for (const [zib, deck, expected] of cases) {
    const path = pathToDeck(graph.graph, numberOf(zib), deck === undefined ? undefined : numberOf(deck));
    const steps = path.map((item) => `${item.type} ${nameOf(item.zib)}`);
    expect(steps, `${zib} to ${deck}`).toEqual(expected);
  }
});
