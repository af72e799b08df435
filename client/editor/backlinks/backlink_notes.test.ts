import { expect, test } from "vitest";
import { idsOf, openOutline } from "#client/model/zib/test_zibs.ts";
import { getZibNotes } from "../outline/notes/zib_notes.ts";
import { BacklinkNotes } from "./backlink_notes.ts";

test("what is put before a backlink stands there at home too, and leaves the list when it goes elsewhere", async () => {
  const zib = await openOutline("doc\n  a\nhome\n  first\n  see doc\n  last");
  await zib("see doc").updateZibProperties({ key: ["see ", { i: "q", _id: "doc" }] });
  const notes = getZibNotes(zib("doc").owner);
  const backlinks = new BacklinkNotes(notes, "doc");
  const { port, rootId } = backlinks;
  const shown = async () => {
    await port.load(rootId, rootId);
    return port.shownChildren(rootId, rootId).map((portalId) => port.shownChildren(portalId, portalId));
  };
  expect(await shown()).toEqual([["see doc"]]);
  const [portalId] = port.shownChildren(rootId, rootId);
  await port.move(["a"], { portalId: "doc" }, { portalId, parentId: portalId });
  expect(idsOf(zib("home").childrenZibLazy())).toEqual(["first", "a", "see doc", "last"]);
  expect(await shown()).toEqual([["a", "see doc"]]);
  await notes.move(["a"], { portalId: "home" }, { portalId: "doc", parentId: "doc" });
  expect(await shown()).toEqual([["see doc"]]);
  backlinks.dispose();
});
