/*
 * Checks that a note and a card leave bareDocument without the user's words, yet with links,
 * places, choices and answer times. The word planted in each text field is “secret”, so one search
 * through the JSON covers nested places too.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { bareDocument } from "./without_texts.ts";

test("what goes out without texts holds none of the user's words, but links, choices and answers", () => {
  // Whether a slot holds a choice or words is looked up among the registered powerups, so this has
  // to come before bareDocument.
  registerBuiltInPowerups([]);
  const slot = (s: string, v: unknown[] = [s]) => ({ v: { v, s }, ",u": 1 });
  const note = {
    _id: "a",
    owner: "x",
    parent: "b",
    key: ["secret", { i: "q", _id: "c" }],
    value: ["secret"],
    alias_list: [{ aliasId: "z", alias: "secret" }],
    srcZibId: "file:secret.md",
    singleton_key: "p.w.secret",
    handwriting_text: { text: "secret" },
    t: "secret",
    field_of_later: ["secret"],
    is_collapsed: true,
    type_parents: { g: { t: true } },
    source_sentence: "secret",
    drawing_items: {
      d: { i: { _id: "d", type: "text", text: ["secret"], x: 5 } },
      e: { i: { _id: "e", type: "squiggle", p: [1] } },
    },
    powerup_slots: {
      h_c: slot("Red"),
      e_m: slot("secret", ["secret", { i: "q", _id: "d" }]),
      o_f: slot("true"),
      sp_f: slot('query: "secret"'),
    },
    crt: { e: { m: { v: "secret", s: "secret" } } },
  };
  const bare = bareDocument(note, "zib");
  expect(JSON.stringify(bare)).not.toContain("secret");
  // toMatchObject passes over fields that aren't named here: that the others hold no words is
  // shown by the search above alone.
  expect(bare).toMatchObject({
    parent: "b",
    is_collapsed: true,
    type_parents: { g: { t: true } },
    key: ["Lorem Ipsum", { _id: "c" }],
    drawing_items: { d: { i: { x: 5 } }, e: { i: null } },
    powerup_slots: { h_c: slot("Red"), e_m: { v: { v: ["Lorem Ipsum", { _id: "d" }] } }, o_f: slot("true") },
  });
  const answer = { date: 1, score: 1, selectedMultiChoiceAnswer: "secret" };
  const card = bareDocument({ _id: "f", owner: "x", zibId: "a", nextTime: 3, h: [answer] }, "cards");
  // Fields that the answer lacks are copied as undefined, and the way through JSON drops them.
  expect(JSON.parse(JSON.stringify(card))).toMatchObject({ nextTime: 3, h: [{ date: 1, score: 1 }] });
  expect(JSON.stringify(card)).not.toContain("secret");
});
