import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { CardDialogProps } from "./card_dialog.tsx";

const opened: CardDialogProps[] = [];
// Vitest lifts this call above the imports. The factory may still name `opened`, since the array
// is touched only once `openCardDialog` is called.
vi.mock("./open_card_dialog.tsx", () => ({ openCardDialog: (props: CardDialogProps) => opened.push(props) }));

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("cards of a document that is chosen in its folder come into it, and those of several into one of their own", async () => {
  await openModel(server);
  const { createDocument } = await import("#client/model/documents/new_documents.ts");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { makeCardsOfNotes } = await import("./cards_of_notes.ts");
  const { saveGeneratedCards } = await import("./save_cards.ts");
  const folder = await createDocument("userA", { isFolder: true });
  const document = await createDocument("userA", { folder, fields: { key: ["Cells"] } });
  await createChildZib(document, { key: ["They live"] });
  const inner = await createDocument("userA", { folder, isFolder: true, fields: { key: ["Mammals"] } });
  const card = { type: "question_answer", question: "Do they live?", answer: "Yes" } as const;
  const mice = await createDocument("userA", { folder, fields: { key: ["Mice"] } });
  // In turn: a single document takes the card itself, two documents get a heading after the last
  // one, and a folder gets one beside it although it was chosen alone.
  for (const chosen of [[document], [document, mice], [inner]]) {
    await makeCardsOfNotes(chosen);
    await saveGeneratedCards([{ concept: "", card, sectionIndex: "1", sectionTitle: "" }], opened.at(-1)!.place);
  }
  // Read after all three rounds, as they share one folder. The empty last list shows that nothing
  // was put into the chosen folder.
  const below = await Promise.all([folder, document, inner].map((zib) => zib.childrenZibAsync()));
  expect(below.map((zibs) => zibs.map((zib) => zib.getKeyAsString()))).toEqual([
    ["Mice", "Flashcards: Selected text", "Mammals", "Flashcards: Selected text", "Cells"],
    ["They live", "Do they live?"],
    [],
  ]);
});
