import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { Application } from "../application.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;

/** A document with a plan of one section, as another device has made it. */
function sourceWithPlan(id: string) {
  const section = {
    sectionId: "s1",
    title: "The cell",
    outlineText: ["# The nucleus", "- It holds the DNA", "# The wall", "- It holds the cell"],
    outlineTextWithPages: [],
    includedH1Sections: [1, 2],
    headers: [],
  } as Partial<LearnPdfSection>;
  const common = { owner: "userA", v: 5, type: 6, createdAt: 1 };
  return [
    {
      ...common,
      _id: id,
      [ZibFieldKeys.KEY]: ["Biology"],
      [ZibFieldKeys.PARENT]: null,
      [ZibFieldKeys.LEARN_PDF_GENERATION]: { sectionOrder: ["s1"], generatedAt: 1 },
    },
    {
      ...common,
      _id: `${id}Plan`,
      [ZibFieldKeys.KEY]: [],
      [ZibFieldKeys.PARENT]: id,
      [ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]: true,
      [ZibFieldKeys.APPLIED_POWERUPS]: { lpc: { v: true } },
      [ZibFieldKeys.LEARN_PDF_SECTIONS_DO_NOT_READ_DIRECTLY]: { s1: section },
    },
  ];
}

beforeAll(async () => {
  backend = await TestBackend.start();
  backend.takeFromOtherDevice("userA", "quanta", sourceWithPlan("biology"));
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

async function openLesson(): Promise<void> {
  const loaded = page.waitForEvent("load");
  await page.evaluate(() => {
    history.pushState(null, "", "/next/lesson?zibId=biology&sectionId=s1");
    location.reload();
  });
  await loaded;
}

const next = () => page.locator('[data-test="Interactive Learn Next"]').click();
const title = (text: string) => page.getByRole("heading", { name: text }).first().waitFor();

test("a lesson is written once, learnt to its end, and leaves its question in the practice", async () => {
  await page.getByText("Biology").first().waitFor();
  await openLesson();
  await page.getByRole("button", { name: "Start the lesson" }).click();
  await title("The cell");
  await next();
  await title("The nucleus");
  await next();
  await page.getByRole("textbox", { name: "Your answer" }).fill("nucleus");
  await page.keyboard.press("Enter");
  await page.getByText("Correct").waitFor();
  await next();
  await page.getByRole("button", { name: "A: In the nucleus" }).click();
  await page.getByText("The nucleus holds it.").waitFor();
  const asked = backend.calls("interactive-learn").length;
  await openLesson();
  await page.getByText("The nucleus holds it.").waitFor();
  expect(backend.calls("interactive-learn")).toHaveLength(asked);

  await next();
  await title("Done");
  await next();
  await page.getByRole("button", { name: "Practise the flashcards" }).click();
  await page.getByText("What holds the DNA?").waitFor();
  expect(application.pageErrors).toEqual([]);
});
