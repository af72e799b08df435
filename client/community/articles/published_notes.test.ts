/*
 * Checks both directions of an article: what leaves the author's notes when they are published,
 * and what is accepted from an article that a stranger wrote. Small outlines are built in which
 * indentation makes the tree and a note's id equals its text, with further fields given by id. The
 * publishing tests then compare the notes to be sent with what readers may have; the last test
 * feeds raw data straight to the reading side.
 */
import { beforeAll, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { notesOfArticle, notesToPublish } from "./published_notes.ts";

const { Class, CustomCSS, Deck, Document, EditLater, Image, LearnPDFContent, SuperPrivate, Todo } = BuiltInPowerupCode;
const on = { v: true };

beforeAll(() => registerBuiltInPowerups([]));

test("an article takes along what its readers need, and nothing of the rest of the notes", async () => {
  const to = (_id: string) => ({ i: "q", _id }) as const;
  // Only "line" and "other" lie below "cells"; "wall" and "diary" stand beside it, outside the
  // article, so references to them cannot be kept.
  const find = await openOutline("cells\n  line\n  other\nwall\ndiary", {
    cells: {
      ...{ parent: null, ai_data: { prompt: "mine" }, lastPracticed: 5 },
      applied_powerups: { [Deck]: on },
      powerup_slots: { [`${Deck}_s`]: { v: { s: "Paused" } }, [`${Deck}_t`]: { v: { s: "Plants" } } },
    },
    line: {
      key: ["See ", to("other"), to("wall"), to("diary"), { ...to("wall"), pin: true }, { ...to("wall"), cId: "c" }],
      value: [
        { i: "i", url: "%LOCAL_FILE%a.png", uploadDevice: { id: "d", name: "Ada's laptop", uploadTime: 1 } },
        { i: "m", text: "slides", linkUrl: "%LOCAL_FILE%b.pdf" },
      ],
      type_parents: { other: { t: true }, diary: { t: true } },
    },
    diary: { applied_powerups: { [SuperPrivate]: on } },
  });
  const [root, line] = await notesToPublish(find("cells"));
  expect(root).toMatchObject({ _id: "cells", parent: null, key: ["cells"] });
  // The pause belongs to the author and falls away. The other slot is public, and because of it
  // the deck itself is published too: a deck with nothing but the author's slots would be left
  // out.
  expect(root!.powerup_slots).toEqual({ [`${Deck}_t`]: { v: { s: "Plants" } } });
  expect(Object.keys(root!)).not.toEqual(expect.arrayContaining(["ai_data"]));
  expect(Object.keys(root!).filter((field) => ["x", "owner", "lastPracticed", "u"].includes(field))).toEqual([]);
  // In order: "other" is in the article and stays a reference; "wall" is outside and becomes its
  // name; the private "diary" must not even give its name; a pinned reference becomes an empty
  // text; and one inside a cloze becomes a text item, because a bare string could not carry its
  // `cId`.
  expect(line!.key).toMatchObject([
    "See ",
    to("other"),
    "wall",
    expect.not.stringContaining("diary"),
    "",
    { text: "wall", cId: "c" },
  ]);
  // Addresses of local files are turned into ones that others can open, and the device from which
  // a file came is dropped.
  expect(line!.value).toEqual([
    { i: "i", url: expect.stringMatching(/^(?!%).*a\.png$/) },
    { i: "m", text: "slides", linkUrl: expect.stringMatching(/^(?!%).*b\.pdf$/) },
  ]);
  // "diary" is no note of the article, so its entry goes while that of "other" stays.
  expect(line!.type_parents).toEqual({ other: { t: true } });
});

test("values of properties are no cards for readers either, unless their column makes some", async () => {
  const { Slot, UsedAsTag } = BuiltInPowerupCode;
  const slot = { applied_powerups: { [Slot]: on } };
  const to = (_id: string) => [{ i: "q", _id }] as const;
  const find = await openOutline("drugs\n  Ibuprofen\n    dose\n    brand\nDrug\n  Dose\n  Brand", {
    Drug: { applied_powerups: { [UsedAsTag]: on } },
    Dose: slot,
    Brand: { ...slot, generate_cards_for_column: "forward" },
    Ibuprofen: { type_parents: { Drug: { t: true } } },
    dose: { key: to("Dose"), value: ["400 mg"] },
    brand: { key: to("Brand"), value: ["Advil"] },
  });
  const notes = await notesToPublish(find("drugs"));
  const isOff = (id: string) => notes.find(({ _id }) => _id === id)!.disable_forward_card === true;
  // "Dose" and "Brand" both lie outside the article, so their values would reach readers as
  // ordinary fronts and backs. "dose" is therefore switched off, while "brand" keeps its card
  // because its column makes some. "Ibuprofen" stands for no column and is left alone.
  expect(["dose", "brand", "Ibuprofen"].map(isOff)).toEqual([true, false, false]);
});

test("what was erased, planned for an exam or learnt stays with the author, in drawings, properties and hidden notes", async () => {
  const photo = { url: "%LOCAL_FILE%a.png", uploadDevice: { id: "d", name: "Ada's laptop", uploadTime: 1 } };
  const items: DrawingItem[] = [
    { _id: "pin", type: "text", text: ["my PIN"], deletedAt: 7 },
    { _id: "said", type: "text", text: ["hello ", { i: "q", _id: "diary" }] },
  ];
  const find = await openOutline("cells\n  quiz\n    answer\n  line\n  plain\ndiary", {
    cells: {
      applied_powerups: { [Deck]: on, [Class]: on },
      powerup_slots: {
        [`${Deck}_ec`]: { v: { v: ["Second try"], s: "Second try" }, ",u": 5 },
        [`${Class}_et`]: { v: { s: '{"evidence":"said in class"}' } },
      },
    },
    quiz: { applied_powerups: { [LearnPDFContent]: on } },
    line: {
      key: ["See", { i: "r", imgId: "r", drawing: { items } }],
      drawing_items: {
        pin: { i: items[0]!, ",u": 5 },
        gone: { i: null, ",u": 5 },
        photo: { i: { _id: "photo", type: "image", ...photo }, ",u": 5 },
      },
      applied_powerups: { [Image]: { ...on, ",u": 5 } },
      powerup_slots: { [`${Image}_i`]: { v: { v: [{ i: "i", ...photo }], s: "" }, ",u": 5 } },
    },
    plain: {
      drawing_items: { pin: { i: items[0]! } },
      applied_powerups: { [EditLater]: on },
      powerup_slots: { [`${EditLater}_m`]: { v: { v: ["ask Ben"], s: "ask Ben" } } },
    },
    diary: { key: ["secret"], applied_powerups: { [SuperPrivate]: on } },
  });
  const sent = await notesToPublish(find("cells"));
  // "quiz" is hidden as a note of learning, and "answer" goes with it because its parent is
  // hidden.
  expect(sent.map(({ _id }) => _id)).toEqual(["cells", "line", "plain"]);
  // Searches the whole text of what is sent, so that a leak is found however deeply it is nested,
  // including the keys ending in `,u` that hold times of writing.
  expect(JSON.stringify(sent)).not.toMatch(/PIN|secret|diary|Second try|said in class|ask Ben|laptop|LOCAL_FILE|,u"/);
  const url = expect.stringMatching(/a\.png$/);
  expect(sent[1]).toMatchObject({
    key: ["See", { drawing: { items: [{ _id: "said", text: ["hello ", expect.any(String)] }] } }],
    drawing_items: { photo: { i: { url } } },
    powerup_slots: { [`${Image}_i`]: { v: { v: [{ url }] } } },
  });
  // Its only drawing item was erased, and a field that is left empty is not sent.
  expect(Object.keys(sent[2]!)).not.toContain("drawing_items");
});

test("pausing or pinning a shared document changes nothing for its readers", async () => {
  const plain = { applied_powerups: { [Document]: on }, powerup_slots: { [`${Document}_s`]: { v: { s: "Draft" } } } };
  const paused = {
    applied_powerups: { ...plain.applied_powerups, [Deck]: on },
    powerup_slots: { [`${Document}_s`]: { v: { s: "Pinned" } }, [`${Deck}_s`]: { v: { s: "Paused" } } },
  };
  const find = await openOutline("before\nafter", { before: plain, after: paused });
  const [[before], [after]] = await Promise.all([notesToPublish(find("before")), notesToPublish(find("after"))]);
  const fields = ({ applied_powerups, powerup_slots }: Record<string, unknown>) => ({
    applied_powerups,
    powerup_slots,
  });
  // "Pinned" and "Draft" both go out as "Draft". The deck of "after" has only its pause, which is
  // the author's, so the deck falls away along with that slot.
  expect(fields(after!)).toEqual(fields(before!));
});

test("of what a stranger wrote only sound notes of the article are taken, without rights", () => {
  const zib = [
    { _id: "root", parent: "elsewhere", key: ["Cells"], x: 1000, owner: "me", singleton_key: "today" },
    {
      _id: "line",
      parent: "root",
      f: "a1",
      key: ["Wall"],
      applied_powerups: { [CustomCSS]: on, [Todo]: on, [Document]: on },
    },
    { _id: "styled", parent: "line", key: [], powerup_slots: { [`${CustomCSS}_x`]: { v: { s: "*{}" } } } },
    { _id: "text", parent: "root", key: "no list" },
    { _id: "stray", parent: "nobody", key: ["Stray"] },
    { _id: "a", parent: "b" },
    { _id: "b", parent: "a" },
    null,
    "note",
  ];
  // The root loses its foreign parent, its owner and other fields that are not published. Custom
  // styles go together with their slot, which leaves `powerup_slots` empty. "text" fails the
  // schema because its key is no list, as do `null` and "note"; "stray", "a" and "b" cannot be
  // reached from the root.
  expect(notesOfArticle({ rootZibId: "root", zib })).toEqual([
    { _id: "root", parent: null, key: ["Cells"] },
    { _id: "line", parent: "root", f: "a1", key: ["Wall"], applied_powerups: { [Todo]: on, [Document]: on } },
    { _id: "styled", parent: "line", key: [], powerup_slots: {} },
  ]);
  expect(notesOfArticle({ rootZibId: "root", zib: "<html>" })).toEqual([]);
  // "a" and "b" are each other's parent. The walk takes "a", then "b", then meets "a" again and
  // skips it, so it ends with two notes instead of running forever.
  expect(notesOfArticle({ rootZibId: "a", zib })).toHaveLength(2);
});
