import { beforeEach, expect, test, vi } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { provide } from "#libs/shared/service.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { storedFiles } from "./needs.ts";

beforeEach(() => registerBuiltInPowerups([]));

const stroke = (_id: string, more = {}) => ({ _id, type: "stroke", ...more });

test("a drawing: items that go lie in the trash until it is emptied, and equal ones are not written", async () => {
  const zib = await openOutline("doc\n  holder", { holder: { applied_powerups: { dr: { v: true } } } });
  const ids = async () => {
    const [alive, deleted] = [await zib("doc").getAllAliveDrawingItems(), await zib("doc").getAllDeletedDrawingItems()];
    return [alive, deleted].map((items) => items.map(({ _id }) => _id).join(""));
  };
  await zib("doc").setDirectlyStoredDrawingItems([stroke("a"), stroke("b")]);
  await zib("holder").setDirectlyStoredDrawingItems([stroke("c"), stroke("d")]);
  await zib("doc").setDirectlyStoredDrawingItems([stroke("a")]);
  await zib("holder").setDirectlyStoredDrawingItems([stroke("c")], { skipTrash: true });
  expect(await ids()).toEqual(["ac", "b"]);
  await zib("doc").clearDrawingTrash();
  expect([await ids(), zib("doc").getNumDirectlyStoredDrawingItems()]).toEqual([["ac", ""], 1]);
  const listener = vi.fn();
  getZibCollection(zib("doc").owner).ReactiveStore.changes.addListener(listener);
  await zib("doc").setDirectlyStoredDrawingItems([stroke("a")]);
  expect(listener).not.toHaveBeenCalled();
});

const audio = (url?: string) => ({ i: RichTextElementKind.AUDIO, url });

test.each([
  ["fills the place kept for it", { value: ["b", audio()] }, { key: ["a"], value: ["b", audio("x")] }],
  ["goes to the end of the front", { value: ["b"] }, { key: ["a", audio("x")], value: ["b"] }],
])("a recording %s", async (_, fields, after) => {
  const zib = (await openOutline("a", { a: fields as object }))("a");
  await zib.addOrReplaceInlineAudio("x");
  expect({ key: zib.key, value: zib.value }).toEqual(after);
});

test("a line that is nothing but a recording becomes a document, and stays where somebody names it", async () => {
  provide(storedFiles, { nameOfUrl: (url) => `${url}.mp3` });
  const named = { key: [{ i: RichTextElementKind.ZIB, _id: "b" }] };
  const zib = await openOutline("doc\n  a\n  b\nelsewhere", {
    a: { key: [audio("x")] },
    b: { key: [audio("y")] },
    elsewhere: named,
  });
  const lineB = zib("b");
  const recording = await zib("a").convertInlineAudioToAudioRecording("x");
  expect([zib("a"), recording.getPowerupPropertyJSON("au", "a")]).toEqual([undefined, ["x.mp3"]]);
  await lineB.convertInlineAudioToAudioRecording("y");
  expect([zib("b")?.key, (await zib("doc").getSourcesAsync()).length]).toEqual([[], 2]);
  await expect(lineB.convertInlineAudioToAudioRecording("y")).rejects.toThrow("audio-only");
});
