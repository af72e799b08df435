/*
 * Checks that a text sent back for a line changes the words that differ and leaves references,
 * clozes, pictures and backs in place. The tests share one server, and each opens its own notes
 * through `openNotes`, which loads the code under test after the model is open. Most write through
 * real notes: the line is shown as text, edited, read with `readSentLine` and stored with
 * `writeSentLine`. The last works on rich text alone and adds random edits to chosen cases.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
// Models are closed while their server still runs, so the order matters.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * The address is a bare file name behind the prefix, the only form in which `linesOfModel` turns a
 * picture in Markdown back into an image.
 */
const picture = { i: "i", url: "%LOCAL_FILE%heart.png" } as const;
const recording = { i: "a", url: "%LOCAL_FILE%beat.mp3" } as const;
const cloze = (text: string) => ({ i: "m", text, cId: "a" }) as const;

/**
 * The current knowledge base is set before any note is made. `secret` is private, so that
 * references to it can show whether its name leaks into a text.
 */
async function openNotes() {
  const model = await openModel(server);
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  const { provideLineTexts } = await import("#client/editor/outline/notes/zib_notes.ts");
  provideLineTexts();
  const valve = await model.createZib("userA", { key: ["Valve"] });
  const secret = await model.createZib("userA", { key: ["Zebra illness"] });
  await secret.setIsPrivate(true);
  return { ...model, ...(await import("./sent_lines.ts")), valve, secret };
}

/** As outlines are shown to tutor and assistants. */
async function shownTo(zib: ZibObject): Promise<string> {
  const { readSharedOutline } = await import("#client/editor/note_views/shared_notes.ts");
  // Cuts the first bullet and all from the first ` <ZibId>` on. With the `s` flag the dot runs
  // over line breaks, and without `m` the anchors mean the whole text, so a line with a break of
  // its own keeps both rows.
  return (await readSharedOutline(zib, 10)).text.replace(/^- | <ZibId>.*$/gs, "");
}

test("a corrected typo changes nothing else in a line", async () => {
  const { createZib, readSentLine, secret, valve, writeSentLine } = await openNotes();
  const named = { i: "q", _id: valve._id } as const;
  const hidden = { i: "q", _id: secret._id } as const;
  // Each case has the line, the typo, its correction and the line expected afterwards.
  const cases: [RichText, string, string, RichText][] = [
    [
      ["The hart has ", cloze("four"), " chambers, see ", named, picture],
      "hart",
      "heart",
      ["The heart has ", cloze("four"), " chambers, see ", named, picture],
    ],
    [["Causs of ", hidden, " in horses"], "Causs", "Causes", ["Causes of ", hidden, " in horses"]],
    [["roses are red\nviolets ar blue"], "ar blue", "are blue", ["roses are red\nviolets are blue"]],
    [["# of cels"], "cels", "cells", ["# of cells"]],
    [["Teh beat", recording], "Teh", "The", ["The beat", recording]],
    [["1. Fil {{name}} in"], "Fil", "Fill", ["1. Fill {{name}} in"]],
    [["2*3*4 and snake_case_nam"], "nam", "name", ["2*3*4 and snake_case_name"]],
    [["std::vector<int> hols >> 1"], "hols", "holds", ["std::vector<int> holds >> 1"]],
    [["See ", named], "See", "See also", ["See also ", named]],
  ];
  for (const [key, typo, right, after] of cases) {
    const zib = await createZib("userA", { key });
    const shown = await shownTo(zib);
    expect(shown).not.toContain("Zebra");
    await writeSentLine("test", zib, (await readSentLine(zib, shown.replace(typo, right)))!);
    // No value may appear: the `>> 1` behind the vector belongs to the text and must not become
    // the back of a card.
    expect([zib.key, zib.value ?? undefined]).toEqual([after, undefined]);
    // The line is now sent back as shown, but with a bullet. `readSentLine` drops the bullet
    // because the line's own text has none, and equal texts must change nothing.
    await writeSentLine("test", zib, (await readSentLine(zib, `- ${await shownTo(zib)}`))!);
    expect(zib.key).toEqual(after);
  }
  const { findZibWithKey } = await import("#client/model/zib/zib_by_key.ts");
  // The recording stood in the line before, so it is not among the added items for which
  // `writeSentLine` looks up or makes notes.
  expect(await findZibWithKey([recording.url], undefined, "userA")).toBeUndefined();
});

test("a back that was not sent stays, a to-do is ticked, and new names and pictures come", async () => {
  const { createZib, readSentLine, writeSentLine } = await openNotes();
  const write = async (zib: ZibObject, text: string) => writeSentLine("test", zib, (await readSentLine(zib, text))!);
  const card = await createZib("userA", { key: ["Captial of Spain"], value: ["Madrid"] });
  await write(card, "Capital of Spain");
  expect([card.key, card.value]).toEqual([["Capital of Spain"], ["Madrid"]]);
  const milk = await createZib("userA", { key: ["milk"] });
  await milk.setTodoStatus("Unfinished");
  await write(milk, "[x] milk");
  expect([milk.key, milk.getTodoStatus()]).toEqual([["milk"], "Finished"]);
  const aorta = await createZib("userA", { key: ["Aorta"] });
  // The tick is the same as the one shown, so only the text changes. The name in brackets becomes
  // a reference to the note that exists already.
  await write(milk, "[x] milk for [[Aorta]] ![](%LOCAL_FILE%heart.png)");
  expect(milk.key).toEqual(["milk for ", { i: "q", _id: aorta._id }, " ", picture]);
  // Two rows for a line without a break of its own are refused as a whole.
  expect(await readSentLine(milk, "one\ntwo")).toBeUndefined();
});

test("a plugin changes words only, whether it may read the names in the line or not", async () => {
  const { changeWords, createZib, secret, valve } = await openNotes();
  const named = { i: "q", _id: valve._id } as const;
  const hidden = { i: "q", _id: secret._id } as const;
  const heart = await createZib("userA", { key: [cloze("hart"), " with ", named, hidden, picture], value: ["beats"] });
  // The reference items keep this line from counting as plain text, so it is changed word by word.
  // Its back is passed through untouched.
  await changeWords(heart, { shown: "hart with ValveZebra illness", sent: "Heart with ValveZebra illness today" });
  expect([heart.key, heart.value]).toEqual([[cloze("Heart"), " with ", named, hidden, picture, " today"], ["beats"]]);
  await changeWords(heart, { shown: "Heart with  today", sent: "Heart with  now" });
  expect(heart.key).toEqual([cloze("Heart"), " with ", named, hidden, picture, " now"]);
  const plain = await createZib("userA", { key: ["one two"] });
  // A line of plain strings that still reads as shown is replaced outright, which keeps the break.
  await changeWords(plain, { shown: "one two", sent: "one\ntwo" });
  expect(plain.key).toEqual(["one\ntwo"]);
  // Somebody has typed on since the plugin has read it.
  const typed = await createZib("userA", { key: ["teh heart beats"] });
  // The line no longer equals `shown`, so only the difference between `shown` and `sent` is
  // applied, and "rt beats" stays.
  await changeWords(typed, { shown: "teh hea", sent: "the hea" });
  expect(typed.key).toEqual(["the heart beats"]);
});

test("references stay whole or go whole, and none is lost whose name was sent", async () => {
  const { createZib } = await openNotes();
  const { changedLine, changesOfLine, wordsFor } = await import("./kept_marks.ts");
  const names = ["left ventricle", "red cells", "osmosis"];
  const notes = await Promise.all(names.map((name) => createZib("userA", { key: [name] })));
  const [ventricle, cells, osmosis] = notes.map(({ _id }) => ({ i: "q", _id }) as const);
  // Shows the line by `wordsFor`, with references as the names of their notes, and applies the
  // changes to the same key without storing anything.
  const change = (key: RichText, sent: string) =>
    changedLine(
      { key },
      changesOfLine(
        { key },
        { shown: [wordsFor(key, "userA")], sent: [sent] },
        { knowledgeBaseId: "userA", readsCards: false },
      ),
    ).key;
  // "ventricles" runs on behind the name, so the reference gives way to plain words.
  expect(change([ventricle!, "s pump blood"], "Left ventricles pump blood")).toEqual(["Left ventricles pump blood"]);
  expect(change(["the ", cells!, " carry oxygen"], "The red blood cells carry oxygen")).toEqual([
    "The red blood cells carry oxygen",
  ]);
  // A capital alone does not cost the reference, which goes on showing its note's own name.
  expect(change([osmosis!, " move water"], "Osmosis moves water")).toEqual([osmosis, " moves water"]);
  const asked = { ...ventricle!, cId: "b" };
  expect(change(["The ", asked, " pumps ", cloze("blood")], "Blood is pumped by the left ventricle")).toEqual([
    cloze("Blood"),
    " is pumped by the ",
    asked,
  ]);
  // As plugins do, which see the last blank.
  expect(change([osmosis!, " is gret "], "osmosis is so great")).toEqual([osmosis, " is so great"]);

  // The same numbers in every run.
  let seed = 7;
  // The product stays below 2^53, so the remainder is exact. All draws share the seed: one more or
  // one fewer changes every later case.
  const random = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  const words = ["the", "left", "ventricle", "red", "cells", "osmosis", "s", "blood", "it", "pump"];
  for (let run = 0; run < 3000; run++) {
    // One to five items, which may touch without a blank, so that names also run into other words.
    const key = Array.from({ length: 1 + random(5) }, (): RichText[number] => {
      const word = words[random(words.length)]!;
      return [` ${word}`, word, cloze(word), ventricle!, cells!, osmosis!, " "][random(7)]!;
    });
    const sent = wordsFor(key, "userA").split(" ");
    for (let changes = 1 + random(3); changes > 0; changes--) {
      // Removes at most one word and puts in at most one, at any place up to the end. Some rounds
      // change nothing.
      sent.splice(random(sent.length + 1), random(2), ...(random(2) ? [words[random(words.length)]!] : []));
    }
    const text = sent.join(" ").replace(/\s+/g, " ").trim();
    if (!text) continue;
    const after = change(key, text);
    const left = wordsFor(after, "userA").replace(/\s+/g, " ").trim();
    // Letter case is ignored because a kept reference shows its own name. The message holds the
    // key and text needed to repeat a failing run.
    expect(left.toLowerCase(), JSON.stringify({ key, text })).toBe(text.toLowerCase());
  }
});
