/*
 * Keeps one application per size of knowledge base busy for some minutes, all at once, and then
 * reads the memory of their processes. `workFor` goes in rounds through the long documents, the
 * search and the flashcards. The steps for writing, searching and practising are exported, since a
 * measurement with other content repeats them.
 */
import type { Page } from "playwright-core";
import { Application } from "../../e2e/application.ts";
import { ALMOST_EMPTY, type BenchRun } from "../bench_run.ts";
import type { GeneratedKnowledgeBase } from "../generate/knowledge_base.ts";
import type { Result } from "../measurement.ts";
import { memoryOfProcesses } from "./processes.ts";
import { answerCard, openFirstLine, openSearch } from "./steps.ts";

const QUERIES = ["photo", "water", "cell", "theory"];

/** What the processes hold after some minutes of work. It doesn't depend on speed, so all sizes are used at the same time. */
export async function measureMemory(run: BenchRun): Promise<Result[]> {
  const knowledgeBases: GeneratedKnowledgeBase[] = [];
  // The almost empty one comes first and the sizes keep their order. The results rely on this: the
  // first is the baseline, and `others[i]` belongs to `run.sizes[i]`.
  for (const notes of [ALMOST_EMPTY, ...run.sizes]) knowledgeBases.push(await run.knowledgeBase(notes));
  run.say(`${run.minutes} minutes of use, in knowledge bases of all sizes`);
  const [small, ...others] = await Promise.all(
    knowledgeBases.map((knowledgeBase) => workFor(run.minutes, knowledgeBase)),
  );
  return others.flatMap((memory, i) =>
    Object.entries(memory).map(([role, ours]) => ({
      what: `${run.sizes[i]!.toLocaleString("en")} notes, after ${run.minutes} min: memory, ${role}`,
      unit: "MB",
      ours,
      baseline: small![role],
    })),
  );
}

async function workFor(minutes: number, { homeFolder, longDocuments }: GeneratedKnowledgeBase) {
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const page = await application.window();
    await openFirstLine(page, longDocuments[0]!.name);
    await page.waitForFunction(() => "qa" in globalThis);
    // The time is checked between rounds only, so a round that has begun is finished even if the
    // minutes are over.
    for (const end = Date.now() + minutes * 60_000; Date.now() < end; ) {
      for (const { id, name } of longDocuments) {
        // What was opened since has pushed it out of the sidebar.
        await page.evaluate(`qa("${id}").then((zib) => zib.zoomIntoZib())`);
        await page.locator(".outline-title", { hasText: name }).waitFor();
        await writeLines(page);
      }
      await openNotes(page);
      await practise(page);
    }
    // Read while the processes still run. The `finally` stops them only after the value is there.
    return memoryOfProcesses(application);
  } finally {
    await application.stop();
  }
}

export async function writeLines(page: Page): Promise<void> {
  await page.locator(".outline-text").first().click();
  // From the end of the line Enter begins a new one and doesn't split what is there.
  await page.keyboard.press("End");
  // Each call makes the document five lines longer. At 50 ms a letter a line takes about 3 s.
  for (let line = 0; line < 5; line++) {
    await page.keyboard.press("Enter");
    await page.keyboard.type("What was learned today about water and the wall of the cell", { delay: 50 });
  }
}

export async function openNotes(page: Page): Promise<void> {
  for (const query of QUERIES) {
    await openSearch(page);
    await page.keyboard.type(query, { delay: 150 });
    // Gives the search time to answer before Enter.
    await page.waitForTimeout(1000);
    await page.keyboard.press("Enter");
    await page.waitForTimeout(2000);
  }
}

export async function practise(page: Page): Promise<void> {
  await page.locator("aside").getByText("Flashcards").click();
  const question = page.locator(".queue-question");
  // A small knowledge base runs out of cards.
  await question.or(page.getByText(/Nothing is due|Done for now/)).waitFor();
  // Looks again before each card, because the queue may end after any answer. An empty queue is no
  // error here, and ten cards are enough for a round.
  for (let i = 0; i < 10 && (await question.isVisible()); i++) await answerCard(page);
}
