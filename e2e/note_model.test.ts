import path from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Application } from "./application.ts";
import { notesFolderIn } from "./stored_notes.ts";

/** What the application gives its console. */
declare const Zib: (knowledgeBaseId: string) => ZibCollection;
declare const q: (id: string) => ZibObject;
declare const qa: (id: string) => Promise<ZibObject>;
declare const checkOrphan: (skipConfirmation: boolean) => Promise<void>;

const patiently = { timeout: 20_000 };

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await readyWindow(0);
});
afterAll(() => application?.stop());

async function readyWindow(number: number): Promise<Page> {
  const window = await application.window(number);
  await window.waitForFunction(() => "Zib" in globalThis);
  return window;
}

async function restart(): Promise<void> {
  await application.restart();
  page = await readyWindow(0);
}

/** By id: the parent, and further fields. */
function create(notes: Record<string, [parent?: string, fields?: object]>): Promise<unknown> {
  return page.evaluate(async (notes) => {
    const inserts = Object.entries(notes).map(([_id, [parent, fields]]) =>
      Zib("CURRENT_KNOWLEDGE_BASE").insert({ _id, v: 5, key: [_id], createdAt: Date.now(), parent, ...fields }),
    );
    await Promise.all(inserts);
  }, notes);
}

function stored(sql: string): any[] {
  const database = new Database(path.join(notesFolderIn(application.homeFolder), "kessaro.db"), { readonly: true });
  try {
    return database.prepare(sql).pluck().all();
  } finally {
    database.close();
  }
}

const row = (id: string) => JSON.parse(stored(`SELECT doc FROM quanta WHERE _id = '${id}'`)[0] ?? "null");

test("a note that one window holds follows what another one writes, and so do the instances of a tag", async () => {
  await create({ tag: [], note: [undefined, { value: ["back"] }] });
  await expect.poll(() => row("note"), patiently).not.toBeNull();
  await application.startAgain();
  const other = await readyWindow(1);
  const held = await other.evaluateHandle(async () => ({ note: await qa("note"), tag: await qa("tag") }));
  const seen = () => held.evaluate(({ note, tag }) => [note.key, tag.typeChildrenZibIdsAsyncReactive()]);

  await page.evaluate(async () => {
    await q("note").update({ key: ["x"], value: undefined });
    await q("note").addTypeParent(q("tag"));
  });
  await expect.poll(seen, patiently).toEqual([["x"], ["note"]]);
  await expect.poll(() => row("note").type_parents, patiently).toEqual({ tag: { t: true, ",u": expect.any(Number) } });
  expect(Object.keys(row("note")).join()).not.toContain("lazy_cache");

  await page.evaluate(() => q("note").removeTypeParent(q("tag")));
  await expect.poll(seen, patiently).toEqual([["x"], []]);
  await expect.poll(() => row("note").type_parents.tag.t, patiently).toBe(false);
  expect(row("note").value ?? null).toBeNull();
  await other.close();
});

test("the model rewrites a line that no outline has shown", async () => {
  await create({ question: [undefined, { value: ["answer"] }], item: ["question"] });
  await page.evaluate(() => q("item").setIsCardItem(true));
  const items = () => stored("SELECT doc ->> '$.key[0]' FROM quanta WHERE doc ->> 'parent' = 'question'").sort();
  await expect.poll(items, patiently).toEqual(["answer", "item"]);
  expect(row("question").value ?? null).toBeNull();
});

test("the heavy worker counts a deck, and counting again leaves its row as it is", async () => {
  await create({ deck: [], card: ["deck", { value: ["back"] }] });
  await page.evaluate(() => q("deck").setDeckStatus("Active"));
  const count = () => page.evaluate(() => q("deck").countOfActiveAndDueCardsRecomputeAndCache());
  await expect.poll(count, patiently).toMatchObject({ activeCardsCount: 1, dueCardsCount: 1 });
  await expect.poll(() => row("deck"), patiently).toMatchObject({ cards_in_queue_in_deck: 1, dup_key: ".deck" });
  const before = row("deck");
  await count();
  expect(await page.evaluate(() => q("deck").deckNextPracticeTime())).toBeTypeOf("number");
  expect(row("deck")).toEqual(before);
});

test("a merge that is killed on its way has happened whole or not at all", async () => {
  const lines = Array.from({ length: 300 }, (_, i) => [`line${i}`, ["from"]]);
  await create({ to: [], from: [], ...Object.fromEntries(lines) });
  const childrenOf = (id: string) => stored(`SELECT count(*) FROM quanta WHERE doc ->> 'parent' = '${id}'`)[0];
  await expect.poll(() => childrenOf("from"), patiently).toBe(300);
  // The lines have moved when the merge comes to remove their parent, which never ends here.
  await page.evaluate(
    () =>
      new Promise<void>((halfDone, fail) => {
        Object.getPrototypeOf(q("from")).remove = () => new Promise(() => halfDone());
        q("to")
          .merge(q("from"))
          .then((happened) => fail(new Error(`The merge has ended: ${happened}`)), fail);
      }),
  );
  expect(await page.evaluate(() => q("to").numChildren())).toBe(300);
  await restart();
  const state = await page.evaluate(async () => [(await qa("from")).numChildren(), (await qa("to")).numChildren()]);
  expect(state).toEqual([300, 0]);
});

test("the check for orphans shows the user where they are now", async () => {
  await create({ one: ["lost"], two: ["lost"], three: ["lost too"] });
  await page.evaluate(() => checkOrphan(true));
  await page.getByText("Found 3 orphans").waitFor();
  await page.getByText("Parent 2").first().waitFor();
  expect(application.pageErrors).toEqual([]);
});
