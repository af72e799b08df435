/*
 * Runs two windows of one application against the same notes and checks that both, and the
 * database, end up consistent. The tests share the application and its windows, so each works on
 * notes of its own. Functions given to evaluate run inside a window, where they reach only their
 * argument and the globals declared below, while stored rows are read from the database file
 * outside. Changes take time to be stored and to cross over, so the checks wait or poll before
 * they compare.
 */
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { indentedLines, withNotes, writeDocument } from "./written_notes.ts";

// What the application gives its console.
declare const Zib: (knowledgeBaseId: string) => ZibCollection;
declare const qa: (id: string) => Promise<ZibObject | undefined>;
declare const waitUntilChangesAreStored: (reason: string) => Promise<void>;
declare const checkTinyGraph: () => Promise<number>;

/** Others: KESSARO_TEST_SEEDS=7,8,9. Longer runs: KESSARO_TEST_STEPS=500 */
const seeds = (process.env.KESSARO_TEST_SEEDS ?? "12,15").split(",").map(Number);
const STEPS = Number(process.env.KESSARO_TEST_STEPS ?? 150);

let application: Application;
let windows: Page[];
beforeAll(async () => {
  application = await Application.start();
  await application.openWindow();
  windows = await application.windows(2);
  // The tests call these globals straight away, so both windows have to have them first.
  for (const window of windows) await window.waitForFunction(() => "Zib" in globalThis);
});
afterAll(() => application?.stop());

/** Writes, moves, tags, refers to, joins and removes notes as fast as it goes, as an import or a plugin would. */
async function runWild(run: { name: string; seed: number; steps: number; reason: string }): Promise<string[]> {
  // A seeded generator makes the draws repeatable, though timing between the windows still varies.
  // Seed 120 gives the state 1425339217, a fraction of about 0.664, so the first random(9) is 5
  // and picks n4 from the document and its eight notes.
  let state = run.seed;
  const random = (below: number) => {
    state = (state * 1103515245 + 12345) % 2147483648;
    return Math.floor((state / 2147483648) * below);
  };
  const doc = run.name;
  const log: string[] = [];
  // Holds the document, its eight first notes and what this run inserted itself. Removed notes
  // stay listed, and qa finding nothing for an id makes the loop skip that step.
  const known = () => [doc, ...Array.from({ length: 8 }, (_, i) => `${doc}-n${i}`), ...made];
  const made: string[] = [];
  const any = async () => qa(known()[random(known().length)]!);
  for (let step = 0; step < run.steps; step++) {
    const [one, other] = [await any(), await any()];
    // Of twelve kinds, 0 to 3 insert, 4 to 6 move, 7 tags, 8 refers, 9 merges, and 10 and 11
    // remove. The document may gain children but is never itself moved, merged away or removed, so
    // the tree keeps its root. Kind 9 with the document as target does nothing.
    const kind = random(12);
    if (!one || !other) continue;
    log.push(`${step}: ${kind} ${one._id} ${other._id}`);
    if (kind < 4) {
      // The run's seed keeps ids apart between windows: at step 3, seed 12 gives doc12-120-3 in
      // the first and doc12-121-3 in the second.
      const _id = `${doc}-${run.seed}-${step}`;
      await Zib("CURRENT_KNOWLEDGE_BASE").insert({
        _id,
        v: 5,
        key: [_id],
        createdAt: Date.now(),
        parent: one._id,
        f: "a5",
      });
      made.push(_id);
    } else if (one._id === doc || one === other) {
      // Stays as it is.
    } else if (kind < 7) await one.setParent(other, random(3));
    else if (kind === 7) await one.addTypeParent(other);
    else if (kind === 8) await one.update({ key: [`${one._id} `, { i: "q", _id: other._id }] });
    else if (kind === 9 && other._id !== doc) await one.merge(other);
    else if (kind > 9) await one.remove(run.reason as never);
  }
  return log;
}

const stored = (sql: string) =>
  storedColumn<string>(path.join(notesFolderIn(application.homeFolder), "kessaro.db"), sql);

test.each(seeds)(
  "whatever two windows do to the same notes at once, nothing hangs in the air afterwards (%i)",
  async (seed) => {
    const name = `doc${seed}`;
    await windows[0]!.evaluate(async (name) => {
      const notes = Zib("CURRENT_KNOWLEDGE_BASE");
      await notes.insert({ _id: name, v: 5, key: [name], createdAt: Date.now() });
      for (let i = 0; i < 8; i++) {
        await notes.insert({
          _id: `${name}-n${i}`,
          v: 5,
          key: [`n${i}`],
          createdAt: Date.now(),
          parent: name,
          f: `a${i}`,
        });
      }
      await waitUntilChangesAreStored("test");
    }, name);
    // Both runs overlap, which is the point of the test. The removal reason travels as an argument
    // because an import of this module can't be reached inside the window.
    const logs = await Promise.all(
      windows.map((window, i) =>
        window.evaluate(runWild, { name, seed: seed * 10 + i, steps: STEPS, reason: RemoveReason.DeleteDocument }),
      ),
    );
    for (const window of windows) await window.evaluate(() => waitUntilChangesAreStored("test"));
    // The checks below take one snapshot and don't poll, so changes still on their way between the
    // windows get time to arrive.
    await windows[0]!.waitForTimeout(3000);

    const rows = stored(`SELECT doc FROM quanta WHERE _id LIKE '${name}%'`).map((doc) => JSON.parse(doc));
    // Covers the whole table, not just this document, so a parent elsewhere still counts as
    // present.
    const ids = new Set(stored("SELECT _id FROM quanta"));
    // Only notes that went away by merging count as dead targets below; a reference or tag to a
    // note that was merely removed isn't reported.
    const merged = new Set(
      stored("SELECT _id FROM deleted_quanta WHERE doc ->> 'removeReason' LIKE 'merge%' OR doc LIKE '%merge.merged%'"),
    );
    // A missing parent is no loss, as with the document itself, which is inserted without one.
    const lost = (id: string | undefined | null) => !!id && !ids.has(id);
    const texts = stored("SELECT doc ->> '$.key[0]' FROM quanta");
    const seen = await Promise.all(
      windows.map((window) =>
        window.evaluate(async (name) => {
          const lines: Record<string, string[]> = {};
          // Walks down from the document and records the child ids of each note in order. Where
          // the synchronous count disagrees with the children that were loaded, an extra "counted
          // 3" entry lands in the list for the miscounted check to find.
          const look = async (zib: ZibObject) => {
            const children = await zib.childrenZibAsync();
            const counted = zib.getChildrenWithFractionalIndices().length;
            lines[zib._id] = children.map(({ _id }) => _id);
            if (counted !== children.length) lines[zib._id]!.push(`counted ${counted}`);
            for (const child of children) await look(child);
          };
          await look((await qa(name))!);
          return { lines, errors: await checkTinyGraph() };
        }, name),
      ),
    );
    // Each list names its offenders, so a failure shows which notes broke which rule, next to the
    // last five steps of each window. Notes that are each other's parents would pass
    // withoutParent, since both rows exist, but not unreachable. Differences compares child order
    // too, and a note only the second window has shows up in its parent's list.
    expect(
      {
        withoutParent: rows.filter(({ parent }) => lost(parent)).map(({ _id, parent }) => [_id, parent]),
        unreachable: rows.filter(({ _id }) => !(_id in seen[0]!.lines)).map(({ _id, parent }) => [_id, parent]),
        orphans: ids.has(name) ? texts.filter((text) => text?.includes("Orphan")) : [],
        deadReferences: rows.flatMap(({ _id, key }) =>
          key.filter((item: any) => item._id && merged.has(item._id)).map((item: any) => [_id, item._id]),
        ),
        deadTags: rows.flatMap(({ _id, type_parents }) =>
          Object.entries<any>(type_parents ?? {})
            .filter(([id, { t }]) => t && merged.has(id))
            .map(([id]) => [_id, id]),
        ),
        graphErrors: seen.map(({ errors }) => errors),
        differences: Object.keys(seen[0]!.lines).filter((id) => `${seen[0]!.lines[id]}` !== `${seen[1]!.lines[id]}`),
        miscounted: seen.flatMap(({ lines }) =>
          Object.entries(lines).filter(([, ids]) => ids.some((id) => id.startsWith("counted"))),
        ),
      },
      logs.map((log) => log.slice(-5).join("\n")).join("\n\n"),
    ).toEqual({
      withoutParent: [],
      unreachable: [],
      orphans: [],
      deadReferences: [],
      deadTags: [],
      graphErrors: [0, 0],
      differences: [],
      miscounted: [],
    });
  },
  120_000,
);

test("two people may write in one line", async () => {
  const [here, there] = windows as [Page, Page];
  await writeDocument(here, "shared", "middle");
  await here.evaluate(() => waitUntilChangesAreStored("test"));
  // Both windows must show the same document before the carets go to opposite ends of its line.
  await there.goto(here.url());
  const lineIn = (page: Page) => page.locator(".outline-text", { hasText: "middle" });
  await lineIn(there).click();
  await there.keyboard.press("End");
  await here.keyboard.press("Home");
  await Promise.all([
    here.keyboard.type("one two three four ", { delay: 80 }),
    there.keyboard.type(" five six seven eight", { delay: 80 }),
  ]);
  // The typing overlaps but goes to either side of "middle", so that word stays whole for the
  // locator, and neither window may lose the other's letters.
  for (const page of windows) {
    await expect.poll(() => lineIn(page).textContent()).toBe("one two three four middle five six seven eight");
  }
});

test("what one window moves or opens shows in the other with all its lines, also with those never read there", async () => {
  const [here, there] = windows as [Page, Page];
  await writeDocument(here, "Sources", "moved");
  await press(here, "Enter", "Tab", "below it", "Enter", "Tab", "further down");
  await writeDocument(here, "Chapter", "closed");
  await press(here, "Enter", "Tab", "within");
  // Collapsing before the other window opens the document means that "within" isn't among the
  // lines it shows at first.
  await withNotes(here, ["closed"], (line) => line!.portalContext(line!.parent!).setIsCollapsed(true));
  await here.evaluate(() => waitUntilChangesAreStored("test"));
  await there.goto(here.url());
  await expect.poll(() => indentedLines(there)).toEqual(["closed"]);

  // The other window has Chapter open while this line comes over from Sources, so its two levels
  // of children must arrive with it.
  await withNotes(here, ["moved", "Chapter"], (line, document) => line!.setParent(document!));
  const moved = ["moved", "  below it", "    further down"];
  await expect.poll(() => indentedLines(there)).toEqual(["closed", ...moved]);
  await withNotes(here, ["closed"], (line) => line!.portalContext(line!.parent!).setIsCollapsed(false));
  await expect.poll(() => indentedLines(there)).toEqual(["closed", "  within", ...moved]);
});

test("a value and its option that two windows make at once are one each", async () => {
  const [rowId, columnId] = await windows[0]!.evaluate(async () => {
    const make = (key: string, fields = {}) =>
      Zib("CURRENT_KNOWLEDGE_BASE").insert({ v: 5, key: [key], createdAt: Date.now(), ...fields });
    const tag = await make("Person");
    const column = await make("City", { parent: tag._id, f: "a0" });
    await column.setIsSlot(true);
    const row = await make("Ann");
    await row.addTypeParent(tag);
    await waitUntilChangesAreStored("test");
    return [row._id, column._id] as const;
  });
  // Both writes look the column up by id and rely on finding it, so the second window has to know
  // it first.
  await expect.poll(() => windows[1]!.evaluate(async (id) => !!(await qa(id)), columnId)).toBe(true);
  const write = async ({ rowId, columnId, city }: Record<string, string>) => {
    await (await qa(rowId!))!.setSlotValue(columnId!, [city!]);
    await (await qa(columnId!))!.getOrCreatePropertyOptionWithText(["Rome"]);
  };
  // The windows set the same slot to different values, "0" and "1", but ask for the same option,
  // "Rome".
  await Promise.all(windows.map((window, i) => window.evaluate(write, { rowId, columnId, city: `${i}` })));
  const read = (ids: string[]) =>
    Promise.all(
      ids.map(async (id) => (await (await qa(id))!.childrenZibAsync()).map(({ _id, value }) => [_id, value])),
    );
  const seen = () => Promise.all(windows.map((window) => window.evaluate(read, [rowId, columnId])));
  // Agreement comes first: the set shrinks to one entry once both windows give the same ids and
  // values in the same order.
  await expect.poll(async () => new Set((await seen()).map((each) => JSON.stringify(each))).size).toBe(1);
  // With both windows alike, looking at the first is enough: one value under the row and one
  // option under the column.
  expect((await seen())[0]!.map((children) => children.length)).toEqual([1, 1]);
});
