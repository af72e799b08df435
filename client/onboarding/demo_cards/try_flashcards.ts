/*
 * Keeps one document of example flashcards per knowledge base and adds cards that the user types
 * to it. `saveTypedCard` first gets the document from `tryFlashcardsDocument`, which creates it
 * when the remembered id leads to none. Each function looks for what exists and creates what is
 * lacking under a named lock, so repeated or simultaneous calls do not make duplicates. After
 * writing, both let the consumer jobs run before they return.
 */
import { createDocument } from "#client/model/documents/new_documents.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__ as makeCardsOfNewLines } from "#client/storage/locks/consumer_jobs.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { createDemoCard, type DemoCardSpec } from "./demo_card.ts";
import { foodChainDrawing, leafOcclusionImage } from "./demo_pictures.ts";

/**
 * Both sides are rich text, stored unchanged as the key and value of the new line.
 */
export interface TypedCard {
  question: RichText;
  answer: RichText;
}

/** By knowledge base. The document can have any name, and stand anywhere. */
const documentIds = createNestedSetting<string>({
  key: "tryFlashcardsDocumentIds",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});

const { KEY, VALUE } = ZibFieldKeys;

/** One card of each kind, in a document that the user can delete again. It is made on the first call, and after it was deleted. */
export function tryFlashcardsDocument(): Promise<ZibObject> {
  const owner = currentKnowledgeBaseId();
  // Two calls at once would both find nothing and create two documents. With the lock, the second
  // waits and then finds the first one's.
  return withLock(`tryFlashcardsDocument:${owner}`, async () => {
    // The id alone proves nothing, because the document may have been deleted since; only a Zib
    // that is found counts.
    const known = await getZibCollection(owner).findOneAsync(documentIds.getNested(owner) ?? "");
    if (known) return known;
    // The document and its examples are written in one guarantee, with the index as position, so
    // they stand in the order of the list.
    const created = await writeGuarantee("tryFlashcardsDocument", async () => {
      const document = await createDocument(owner, { fields: { [KEY]: [translate("Try flashcards")] } });
      for (const [i, card] of exampleCards().entries()) await createDemoCard(document, card, i);
      return document;
    });
    // The id is remembered only after everything was written. If creation throws, the setting is
    // untouched and the next call tries again.
    await documentIds.setNested(owner, created._id, NOT_FOR_UNDO);
    await makeCardsOf(owner);
    return created;
  });
}

/** Puts what was typed above the examples. The same card comes there only once. */
export async function saveTypedCard({ answer, question }: TypedCard): Promise<ZibObject> {
  const document = await tryFlashcardsDocument();
  // This lock has another name than the one inside `tryFlashcardsDocument`, which is already
  // released here. It spans search and creation, so a double click yields one card.
  return withLock(`saveTypedCard:${document._id}`, async () => {
    // Question and answer must both be equal; the same question with another answer becomes a card
    // of its own.
    const isIt = ({ key, value }: ZibObject) =>
      RichTextStore.equals(key, question) && RichTextStore.equals(value, answer);
    const known = (await document.childrenZibAsync()).find(isIt);
    if (known) return known;
    // Position 0 puts the newest card on top and moves earlier ones down.
    const card = await createChildZib(document, { [KEY]: question, [VALUE]: answer }, 0);
    await makeCardsOf(document.owner);
    return card;
  });
}

/**
 * The order matters: the jobs can only see lines whose writes have finished. Call this outside a
 * write guarantee, as the job runner demands.
 */
async function makeCardsOf(owner: string): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees("tryFlashcards");
  await makeCardsOfNewLines(owner);
}

/**
 * A function, so that texts are translated and covers get new ids when the document is made, not
 * when the module loads. The boiling point line has two bracketed parts and so becomes two clozes;
 * having no back, it gets no practice direction.
 */
const exampleCards = (): readonly DemoCardSpec[] => [
  { front: translate("The capital of Australia"), back: translate("Canberra") },
  {
    front: translate("Photosynthesis"),
    back: translate("How plants make sugar from light"),
    kind: "concept",
    direction: "both",
    children: [{ front: translate("Where it happens"), back: translate("In the chloroplasts"), kind: "descriptor" }],
  },
  { front: translate("Water boils at [[100 °C]] at sea level, and at about [[70 °C]] on Mount Everest") },
  {
    front: translate("What a plant needs to make sugar"),
    kind: "multiline",
    children: [
      { front: translate("Light") },
      { front: translate("Water") },
      { front: translate("Carbon dioxide") },
      { front: translate("It takes them in through its leaves and roots."), detail: true },
    ],
  },
  {
    front: translate("The life of a butterfly, in order"),
    kind: "list",
    children: [
      { front: translate("Egg") },
      { front: translate("Caterpillar") },
      { front: translate("Pupa") },
      { front: translate("Butterfly") },
    ],
  },
  {
    front: translate("The largest planet of our solar system"),
    kind: "choice",
    children: [
      { front: translate("Saturn") },
      { front: translate("Jupiter"), correct: true },
      { front: translate("Neptune") },
    ],
  },
  { front: translate("The parts of a leaf"), picture: leafOcclusionImage("labels") },
  { front: translate("Who eats whom"), picture: foodChainDrawing(true) },
];
