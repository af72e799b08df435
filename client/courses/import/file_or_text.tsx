/*
 * Asks for a document in one of two ways, a chosen file or pasted text, and leaves reading it to
 * the caller. The caller owns both the step and the pasted text: the buttons here only ask for
 * another step through setStep, and the result leaves through onFile or onPasted. The card that
 * both choices use is exported as well.
 */
import { type ReactElement, type ReactNode, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { FileIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

/**
 * Moving to the other kind passes a new object without an error, so an old message goes away with
 * the step it belonged to.
 */
export interface FileOrTextStep {
  kind: "choose" | "paste";
  error?: string;
}

interface FileOrTextProps {
  step: FileOrTextStep;
  setStep(step: FileOrTextStep): void;
  file: Pick<ChoiceCardProps, "title" | "description"> & { dataTest: string };
  text: Pick<ChoiceCardProps, "title" | "description"> & { label: string };
  /**
   * Held by the caller, so going back to the choice and returning finds the text still there.
   */
  pasted: string;
  setPasted(text: string): void;
  onFile(file: File): void;
  /**
   * Takes no text: the caller has it already, through setPasted.
   */
  onPasted(): void;
  /** Further choices. */
  children?: ReactNode;
}

/** Something that a course has on paper comes as a file, or is pasted. */
export function FileOrText({ children, file, setStep, step, text, ...props }: FileOrTextProps): ReactElement {
  // The first card clicks this input to open the file dialog. Both are rendered in the same
  // branch, so the ref is set whenever that card can be clicked.
  const input = useRef<HTMLInputElement>(null);
  const { pasted } = props;
  return (
    <>
      {step.kind === "choose" ? (
        <>
          <ChoiceCard
            icon={FileIcon}
            title={file.title}
            description={file.description}
            onClick={() => input.current!.click()}
          />
          <ChoiceCard
            icon={TextDocumentIcon}
            title={text.title}
            description={text.description}
            onClick={() => setStep({ kind: "paste" })}
          />
          {children}
          <FileInput
            ref={input}
            accept=".pdf,.html,.htm,.txt,.md,text/plain,text/html"
            multiple={false}
            data-test={file.dataTest}
            onFiles={([chosen]) => props.onFile(chosen!)}
          />
        </>
      ) : (
        <TextArea label={text.label} value={pasted} onChange={props.setPasted} rows={12} autoFocus />
      )}
      {step.error && (
        <p role="alert" className="text-ui zq-clr-content-danger">
          {step.error}
        </p>
      )}
      {step.kind === "paste" && (
        <div className="flex justify-end gap-2">
          <Button onClick={() => setStep({ kind: "choose" })}>{translate("Back")}</Button>
          <Button kind="primary" disabled={!pasted.trim()} onClick={props.onPasted}>
            {translate("Read it")}
          </Button>
        </div>
      )}
    </>
  );
}

interface ChoiceCardProps {
  icon?: Icon;
  title: ReactNode;
  description?: ReactNode;
  /**
   * Left undefined, no aria-pressed is rendered and the card is a plain button; true or false
   * makes it a toggle for screen readers.
   */
  isSelected?: boolean;
  onClick(): void;
}

export function ChoiceCard({ description, icon: CardIcon, isSelected, onClick, title }: ChoiceCardProps): ReactElement {
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      className={`flex items-center gap-3 rounded-md border p-4 text-start hover:zq-clr-background-secondary ${isSelected ? "zq-clr-border-accent zq-clr-background-accent" : ""}`}
      onClick={trackClick("schedule", "CourseScheduleReviewSteps", "Choice", onClick)}
    >
      {CardIcon && <CardIcon size={20} className="shrink-0 zq-clr-content-secondary" />}
      <span className="flex flex-col">
        <span className="font-medium text-base">{title}</span>
        {description && <span className="text-sm zq-clr-content-secondary">{description}</span>}
      </span>
    </button>
  );
}
