/*
 * Checks that a new name or a new alias of a tag redraws the tagged line, once per change and
 * however many outlines listen.
 */
import { expect, onTestFinished, test } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { getZibNotes } from "./zib_notes.ts";

test("a line hears that its tag has another name, or the name by which it was tagged, and others don't", async () => {
  const zib = await openOutline("doc\n  tagged\n  plain\ntag");
  const aliasId = await zib("tag").addAlias("label");
  await zib("tagged").addTypeParent(zib("tag"));
  const drawnAnew: string[] = [];
  const notes = getZibNotes(zib("doc").owner);
  // As for two outlines: each line is told of once.
  for (const hear of [(id: string) => drawnAnew.push(id), () => {}])
    onTestFinished(notes.onChange(({ zibId, look }) => look && hear(zibId)));
  // The poll compares the whole list, so a look change told for this untagged line would make the
  // test fail.
  await zib("plain").updateZibProperties({ key: ["other"] });
  await zib("tag").updateZibProperties({ key: ["tags"] });
  await expect.poll(() => drawnAnew).toEqual(["tagged"]);
  await zib("tag").setAlias(aliasId, "labels");
  await expect.poll(() => drawnAnew).toEqual(["tagged", "tagged"]);
});
