import { type ReactElement, type ReactNode, useState } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, type ButtonKind } from "../controls/button.tsx";
import { TextField } from "../controls/text_field.tsx";
import { useAsyncAction } from "../hooks/use_async.ts";
import { useReactive } from "../hooks/use_reactive.ts";
import { showBeforeNextKey } from "./before_next_key.ts";
import { Dialog } from "./dialog.tsx";

export interface ConfirmOptions {
  title?: string;
  /** In quiet letters under the question. */
  hint?: string;
  acceptButtonLabel?: string;
  cancelButtonLabel?: string;
  /** False for what has to follow however the dialog is closed. */
  hasCancelButton?: boolean;
  /** "danger" for what cannot be taken back: Enter then cancels. */
  buttonKind?: Extract<ButtonKind, "primary" | "danger">;
  /** Further ways out; each closes the question as declined and then runs. */
  extraButtons?: readonly { label: string; action(): void }[];
  /** Shown in place of the question. */
  overrideDialogMainSection?: ReactNode;
  className?: string;
  /** What is wrong with what was typed. The dialog stays open and says it. */
  problemWith?(typed: string): Promise<string | undefined>;
  /** What is typed stands there again the next time, until it is accepted. */
  draft?: { get(): string; set(text: string): void };
}

interface Question extends ConfirmOptions {
  /** One that follows another at once is a new dialog: its own button has the focus, not the one that was pressed. */
  id: number;
  message: string;
  /** What the person is to type. */
  asksFor?: "word" | "password";
  answer(isAccepted: boolean, typed?: string): void;
}

const openQuestions = new ReactiveVar<readonly Question[]>([], Object.is, "openQuestions");
let lastId = 0;

/** Asks and resolves to true when the person accepts. */
export async function confirmUser(message: string, options: ConfirmOptions = {}): Promise<boolean> {
  return (await ask({ ...options, message })) !== undefined;
}

/** Asks for a word, such as the name of what is to be deleted. Resolves to what was typed, or to nothing when cancelled. */
export function askForWord(message: string, options: ConfirmOptions = {}): Promise<string | undefined> {
  return ask({ ...options, message, asksFor: "word" });
}

export function askForPassword(message: string, options: ConfirmOptions = {}): Promise<string | undefined> {
  return ask({ ...options, message, asksFor: "password" });
}

function ask(asked: Omit<Question, "id" | "answer">): Promise<string | undefined> {
  return new Promise((resolve) => {
    const question: Question = {
      ...asked,
      id: ++lastId,
      answer(isAccepted, typed = "") {
        openQuestions.set(openQuestions.getNonReactive().filter((each) => each !== question));
        if (isAccepted) asked.draft?.set("");
        resolve(isAccepted ? typed : undefined);
        showBeforeNextKey();
      },
    };
    openQuestions.set([...openQuestions.getNonReactive(), question]);
    showBeforeNextKey();
  });
}

export function OpenQuestions(): ReactElement {
  const questions = useReactive(() => openQuestions.get(), [], "OpenQuestions");
  return (
    <>
      {questions.map((question) => (
        <QuestionDialog key={question.id} {...question} />
      ))}
    </>
  );
}

function QuestionDialog({
  message,
  title,
  hint,
  acceptButtonLabel = translate("OK"),
  cancelButtonLabel = translate("Cancel"),
  hasCancelButton = true,
  buttonKind = "primary",
  extraButtons = [],
  overrideDialogMainSection,
  className,
  asksFor,
  problemWith,
  draft,
  answer,
}: Question): ReactElement {
  const isDangerous = buttonKind === "danger";
  const [typed, setTyped] = useState(() => draft?.get() ?? "");
  const [problem, setProblem] = useState<string>();
  const accept = useAsyncAction(async () => {
    const found = await problemWith?.(typed);
    setProblem(found);
    if (!found) answer(true, typed);
  });
  return (
    <Dialog
      size="sm"
      title={title ?? message}
      hasCloseButton={false}
      onClose={() => answer(false)}
      className={className}
      data-test="confirm-dialog"
      footer={
        <>
          {extraButtons.map(({ label, action }) => (
            <Button
              key={label}
              kind="quiet"
              onClick={() => {
                answer(false);
                action();
              }}
            >
              {label}
            </Button>
          ))}
          {hasCancelButton && (
            <Button
              data-autofocus={(isDangerous && !asksFor) || undefined}
              data-test="confirm-cancel"
              onClick={() => answer(false)}
            >
              {cancelButtonLabel}
            </Button>
          )}
          <Button
            kind={buttonKind}
            data-autofocus={(!isDangerous && !asksFor) || undefined}
            data-test="confirm-accept"
            isLoading={accept.isLoading}
            onClick={() => (problemWith ? void accept.run() : answer(true, typed))}
          >
            {acceptButtonLabel}
          </Button>
        </>
      }
    >
      {overrideDialogMainSection ?? (title && <p className="text-ui zq-clr-content-secondary">{message}</p>)}
      {hint && <p className="mt-1 text-sm zq-clr-content-tertiary">{hint}</p>}
      {asksFor && (
        <TextField
          autoFocus
          type={asksFor === "password" ? "password" : "text"}
          aria-label={message}
          className="mt-2"
          value={typed}
          error={problem}
          onChange={(text) => {
            setTyped(text);
            draft?.set(text);
          }}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
            // Else it would also press the button that has the focus once the question is gone.
            event.preventDefault();
            if (problemWith) void accept.run();
            else answer(true, typed);
          }}
        />
      )}
    </Dialog>
  );
}
