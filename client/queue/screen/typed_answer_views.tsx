/*
 * Takes a typed answer and afterwards shows how it compares with the right one. TypedAnswerField
 * passes the text to card.check; TypedAnswerResult follows the verdict on that same card and marks
 * the differences.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { type DiffPart, diffAnswers } from "../card/typed_answer.ts";
import type { TypedAnswerCard } from "../card/typed_answer_card.ts";

export function TypedAnswerField({ card }: { card: TypedAnswerCard }): ReactElement {
  // Lives in the component and not on the card: the card gets the text on submit, just as it was
  // typed.
  const [text, setText] = useState("");
  return (
    <form
      className="flex items-center gap-2.5"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a page. Enter in the field
        // and the button both arrive here.
        event.preventDefault();
        card.check(text);
      }}
    >
      <TextField
        autoFocus
        autoComplete="off"
        spellCheck={false}
        className="flex-1"
        size="large"
        value={text}
        onChange={setText}
        placeholder={translate("Type your answer")}
        aria-label={translate("Type your answer")}
      />
      <Button type="submit" size="large" className="h-10!" shortcut="Enter">
        {translate("Check Answer")}
      </Button>
    </form>
  );
}

/** What was typed beside what is right. */
export function TypedAnswerResult({ card }: { card: TypedAnswerCard }): ReactElement | null {
  const { typed, verdict } = useReactive(
    () => ({ typed: card.typedAnswer, verdict: card.verdict }),
    [card],
    "typedAnswerResult",
  );
  // Compares with undefined because an empty answer is an answer too, and gets its "Nothing typed"
  // below.
  if (!verdict || typed === undefined) return null;
  // A verdict that is neither "match" nor "mismatch" counts as right and looks green, but still
  // has its differences shown. Only "match" repeats the typed text as it is.
  const isRight = verdict !== "mismatch";
  const Sign = isRight ? CheckIcon : CloseIcon;
  return (
    <p
      role="status"
      className={`mt-4 flex items-start gap-2.5 rounded-md px-3.5 py-2.5 text-base ${isRight ? "zq-clr-background-success" : "zq-clr-background-danger"}`}
    >
      <Sign size={18} className={`mt-[3px] ${isRight ? "zq-clr-content-success" : "zq-clr-content-danger"}`} />
      <span className="min-w-0 flex-1 whitespace-pre-wrap break-words">
        {verdict === "match" ? (
          typed
        ) : typed.trim() ? (
          <Difference parts={diffAnswers(typed, card.correctAnswer)} />
        ) : (
          translate("Nothing typed")
        )}
      </span>
    </p>
  );
}

/**
 * Parts keep their order. An unmarked "col", a missing "o" and an unmarked "r" read as "color"
 * with the second "o" underlined by colour alone; an extra part is struck out.
 */
function Difference({ parts }: { parts: readonly DiffPart[] }): ReactElement {
  return (
    <>
      {parts.map(({ kind, text }, i) =>
        kind === "extra" ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one text
          <del key={i} className="mr-0.5 zq-clr-content-danger">
            {text}
          </del>
        ) : kind === "missing" ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one text
          <ins key={i} className="font-medium zq-clr-content-success no-underline">
            {text}
          </ins>
        ) : (
          text
        ),
      )}
    </>
  );
}
