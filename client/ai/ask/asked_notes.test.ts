/*
 * Checks against real notes on a test server what a model's reply does to the lines it was asked
 * about: which keep their identity, and which move, change, go or are created. The usual path is
 * to build a small document, have AskedNotes.read number its lines, parse a reply with
 * readReplyLines, and pass it through numbered or inPlace where the case needs that. replaceWith
 * or insertBelow then writes the result, and the notes are read again and compared by text, id and
 * parent. The tests share one server, but each opens its own model and makes its own documents.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichTextItem } from "#client/records/rich_text.ts";
import { FieldLocation } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { mergeGeneratedOutline, readReplyLines } from "./reply_lines.ts";

const server = await TestServer.start();
// Models are closed while the server on which they were opened still runs.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a reply takes the place of lines, which stay themselves, and touches nothing that the model has not seen", async () => {
  await openModel(server);
  // The modules that work on notes are loaded inside each test, after openModel has run, and not
  // with the imports at the top.
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const document = await createZib();
  const add = (text: string, value?: string, parent = document) =>
    createChildZib(parent, { key: [text], ...(value && { value: [value] }) });
  const before = await add("Before");
  const notes = [await add("One"), await add("Two", "2"), await add("Three"), await add("Four")];
  // Being private, this child gets no number and is missing from the input. It also keeps "Three"
  // alive below: replaceWith removes an unused line only if it has no children left.
  const secret = await add("My secret", undefined, notes[2]);
  await secret.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  await add("After");
  // A child that the editor does not show is filtered out when the lines are numbered. It has no
  // text, so it is the blank entry under "One" in the expected outline.
  const strokes = await createChildZib(notes[0]!, { [ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]: true });

  const asked = (await AskedNotes.read(notes))!;
  expect(asked.input).toBe("- One [1]\n- Two >> 2 [2]\n- Three [3]\n- Four [4]");
  // "Four" brings its number; "Three" and "One" get theirs back by equal text. The second "One"
  // gets none: number 1 is spent, and the free number 2 lies before the 4 that precedes it.
  const forgotten = asked.numbered(readReplyLines("- Three\n  - New\n- One\n- Four [4]\n- One"));
  expect(forgotten.map(({ number }) => number)).toEqual([3, 1, 4, undefined]);
  // A number counts once. The first [2] rewrites "Two" and takes "One" below it; the second [2]
  // finds the number used, so "Six" becomes a new line. "Four" is not named and has no children,
  // so it goes.
  await asked.replaceWith(readReplyLines("- Number two >> 2 [2]\n  - One [1]\n- Five >> 5\n- Six [2]"));
  const shown = async (parent: ZibObject, depth = 0): Promise<string[]> => {
    const below = await parent.childrenZibAsync();
    const texts = await Promise.all(
      below.map(async (zib) => [
        "  ".repeat(depth) + [zib.getKeyAsString(), ...(zib.value ?? [])].join("|"),
        ...(await shown(zib, depth + 1)),
      ]),
    );
    return texts.flat();
  };
  expect(await shown(document)).toEqual([
    "Before",
    "Number two|2",
    "  One",
    "    ",
    "Five|5",
    "Six",
    "Three",
    "  My secret",
    "After",
  ]);
  // The hidden child has moved along with "One" and still hangs on the same note.
  expect(strokes.refind({ reactive: false })?.parent).toBe(notes[0]!._id);
  // Equal ids show that "Number two" is the old "Two" rewritten, not a new note with its text.
  expect((await document.childrenZibAsync()).map(({ _id }) => _id).slice(0, 2)).toEqual([before._id, notes[1]!._id]);
  expect(asked.isUnchanged()).toBe(false);

  // The name of a private note is sent to nobody, and stays.
  const naming = { i: "q", _id: secret._id } as const;
  // Three lines that are easily misread: one with a reference to a private note, one with ">>"
  // inside its question as well as before its answer, and one that begins with "#" without being a
  // heading.
  const lines = [
    await createChildZib(document, { key: ["Causs of ", naming, " in mice"] }),
    await add("What does x >> 1 do?", "Halves a numbr"),
    await add("# of cels"),
  ];
  const corrected = (await AskedNotes.read(lines))!;
  // The private name leaves a gap, hence two spaces after "of". The replies below have only one
  // there, and the reference must still survive.
  const input = "- Causs of  in mice [1]\n- What does x >> 1 do? >> Halves a numbr [2]\n- # of cels [3]";
  expect(corrected.input).toBe(input);
  const reply = "- Causes of in mice [1]\n- What does x >> 1 do? >> Halves a number [2]\n- # of cells [3]";
  // Some models put a full stop behind a number, and forget that of a line that they have changed.
  const careless =
    "- Causes of in mice [1].\n- What does x >> 1 do? >> Halves a number\n- Something else\n- # of cells [3]";
  // The second argument tells the parser what the model was given under a number. The line without
  // a number stands between 1 and 3, so only 2 is open to it, and it shares enough words to take
  // it. "Something else" then finds no number left.
  const numbered = corrected.numbered(readReplyLines(careless, (number) => corrected.textOf(number)));
  expect(numbered.map(({ number }) => number)).toEqual([1, 2, undefined, 3]);
  expect(numbered[0]!.text).toBe("Causes of in mice.");
  await corrected.replaceWith(readReplyLines(reply, (number) => corrected.textOf(number)));
  // Read from the notes themselves: the reference is still an element of the key, and the ">>" in
  // the question has not moved the border between key and value.
  expect(lines.map(({ key, value }) => [key, value ?? undefined])).toEqual([
    [["Causes of ", naming, " in mice"], undefined],
    [["What does x >> 1 do?"], ["Halves a number"]],
    [["# of cells"], undefined],
  ]);

  // The selected words end with a space, which is trimmed before they are looked up, so the tag
  // closes right behind "two".
  const aboutWords = (await AskedNotes.read([notes[1]!], { before: ["Number "], words: ["two "], after: [] }))!;
  expect(aboutWords.input).toBe("- Number <selection>two</selection> >> 2 [1]");
  // Two shapes of reply give the same line. A bare selection is put into the known text at the
  // place of the old words; a whole line only loses its tags.
  for (const reply of ["<selection>three</selection> [1]", "- Number <selection>three</selection> >> 2 [1]"]) {
    expect(aboutWords.wholeReply(reply)).toBe("- Number three >> 2 [1]");
  }
  // "the" occurs twice. The text before the selection contains it once, so the search skips one
  // hit and moves from index 0 to 12, and the second "the" is replaced.
  const aboutLater = (await AskedNotes.read([await add("the cat and the dog")], {
    before: ["the cat and "],
    words: ["the"],
    after: [],
  }))!;
  expect(aboutLater.wholeReply("<selection>a</selection> [1]")).toBe("- the cat and a dog [1]");
});

test("a model gets the names of notes that nobody has looked at since the start", async () => {
  const { createZib } = await openModel(server);
  const valve = await createZib("userA", { key: ["Valve"] });
  const document = await createZib("userA", { key: ["Heart"] });
  const line = await createZib("userA", { key: ["See ", { i: "q", _id: valve._id }] });
  await line.setParent(document);
  const { getZibCollection } = await openModel(server);
  const { AskedNotes } = await import("./asked_notes.ts");
  const { outlineTextOf } = await import("#client/ai/cards/outline_text.ts");
  const read = await getZibCollection("userA").findOneAsync(document._id);
  expect(await outlineTextOf(await read!.childrenZibAsync())).toBe("See Valve");
  // Opened once more, so that the lookup made by outlineTextOf above cannot help. The name is
  // there because the referenced notes are loaded before the text of a line is taken.
  const again = await openModel(server);
  const asked = await again.getZibCollection("userA").findOneAsync(line._id);
  expect((await AskedNotes.read([asked!]))!.input).toBe("- See Valve [1]");
});

test("lines from different documents are changed where they stand, and none of them moves or goes", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const documents = [await createZib(), await createZib()];
  const lines = [
    await createChildZib(documents[0]!, { key: ["Cels"] }),
    await createChildZib(documents[1]!, { key: ["Walls"] }),
    await createChildZib(documents[1]!, { key: ["Pumps"] }),
  ];
  // The two lines have different parents, so the notes asked about have no common one, and a reply
  // is applied in place.
  const asked = (await AskedNotes.read([lines[0]!, lines[1]!]))!;
  const reply = readReplyLines("- Cells [1]\n- More", (number) => asked.textOf(number));
  // "Walls" was left out of the reply and is filled in again with its own text. "More" has no
  // number and goes to the end.
  expect(asked.inPlace(reply).map(({ number, text }) => [number, text])).toEqual([
    [1, "Cells"],
    [2, "Walls"],
    [undefined, "More"],
  ]);
  await asked.replaceWith(reply);
  // As a list shows them that is sorted in another way.
  const sorted = (await AskedNotes.read([lines[2]!, lines[1]!]))!;
  // These two share a parent but come in the reverse of their order there: the positions are 2 and
  // 0. That also counts as having no common parent, so nothing is moved to match the list.
  await sorted.replaceWith(sorted.inPlace(readReplyLines("- Pumps [1]\n- Walls [2]")));
  const below = await Promise.all(documents.map((document) => document.childrenZibAsync()));
  expect(below.map((zibs) => zibs.map((zib) => zib.getKeyAsString()))).toEqual([["Cells"], ["Walls", "More", "Pumps"]]);
});

test("a value stays with its property, and a table whole, whatever a reply makes of their names and order", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { createPropertyOfTag, createSimpleTableFromRows } = await import("#client/model/tables/new_tables.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const document = await createZib();
  const tag = await createZib(undefined, { key: ["Country"] });
  const capital = await createPropertyOfTag(tag, { key: ["Capital"] });
  const continent = await createPropertyOfTag(tag, { key: ["Continent"] });
  // Shown only in a table, this property is not listed below the note, so its value is neither
  // sent nor numbered, and must outlast the reply.
  await continent.update({ [ZibFieldKeys.FIELD_LOCATION]: FieldLocation.ONLY_IN_TABLE });
  const france = await createChildZib(document, { key: ["France"] });
  await france.addTypeParent(tag);
  await france.setSlotValue(capital._id, ["Pariss"]);
  await france.setSlotValue(continent._id, ["Europe"]);
  const asked = (await AskedNotes.read([france]))!;
  expect(asked.input).toBe("- France [1]\n  - Capital >> Pariss [2]");
  // The reply renames the property and puts its value under a new heading. The value is rewritten
  // but not moved, because it is known by the note in which it stands.
  await asked.replaceWith(readReplyLines("- Frankreich [1]\n  - # Fakten\n    - Hauptstadt >> Paris [2]\n- Europa"));
  expect((await document.childrenZibAsync()).map((line) => line.getKeyAsString())).toEqual(["Frankreich", "Europa"]);
  expect(await france.getSlotValueAsync(capital._id)).toEqual(["Paris"]);
  expect(await france.getSlotValueAsync(continent._id)).toEqual(["Europe"]);

  const heading = await createChildZib(document, { key: ["Peple"] });
  const rows = [["Name"], ["Ann"]].map((text, i) => ({ cells: [text], isHeader: i === 0 }));
  const table = await createSimpleTableFromRows(rows, document.owner);
  await table.update({ key: ["Staf"] });
  await table.setParent(heading);
  const withTable = (await AskedNotes.read([heading]))!;
  // Id, parent and text of what lies below the heading, except the table itself, whose name is
  // meant to change. Comparing these shows a moved cell as well as a changed one.
  const below = async () =>
    (await heading.allDescendantsAsync())
      .filter((zib) => zib !== table)
      .map((zib) => [zib._id, zib.parent, zib.getKeyAsString()]);
  const before = await below();
  // It is read, so that questions and summaries can be about it.
  expect(withTable.input).toBe("- Peple [1]\n  - Staf <table>Name; Name: Ann</table> [2]");
  // Three changes at once: a new name for the table, a changed cell and a line below it. Only the
  // name is used, cut off before "<table>"; the line is put behind the table, and "Ann" stays.
  const reply = withTable.inPlace(
    readReplyLines("- People [1]\n  - Staff <table>Name; Name: Anna</table> [2]\n    - One row"),
  );
  await withTable.replaceWith(reply);
  expect([heading, table].map((zib) => zib.getKeyAsString())).toEqual(["People", "Staff"]);
  const after = await below();
  expect(after.filter(([id]) => before.some(([known]) => known === id))).toEqual(before);
  // Below the table nobody would see it.
  expect(after.filter(([, , text]) => text === "One row").map(([, parent]) => parent)).toEqual([heading._id]);
});

test("what a reply adds beside a line in a portal is seen there, too", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const [home, notes] = [await createZib(), await createZib()];
  const line = await createChildZib(home, { key: ["Cells"] });
  const before = await createChildZib(notes, { key: ["Before"] });
  const portal = await notes.makeVisibleInDocumentOrCreatePortal(before._id, line, 1, { forceAddPortal: true });
  // The line's own parent is in another document. This place makes new lines go into the portal,
  // where the line is being seen.
  const place = { portalId: portal!._id, parentId: portal!._id };
  const asked = (await AskedNotes.read([line], undefined, new Map([[line._id, place]])))!;
  await asked.replaceWith(readReplyLines("- First\n- Cells [1]\n- Walls"));
  // Goes directly behind "Cells", the last line asked about, and therefore before "Walls", which
  // the earlier reply added.
  await asked.insertBelow(readReplyLines("- Pumps"));
  const shown = await portal!.portalContext(portal!._id).visibleChildrenZibAsync();
  expect(shown.map((zib) => zib.getKeyAsString())).toEqual(["First", "Cells", "Pumps", "Walls"]);
  // A portal among the notes is skipped and takes no number.
  expect((await AskedNotes.read([before, portal!]))!.input).toBe("- Before [1]");
});

test("an answer that a reply adds to a list is asked like the others", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const card = await createChildZib(await createZib(), { key: ["Which ions?"] });
  await (await createChildZib(card, { key: ["Sodium"] })).setIsCardItem(true);
  const hint = await createChildZib(card, { key: ["See page 3"] });
  const asked = (await AskedNotes.read([card]))!;
  // A new line follows the kind of the one before it: "Potassium" comes after an answer, "And 4"
  // after a plain hint. "Calcium" comes first, so it is the other children of the card that
  // decide.
  const reply = "- Which ions? [1]\n  - Calcium\n  - Sodium [2]\n  - Potassium\n  - See page 3 [3]\n  - And 4";
  await asked.replaceWith(readReplyLines(reply));
  // "Read more" is first here too, but it comes in the place of the hint, and so follows the hint
  // and not the answers beside it.
  await (await AskedNotes.read([hint]))!.replaceWith(readReplyLines("- Read more\n- See page 3 [1]"));
  const answers = (await card.childrenZibAsync()).filter((line) => line.getIsCardItem());
  expect(answers.map((line) => line.getKeyAsString())).toEqual(["Calcium", "Sodium", "Potassium"]);
});

test("a picture goes with the lines around it when a reply arranges them anew", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const document = await createZib();
  const image = { i: "i", url: "%LOCAL_FILE%pump.png" } as const;
  const lines = [["pumps"], [image], ["walls"], []].map((key) => createChildZib(document, { key }));
  const asked = (await AskedNotes.read(await Promise.all(lines)))!;
  // A line with a picture and no words is sent as "<image>", while an empty line is sent empty.
  // Both have the empty text on record.
  expect(asked.input).toBe("- pumps [1]\n- <image> [2]\n- walls [3]\n-  [4]");
  await asked.replaceWith(asked.inPlace(readReplyLines("# Pumps\n- Pumps [1]\n- <image> [2]\n# Walls\n- Walls [3]")));
  const [pumps] = await document.childrenZibAsync();
  expect((await pumps!.childrenZibAsync()).map(({ key }) => key)).toEqual([["Pumps"], [image]]);
  // A copy drops the picture's line, since it has no words. Had it been inserted, there would be a
  // second empty line beside number 4, which no reply mentioned and which stayed.
  await asked.insertBelow(asked.inPlace(readReplyLines("- <image> [2]\n- Copy [3]")));
  expect((await document.allDescendantsAsync()).filter((line) => line.isTextEmpty())).toHaveLength(1);
});

test("of the lines that a reply leaves out, the cards of a covered picture do not count as lost: it stays", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const document = await createZib();
  const heart = {
    i: "i",
    url: "%LOCAL_FILE%heart.png",
    blocks: [{ cId: "1" }, { cId: "2" }],
  } as unknown as RichTextItem;
  const lines = [{ key: ["heart"] }, { key: [heart] }, { key: ["valves"], value: ["four"] }];
  const asked = (await AskedNotes.read(await Promise.all(lines.map((line) => createChildZib(document, line)))))!;
  expect(asked.countLostCards(readReplyLines("- The heart [1]"))).toBe(1);
});

test("a line becomes a heading and stays itself, whether a reply gives its number or not, unless it also stays below", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const document = await createZib();
  const lines: ZibObject[] = [];
  for (const key of ["Example", "Pumps", "Example"]) lines.push(await createChildZib(document, { key: [key] }));
  const asked = (await AskedNotes.read(lines))!;
  const reply = asked.numbered(readReplyLines("# Example [1]\n# Pumps\n# Example [3]"));
  await asked.replaceWith(mergeGeneratedOutline(reply));
  const after = await document.childrenZibAsync();
  expect(after.map(({ _id }) => _id)).toEqual(lines.map(({ _id }) => _id));
  expect(after.map((line) => [line.getKeyAsString(), line.getFontSize()])).toEqual([
    ["Example", "H1"],
    ["Pumps", "H1"],
    ["Example", "H1"],
  ]);
  // Lines that are no headings choose first, so the lower "Pumps" takes number 2 and the heading
  // above it becomes a new line.
  const [heading] = asked.numbered(readReplyLines("# Pumps\n- Pumps"));
  expect([heading!.number, heading!.children[0]!.number]).toEqual([undefined, 2]);
});

test("a line that ends with the number of a source stays itself where a reply leaves out its own number", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const document = await createZib();
  const lines = ["It beats.", "It pumps.[1]"].map((text) => createChildZib(document, { key: [text] }));
  const asked = (await AskedNotes.read(await Promise.all(lines)))!;
  const reply = asked.numbered(readReplyLines("- It beats well. [1]\n- It pumps.[1]"));
  expect(reply).toMatchObject([
    { number: 1, text: "It beats well." },
    { number: 2, text: "It pumps.[1]" },
  ]);
});

test("a new card among others of one pattern takes the place of none, and one whose number was forgotten is still itself", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { AskedNotes } = await import("./asked_notes.ts");
  const document = await createZib();
  const card = (country: string, capital: string) => `What is the capital of ${country}? >> ${capital}`;
  const cards: ZibObject[] = [];
  for (const text of [card("Frnce", "Pariss"), card("Italy", "Rome"), card("Australia", "Sydney")]) {
    const [key, value] = text.split(" >> ");
    cards.push(await createChildZib(document, { key: [key!], value: [value!] }));
  }
  const asked = (await AskedNotes.read(cards))!;
  for (const mark of ["", " [new]"]) {
    const reply = [card("France", "Paris"), card("Spain", "Madrid") + mark, card("Australia", "Canberra")];
    const numbers = asked.numbered(readReplyLines(`- ${reply.join("\n- ")}`)).map(({ number }) => number);
    // "Paris" is a near spelling of "Pariss", so the first stays card 1. Spain differs from the
    // others in both question and answer and gets no number. Australia has the same question, so a
    // new answer does not make it another card.
    expect(numbers).toEqual([1, undefined, 3]);
  }
  // The mark [new] does not count against equal text: the first line is still card 2. A changed
  // line with that mark is not compared by likeness and stays new.
  const [same, changed] = asked.numbered(
    readReplyLines(`- ${card("Italy", "Rome")} [new]\n- Capital of Italy? >> Rome [new]`),
  );
  expect([same!.number, changed!.number]).toEqual([2, undefined]);

  // Clozes are sent without their signs.
  const lines: ZibObject[] = [];
  for (const key of [
    ["The capital of Italy is ", "*Rome", "."],
    ["The capital of Austria is ", "*Viena", "."],
    ["The capital of Australia is ", "*Sydney", "."],
    ["*Oslo", " is the capital of ", "*Norway"],
  ]) {
    // A leading "*" is this test's shorthand for a cloze. The whole string serves as its id, which
    // differs for each cloze here.
    const items = key.map((text) => (text[0] === "*" ? { i: "m" as const, text: text.slice(1), cId: text } : text));
    lines.push(await createChildZib(document, { key: items }));
  }
  const sent = ["Spain is Madrid", "Austria is Vienna", "Australia is Canberra"].map((end) => `The capital of ${end}`);
  const reply = readReplyLines(`- ${[...sent, "Lima is the capital of Peru"].join("\n- ")}`);
  const numbers = (await AskedNotes.read(lines))!.numbered(reply).map(({ number }) => number);
  // Austria is matched despite the corrected spelling, and Australia despite its new answer,
  // because the words around the cloze are the same. Spain and Peru differ in those words too, so
  // they take the place of no card.
  expect(numbers).toEqual([undefined, 2, 3, undefined]);
});
