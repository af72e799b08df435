/*
 * Checks the pure functions behind the graph of a run: which cached prompts to delete, the badges,
 * the layout and the search for pictures.
 */
import { expect, test } from "vitest";
import {
  badgeOfNode,
  cachedPromptsOf,
  imageUrlsIn,
  layoutSteps,
  type PromptPipelineNode,
  pipelineNodes,
  scrollOffsetOfStep,
} from "./pipeline_graph.ts";

/**
 * Goes through the real schema, so fields that a test leaves out get the same fallbacks as in a
 * real answer.
 */
const node = (fields: object): PromptPipelineNode =>
  pipelineNodes.parse([{ id: "a", kind: "textPrompt", ...fields }])[0];

test("each kept answer is deleted once, and only what a prompt was really asked", () => {
  // The requests of the first node give p once and q once. A list, a text that is no JSON, a node
  // of kind input and one without a promptName give nothing, and early counts only when asked for.
  const nodes = [
    node({
      promptName: "p",
      requests: [{ input: '{"a":1}' }, { input: '{"a":1}' }, { input: '{"a":1}', promptName: "q" }],
    }),
    node({ promptName: "p", input: "[1]" }),
    node({ promptName: "p", input: "no JSON" }),
    node({ promptName: "early", input: "{}", computedBeforePage: true }),
    node({ kind: "input", promptName: "p", input: "{}" }),
    node({ input: "{}" }),
  ];
  const names = (all: boolean) => cachedPromptsOf(nodes, all).map(({ promptName }) => promptName);
  expect(names(false)).toEqual(["p", "q"]);
  expect(names(true)).toEqual(["p", "q", "early"]);
});

test.each([
  [{ kind: "readDatabase", target: "notes" }, "Read Database · notes"],
  [{ kind: "input", sentFromClient: true }, "Sent from Client"],
  [{ kind: "input" }, undefined],
  [{ kind: "output" }, "Not sent to client in prod"],
  [{ kind: "textPrompt", target: "x" }, undefined],
])("the badge of %o", (fields, expected) => expect(badgeOfNode(node(fields))?.text).toBe(expected));

test("steps stand to the right of what they rest on, also when they rest on each other", () => {
  const step = (id: string, ...dependsOn: string[]) => ({ id, dependsOn });
  const cells = layoutSteps([
    step("c", "a", "b"),
    step("a"),
    step("b", "a"),
    step("d", "gone"),
    step("e", "f"),
    step("f", "e"),
  ]);
  // Divided by the distances of 19 and 5 cells, the positions read as column and row. In the loop,
  // e provisionally counts as 0, so f gets 1 and e ends at 2.
  expect([...cells].map(([id, { x, y }]) => `${id} ${x / 19} ${y / 5}`)).toEqual([
    "c 2 0",
    "a 0 0",
    "b 1 0",
    "d 0 1",
    "e 2 1",
    "f 1 1",
  ]);
  // Cell 50 starts at 1000 px and the step is 300 px wide. A view of 1000 leaves 350 on each side,
  // hence 650; one of 200 is too narrow, so the margin of 24 gives 976.
  expect([scrollOffsetOfStep(50, 15, 1000), scrollOffsetOfStep(50, 15, 200)]).toEqual([650, 976]);
});

test("pictures are found wherever they stand in the input", () => {
  const input = {
    pages: [{ image: "data:image/png;base64,AA" }, "https://a.example/b.jpg?c"],
    text: "see https://x.png",
  };
  // The address inside the sentence is left out, because a string has to be an address as a whole.
  expect(imageUrlsIn(JSON.stringify(input))).toEqual(["data:image/png;base64,AA", "https://a.example/b.jpg?c"]);
  expect(imageUrlsIn(JSON.stringify(input.pages))).toHaveLength(2);
  expect(imageUrlsIn("nonsense")).toEqual([]);
});
