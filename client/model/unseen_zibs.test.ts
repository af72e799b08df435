/*
 * Runs each action of a table twice and expects both runs to end in the same outlines. A first
 * model writes one copy of the sample outline per action to the test server and flushes. A second
 * model then finds those notes by id, while openOutline sets up the same notes under another owner
 * to give the expected result. The results are compared as nested lists of keys, values, types and
 * portal items, so an action that depends on notes being at hand already shows up as a difference
 * under its own name.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { FieldType, GenerateCards, PortalType, ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "./test_model.ts";
import type { ZibObject } from "./zib/zib_object.ts";

/**
 * A new server for each test, so that nothing stored by one can be found by the next.
 */
let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
// The models were opened on this server, so they are closed before it stops.
afterEach(async () => {
  await closeModels();
  await server.stop();
});

type Id = (name: string) => string;

/** One copy for each action, with ids of its own. */
const outlineOf = (id: Id) => `
  ${id("document")}
    ${id("a")}
      ${id("a1")}
      ${id("a2")}
      ${id("a3")}
    ${id("b")}
    ${id("c")}
  ${id("elsewhere")}
    ${id("e")}
    ${id("portal")}
  ${id("tag")}
    ${id("property")}
      ${id("option")}
  ${id("instance")}
    ${id("value")}
`;
/**
 * The links that give the actions something to follow: "e" refers to "a1", the portal shows "a1",
 * "b" and "instance" in the order of their "d" strings, and "value" names the property in its key
 * and the option in its value. Keys go through id(), so each copy points only into itself.
 */
const fieldsOf = (id: Id): Record<string, Partial<ZibDocument>> => {
  const to = (name: string) => ({ i: RichTextElementKind.ZIB, _id: id(name) });
  return {
    [id("e")]: { key: ["see ", to("a1")] },
    [id("portal")]: {
      type: ZibType.PORTAL,
      portalType: PortalType.PORTAL,
      [ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB]: {
        [id("a1")]: { d: "a0" },
        [id("b")]: { d: "a1" },
        [id("instance")]: { d: "a2" },
      },
    },
    [id("property")]: {
      [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.Slot]: { v: true } },
      [ZibFieldKeys.FIELD_TYPE]: FieldType.SINGLE_SELECT,
      [ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN]: GenerateCards.FORWARD,
    },
    [id("instance")]: { type_parents: { [id("tag")]: { t: true } } },
    [id("value")]: { key: [to("property")], value: [to("option")] },
  };
};

/**
 * Actions get their notes by short name. The same action can thus run on either knowledge base, as
 * only the lookup differs.
 */
type Find = (name: string) => Promise<ZibObject>;

/**
 * What an action returns is thrown away. Its effect has to show in one of the four top notes or
 * below them, or the test can't see it.
 */
const actions: Record<string, (find: Find, id: Id) => Promise<unknown>> = {
  "moving to the end": async (find) => (await find("e")).setParent(await find("document")),
  "moving to the front": async (find) => (await find("e")).setParent(await find("document"), 0),
  "moving lines": async (find, id) => (await find("document")).moveZibs([id("b"), id("c")], await find("a"), 1),
  "the command for moving": async (find, id) =>
    (await find("b")).setParentMove(await find("elsewhere"), { sourcePortalId: id("document") }),
  "shifting in a portal": async (find, id) => (await find("portal")).shiftZibsRelative([id("b")], -1),
  "outdenting with what follows": async (find, id) =>
    (await find("document")).outdentZib([id("a1")], { followingGoAlong: true }),
  // The subtree is three levels deep here: tag, property and option.
  duplicating: async (find) => (await find("tag")).duplicateSubtreeFromThisInto(await find("document")),
  "showing in a document": async (find, id) =>
    (await find("document")).makeVisibleInDocumentOrCreatePortal(id("a2"), await find("e")),
  removing: async (find) => (await find("a")).remove(RemoveReason.TEST),
  "removing an option": async (find) => (await find("option")).remove(RemoveReason.TEST),
  "changing the type of a property": async (find) => (await find("value")).setType(ZibType.CONCEPT),
  "beginning to be a property": async (find) => (await find("value")).setZibTypeAndCardDirectionForSlotInstance(),
  "writing a property": async (find, id) => (await find("instance")).setSlotValue(id("property"), [id("option")]),
  "taking over the nearest value of a property": async (find, id) => {
    // Tags the option with "elsewhere", so that there is a value below the instance's property for
    // the new line to take over.
    await (await find("option")).update({ type_parents: { [id("elsewhere")]: { t: true } } });
    const { createChildZib } = await import("./zib/new_zib.ts");
    const line = await createChildZib(await find("instance"));
    const value = await line.inferredValueForSlotPointingAtTag(await find("elsewhere"));
    // The value found is turned into words, since only what stands in the outline is compared.
    await line.update({ key: [value ? "taken over" : "nothing"] });
  },
  merging: async (find) => (await find("a")).mergeAll([await find("elsewhere")], { askAboutValues: false }),
};

test("after a start, notes that nobody has looked at yet are treated like all others", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The position becomes part of each id: "b" is "b-0" for the first action and "b-1" for the
  // second. All copies lie in one knowledge base, and without this one action would change the
  // notes of another.
  const copies = Object.entries(actions).map(([name, act], i) => ({ name, act, id: (of: string) => `${of}-${i}` }));
  const first = await openModel(server);
  const stored = await import("./zib/test_zibs.ts");
  for (const { id } of copies) await stored.writeOutline("userA", outlineOf(id), fieldsOf(id));
  // The second model can only read what has been stored, so this has to be done before it opens.
  await first.flush();

  const { getZibCollection } = await openModel(server);
  const { openOutline } = await import("./zib/test_zibs.ts");
  // Ids of the notes themselves are left out: a note that an action creates, such as a duplicate,
  // can get a different one in each run.
  const describe = async (zib: ZibObject): Promise<unknown[]> => {
    const items = zib.isPortal() ? await zib.directlyIncludedZibSortedAsync() : [];
    const children = await zib.childrenZibAsync();
    return [zib.key, zib.value, zib.type, items.map(({ key }) => key), await Promise.all(children.map(describe))];
  };
  for (const { name, act, id } of copies) {
    const inMemory = await openOutline(outlineOf(id), fieldsOf(id));
    const afterActing = async (knowledgeBaseId: string) => {
      // A note that the action has removed is not found, in spite of the assertion. The check of
      // each top below lets such a gap through as a value to compare.
      const find: Find = async (of) => (await getZibCollection(knowledgeBaseId).findOneAsync(id(of)))!;
      await act(find, id);
      const tops = await Promise.all(["document", "elsewhere", "tag", "instance"].map(find));
      return Promise.all(tops.map((top) => top && describe(top)));
    };
    // The same ids are used in both runs. They don't meet, because each run looks only into the
    // knowledge base that it is given.
    const expected = await afterActing(inMemory(id("document")).owner);
    expect(await afterActing("userA"), name).toEqual(expected);
  }
});
