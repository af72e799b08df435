import { type ReactElement, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";

interface TextQuestion {
  /** Where the text stands that it is about. */
  anchor: DOMRect;
  label: string;
  icon?: Icon;
  placeholder?: string;
  /** What the text is for. Shown with the label, above the field. */
  description?: string;
  /** For those who have the mouse in their hand: a button that does what Enter does. */
  acceptButtonLabel?: string;
  /** Selected, so that the first key replaces it. */
  before?: string;
  /** Words that somebody has thought about: they also count when the pointer leaves them, and only Escape gives them up. */
  keepsWords?: boolean;
  /** What is wrong with an answer that cannot be taken. */
  problemOf?(text: string): string | undefined;
}

let root: Root | undefined;

/** Asks for a few words beside the line that they belong to. Nothing when the user gives up. */
export function askForText(question: TextQuestion): Promise<string | undefined> {
  root ??= createRoot(document.createElement("div"));
  return new Promise((resolve) => {
    const answer = (text?: string) => {
      root!.render(null);
      resolve(text);
    };
    // The field must be there for the next key.
    flushSync(() => root!.render(<TextQuestionPopup {...question} onAnswer={answer} />));
  });
}

function TextQuestionPopup(props: TextQuestion & { onAnswer(text?: string): void }): ReactElement {
  const { anchor, label, icon, placeholder, before = "", keepsWords, problemOf, onAnswer } = props;
  const { description, acceptButtonLabel } = props;
  const [text, setText] = useState(before);
  const [problem, setProblem] = useState<string>();
  const isGivenUp = useRef(false);
  const accept = () => {
    const found = problemOf?.(text.trim());
    if (found) setProblem(found);
    else onAnswer(text.trim());
  };
  return (
    <Popup
      anchor={{ getBoundingClientRect: () => anchor }}
      onClose={() => onAnswer(keepsWords && !isGivenUp.current && text !== before ? text.trim() : undefined)}
      aria-label={label}
      className="w-[360px] p-2"
      onKeyDown={(event) => {
        isGivenUp.current = event.key === "Escape";
        if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
        event.preventDefault();
        accept();
      }}
    >
      {description && (
        <div className="px-1 pt-1 pb-3">
          <div className="font-semibold">{label}</div>
          <div className="text-sm zq-clr-content-tertiary">{description}</div>
        </div>
      )}
      <TextField
        icon={icon}
        aria-label={label}
        placeholder={placeholder ?? label}
        value={text}
        onChange={(typed) => {
          setText(typed);
          setProblem(undefined);
        }}
        onFocus={(event) => event.target.select()}
        error={problem}
      />
      {acceptButtonLabel && (
        <div className="mt-2 flex justify-end">
          <Button kind="primary" onClick={accept}>
            {acceptButtonLabel}
          </Button>
        </div>
      )}
    </Popup>
  );
}
