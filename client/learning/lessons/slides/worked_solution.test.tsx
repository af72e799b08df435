/*
 * Renders a worked solution to static markup and checks that a quantity has the same item number
 * and colour in the formula and in the text. The markup is read with regular expressions, so the
 * order of the attributes matters here.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import type { SpecialistContent } from "#client/records/lessons/lesson.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { LessonContext, type LessonInPlay } from "../player/lesson_in_play.tsx";
import { WorkedSolution } from "./worked_solution.tsx";

const solution: Extract<SpecialistContent, { kind: "worked_solution" }> = {
  kind: "worked_solution",
  quantities: [
    { id: "m", name: "mass" },
    { id: "f", name: "force" },
  ],
  lines: [
    { action: "Take the mass", expression: "", reason: "It is given.", quantityId: "m" },
    {
      action: "Multiply",
      expression: "F = ma",
      reason:
        'The <quantity id="f">force</quantity> on <quantity id="m">**2** kg</quantity>, no <quantity id="x">more</quantity>',
      quantityId: "f",
    },
    { action: "Done", expression: "", reason: "", quantityId: undefined },
  ],
};

test("A solution names each quantity in the colour in which the drawing shows it", () => {
  // The activity of 2 shows two of the three lines, which makes "Multiply" the current one.
  const inPlay = {
    source: { zib: { hasPowerup: () => false } },
    progress: { ...noLessonProgress, activityByKey: { "worked:s": 2 } },
  } as unknown as LessonInPlay;
  const html = renderToStaticMarkup(
    <LessonContext value={inPlay}>
      <WorkedSolution content={solution} slideKey="s" onComplete={() => {}} />
    </LessonContext>,
  );
  // The matches come in the order of the markup: first the formula of the second line, then the
  // quantities in its reason. The first line has no expression and adds none.
  const quantities = html.matchAll(/Worked Quantity" data-figure-item="(\d)" style="color:([^"]+)">(.*?)<\/span>/g);
  const [formula, force, mass, ...others] = [...quantities].map(([, item, colour, words]) => ({ item, colour, words }));
  expect(others).toEqual([]);
  // "f" stands second among the quantities, hence item 1, and "m" first, hence item 0.
  expect([formula!.item, force, mass]).toEqual([
    "1",
    { item: "1", colour: formula!.colour, words: "force" },
    { item: "0", colour: expect.not.stringContaining(formula!.colour), words: "<strong>2</strong> kg" },
  ]);
  // "x" is not among the quantities, so its words stay without a span.
  expect(html).toMatch(/, no more</);
  // By this the drawing lights up what the present line is about.
  expect(html).toContain('data-current="true" data-figure-item="1"');
});
