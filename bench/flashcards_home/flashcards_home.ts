import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { Application } from "../../e2e/application.ts";
import type { BenchRun } from "../bench_run.ts";
import { openFirstLine } from "../everyday_use/steps.ts";
import { addCards } from "../generate/knowledge_base.ts";
import { median, type Result } from "../measurement.ts";

/** The application gives these to its console. */
declare const Zib: (knowledgeBaseId: string) => ZibCollection;
declare const graph: () => TinyGraph;

const CARDS = 300_000;
const DECKS = 500;
const PAINTED_MS = 300;
const TIMES = 7;
const WRITTEN_MS = 10_000;

/** The flashcards home of somebody with many decks, from the press that opens it to the frame with their counts. */
export async function measureFlashcardsHome(run: BenchRun): Promise<Result[]> {
  const knowledgeBase = await run.knowledgeBase(run.notes);
  const { homeFolder, longDocuments } = knowledgeBase;
  run.say(`${CARDS.toLocaleString("en")} cards in ${DECKS} decks`);
  addCards(knowledgeBase, CARDS);
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const page = await application.window();
    await openFirstLine(page, longDocuments[1]!.name);
    const decks = await page.evaluate(makeDecks, DECKS);
    if (decks < DECKS) throw new Error(`Only ${decks} documents have cards`);
    // The page doesn't leave before its edits are written.
    await page.waitForTimeout(WRITTEN_MS);
    await page.goto(new URL("/flashcards_home", page.url()).href);
    const tab = (name: string) => page.getByRole("button", { name, exact: true });
    // On a busy machine the cards of all these decks are written for a minute longer.
    await page.getByRole("region", { name: "Currently Studying" }).waitFor({ timeout: 180_000 });
    const times: number[] = [];
    for (let i = 0; i < TIMES; i++) {
      await tab("Statistics").click();
      await page.getByRole("region", { name: "Currently Studying" }).waitFor({ state: "detached" });
      times.push(await page.evaluate(timeHome));
    }
    return [
      {
        what: `flashcards home, ${CARDS.toLocaleString("en")} cards in ${DECKS} decks`,
        unit: "ms",
        ours: median(times),
        budget: PAINTED_MS,
      },
    ];
  } finally {
    // Closed in order, the database server would first make the day's backup of gigabytes.
    for (const { id } of application.processes()) process.kill(id, "SIGKILL");
    await application.stop();
  }
}

/** Runs in the page. Answers how many documents are decks now. */
async function makeDecks(count: number): Promise<number> {
  const { noPriority } = (await graph().getFlashcardHomeData(0)).groupedDecks;
  const ids = noPriority.slice(0, count).map(({ zib_id }) => zib_id);
  const documents = await Zib("CURRENT_KNOWLEDGE_BASE").findManyAsync(ids);
  const statuses = ["Active", "Active", "Maintaining", "Paused"] as const;
  for (const [index, document] of documents.entries()) await document.setDeckStatus(statuses[index % statuses.length]!);
  return documents.length;
}

/** Runs in the page. */
async function timeHome(): Promise<number> {
  const startedAt = performance.now();
  [...document.querySelectorAll<HTMLElement>("header button")].find((tab) => tab.textContent === "Home")!.click();
  do await new Promise((resolve) => requestAnimationFrame(resolve));
  while (!document.querySelector('section[aria-label="Maintaining"] li'));
  await new Promise((resolve) => setTimeout(resolve));
  return performance.now() - startedAt;
}
