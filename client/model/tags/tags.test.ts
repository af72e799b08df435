/*
 * Tries out tagging, reading and finding tags on small outlines, in which the text of a line also
 * serves as the id of its Zib. Actions go through the same methods as in the app, and results are
 * mostly read back through the reading methods. Messages, events and the count of instances are
 * watched or replaced where a test needs it.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { GenerateCards } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { localStore } from "#client/storage/jobs/needs.ts";
import { zibChanges } from "#client/storage/tinygraph/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { toasts } from "../needs.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import { propertiesChanged } from "../zib/zib_events.ts";
import { createTag, findTagNamed, sortedTags } from "./all_tags.ts";

beforeAll(() => {
  registerBuiltInPowerups([]);
  provide(localStore, { openKnowledgeBases: () => [], flushToDatabaseStore: async () => {} });
});

test("a tag that is taken off stays on record, so that other devices hear of it", async () => {
  const zib = await openOutline("a\ntag");
  await zib("a").addTypeParent(zib("tag"), false, "alias");
  // One write has to show on both sides: in the tags of the instance and in the instances of the
  // tag.
  expect([zib("a").typeParentIds(), idsOf(zib("tag").typeChildrenZib())]).toEqual([["tag"], ["a"]]);
  await zib("a").removeTypeParent(zib("tag"));
  expect([zib("a").typeParentIds(), zib("tag").typeChildrenZib()]).toEqual([[], []]);
  // The entry is still there with a false flag. The alias was the only one, so the whole field is
  // emptied.
  expect([zib("a").type_parents!.tag!.t, zib("a").type_parent_aliases]).toEqual([false, null]);
});

test("tags of tags are each listed once, also in a circle", async () => {
  const tags = (...ids: string[]) => ({ type_parents: Object.fromEntries(ids.map((id) => [id, { t: true }])) });
  // a and b form a circle, and c can be reached both from z and from b, so this covers endless
  // walks as well as double entries.
  const zib = await openOutline("z\na\nb\nc", { z: tags("a", "c"), a: tags("b"), b: tags("a", "c") });
  expect(idsOf(zib("z").allTypeAncestorZib())).toEqual(["a", "b", "c"]);
  // Sorted, because only the members are compared here: the async walk marks siblings before it
  // goes deeper and promises no such order.
  expect(idsOf(await zib("z").allTypeAncestorZibAsync())?.sort()).toEqual(["a", "b", "c"]);
});

test("notes that get a tag together get all that one alone would", async () => {
  const lines = Array.from({ length: 60 }, (_, i) => `note ${i}`);
  // One tag for each way through `addTypeChildren`: "plain" gives nothing else and is written in
  // groups, while "asking" sets a card direction and is added note by note. Note 7 comes from a
  // template, so that its mark as changed can be checked.
  const zib = await openOutline([...lines, "plain", "asking"].join("\n"), {
    "note 7": { [ZibFieldKeys.TEMPLATE_SOURCE_ID]: "plain" },
    asking: { [ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN]: GenerateCards.BACKWARD },
  });
  const notes = lines.map((line) => zib(line));
  const changed = vi.fn();
  const stop = propertiesChanged.addListener(({ zibId }) => changed(zibId));
  const heardByPlugins = vi.spyOn(zibChanges(), "emitZibChanged");
  for (const tag of ["plain", "asking"]) {
    // Cleared for each tag, so that the calls of the first way cannot make up for missing ones in
    // the second.
    heardByPlugins.mockClear();
    await zib(tag).addTypeChildren(notes);
    expect(heardByPlugins.mock.calls.flat()).toEqual(expect.arrayContaining(idsOf(notes)!));
  }
  heardByPlugins.mockRestore();
  stop();
  // The set shrinks to a single string only if all notes have the same tags in the same order.
  expect(new Set(notes.map((note) => note.typeParentIds().join()))).toEqual(new Set(["plain,asking"]));
  // One event for each note and tag: 2 times 60 are 120.
  expect(changed).toHaveBeenCalledTimes(2 * notes.length);
  expect(zib("note 7")[ZibFieldKeys.TEMPLATE_ITEM_CHANGED_AFTER_CREATION]).toBe(true);
  // Comes from the backward direction of "asking", which the quick way would not have applied.
  expect(notes.every((note) => note[ZibFieldKeys.DISABLE_FORWARD_CARD])).toBe(true);
});

test("a full tag takes no more instances, unless it is applied for a powerup", async () => {
  const error = vi.fn();
  const restore = provide(toasts, { warning() {}, error, success() {}, info() {} });
  const zib = await openOutline("a\ntag");
  // Pretends that the tag is full without making 5000 notes. The count stays so for both attempts.
  vi.spyOn(zib("tag").getTinyGraph(), "getNumTypeChildren").mockReturnValue(5000);
  await zib("a").addTypeParent(zib("tag"));
  // The id in the options of the message tells that the limit of instances was the reason, not
  // another refusal.
  expect([zib("a").typeParentIds(), error.mock.calls[0]![1]]).toEqual([[], { id: "tagApplicationLimit" }]);
  // The same 5000 instances are below the limit passed here, so the tag is added.
  await zib("a").addTypeParent(zib("tag"), true, undefined, 100_000);
  expect(zib("a").typeParentIds()).toEqual(["tag"]);
  restore();
});

test("a name means the tag that has it, wherever that stands, and else a note of the top level", async () => {
  const zib = await openOutline("table\n  Novel\n  novel\nother\n  Essay\na\nPoem", {
    Poem: { [ZibFieldKeys.DUPLICATE_KEY_STRING]: ".Poem" },
  });
  const { owner } = zib("a");
  // Its first instance makes "Novel" a tag. The line "novel" is still an ordinary note.
  await zib("Novel").addTypeChildren([zib("a")]);
  const found = async (...names: string[]) =>
    (await Promise.all(names.map((name) => findTagNamed(name, owner)))).map((tag) => tag?._id);
  // Spaces are trimmed, and "novel" falls back to the tag that differs only in capitals. "Poem" is
  // no tag but a note of the top level, which must be written exactly, so "poem" finds nothing.
  // "Essay" is neither a tag nor at the top.
  expect(await found("Novel ", "novel", "Poem", "poem", "Essay")).toEqual([
    "Novel",
    "Novel",
    "Poem",
    undefined,
    undefined,
  ]);
  await zib("novel").addTypeChildren([zib("a")]);
  // Now both are tags, and the exact spelling goes before the older tag.
  expect(await found("Novel", "novel")).toEqual(["Novel", "novel"]);
});

test("a name that a kind of notes has is free for people", async () => {
  const [name, code] = [".Website", BuiltInPowerupCode.Website];
  // Both have the same key string, but only "kind" represents a powerup. The lookup has to pass it
  // over and give the ordinary note.
  const zib = await openOutline("kind\nWebsite", {
    kind: { key: ["Website"], [ZibFieldKeys.DUPLICATE_KEY_STRING]: name, [ZibFieldKeys.REPRESENTS_POWERUP]: code },
    Website: { [ZibFieldKeys.DUPLICATE_KEY_STRING]: name },
  });
  expect((await findTagNamed("Website", zib("kind").owner))?._id).toBe("Website");
  // Neither counts the other as a note of the same name.
  expect(["kind", "Website"].map((id) => zib(id).hasSiblingZibsWithMatchingKey())).toEqual([false, false]);
});

test("the list of tags begins with the most used ones, also those that were never made on purpose", async () => {
  const zib = await openOutline("a\nb\ncommon\nunused");
  const { owner } = zib("a");
  // Two instances against one for "Rare" decide the order, as the list is sorted by their number
  // unless told otherwise.
  await zib("common").addTypeChildren([zib("a"), zib("b")]);
  const rare = await createTag("Rare", owner);
  await rare!.addTypeChildren([zib("a")]);
  expect(await createTag(" ", owner)).toBeUndefined();
  const names = (search = "") =>
    sortedTags(rare!.getTinyGraph().getTagNumberIds(), search, owner).map((tag) => tag.getTagNameAsString());
  // "unused" is missing because it has no instances. "OMM" finds "common": capitals do not matter,
  // and a part of the name is enough.
  expect([names(), names("OMM")]).toEqual([["common", "Rare"], ["common"]]);
});
