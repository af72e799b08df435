import { expect, test } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { LazyCacheFields, ZibFieldKeys as Z } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { writeGuarantee } from "../locks/write_guarantee.ts";
import { makeGraph } from "./test_graph.ts";

const reference = (_id: string) => ({ i: RichTextElementKind.ZIB, _id }) as const;

test("a Zib that others name before it is there keeps its number until nobody names it any more", async () => {
  const { graph, zibs, numberOf } = await makeGraph({
    child: { parent: "later" },
    mention: { key: ["see ", reference("later")] },
  });
  const later = numberOf("later");
  expect(graph.getZibNodeIdLoadStatus(later)).toBe("Missing");
  await zibs.insert({ _id: "later" });
  expect(numberOf("later")).toBe(later);
  expect(graph.orderedChildren(later)).toEqual(["child"]);
  expect(graph.getBackKeyReferenceIds(later)).toEqual(["mention"]);

  await zibs.remove("later");
  await zibs.update("child", { $set: { [Z.PARENT]: null } });
  await sleep(0);
  expect(graph.getZibNodeIdLoadStatus(later)).toBe("Missing");
  await writeGuarantee("unlink and link again", async () => {
    await zibs.update("mention", { $set: { [Z.KEY]: [] } });
    await sleep(0);
    await zibs.update("mention", { $set: { [Z.KEY]: [reference("later")] } });
  });
  await sleep(0);
  expect(numberOf("later")).toBe(later);
  await zibs.update("mention", { $set: { [Z.KEY]: [] } });
  await sleep(0);
  expect(graph.getZibNodeIdLoadStatus(later)).toBe("Hole");
  expect(graph.zibIdToNumberIdMapper.getNumberIdFromCache("later")).toBeUndefined();
});

test("a change of links wakes those who read them from the Zibs at the other end, and nobody else", async () => {
  const { zibs } = await makeGraph({ old: {}, new: {}, portal: {}, it: { parent: "old" } });
  const woken: string[] = [];
  for (const id of ["old", "new"]) {
    for (const [name, field] of Object.entries(LazyCacheFields)) {
      const read = () => void zibs.findOne(id, { fields: { [field]: 1 } });
      Tracker.runOnDepsChange(read, () => woken.push(`${id} ${name.replace("_LAZY_CACHE", "")}`), "test");
    }
  }
  const cases: [string, Record<string, unknown>, string[]][] = [
    ["it", { [Z.PARENT]: "new" }, ["old CHILDREN", "new CHILDREN"]],
    ["it", { [Z.PARENT_FRACTIONAL_INDEX]: "a1" }, ["new CHILDREN"]],
    ["it", { [`${Z.TYPE_PARENT_DICT}.old`]: { t: true } }, ["old TYPE_CHILDREN"]],
    ["it", { [`${Z.TYPE_PARENT_DICT}.old`]: { t: false } }, ["old TYPE_CHILDREN"]],
    ["it", { [Z.KEY]: [reference("old"), reference("old")] }, ["old KEY_REFERENCES"]],
    ["it", { [Z.VALUE]: [reference("new")], [Z.KEY]: ["text", reference("old")] }, ["new VALUE_REFERENCES"]],
    ["portal", { [`${Z.PORTAL_DIRECTLY_INCLUDED_ZIB}.new`]: { d: "a0" } }, ["new DIRECTLY_INCLUDED_IN_PORTALS"]],
    ["portal", { [Z.IS_COLLAPSED]: true }, []],
  ];
  for (const [id, $set, expected] of cases) {
    await zibs.update(id, { $set });
    Tracker.flush();
    expect(woken.splice(0).sort(), JSON.stringify($set)).toEqual(expected.sort());
  }
});

test("who reads the Zibs of a powerup is woken when one of them is removed", async () => {
  const { graph, zibs } = await makeGraph({ kept: { powerups: ["x"] }, gone: { powerups: ["x"] } });
  let ids: string[] = [];
  const reader = Tracker.autorun(() => {
    ids = graph.getZibIdsTaggedWithPowerupAsyncReactive("x");
  }, "test");
  await zibs.remove("gone");
  Tracker.flush();
  reader.stop();
  expect(ids).toEqual(["kept"]);
});
