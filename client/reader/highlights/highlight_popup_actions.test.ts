/*
 * Checks what the popup of a highlight does to notes: turning words into a concept, counting what
 * a deletion would lose, and deciding whether to ask first. Each test opens a model on the shared
 * server and imports the modules after that. The services and dialogs that would need a screen are
 * replaced, and what they are called with is part of what is checked.
 */
import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("marked words become a concept of their own, which the notes of their source show once", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { getZibCollection } = await import("#client/model/zib/zib_collection.ts");
  const { notesBeside } = await import("../needs.ts");
  const { turnIntoConcept } = await import("./highlight_popup_actions.ts");
  const shown: string[] = [];
  // `turnIntoConcept` ends by showing the concept, so each call adds one id here. The checks below
  // find the concepts by these ids.
  provide(notesBeside, { show: async (_, note) => void shown.push(note._id) });
  const source = await createZib(currentKnowledgeBaseId(), { key: ["The heart"] });
  await source.setIsDocument(true);
  // The blank at the end must be trimmed off before the concept is looked up or made.
  const highlight = await createChildZib(source, { key: ["valve "] });

  await turnIntoConcept(source, highlight);
  // The second run finds the concept by its words and sees that the source shows it already, so it
  // adds neither a note nor a portal.
  await turnIntoConcept(source, highlight);
  // The first child is the highlight itself and is skipped. Behind it there may be one portal and
  // nothing else.
  const [, portal, ...others] = await source.childrenZibAsync();
  expect(others).toEqual([]);
  expect(portal!.directlyIncludedZibIds()).toEqual([shown[0]]);
  const concept = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(shown[0]);
  // No parent: the concept stands on its own and the source only includes it.
  expect([concept!.getKeyAsString(), concept!.type, concept!.parent]).toEqual(["valve", ZibType.CONCEPT, null]);
  expect(shown[1]).toBe(shown[0]);

  const letter = await createZib(currentKnowledgeBaseId(), { key: ["A letter"] });
  // "valve" exists by now and must not become private because a private letter mentions it.
  // "diagnosis" is made from the letter, where nothing else would tell that it is private.
  await letter.setIsPrivate(true);
  for (const words of ["valve", "diagnosis"])
    await turnIntoConcept(letter, await createChildZib(letter, { key: [words] }));
  // The first two ids come from the two runs on the public source.
  const concepts = await getZibCollection(currentKnowledgeBaseId()).findManyAsync(shown.slice(2));
  expect(concepts.map((zib) => [zib.getKeyAsString(), zib.getDirectlyHasPrivatePowerup()])).toEqual([
    ["valve", false],
    ["diagnosis", true],
  ]);
});

test("a picture below a highlight, and what was made of the mark itself, go only after a question", async () => {
  await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  const { Cards } = await import("#client/cards/card/card_collection.ts");
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { countLost } = await import("./highlight_popup_actions.ts");
  const { createHighlightOnPDFZib } = await import("./highlight_zibs.ts");
  const pdf = await createZib(currentKnowledgeBaseId(), { key: ["The heart"] });
  const rect = { x1: 0, y1: 0, x2: 10, y2: 10, width: 600, height: 800 };
  const position = { boundingRect: rect, rects: [], pageNumber: 1 };
  // Each is to become more than a mark in its own way: covers on the picture, notes below, an
  // answer, other words, and a card that was practised.
  const [area, words, answered, reworded, gap] = [
    await createHighlightOnPDFZib(pdf, { content: { imageUrl: "%LOCAL_FILE%a.png" }, position }),
    await createHighlightOnPDFZib(pdf, { content: { text: "valve" }, position }),
    await createHighlightOnPDFZib(pdf, { content: { text: "aorta" }, position }),
    await createHighlightOnPDFZib(pdf, { content: { text: "lung" }, position }),
    await createHighlightOnPDFZib(pdf, { content: { text: "vein", textBefore: "a " }, position }),
  ];
  // Only the ids are handed over, so each count looks at the note as it is stored by then.
  const lost = () =>
    Promise.all([area, words, answered, reworded, gap].map(({ _id, owner }) => countLost({ _id, owner })));
  // Hiding a word leaves the words those of the file: "avein" without blanks is still found in "a
  // " + "vein". Its card has no history yet, so nothing counts as lost.
  await gap.update({ key: ["a ", { i: "m", text: "vein", cId: "c1" }] });
  expect(await lost()).toEqual([0, 0, 0, 0, 0]);

  const page = await words.parentZibAsync();
  const review = await createZib(pdf.owner, { key: ["Review"] });
  // Away from the PDF's notes the line itself counts, even with nothing below it: 0 notes + 1.
  await words.setParent(review);
  expect(await lost()).toEqual([0, 1, 0, 0, 0]);
  // Back below its page, so that the count further down comes from the notes alone.
  await words.setParent(page);

  // A cover is found by `drawnOn`, which makes the area count although no words stand beside it.
  const cover = { _id: "c", type: "shape", occlusionCard: { cId: "cloze" } };
  await area.update({
    key: area.key!.map((item) => ({ ...(item as object), drawingData: { items: [cover] } }) as never),
  });
  // A line with only a picture counts as a note. With the line below it that makes 2, and the
  // unchanged mark adds nothing.
  const picture = await createChildZib(words, { key: [{ i: "i", url: "%LOCAL_FILE%b.png" }] });
  await createChildZib(picture, { key: ["What it shows"] });
  await answered.update({ value: ["largest artery"] });
  // One review is enough to make the highlight itself count.
  await Cards(pdf.owner).insert({ zibId: gap._id, cardType: "c1", h: [{ date: 3, score: RepetitionScore.GOOD }] });
  // These words are not among those of the file, which has only "lung" here, so marking it again
  // would not bring them back.
  await reworded.update({ key: ["takes in air"] });
  expect(await lost()).toEqual([1, 2, 1, 1, 1]);
});

test("a mark goes without a question, unless a quotation leads to its page by it", async () => {
  await openModel(server);
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  // The dialog answers no. A true from `confirmDeletion` can then only mean that nobody was asked.
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  const { confirmDeletion } = await import("./highlight_popup_actions.ts");
  const { createHighlightOnPDFZib } = await import("./highlight_zibs.ts");
  const pdf = await createZib(currentKnowledgeBaseId(), { key: ["The heart"] });
  const rect = { x1: 0, y1: 0, x2: 10, y2: 10, width: 600, height: 800 };
  const position = { boundingRect: rect, rects: [], pageNumber: 1 };
  const mark = await createHighlightOnPDFZib(pdf, { content: { text: "valve" }, position });
  const [type, portalType] = [ZibType.PORTAL, PortalType.SEARCH_PORTAL];
  const liveList = await createZib(pdf.owner, { key: ["Valves"], type, [ZibFieldKeys.PORTAL_TYPE]: portalType });
  // Standing in a search portal is no reason to ask, because `whoMisses` is called with
  // `inLiveLists: false`.
  await mark.addToPortal(liveList._id, { placeAmongItems: true });
  expect([await confirmDeletion(mark), ask.mock.calls]).toEqual([true, []]);
  // Nothing stands below the mark, so the count is still 0. The quotation alone gives the hint
  // that brings up the question.
  await createZib(pdf.owner, { key: ["A valve opens. ", { i: "q", _id: mark._id, pin: true }] });
  expect(await confirmDeletion(mark)).toBe(false);
  expect(ask).toHaveBeenCalledWith("Delete this highlight?", { hint: "Referred to by “A valve opens.”." });
  ask.mockRestore();
});
