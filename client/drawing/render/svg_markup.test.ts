/*
 * Checks two properties of the SVG text that itemsToSvg returns: names held back by hidesZib are
 * missing from it, and an arrow's words have a ground in the colour of the paper.
 */
import { expect, test } from "vitest";
import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { readItem } from "../items/drawing_item.ts";
import { itemsToSvg } from "./svg_markup.ts";

test("a picture for AI keeps the names of private notes to itself", async () => {
  const to = (_id: string) => ({ i: "q", _id });
  const find = await openOutline("cells\ndiary", {
    diary: { applied_powerups: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  const { owner } = find("cells");
  setCurrentKnowledgeBaseId(owner);
  const box = { x: 0, y: 0, width: 100, height: 40 };
  const text = readItem({ ...box, _id: "a", type: "text", text: ["See ", to("cells"), to("diary")] } as never)!;
  // The same item is drawn with and without the filter, so a difference can only come from
  // hidesZib.
  const draw = (hidesZib?: (zibId: string) => boolean) => itemsToSvg([text], box, { isDark: false, hidesZib });
  expect(draw()).toContain("See cellsdiary");
  // The closing tag right after the first name proves that nothing of the second one is left, not
  // even a placeholder.
  expect(draw(hidesPrivate(owner))).toContain("See cells</div>");
});

test("an arrow doesn't cross out its words", () => {
  const box = { x: 0, y: 0, width: 300, height: 40 };
  const arrow = readItem({ ...box, _id: "a", type: "arrow", text: ["PCC"] } as never)!;
  // The pattern can't leave the opening tag, so the background must be on the very element that
  // holds the words.
  const wordsOnPaper = /background:#ffffff[^>]*>PCC</;
  expect(itemsToSvg([arrow], box, { isDark: false })).toMatch(wordsOnPaper);
});
