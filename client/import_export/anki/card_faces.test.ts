import { beforeAll, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { getAnkiCardFaces } from "./card_faces.ts";

beforeAll(() => registerBuiltInPowerups([]));

const cloze = (text: string, cId: string) => ({ i: "m" as const, text, cId });
const item = (fields = {}) => ({ applied_powerups: { w: { v: true } }, ...fields });

test("a question stands in its outline", async () => {
  const zib = await openOutline(
    `
  Doc
    Part
      asked
      covered
      list
        one
        two
`,
    {
      asked: { key: ["Q"], value: ["A"] },
      covered: {
        key: [
          "in ",
          cloze("Paris", "c1"),
          { i: "m", text: "a city", clozeHint: true as const },
          " or ",
          cloze("Rome", "c2"),
        ],
      },
      one: item({ multiple_choice_correct_answer: true }),
      two: item(),
    },
  );
  const around = (inner: string) => `<ul><li>Doc<ul><li>Part<ul><li>${inner}</li></ul></li></ul></li></ul>`;
  expect(await getAnkiCardFaces("f", zib("asked"))).toEqual({ front: around("Q"), back: "A" });
  const backward = await getAnkiCardFaces("b", zib("asked"));
  expect(backward).toEqual({ front: around('<b style="color: lightblue;"> [ ... ] </b> :: A'), back: "Q" });
  expect(await getAnkiCardFaces("c1", zib("covered"))).toEqual({
    front: around("in <b>[a city]</b> or Rome"),
    back: "in <b>Paris</b> or Rome",
  });
  expect((await getAnkiCardFaces("f", zib("list"))).back).toBe("<ul><li><b>one</b></li><li>two</li></ul>");
});
