/*
 * Creates demonstration cards below a fresh document and asks the resulting Zibs how they would be
 * practised. The answers come from the model's own getters, so the tests check the combined effect
 * of the steps in `createDemoCard`. The last test needs no Zibs and looks at the picture data
 * directly.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { createDemoCard, type DemoCardSpec } from "./demo_card.ts";
import { foodChainDrawing, leafOcclusionImage } from "./demo_pictures.ts";

beforeAll(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

/**
 * Each call opens an outline of its own, so every card is the first child of an otherwise empty
 * document.
 */
const make = async (spec: DemoCardSpec) => createDemoCard((await openOutline("document"))("document"), spec, 0);

// A back or answers below give "forward", read back as "front"; a line with neither gets "none". A
// direction in the spec wins over both.
test.each<[string, DemoCardSpec, string]>([
  ["with a back", { front: "a", back: "b" }, "front"],
  ["with answers below", { front: "a", kind: "list" }, "front"],
  ["with neither", { front: "a", kind: "concept" }, "not_front_back"],
  ["that says its direction", { front: "a", back: "b", direction: "both" }, "both"],
])("a line %s is practised that way", async (_, spec, direction) => {
  expect((await make(spec)).getFlashcardDirection()).toBe(direction);
});

test("the lines below a list are its answers, but not its details", async () => {
  // `detail` and `cardItem: false` each make `createDemoCard` skip the steps that turn a line into
  // an answer.
  const list = await make({
    front: "a",
    kind: "list",
    children: [{ front: "one" }, { front: "detail", detail: true }, { front: "aside", cardItem: false }],
  });
  const lines = list
    .childrenZibLazy()
    .map((line) => [line.getKeyAsString(), line.getIsCardItem(), line.getIsListItem()]);
  expect(lines).toEqual([
    ["one", true, true],
    ["detail", false, false],
    ["aside", false, false],
  ]);
});

test("a question to choose from has its right answer where the description says", async () => {
  const children = [{ front: "no" }, { front: "yes", correct: true }, { front: "never" }];
  const question = await make({ front: "a", kind: "choice", children });
  const isRight = question.childrenZibLazy().map((line) => line.getIsCorrectMultipleChoiceAnswerCardItem());
  expect(isRight).toEqual([false, true, false]);
});

test("covers of the pictures are cards of their own, each with an id of its own", () => {
  const coversOf = (mode: "single" | "labels") => leafOcclusionImage(mode).drawingData?.items ?? [];
  expect(coversOf("single").map((item) => item.occlusionCard)).toEqual([{ cId: "lamina" }]);
  expect(coversOf("labels")[2]?.occlusionCard).toEqual({
    cId: "petiole",
    frontLabel: ["Leaf stalk"],
    label: ["Petiole"],
  });
  // Three covers, three again from a second call, and a text with one cover make 8 items. Fewer
  // distinct ids would mean that calls share them.
  const items = [...coversOf("labels"), ...coversOf("labels"), ...(foodChainDrawing(true).drawing?.items ?? [])];
  expect(new Set(items.map(({ _id }) => _id)).size).toBe(8);
});
