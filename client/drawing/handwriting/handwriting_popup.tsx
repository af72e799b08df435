/*
 * Shows handwriting as text while AI is still reading it, then passes the result on. Reading
 * starts when the popup mounts and is aborted when it unmounts. For flashcards or a quiz the popup
 * closes and hands plain sentences to the card generator. For text it stays open until the user
 * has chosen a document to write to, and a failure is shown in place of the spinner.
 */
import { type ReactElement, useEffect, useState } from "react";
import { getStandardAiErrorMessage, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { CleanedHtml } from "#client/ui/markdown/cleaned_html.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { cardGeneration } from "../needs.ts";
import { cleanHandwriting, linesOfHandwriting, readHandwriting } from "./read_handwriting.ts";
import { type TextTarget, writeTextNotes } from "./text_notes.ts";

interface HandwritingJob {
  controller: DrawingCanvasController;
  document: ZibObject;
  /**
   * Indexes from 0; without them all pages are read.
   */
  pages?: readonly number[];
  /** What becomes of the text. */
  purpose: "text" | "flashcards" | "quiz";
}

/**
 * Asked only of flashcards and quizzes; for text one character is enough. The full stop that
 * sentencesOf adds counts too, so a single line of nine letters passes with 9 + 1 = 10.
 */
const SHORTEST_TEXT = 10;

/** Lets AI read the handwriting, and asks where its text is to go. Closing it while AI still reads writes nothing. */
export function openHandwritingPopup(job: HandwritingJob): void {
  setPopupContent(<HandwritingReader {...job} />, {
    title: job.purpose === "text" ? translate("Convert to Text") : translate("Reading your notes..."),
    size: "md",
    allowClickOutsideToCancel: false,
  });
}

function HandwritingReader({ controller, document, pages, purpose }: HandwritingJob): ReactElement {
  // The reply so far, and at the end the whole one. It is kept as the model wrote it, so it has to
  // be cleaned wherever it is shown or written.
  const [html, setHtml] = useState("");
  const [state, setState] = useState<"reading" | "read" | { failure: string }>("reading");

  const write = async (target: TextTarget) => {
    // Closing unmounts this component, but html is held by the closure and can still be written
    // afterwards.
    await closePopup();
    await writeTextNotes(document, await cleanHandwriting(html), target);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: it is read once, when the popup opens
  useEffect(() => {
    const reading = new AbortController();
    const { signal } = reading;
    const read = async () => {
      const result = await readHandwriting({ controller, document, pages, signal, onMessage: setHtml });
      const text = await sentencesOf(result);
      // Splitting into sentences does not heed the signal. Without this check, a popup closed in
      // the meantime would still open the card generator.
      signal.throwIfAborted();
      if (text.trim().length < (purpose === "text" ? 1 : SHORTEST_TEXT)) {
        toast.info(translate("No text was found here."), { id: "drawing-no-text-found" });
        await closePopup();
      } else if (purpose === "text") {
        setHtml(result);
        setState("read");
      } else {
        // Unmounting aborts the signal, which no longer matters, as the text has been read by
        // then.
        await closePopup();
        cardGeneration().open?.({ text, parent: document, isQuiz: purpose === "quiz" });
      }
    };
    read().catch((error) => {
      // Closing the popup makes the reading reject as well, but then nobody is left to be told.
      if (!signal.aborted) setState({ failure: getStandardAiErrorMessage(toAiCallError(error)) });
    });
    return () => reading.abort();
  }, []);

  // A missing parent or a blank name gives the plain "New Document" label.
  const folder = document.parentZib()?.getKeyAsString().trim();
  return (
    <div className="flex flex-col gap-4 text-ui">
      {state === "reading" && (
        <div className="flex items-center gap-2 zq-clr-content-secondary">
          <Spinner size={16} />
          {purpose === "text" ? translate("Converting to text...") : translate("Reading your notes...")}
        </div>
      )}
      {typeof state === "object" && <div className="zq-clr-content-secondary">{state.failure}</div>}
      {html && <CleanedHtml as="div" props={{ className: "max-h-[50vh] overflow-y-auto" }} html={html} />}
      {state === "read" ? (
        <>
          <div className="font-semibold">{translate("Where do you want to put your text notes?")}</div>
          <div className="flex flex-wrap gap-2">
            <Button kind="primary" onClick={() => void write("linked_document")}>
              {translate('"Text Notes" of this Document')}
            </Button>
            <Button onClick={() => void write("new_document")}>
              {folder
                ? translate('New Document in "{{folderName}}"', { folderName: folder })
                : translate("New Document")}
            </Button>
          </div>
        </>
      ) : (
        <Button className="self-end" onClick={() => void closePopup()}>
          {translate("Cancel")}
        </Button>
      )}
    </div>
  );
}

/** A card generator takes each line for a sentence. */
const sentencesOf = async (html: string): Promise<string> =>
  (await linesOfHandwriting(html)).map((line) => (/[\p{P}]$/u.test(line) ? line : `${line}.`)).join("\n");
