/*
 * Checks the HTML that notes become as the front and back of Anki cards. Most tests write a small
 * outline, set fields on its lines by name and compare what `getAnkiCardFaces` gives for a card
 * type: "f" forward, "b" backward, or the id of a cloze. Some pass the faces on to `fieldsOfNote`
 * or `coverDrawingOf`, which read that HTML again, so its comments and styles matter as well. The
 * last two tests save to a shared server and open a fresh model, to show that notes not yet loaded
 * are fetched.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { CardType } from "#client/records/card_fields.ts";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import { HideColumn, SearchPortalViewType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { getAnkiCardFaces, partOfNote } from "./card_faces.ts";
import { coverDrawingOf } from "./covered_pictures.ts";
import { fieldsOfNote } from "./package_parts.ts";

let server: TestServer;
beforeAll(async () => {
  registerBuiltInPowerups([]);
  server = await TestServer.start();
});
// Models are closed first, since those of the last tests work with this server.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

const cloze = (text: string, cId: string) => ({ i: "m" as const, text, cId });
/**
 * A line that counts as an entry of a list answer. In the first test `folded` is not made with it
 * and is missing from the answer.
 */
const item = (fields = {}) => ({ applied_powerups: { w: { v: true } }, ...fields });

test("a question stands in its outline", async () => {
  // Indentation gives the parents, and the second argument sets fields on the lines by their text.
  const zib = await openOutline(
    `
  Doc
    Part
      asked
      hinted
      covered
      formula
      picture
      list
        one
          shown open
        two
          shown closed
        meaning
          below it
        folded
`,
    {
      asked: { key: ["Q"], value: ["A"] },
      hinted: {
        key: [
          "Q",
          cloze("Z", "c1"),
          { i: "m", text: "of Z", clozeHint: true },
          { i: "m", text: "of A", frontHint: true as const },
        ],
        value: [{ i: "m", text: "\u200B", backHint: true as const }, "A"],
      },
      covered: {
        key: [
          "in ",
          cloze("Paris", "c1"),
          { i: "m", text: "a city", cId: "c1", clozeHint: true as const },
          " or ",
          cloze("Ro::me", "c2"),
        ],
      },
      formula: { key: ["E = ", { i: "x" as const, text: "{{c1::m}}c^2" }] },
      picture: {
        key: [{ i: "i" as const, url: "a.png" }],
      },
      one: item({ multiple_choice_correct_answer: true, queue_is_expanded_raw: true }),
      two: item(),
      meaning: { applied_powerups: { [BuiltInPowerupCode.ExtraCardDetail]: { v: true } }, value: ["a day"] },
    },
  );
  // The note's line inside those that it stands in, from the top down.
  const around = (inner: string) => `<ul><li>Doc<ul><li>Part<ul><li>${inner}</li></ul></li></ul></li></ul>`;
  expect(await getAnkiCardFaces("f", zib("asked"))).toEqual({ front: around("Q"), back: "A" });
  // A forward card shows the cloze Z as plain text and drops its hint. The hint for the front is
  // put in bold brackets, and the one for the back isn't written at all.
  expect(await getAnkiCardFaces("f", zib("hinted"))).toEqual({ front: around("QZ <b>[of A]</b>"), back: "A" });
  // Backward, the mark stands where the name was, followed by the value.
  const backward = await getAnkiCardFaces("b", zib("asked"));
  expect(backward).toEqual({ front: around('<b style="color: lightblue;"> [ ... ] </b> :: A'), back: "Q" });
  // Only the cloze that is asked gives way to its hint; c2 stays readable. On the back the text
  // returns in bold, without the hint.
  expect(await getAnkiCardFaces("c1", zib("covered"))).toEqual({
    front: around("in <b>[a city]</b> or Ro::me"),
    back: "in <b>Paris</b> or Ro::me",
  });
  // As a note, all clozes share one text. Anki separates the parts of a cloze with "::", so the
  // one inside "Ro::me" is split by an empty comment.
  const text = around("in {{c1::Paris::a city}} or {{c2::Ro:<!---->:me}}");
  // `ord` counts from 0, so c2 is 1.
  expect(await partOfNote("c2", zib("covered"))).toEqual({ of: "covered clozes", ord: 1, text });
  // The cloze in a formula becomes no part of a shared note, but the card still has faces of its
  // own.
  expect(await partOfNote("c1", zib("formula"))).toBeUndefined();
  expect(await getAnkiCardFaces("c1", zib("formula"))).toEqual({
    front: around("E = \\({[\\ldots]}c^2\\)"),
    back: "E = \\({m}c^2\\)",
  });
  // Places are fractions of the picture: 0.5 from the left becomes `left:50%`.
  const place = { clozeId: "c2", left: 0.5, top: 0, width: 0.2, height: 0.2, rotation: 0 };
  // Gives one cover for each picture, whose look depends on the side of the card, so the two faces
  // can be told apart.
  provide(pictureEditors, {
    coversOf: async ({ clozeId, isRevealed }) => [{ ...place, label: clozeId, look: isRevealed ? "shown" : "asked" }],
  });
  const { front, back } = await getAnkiCardFaces("c2", zib("picture"));
  expect(front).toMatch(/<img src="a.png".*left:50%.*background:#ff8e8e.*>c2</);
  expect(back).toMatch(/<img src="a.png".*outline/);
  // The same fractions as in `place`, read back from the HTML. Its id is c1, although the card was
  // asked as c2.
  const block = { cId: "c1", x: 0.5, y: 0, width: 0.2, height: 0.2 };
  const image = '<span style="position:relative;display:inline-grid"><img src="a.png" alt=""></span>';
  const overPictures = { question: around(image), blocks: new Map([["a.png", [block]]]) };
  // Place 1 in `fields` is the back, which shows the picture again. Below, where plain text takes
  // that place, the list is empty.
  expect(coverDrawingOf([front, back])).toMatchObject({ fields: [1], hidesOthers: false, overPictures });
  // From here on the cover is a tape with an outline of its own, which has to be drawn as a path
  // and not as a coloured box.
  provide(pictureEditors, {
    coversOf: async () => [{ ...place, look: "asked", tape: { path: "M1 2", width: 9, height: 9 } }],
  });
  // Replaces the picture by the part of it that may be seen.
  const asSeen = async (image: ImageElement) => ({ ...image, url: "part.png" });
  const taped = (await getAnkiCardFaces("c2", zib("picture"), asSeen)).front;
  expect(taped).toContain('<path d="M1 2" fill="#ff8e8e">');
  expect(taped).not.toContain("background");
  // Nobody gets what was cut off from it.
  expect(taped).not.toContain("a.png");
  // The block keeps its numbers, but now belongs to the picture that was put in.
  expect(coverDrawingOf([taped, "more"])).toMatchObject({
    fields: [],
    overPictures: { blocks: new Map([["part.png", [block]]]) },
  });
  // The right option is bold. "shown open" appears because `one` is expanded, while the line below
  // `two` stays out. Extra details follow the comment, with their value and what is below them.
  expect((await getAnkiCardFaces("f", zib("list"))).back).toBe(
    "<ul><li><b>one</b><ul><li>shown open</li></ul></li><li>two</li></ul>" +
      "<!--details--><ul><li>meaning → a day<ul><li>below it</li></ul></li></ul>",
  );
});

test("a question with options shows them, and not which one is right", async () => {
  const zib = await openOutline("Which?\n  valve\n  aorta", {
    "Which?": { applied_powerups: { [BuiltInPowerupCode.MultipleChoice]: { v: true } } },
    valve: item({ multiple_choice_correct_answer: true }),
    aorta: item(),
  });
  const { front, back } = await getAnkiCardFaces("f", zib("Which?"));
  // The outline has valve first, but here aorta comes first and neither is bold, so nothing tells
  // which one is right.
  expect(front).toContain("Which?<!--document--><ul><li>aorta</li><li>valve</li></ul><!--/document-->");
  // `fieldsOfNote` leaves out what stands between the two document comments. The back puts the
  // right option first and in bold.
  expect([fieldsOfNote(front), back]).toEqual([
    ["<ul><li>Which?</li></ul>"],
    "<ul><li><b>valve</b></li><li>aorta</li></ul>",
  ]);
});

test("a cell of a table asks backwards for its row, which brings its details", async () => {
  const zib = await openOutline("Elements\n  table\n    Iron\n      symbol\n      use", {
    table: { key: [""], type: ZibType.PORTAL },
    Iron: { value: ["ferrum"] },
    use: { applied_powerups: { [BuiltInPowerupCode.ExtraCardDetail]: { v: true } } },
    symbol: { type: ZibType.DESCRIPTOR, value: ["Fe"] },
  });
  // The name of the row is what is asked, so the front has the mark in its place, and the table
  // itself, which has no text, adds no level. The back names the row, then its own value and its
  // detail line as details.
  expect(await getAnkiCardFaces("b", zib("symbol"))).toEqual({
    front:
      '<ul><li>Elements<ul><li><b style="color: lightblue;"> [ ... ] </b> <ul><li>symbol:: Fe</li></ul></li></ul></li></ul>',
    back: "Iron<!--details--><ul><li>ferrum</li></ul><ul><li>use</li></ul>",
  });
});

test("a cell of a table is answered with the rest of its row", async () => {
  const { SearchPortal, Slot, UsedAsTag } = BuiltInPowerupCode;
  const having = (code: string) => ({ applied_powerups: { [code]: { v: true } } });
  // A cell refers to its column in the key and holds its content in the value.
  const cell = (_id: string, ...value: RichText) => ({ key: [{ i: "q" as const, _id }], value });
  const columns = ["Meaning", "Example", "Picture", "Empty", "Source"];
  // The cells of the row stand in another order than the columns, picture before example, and none
  // belongs to Empty.
  const zib = await openOutline(
    `table\n  tag\n${columns.map((name) => `    ${name}\n`).join("")}Hund\n  meaning\n  picture\n  example\n  source`,
    {
      tag: having(UsedAsTag),
      ...Object.fromEntries(columns.map((name) => [name, having(Slot)])),
      Hund: { type_parents: { tag: { t: true } } },
      meaning: cell("Meaning", "dog"),
      example: cell("Example", "Der Hund bellt"),
      picture: cell("Picture", { i: "i", url: "dog.png" }),
      source: cell("Source", "page 7"),
    },
  );
  await zib("table").setViewType(SearchPortalViewType.TABLE);
  // The table lists what has the tag, which is how Hund becomes a row.
  await zib("table").setPowerupProperty(SearchPortal, PowerupSlotCodes.SearchPortal.Query, [
    "query: #",
    cell("tag").key[0]!,
  ]);
  await zib("table").updateHiddenColumns([{ zibId: "Source", type: HideColumn.HIDE }]);
  // Follows the order of the columns, not that of the cells. Meaning is missing as the cell that
  // is asked, Empty as it has no cell, and Source as it is hidden.
  const rest = '<!--details--><ul><li>Example: Der Hund bellt</li><li>Picture: <img src="dog.png" alt=""></li></ul>';
  // Both directions bring the same rest, after "dog" forward and after the row's name backward.
  const faces = await Promise.all(["f", "b"].map((type) => getAnkiCardFaces(type as CardType, zib("meaning"))));
  expect(faces.map(({ back }) => back)).toEqual([`dog${rest}`, `Hund${rest}`]);
  // Asked both ways, the name is an answer, too.
  await zib("meaning").update({ [ZibFieldKeys.ENABLE_BACK_SR]: true });
  const { front } = await getAnkiCardFaces("f", zib("meaning"));
  // The face still shows the name of the column, but the field made from it keeps only the row.
  expect([front, fieldsOfNote(front)]).toEqual([expect.stringContaining("Meaning"), ["<ul><li>Hund</li></ul>"]]);
});

test("a handwritten page is asked with what is seen of it", async () => {
  const zib = await openOutline("Page", {
    Page: {
      applied_powerups: { [BuiltInPowerupCode.HandwrittenDocument]: { v: true } },
      [ZibFieldKeys.DRAWING]: { a: { i: { _id: "a", type: "shape", occlusionCard: { cId: "c1" } } } },
    },
  });
  // Takes the place of the editors provided in the first test. The two words show which side was
  // asked for.
  provide(pictureEditors, {
    coveredPage: async ({ isRevealed }) => ({ page: `<svg>${isRevealed ? "answer" : "question"}</svg>`, covers: [] }),
  });
  const { front, back } = await getAnkiCardFaces("c1", zib("Page"));
  // Matched from the end of the opening tag, so attributes added to it wouldn't matter.
  expect([front, back]).toEqual([expect.stringContaining(">question</svg>"), expect.stringContaining(">answer</svg>")]);
});

test("a question names what it refers to, though nobody has looked at that since the start", async () => {
  const { createZib, flush } = await openModel(server);
  const city = await createZib("userA", { key: ["Paris"] });
  // The question holds only the id of the city, so its name has to be looked up.
  const asked = await createZib("userA", { key: ["Where is ", { i: "q", _id: city._id }, "?"], value: ["France"] });
  // Has to come before the second model is opened, which can load only what was saved.
  await flush();

  const { getZibCollection } = await openModel(server);
  const { getAnkiCardFaces } = await import("./card_faces.ts");
  // Only the question is fetched here. That the city is loaded too is left to `getAnkiCardFaces`.
  const again = await getZibCollection("userA").findOneAsync(asked._id);
  expect((await getAnkiCardFaces("f", again!)).front).toBe("<ul><li>Where is Paris?</li></ul>");
});

test("the first card of a table has the rest of its row, though nobody has looked at its columns since the start", async () => {
  const { flush } = await openModel(server);
  const { createSimpleTableFromRows } = await import("#client/model/tables/new_tables.ts");
  const { notesInTable } = await import("#client/model/tables/table_data.ts");
  const rows = [
    ["Meaning", "Example"],
    ["dog", "Der Hund bellt"],
  ];
  const table = await createSimpleTableFromRows(
    rows.map((cells, i) => ({ isHeader: i === 0, cells })),
    "userA",
  );
  // Found by its value, since the table was made from plain texts and gave out no ids.
  const [cell] = (await notesInTable(table)).filter(({ value }) => value?.[0] === "dog");
  // The parent of a cell is its row, which gets a name and a value here, so that it can be asked
  // itself.
  await (await cell!.parentZibAsync())!.update({ [ZibFieldKeys.KEY]: ["Hund"], [ZibFieldKeys.VALUE]: ["pet"] });
  await flush();

  // Opens a new model for each question, so that the second can't profit from what the first has
  // loaded.
  const answerOf = async (id: string) => {
    const { getZibCollection } = await openModel(server);
    const { getAnkiCardFaces } = await import("./card_faces.ts");
    return (await getAnkiCardFaces("f", (await getZibCollection("userA").findOneAsync(id))!)).back;
  };
  const example = "<li>Example: Der Hund bellt</li></ul>";
  expect(await answerOf(cell!._id)).toBe(`dog<!--details--><ul>${example}`);
  // Asked for the row itself, no column is the question, so Meaning is among the details as well.
  expect(await answerOf(cell!.parent!)).toBe(`pet<!--details--><ul><li>Meaning: dog</li>${example}`);
});
