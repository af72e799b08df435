import { beforeAll, expect, test, vi } from "vitest";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { mergeDialogs, removalDialogs } from "../needs.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";

const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
/**
 * Indentation makes the parents, and a line without a `key` of its own has its id as its text. The
 * order counts too: expected lists of children follow it.
 */
const OUTLINE = `
  doc
    a
      a1
    b
      b1
      b2
    c
      c1
  other
    r
    portal
`;

beforeAll(() => registerBuiltInPowerups([]));

test("everything that hangs on the merged ones passes to the survivor", async () => {
  const zib = await openOutline(OUTLINE, {
    r: {
      key: [to("b"), " and ", to("c")],
      value: [{ i: RichTextElementKind.TEXT, text: "x", [RichTextMark.INLINE_LINK]: "b" }],
    },
    b: { value: ["back"], type_parents: { other: { t: true } } },
    b1: { type_parents: { c: { t: true } } },
    portal: { type: ZibType.PORTAL, portalType: PortalType.PORTAL, portal_included: { c: { d: "a0" } } },
  });
  await zib("b").setPowerupPropertyAsEnum("t", "s", "Finished");
  await zib("other").setPowerupProperty("sp", "q", ["query: ", to("c")]);
  expect(await zib("a").mergeAll([zib("b"), zib("c")])).toBe(true);

  // The merged ones can no longer be looked up. Their children come after the survivor's own, in
  // the order in which the lines were passed: first those of b, then c1.
  expect([zib("b"), zib("c")]).toEqual([undefined, undefined]);
  expect(idsOf(zib("a").childrenZibLazy())).toEqual(["a1", "b1", "b2", "c1"]);
  expect(zib("r").key).toEqual([to("a"), " and ", to("a")]);
  expect(zib("r").value).toMatchObject([{ [RichTextMark.INLINE_LINK]: "a" }]);
  expect(zib("other").getPowerupPropertyReferencedZibIds("sp", "q")).toEqual(["a"]);
  // Line a has no value, so the only one there is, that of b, passes on without a question to the
  // user.
  expect([zib("a").value, zib("a").getPowerupProperty("t", "s")]).toEqual([["back"], "Finished"]);
  // Tags move in both directions: a inherits the tag that b had, and b1, which was tagged with c,
  // is now tagged with a.
  expect([zib("a").typeParentIds(), zib("b1").typeParentIds()]).toEqual([["other"], ["a"]]);
  expect(idsOf(zib("portal").portalContext("portal").visibleChildrenZib())).toEqual(["a"]);
  expect(zib("a").zibIdsMergedIntoThis()).toEqual(["b", "c"]);
});

const picture = (url: string, fields = {}) => ({ i: RichTextElementKind.IMAGE, title: "image.png", url, ...fields });
const slot = (v: string) => ({ v: { v: [v], s: v } });
const on = (day: string) => ({ powerup_slots: { t_s: slot("Unfinished"), t_dd: slot(day) } });
// Both lines get the same stored name, so the lookup finds a pair in each row and only the
// comparison in `isTwinOf` decides. With the cover, for example, the address of the picture is
// equal, but one side has an empty list of drawn items and the other has one rectangle.
test.each([
  ["the same words", {}, {}, true],
  ["one picture", { key: [picture("a.png")] }, { key: [picture("a.png")] }, true],
  ["two pictures of one name", { key: [picture("a.png")] }, { key: [picture("b.png")] }, false],
  [
    "a picture that was covered later",
    { key: [picture("a.png")] },
    { key: [picture("a.png", { drawingData: { items: [{ _id: "cover", type: "rect" }] } })] },
    false,
  ],
  ["to-dos of two days", on("2027-02-01"), on("2027-03-01"), false],
  ["to-dos of one day", on("2027-02-01"), on("2027-02-01"), true],
])("which of two lines count as duplicates: %s", async (_, a, b, expected) => {
  // The name as an earlier version has stored it.
  const named = { key: ["same"], dup_key: "doc.image.png" };
  const zib = await openOutline(OUTLINE, { a: { ...named, ...a }, b: { ...named, ...b } });
  // Asked from both sides, because the badge has to show on both lines or on neither.
  expect([zib("a"), zib("b")].map((each) => each.hasSiblingZibsWithMatchingKey())).toEqual([expected, expected]);
});

test("pictures beside the merged lines come to the end of the text, unless the same one is there", async () => {
  const covered = picture("a.png", {
    drawingData: { items: [{ _id: "cover", type: "rect", occlusionCard: { cId: "c" } }] },
  });
  const zib = await openOutline(OUTLINE, { a: { key: ["a", picture("b.png")] } });
  await zib("b").setPowerupProperty("im", "i", [covered]);
  await zib("c").setPowerupProperty("im", "i", [picture("b.png")]);
  await zib("a").mergeAll([zib("b"), zib("c")]);
  // From b comes the covered picture. That of c is already in the text of a, so it is not added a
  // second time.
  expect(zib("a").key).toEqual(["a", picture("b.png"), covered]);
});

test("pictures in a name that becomes an alias come along, also when it reads as the other one", async () => {
  const named = (url: string) => ({ key: ["Heart", picture(url)] });
  const zib = await openOutline(OUTLINE, { a: named("a.png"), b: named("b.png") });
  await zib("a").mergeAndSetAlias(zib("b"));
  // The word is the same in both names and stays there once, but the pictures differ in their
  // address, so that of b is appended.
  expect(zib("a").key).toEqual(["Heart", picture("a.png"), picture("b.png")]);
});

test("who merges to-dos by hand keeps the state and the day of the first", async () => {
  const zib = await openOutline(OUTLINE);
  const set = async (id: string, slots: Record<string, string>) => {
    for (const [code, text] of Object.entries(slots)) await zib(id).setPowerupPropertyAsEnum("t", code, text);
  };
  await set("a", { s: "Unfinished", dd: "2027-03-01" });
  await set("b", { s: "Finished", dd: "2027-02-01", dt: "10:00", r: "Monthly", sd: "2027-01-20", st: "08:00", p: "1" });
  await zib("a").merge(zib("b"));
  const held = ["s", "dd", "dt", "r", "sd", "st", "p"].map((code) => zib("a").getPowerupProperty("t", code));
  // Slots that a has filled win, and empty ones are filled from b, as with `sd`, `st` and `p`. The
  // exceptions are `dt` and `r`: 10:00 and Monthly were set beside the day 2027-02-01, which is
  // dropped, and do not move to 2027-03-01.
  expect(held).toEqual(["Unfinished", "2027-03-01", undefined, undefined, "2027-01-20", "08:00", "1"]);
});

test("the survivor keeps what its powerups say, with all that is to be edited later, and nothing about the place of another highlight", async () => {
  const zib = await openOutline(OUTLINE);
  const set = async (id: string, slots: Record<string, string>) => {
    for (const [key, text] of Object.entries(slots)) {
      const [code, slot] = key.split(".") as [string, string];
      await zib(id).setPowerupProperty(code, slot, [text]);
    }
  };
  await set("a", { "e.m": "Add a source", "h.c": "Red", "n.d": "first page", "de.s": "Active" });
  await set("b", {
    "e.m": "Shorten",
    "h.c": "Blue",
    "n.d": "last page",
    "n.p": "other.pdf",
    "cd.l": "python",
    "de.s": "Paused",
  });
  // Their templates.
  for (const id of ["a", "b"]) await zib(id).setPowerupPropertyAsId("u", "a", `${id}1`);
  await zib("a").merge(zib("b"));
  const held = ["e.m", "h.c", "n.d", "n.p", "cd.l", "de.s"].map((key) =>
    zib("a").getPowerupProperty(...(key.split(".") as [string, string])),
  );
  // Only `e.m` is joined, with a space between. `n.p` stays empty although a has none, since
  // "other.pdf" beside "first page" would mix two places, whereas `cd.l` is simply filled from b.
  expect(held).toEqual(["Add a source Shorten", "Red", "first page", undefined, "python", "Active"]);
  expect(zib("a").getPowerupPropertyReferencedZibId("u", "a")).toBe("a1");
});

test("what is private by its place stays so at the top level, and where it is merged", async () => {
  const zib = await openOutline(OUTLINE, { doc: { [ZibFieldKeys.APPLIED_POWERUPS]: { k: { v: true } } } });
  await zib("r").merge(zib("b"));
  await zib("c").setParent(undefined);
  const isPrivate = ["r", "b1", "c1", "other"].map((id) => zib(id).getHasAncestorWithPrivatePowerup());
  // Lines b and c were private only through doc. When b goes into r, r takes that on, and b1 has
  // it from there; c keeps it at the top level, so c1 does too. It does not climb up to other, and
  // a needs no mark of its own while it stays below doc.
  expect([isPrivate, zib("a").getDirectlyHasPrivatePowerup()]).toEqual([[true, true, true, false], false]);
});

test("a merge that is refused or given up leaves everything as it was", async () => {
  const zib = await openOutline(OUTLINE, {
    a: { value: ["one"] },
    b: { value: ["two"] },
    c: { [ZibFieldKeys.REPRESENTS_POWERUP]: "x" },
  });
  // A deep copy, so that a nested field changed in place would still show up in the comparison.
  const before = structuredClone({ ...zib("a") });
  // Three different ways to fail: the survivor lies below the line it should take in, the other
  // line is a power-up, and the values "one" and "two" differ without one being chosen.
  expect(await zib("a1").merge(zib("a"))).toBe(false);
  expect(await zib("a").merge(zib("c"))).toBe(false);
  expect(await zib("a").mergeAndSetAlias(zib("b"))).toBeUndefined();
  expect({ ...zib("a") }).toEqual(before);
  expect(idsOf(zib("doc").childrenZibLazy())).toEqual(["a", "b", "c"]);
});

test("of all differing values the user chooses one", async () => {
  const zib = await openOutline(OUTLINE, { a: { value: ["1"] }, b: { value: ["2"] }, c: { value: ["3"] } });
  // The survivor comes first in the list to choose from, so index 2 is c.
  const restore = provide(mergeDialogs, { chooseValue: async (zibs) => zibs[2] });
  await zib("a").mergeAll([zib("b"), zib("c")]);
  restore();
  expect(zib("a").value).toEqual(["3"]);
});

test.each([true, false])("what others read is merged once it is settled whether they go on: %s", async (isSettled) => {
  const zib = await openOutline(OUTLINE, { b: { value: ["back"] } });
  const asked: unknown[] = [];
  const restore = provide(removalDialogs, {
    ...removalDialogs(),
    // The outer function is called while the merge is planned, the inner one just before it goes
    // on. `push` returns the new length, here 1, so the answer is `isSettled`. That b is noted a
    // single time shows that the second round of planning does not ask again.
    unsharingQuestion: async (zibs) => async () => asked.push(idsOf([...zibs])) > 0 && isSettled,
  });
  expect(await zib("a").merge(zib("b"))).toBe(isSettled);
  restore();
  expect([asked, zib("a").value]).toEqual([[["b"]], isSettled ? ["back"] : undefined]);
});

test("with an alias, references read as before and a portal takes the place", async () => {
  const zib = await openOutline(OUTLINE, {
    b: { [ZibFieldKeys.ALIASES]: [{ aliasId: "x", alias: "second name" }] },
    r: { key: [to("b"), ", ", { ...to("b"), aliasId: "x" }] },
  });
  const portal = await zib("other").mergeAndSetAlias(zib("b"), { portalId: "doc" });
  // Both references now lead to the survivor, yet the first still reads "b", and the second keeps
  // the alias that came along with b.
  expect(zib("r").getKeyAsString()).toBe("b, second name");
  expect(zib("doc").childrenZibLazy()).toEqual([zib("a"), portal, zib("c")]);
  // The portal stands between a and c, where b was, and shows below the survivor just the children
  // that came from b, not r and portal, which other had before.
  expect(idsOf(portal!.descendantsInViewSorted())).toEqual(["other", "b1", "b2"]);
  // Here `undefined` does not mean a refusal: c is merged, as the next check shows, but no portal
  // is made, since a is already a child of doc.
  expect(await zib("a").mergeAndSetAlias(zib("c"), { portalId: "doc" })).toBeUndefined();
  expect(zib("doc").childrenZibLazy()).toEqual([zib("a"), portal]);
});

test("sentences keep the words of an alias that is deleted, and properties the note that they hold", async () => {
  const zib = await openOutline("a\n  a1\nb\n  b1\n    b2", {
    a: { [ZibFieldKeys.ALIASES]: [{ aliasId: "x", alias: "those" }] },
    a1: { key: ["see ", { ...to("a"), aliasId: "x", b: true }, to("a")] },
    b1: { [ZibFieldKeys.APPLIED_POWERUPS]: { y: { v: true } } },
    b2: { key: [to("b1")], value: [{ ...to("a"), aliasId: "x" }] },
  });
  await zib("a").deleteAlias("x");
  // The aliased reference turns into linked text and keeps its other mark, `b`. The plain
  // reference beside it has no alias to lose and stays as it is.
  expect(zib("a1").key).toEqual(["see ", { i: "m", text: "those", b: true, [RichTextMark.INLINE_LINK]: "a" }, to("a")]);
  // As mere text, the value would no longer hold the note, so the reference stays, even with the
  // id of the deleted alias.
  expect(zib("b2").value).toEqual([{ ...to("a"), aliasId: "x" }]);
});

test("a line that names the one it is joined with says its name once", async () => {
  const link = { i: RichTextElementKind.TEXT, text: "there", [RichTextMark.INLINE_LINK]: "b" };
  const zib = await openOutline(OUTLINE, { a: { key: ["see ", to("b"), " or ", link, "b"] }, b1: { key: [to("b")] } });
  await zib("a").merge(zib("b"));
  // The text read the same before the merge. The reference and the link to b would now lead from a
  // to itself, so they become plain words, while b1, another line, is pointed to a.
  expect(zib("a").getKeyAsString()).toBe("see b or thereb");
  expect([JSON.stringify(zib("a").key).includes("qId"), zib("b1").key]).toEqual([false, [to("a")]]);
});

test("a line whose children cannot go along stays with them", async () => {
  const zib = await openOutline(OUTLINE, {
    portal: { type: ZibType.PORTAL, portalType: PortalType.PORTAL },
    c1: { [ZibFieldKeys.REPRESENTS_POWERUP]: "x" },
  });
  // The first is refused because a portal cannot take in children, the second because c1 is a
  // power-up and those were not allowed.
  expect([await zib("portal").merge(zib("b")), await zib("a").merge(zib("c"))]).toEqual([false, false]);
  expect(idsOf(zib("doc").allDescendants())).toEqual(["a", "a1", "b", "b1", "b2", "c", "c1"]);
});

test("nothing is merged into a line that was removed while the user chose", async () => {
  const zib = await openOutline(OUTLINE, { a: { value: ["1"] }, b: { value: ["2"] } });
  const restore = provide(mergeDialogs, {
    async chooseValue(zibs) {
      // Removes the survivor, a, before b is chosen. Planning runs once more after the answer and
      // no longer finds a; otherwise b1 and b2 would move below a line that is gone.
      await zibs[0]!.remove(RemoveReason.TEST);
      return zibs[1];
    },
  });
  expect(await zib("a").merge(zib("b"))).toBe(false);
  restore();
  expect(idsOf(zib("b").childrenZibLazy())).toEqual(["b1", "b2"]);
});

test("a document takes in one of its own lines and stays where it is; a cleared slot takes nothing from it", async () => {
  const zib = await openOutline(OUTLINE, { a1: { type: ZibType.CONCEPT } });
  await zib("doc").setPowerupPropertyAsEnum("t", "dd", "2026-03-09");
  await zib("a1").setTodoStatus("Unfinished");
  // Clears the slot on purpose: that a1 has been given no day must not erase the day of doc.
  await zib("a1").setPowerupPropertyAsEnum("t", "dd", undefined);
  const warning = vi.spyOn(console, "warn");
  // This way round is allowed, as only a survivor below the merged line is refused. No parent is
  // taken over from a1, which would put doc below itself.
  expect(await zib("doc").merge(zib("a1"))).toBe(true);
  expect([zib("doc").parent, zib("doc").type]).toEqual([null, ZibType.CONCEPT]);
  expect(zib("doc").getPowerupProperty("t", "dd")).toBe("2026-03-09");
  expect(warning).not.toHaveBeenCalled();
});

test("concepts leave portals where they stood, and none inside the one from the top level", async () => {
  const zib = await openOutline(OUTLINE);
  expect(await zib("other").mergeWithConceptsWithMatchingKey([zib("b")])).toBe(true);
  // Skips a: the portal is the second child of doc, in the place that b has left.
  const [, portal] = zib("doc").childrenZibLazy();
  expect(idsOf(portal!.portalContext(portal!._id).visibleChildrenZib())).toEqual(["other"]);
  expect(idsOf(zib("other").childrenZibLazy())).toEqual(["r", "portal", "b1", "b2"]);
});

test("a note without a study plan takes over that of the merged one, and one with a plan keeps it", async () => {
  const learned = {
    learn_pdf_generation: { sectionOrder: ["1"] },
    learn_pdf_state: { lastOpenedSectionId: "1" },
  };
  const quiz = { examName: "Quiz", learnPdfZibId: "b" } as object;
  const zib = await openOutline(OUTLINE, {
    a: { learn_pdf_classification: { classification: "exam" } },
    b: learned,
    b1: { applied_powerups: { lpc: { v: true } }, learn_pdf_exam_questions: { quiz } },
    c: { learn_pdf_generation: { sectionOrder: ["2"] } },
  });
  await zib("a").mergeAll([zib("b")]);
  expect(zib("a")).toMatchObject({ ...learned, learn_pdf_classification: null });
  // The exam lies on b1, which moved along as a child, and its pointer to b has to follow to a.
  expect((await zib("a").getLearningContent()).exams.get("quiz")?.learnPdfZibId).toBe("a");
  // By now a holds the plan of b with section "1", so both sides have one and that of the
  // survivor, section "2", stays.
  await zib("c").mergeAll([zib("a")]);
  expect(zib("c").learn_pdf_generation).toMatchObject({ sectionOrder: ["2"] });
});
