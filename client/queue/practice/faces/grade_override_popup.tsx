/*
 * Opens a popup in which the user contradicts the verdict on a typed answer. The question is
 * flattened to plain text before the form is drawn, so the form shows it as it was at opening.
 * Submitting closes the popup and hands the explanation to card.typedGrading.correctAi, while
 * cancelling only closes it.
 */
import { type ReactElement, useState } from "react";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { isRight, type TypedLine } from "../card/typed_answer.ts";

/** The user knows better than the AI, and may say why. */
export function openGradeOverridePopup(card: SpacedRepetitionBase, line: TypedLine): void {
  const { q } = card.item;
  // Parts of any kind other than text become "____", so the text "Water boils at " followed by a
  // blank reads "Water boils at ____".
  const parts = card.face.question.flatMap(({ kind, text }) => (kind === "text" ? text : ["____"]));
  const question = richTextToString(parts, { knowledgeBaseId: q.owner, excludeAudio: true, excludeImages: true });
  // Closing is not waited for. correctAi gets the explanation alone, not the line, and an
  // explanation left blank arrives as an empty string.
  const submit = (explanation: string) => {
    void closePopup();
    card.typedGrading.correctAi(explanation);
  };
  setPopupContent(<OverrideForm question={question} line={line} onSubmit={submit} />, {
    title: translate("This grading is wrong"),
    size: "sm",
  });
}

interface OverrideFormProps {
  question: string;
  line: TypedLine;
  onSubmit(explanation: string): void;
}

function OverrideForm({ line, onSubmit, question }: OverrideFormProps): ReactElement {
  const [explanation, setExplanation] = useState("");
  // The names double as React keys below, so they must differ from each other in every
  // translation.
  const facts = [
    [translate("Question"), question],
    [translate("Answer"), line.correct],
    [translate("Your answer"), line.typed.trim()],
    [translate("The AI says"), isRight(line) ? translate("Right") : translate("Wrong")],
  ];
  return (
    <form
      className="flex flex-col gap-4"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        onSubmit(explanation);
      }}
    >
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-ui">
        {facts.map(([name, text]) => (
          <div key={name} className="contents">
            <dt className="zq-clr-content-tertiary">{name}</dt>
            <dd className="min-w-0 whitespace-pre-wrap break-words">{text}</dd>
          </div>
        ))}
      </dl>
      <TextArea
        autoFocus
        rows={2}
        label={translate("Why? (optional)")}
        hint={translate("The AI judges again, and remembers it for this card.")}
        value={explanation}
        onChange={setExplanation}
      />
      <div className="flex justify-end gap-2">
        <Button kind="quiet" onClick={() => void closePopup()}>
          {translate("Cancel")}
        </Button>
        <Button type="submit" kind="primary">
          {isRight(line) ? translate("My answer is wrong") : translate("My answer is right")}
        </Button>
      </div>
    </form>
  );
}
