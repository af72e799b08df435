import { type ComponentType, type ReactElement, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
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
  /** For who would rather look elsewhere first: a quiet way at the other end. */
  otherWay?: { label: string; run(): void };
  /** Selected, so that the first key replaces it. */
  before?: string;
  /** Where the answer does more than one would want of a press beside the field: there the words only wait under this name, for the next time. */
  draft?: string;
  /** What is wrong with an answer that cannot be taken. */
  problemOf?(text: string): string | undefined;
}

/**
 * Asks for a few words beside the line that they belong to. They also count when somebody goes on elsewhere; only Escape gives them up,
 * and then there is no answer.
 */
export const askForText = askingBy<TextQuestion, string>(TextQuestionPopup);

/** Shows the popup until it has the answer, or nothing when it was given up. */
export function askingBy<Question extends object, Answer>(
  Popup: ComponentType<Question & { onAnswer(answer?: Answer): void }>,
): (question: Question) => Promise<Answer | undefined> {
  let root: Root | undefined;
  return (question) => {
    root ??= createRoot(document.createElement("div"));
    return new Promise((resolve) => {
      const onAnswer = (answer?: Answer) => {
        root!.render(null);
        resolve(answer);
      };
      // The field must be there for the next key.
      flushSync(() => root!.render(<Popup {...question} onAnswer={onAnswer} />));
    });
  };
}

function TextQuestionPopup(props: TextQuestion & { onAnswer(text?: string): void }): ReactElement {
  const { anchor, label, icon, placeholder, before = "", problemOf, onAnswer } = props;
  const { description, acceptButtonLabel, otherWay } = props;
  const [draft] = useState(() => (props.draft ? keptDraft("draft", props.draft) : undefined));
  const [text, setText] = useState(() => draft?.get() || before);
  const [problem, setProblem] = useState<string>();
  const isGivenUp = useRef(false);
  const accept = () => {
    const found = problemOf?.(text.trim());
    if (found) return setProblem(found);
    draft?.set("");
    onAnswer(text.trim());
  };
  const leave = () => {
    if (isGivenUp.current) draft?.set("");
    if (isGivenUp.current || draft || text === before) return onAnswer();
    // Words that cannot be taken stay for a look at what is wrong with them. Who leaves them once more has seen it.
    if (problem) onAnswer();
    else accept();
  };
  useLeavingPage(() => !draft && text !== before && !problemOf?.(text.trim()), leave);
  return (
    <Popup
      anchor={{ getBoundingClientRect: () => anchor }}
      onClose={leave}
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
          draft?.set(typed);
          setProblem(undefined);
        }}
        onFocus={(event) => event.target.select()}
        error={problem}
      />
      {acceptButtonLabel && (
        <div className="mt-2 flex justify-end">
          {otherWay && (
            <Button
              kind="quiet"
              className="me-auto"
              onClick={() => {
                onAnswer();
                otherWay.run();
              }}
            >
              {otherWay.label}
            </Button>
          )}
          <Button kind="primary" onClick={accept}>
            {acceptButtonLabel}
          </Button>
        </div>
      )}
    </Popup>
  );
}

/** The field belongs to what is on screen: another page ends it as a press beside it does, and so does the end of the window. */
export function useLeavingPage(hasWords: () => boolean, leave: () => unknown): void {
  const latest = useLatestRef({ hasWords, leave });
  useEffect(() => {
    const page = location.pathname;
    const leaveWithPage = () => location.pathname !== page && latest.current.leave();
    navigation.addEventListener("currententrychange", leaveWithPage);
    const forgetWork = unwrittenWork.add({
      has: () => latest.current.hasWords(),
      async write() {
        await latest.current.leave();
        // Whoever has asked begins to write it.
        await sleep(0);
      },
    });
    return () => {
      navigation.removeEventListener("currententrychange", leaveWithPage);
      forgetWork();
    };
  }, [latest]);
}
