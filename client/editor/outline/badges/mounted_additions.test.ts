import { expect, test, vi } from "vitest";
import { outlineAdditions } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { MountedAdditions } from "./mounted_additions.ts";

test("what loads late is told where the caret was meanwhile, and what stood there as it came", async () => {
  const told: unknown[][] = [];
  let load = () => {};
  const loaded = new Promise<void>((resolve) => (load = resolve));
  outlineAdditions.add(async () => {
    await loaded;
    return { follow: (node, found) => void told.push([node?.zibId, found]) };
  });
  const texts = new Map<string, string[]>();
  const textOf = (id: string) => ({ key: texts.get(id) ?? [] });
  const additions = new MountedAdditions({
    signal: new AbortController().signal,
    controller: { texts: { textOf } },
  } as unknown as OutlineOnScreen);
  const go = (zibId: string) => additions.follow({ zibId } as EditorTreeNode);
  go("first");
  // Set only after the first visit was noted. The replay must still give the empty text that was
  // read then, not this one.
  texts.set("first", ["Study tomorrow"]);
  go("second");
  load();
  await expect
    .poll(() => told)
    .toEqual([
      [undefined, undefined],
      ["first", []],
      ["second", []],
    ]);
  // From then on the line itself says it.
  go("first");
  // A live call passes the node alone, so found is undefined here, unlike in the replay.
  expect(told.at(-1)).toEqual(["first", undefined]);
});

test("of a long day's typing, little is kept for what never loads", async () => {
  let load = () => {};
  const loaded = new Promise<void>((resolve) => (load = resolve));
  const follow = vi.fn();
  outlineAdditions.add(async () => {
    await loaded;
    return { follow };
  });
  const textOf = vi.fn(() => ({ key: [] }));
  const additions = new MountedAdditions({
    signal: new AbortController().signal,
    controller: { texts: { textOf } },
  } as unknown as OutlineOnScreen);
  for (let line = 0; line < 100; line++) {
    const node = { zibId: `${line}` } as EditorTreeNode;
    for (let key = 0; key < 10; key++) additions.follow(node);
  }
  // The ten calls for a line pass the same node object, and visits are compared by identity. So
  // 1000 calls read a text only 100 times.
  expect(textOf).toHaveBeenCalledTimes(100);
  load();
  await expect.poll(() => follow.mock.lastCall?.[0]?.zibId).toBe("99");
  expect(follow.mock.calls.length).toBeLessThan(50);
});
