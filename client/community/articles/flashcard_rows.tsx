/*
 * Lists the cards below a deck as plain questions and answers. The component gathers the
 * descendants reactively, and `flashcardPreviewRows` turns them into rows, so the list follows
 * changes to the notes.
 */
import type { ReactElement } from "react";
import { cardTypesInZibThatShouldExist } from "#client/cards/card_set/card_types.ts";
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** The cards of a document, to be read: each question with its answer. */
export function FlashcardRows({ deckId, knowledgeBaseId }: { deckId: string; knowledgeBaseId: string }): ReactElement {
  const rows = useReactive(
    () => {
      // Until the deck and its descendants are there, the list is empty.
      const deck = getZibCollection(knowledgeBaseId).findOneAsyncReactive(deckId);
      return flashcardPreviewRows(deck?.allDescendantsAsyncReactive() ?? []);
    },
    [deckId, knowledgeBaseId],
    "flashcardPreviewRows",
  );
  return (
    <dl className="max-h-60 select-text overflow-y-auto">
      {rows.map(({ answer, id, question }) => (
        <div key={id} className="grid grid-cols-2 gap-4 border-t py-1.5">
          <dt>{question}</dt>
          <dd className="whitespace-pre-line zq-clr-content-secondary">{answer}</dd>
        </div>
      ))}
    </dl>
  );
}

/**
 * One row stands for one note, even if it makes several cards.
 */
export interface FlashcardPreviewRow {
  id: string;
  question: string;
  answer: string;
}

/** What the cards among these notes ask, as plain text. Reactive. */
export function flashcardPreviewRows(notes: readonly ZibObject[]): FlashcardPreviewRow[] {
  return notes
    .filter((note) => cardTypesInZibThatShouldExist(note).length > 0)
    .map((note) => {
      // Used only if the note's own value has no text; the value wins otherwise. A list with the
      // lines "a", "" and "b" answers "a" and "b" on two lines. A note left without both question
      // and answer is dropped at the end.
      const lines = note.childrenZibLazy().map((child) => child.getKeyAsString().trim());
      const value = toStringWithoutMedia(note.value, { knowledgeBaseId: note.owner }).trim();
      return {
        id: note._id,
        question: note.getKeyAsString().trim(),
        answer: value || lines.filter((line) => line).join("\n"),
      };
    })
    .filter(({ answer, question }) => question || answer);
}
