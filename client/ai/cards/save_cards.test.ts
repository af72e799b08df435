import { expect, test } from "vitest";
import type { GeneratedCard } from "./generated_cards.ts";
import { linesOfCards } from "./save_cards.ts";

const card = (card: GeneratedCard, sentence?: string) => ({
  concept: "Pump",
  card,
  sentence,
  sectionIndex: "1",
  sectionTitle: "",
});

test("what belongs to a concept stands below it, whichever comes first", () => {
  const lines = linesOfCards([
    card({ type: "concept_descriptor", descriptor: "Fuel", answer: "ATP" }),
    card({ type: "concept_definition", definition: "Moves *ions*" }, "Pumps move ions."),
    card({ type: "multiline", question: "Which ions?", answers: ["Sodium", "Potassium"] }),
  ]);
  expect(lines).toMatchObject([
    {
      key: ["Pump"],
      value: ["Moves ", { text: "ions" }],
      sentence: "Pumps move ions.",
      children: [{ key: ["Fuel"], value: ["ATP"] }],
    },
    { key: ["Which ions?"], children: [{ key: ["Sodium"], kind: { isCardItem: true } }, { key: ["Potassium"] }] },
  ]);
});
