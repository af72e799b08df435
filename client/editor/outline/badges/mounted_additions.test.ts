import { expect, test } from "vitest";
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
  expect(told.at(-1)).toEqual(["first", undefined]);
});
