/*
 * Lists notes as buttons that open them, with the answers of a list card shown below its text.
 */
import type { ReactElement } from "react";
import { ZibTextView } from "#client/editor/note_views/zib_text_view.tsx";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** Cards with their answers, each of which leads to its note. */
export function CardNotes({ notes, onOpen }: { notes: readonly ZibObject[]; onOpen(): void }): ReactElement {
  return (
    <div className="flex flex-col">
      {notes.map((note) => (
        <button
          key={note._id}
          type="button"
          className="rounded-sm px-2 py-1 text-start hover:zq-clr-background-tertiary"
          onClick={() => {
            // The caller hears of the press before navigation starts, and navigation is not waited
            // for.
            onOpen();
            void note.goToZib();
          }}
        >
          <ZibTextView zib={note} preventClickingZibReferences />
          <AnswersBelow note={note} />
        </button>
      ))}
    </div>
  );
}

/** Of a card with a list: its answers are notes. */
function AnswersBelow({ note }: { note: ZibObject }): ReactElement | null {
  // Runs again when the children change. For a multiple choice card only the right answers pass,
  // so the wrong choices are not shown as answers; for other cards each child that is a card item
  // does.
  const answers = useReactive(
    () =>
      note
        .childrenZibAsyncReactive()
        .filter((child) =>
          note.getIsMultiChoiceCard() ? child.getIsCorrectMultipleChoiceAnswerCardItem() : child.getIsCardItem(),
        ),
    [note],
    "AnswersBelow",
  );
  // Cards without such children add nothing below their text.
  if (answers.length === 0) return null;
  return (
    <span className="block ps-4">
      {answers.map((answer) => (
        <span key={answer._id} className="block">
          <ZibTextView zib={answer} dontBold preventClickingZibReferences />
        </span>
      ))}
    </span>
  );
}
