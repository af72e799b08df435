/*
 * Runs the autofill of table cells on notes kept by a test server, with set replies in place of a
 * model. Each test makes a tag, a column and rows, starts a fill for one row or the whole column,
 * then compares the cells and the number of calls to the model. That number matters as much as the
 * text, since it shows when a noted answer was used or a cell was left alone. The mocked runner is
 * shared by the tests, so the later ones clear it before they count.
 */
import { afterAll, expect, test, vi } from "vitest";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

vi.mock("#client/ai_calls/calls/prompt_runner.ts", () => ({ runAIPromptCallAsync: vi.fn() }));
// Without permission fillEmptyCell returns before it asks, and no reply would be used.
vi.mock("#client/ai_calls/calls/may_use_ai.ts", () => ({ mayUseAi: () => true, isAnyPrivate: () => false }));

const server = await TestServer.start();
afterAll(async () => {
  // The models are closed while their server still runs.
  await closeModels();
  await server.stop();
});

test("an empty cell is filled once, and never over what somebody types", async () => {
  await openModel(server);
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { createPropertyOfTag } = await import("#client/model/tables/new_tables.ts");
  const { autofillZibColumns } = await import("./autofill.ts");
  const tag = await createZib(undefined, { key: ["Country"] });
  const column = await createPropertyOfTag(tag, { key: ["Capital"] });
  await column.update({ [ZibFieldKeys.ENABLE_AI_AUTOFILL_FOR_COLUMN]: true });
  const addRow = async (name: string) => {
    const row = await createZib(undefined, { key: [name] });
    await row.addTypeParent(tag);
    return row;
  };
  const cellOf = async (row: typeof tag) => (await row.getSlotChildAsync(column._id))?.value;
  const replies = vi.mocked(runAIPromptCallAsync);

  const france = await addRow("France");
  replies.mockResolvedValue({ output: "Paris #city", wasCut: false, fromCache: false });
  await autofillZibColumns(france);
  expect(await cellOf(france)).toEqual(["Paris #city"]);
  // Clearing the cell leaves the answer noted in its AI data. A fill that nobody asked for stops
  // at that note, so the count stays at 1.
  await france.setSlotValue(column._id, []);
  await autofillZibColumns(france);
  expect(replies).toHaveBeenCalledTimes(1);
  expect(await cellOf(france)).toEqual([]);

  const spain = await addRow("Spain");
  // The cell is empty when the model is asked and has text when the reply comes. The second
  // isFilled check, made inside the write, has to notice that.
  replies.mockImplementation(async () => {
    await spain.setSlotValue(column._id, ["mine"]);
    return { output: "Madrid", wasCut: false, fromCache: false };
  });
  await autofillZibColumns(spain);
  expect(await cellOf(spain)).toEqual(["mine"]);

  const bolivia = await addRow("Bolivia");
  // A reply with a line break becomes notes below the cell, one for each line, and the cell itself
  // gets no text.
  replies.mockResolvedValue({ output: "- Sucre\n- La Paz", wasCut: false, fromCache: false });
  await autofillZibColumns(bolivia);
  const lines = (await (await bolivia.getSlotChildAsync(column._id))?.childrenZibAsync()) ?? [];
  expect(lines.map((line) => line.getKeyAsString())).toEqual(["Sucre", "La Paz"]);
});

test("a definition is filled where it stands, and a cleared cell anew once the column has other rules", async () => {
  await openModel(server);
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const { createPropertyOfTag } = await import("#client/model/tables/new_tables.ts");
  const { autofillColumn, autofillZibColumns } = await import("./autofill.ts");
  const tag = await createZib(undefined, { key: ["Organ"] });
  const column = await createPropertyOfTag(tag, { key: ["Meaning"] });
  // A definition is written into the row's own value, not into a cell below it.
  await column.update({ [ZibFieldKeys.FIELD_TYPE]: FieldType.DEFINITION });
  const [heart, lung, mouth] = await Promise.all(
    ["Heart", "Lung", "Mouth"].map((key) => createZib(undefined, { key: [key] })),
  );
  for (const row of [heart, lung, mouth]) await row!.addTypeParent(tag);
  await lung!.update({ value: ["mine"] });
  // The mouth has no value of its own, but a card item below it counts as its definition, so it
  // must be skipped like the lung.
  await (await createChildZib(mouth!, { key: ["its answer"] })).setIsCardItem(true);
  const replies = vi.mocked(runAIPromptCallAsync).mockClear();
  replies.mockResolvedValue({ output: "Pumps\nblood", wasCut: false, fromCache: false });
  const values = () => [heart, lung, mouth].map((row) => row!.refind()!.getValueOrChildrenCardItemsAsText());

  // Both ask at the same time.
  await column.update({ [ZibFieldKeys.ENABLE_AI_AUTOFILL_FOR_COLUMN]: true });
  // Both want the heart's cell. Whoever comes second finds its key in underWay, or the cell
  // already filled, and leaves without a call. The line break stays in the value, because a
  // definition is not split into notes.
  await Promise.all([autofillColumn(column, tag), autofillZibColumns(heart!)]);
  expect([values(), heart!.refind()!.childrenZibLazy()]).toEqual([["Pumps\nblood", "mine", "its answer"], []]);
  expect(replies).toHaveBeenCalledTimes(1);

  // Somebody now asks for the column, and its rules are unchanged, so the noted text is put back
  // without a second call.
  await heart!.update({ value: undefined });
  await autofillColumn(column, tag);
  expect([values()[0], replies.mock.calls.length]).toEqual(["Pumps\nblood", 1]);
  await heart!.update({ value: undefined });
  // The rules noted with the answer were empty and are now ["One word",false]. The fill that runs
  // by itself still respects the cleared cell; only the one asked for drops the old text and calls
  // the model again.
  await column.update({ [ZibFieldKeys.ENABLE_AI_AUTOFILL_FOR_COLUMN_CONFIG]: { customInstructions: "One word" } });
  replies.mockResolvedValue({ output: "Pump", wasCut: false, fromCache: false });
  await autofillZibColumns(heart!);
  expect(replies).toHaveBeenCalledTimes(1);
  await autofillColumn(column, tag);
  expect([values()[0], replies.mock.calls.length]).toEqual(["Pump", 2]);
});

test("where only its options may stand, a cell without a fitting one is asked for again once there is another", async () => {
  await openModel(server);
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { createPropertyOfTag } = await import("#client/model/tables/new_tables.ts");
  const { autofillColumn } = await import("./autofill.ts");
  const tag = await createZib(undefined, { key: ["Fruit"] });
  const column = await createPropertyOfTag(tag, { key: ["Colour"] });
  await column.update({
    [ZibFieldKeys.FIELD_TYPE]: FieldType.SINGLE_SELECT,
    [ZibFieldKeys.ENABLE_AI_AUTOFILL_FOR_COLUMN_CONFIG]: { preventAiFromAddingNewOptions: true },
  });
  // A restricted column without options would only warn and never reach the model.
  await column.getOrCreatePropertyOptionWithText(["red"]);
  const lime = await createZib(undefined, { key: ["Lime"] });
  await lime.addTypeParent(tag);
  const replies = vi.mocked(runAIPromptCallAsync).mockClear();
  replies.mockResolvedValue({ output: "green", wasCut: false, fromCache: false });
  // The first round notes that nothing was found, under the rules ["",true,1]. The second finds
  // the same rules and does not ask.
  for (let i = 0; i < 2; i++) await autofillColumn(column, tag);
  expect(replies).toHaveBeenCalledTimes(1);
  // The number of options is part of the rules, so a second option turns them into ["",true,2] and
  // the old note no longer counts.
  const green = await column.getOrCreatePropertyOptionWithText(["green"]);
  await autofillColumn(column, tag);
  expect((await lime.getSlotChildAsync(column._id))?.value).toEqual(green);
});

test("rows that have gone stay so, half an answer is no answer, and one press takes back what nobody has changed", async () => {
  await openModel(server);
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { createPropertyOfTag } = await import("#client/model/tables/new_tables.ts");
  const { toast } = await import("#client/ui/popups/toast.ts");
  const { autofillColumn } = await import("./autofill.ts");
  const tag = await createZib(undefined, { key: ["Animal"] });
  const column = await createPropertyOfTag(tag, { key: ["Sound"] });
  const addRow = async (name: string) => {
    const row = await createZib(undefined, { key: [name] });
    await row.addTypeParent(tag);
    return row;
  };
  const rows = [
    await addRow("Cat"),
    await addRow("Dog"),
    await addRow("Cow"),
    await addRow("Fox"),
    await addRow("Hen"),
  ];
  const [cat, dog, cow, fox, hen] = rows as [typeof tag, typeof tag, typeof tag, typeof tag, typeof tag];
  // Unlike mockClear, this also drops the lasting reply of the test before, so that only the
  // replies queued here are given.
  const replies = vi.mocked(runAIPromptCallAsync).mockReset();
  // Both rows go while the cat's answer is awaited. The cat is then not written, and the dog is
  // not even asked about, which leaves four calls: cat, cow, fox and hen.
  replies.mockImplementationOnce(async () => {
    for (const row of [cat, dog]) await row.remove("test");
    return { output: "Meow", wasCut: false, fromCache: false };
  });
  replies.mockResolvedValueOnce({ output: "Moo", wasCut: false, fromCache: false });
  // A cut reply is dropped and nothing is noted, so the fox can be asked about again below.
  replies.mockResolvedValueOnce({ output: "Nobody kno", wasCut: true, fromCache: false });
  replies.mockResolvedValueOnce({ output: "- Cluck\n- Squawk", wasCut: false, fromCache: false });
  const notice = vi.spyOn(toast, "info").mockReturnValue("");
  await autofillColumn(column, tag);
  expect([cat, dog].map((row) => row.refind())).toEqual([undefined, undefined]);
  expect(replies).toHaveBeenCalledTimes(4);
  // The last notice is the one that counts, as a slow run shows another one first. Only cow and
  // hen were filled.
  expect(notice.mock.calls.at(-1)![0]).toBe("2 cells were filled.");

  // One reply is enough: cow and hen are filled, and the fox is the only empty row left.
  replies.mockResolvedValueOnce({ output: "Ring-ding", wasCut: false, fromCache: false });
  await autofillColumn(column, tag);
  // The text of the cell and the number of notes below it; a list such as the hen's has only the
  // latter.
  const content = async (row: typeof tag) => {
    const cell = await row.getSlotChildAsync(column._id);
    return [cell?.value ?? [], (await cell?.childrenZibAsync())?.length];
  };
  expect(await Promise.all([cow, fox, hen].map(content))).toEqual([
    [["Moo"], 0],
    [["Ring-ding"], 0],
    [[], 2],
  ]);
  // The undo compares each cell with what was filled in, so this edit must keep the cow's cell
  // from being emptied.
  await cow.setSlotValue(column._id, ["Moo!"]);
  // This action belongs to the first run, whose list holds cow and hen but not the fox.
  const { run } = notice.mock.calls[0]![1]!.action!;
  run();
  // The action does not return its promise, so the test waits until the hen's lines are gone. Only
  // then does the cow's text prove that it was spared.
  await vi.waitFor(async () => expect(await content(hen)).toEqual([[], 0]));
  expect(await content(cow)).toEqual([["Moo!"], 0]);
});
