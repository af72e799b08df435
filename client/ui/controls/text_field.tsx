import type { InputHTMLAttributes, ReactElement, ReactNode, Ref, TextareaHTMLAttributes } from "react";
import { useId } from "react";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { Icon } from "../icons/make_icon.tsx";

interface FieldText {
  /** Above the field. A field without one needs an `aria-label`. */
  label?: ReactNode;
  /** Below the field, in quiet letters. */
  hint?: ReactNode;
  /** What is wrong with the value; takes the place of the hint. */
  error?: ReactNode;
}

const boxLook =
  "flex w-full items-center gap-2 rounded-sm border zq-clr-background-primary zq-clr-content-primary text-ui transition-colors focus-within:zq-clr-border-accent focus-within:shadow-[0_0_0_3px_var(--background-accent)]";

export interface TextFieldProps extends Omit<InputHTMLAttributes<HTMLInputElement>, "size" | "onChange">, FieldText {
  ref?: Ref<HTMLInputElement>;
  value: string;
  onChange(value: string): void;
  icon?: Icon;
  /** At the right end, inside the field. */
  endContent?: ReactNode;
  size?: "medium" | "large";
  "data-test"?: string;
}

export function TextField({
  label,
  hint,
  error,
  icon: IconHandle,
  endContent,
  size = "medium",
  onChange,
  onKeyDown,
  className = "",
  id,
  ...rest
}: TextFieldProps): ReactElement {
  const ownId = useId();
  const inputId = id ?? ownId;
  return (
    <Field {...{ label, hint, error, inputId, className }}>
      <div
        className={`${boxLook} ${error ? "border-(--danger)" : "zq-clr-border-strong"} ${size === "large" ? "h-10 px-3 text-base" : "h-[32px] px-2.5"}`}
      >
        {IconHandle && <IconHandle size={size === "large" ? 18 : 16} className="zq-clr-content-tertiary" />}
        <input
          id={inputId}
          type="text"
          aria-invalid={Boolean(error) || undefined}
          aria-describedby={hint || error ? `${inputId}-note` : undefined}
          onChange={tellOfText(onChange)}
          // While a word is being composed, as in Japanese, Enter only ends that.
          onKeyDown={(event) => event.nativeEvent.isComposing || onKeyDown?.(event)}
          className="h-full min-w-0 flex-1 bg-transparent outline-none disabled:opacity-50"
          {...rest}
        />
        {endContent}
      </div>
    </Field>
  );
}

export interface TextAreaProps extends Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, "onChange">, FieldText {
  ref?: Ref<HTMLTextAreaElement>;
  value: string;
  onChange(value: string): void;
  "data-test"?: string;
}

/** The browser begins at the start: what is typed next would come before a draft that is there already. */
const putCaretAtEnd = (field: HTMLTextAreaElement | null) => field?.setSelectionRange(1e9, 1e9);

/** Grows with its text from `rows` lines on. */
export function TextArea({
  label,
  hint,
  error,
  onChange,
  className = "",
  id,
  rows = 3,
  ...rest
}: TextAreaProps): ReactElement {
  const ownId = useId();
  const inputId = id ?? ownId;
  return (
    <Field {...{ label, hint, error, inputId, className }}>
      <div className={`${boxLook} ${error ? "border-(--danger)" : "zq-clr-border-strong"}`}>
        <textarea
          ref={rest.autoFocus ? putCaretAtEnd : undefined}
          id={inputId}
          rows={rows}
          aria-invalid={Boolean(error) || undefined}
          aria-describedby={hint || error ? `${inputId}-note` : undefined}
          onChange={tellOfText(onChange)}
          className="field-sizing-content max-h-80 min-w-0 flex-1 resize-none bg-transparent px-2.5 py-1.5 outline-none disabled:opacity-50"
          style={{ minHeight: rows * 18 + 12 }}
          {...rest}
        />
      </div>
    </Field>
  );
}

/**
 * The text may lie in reactive state. Unless that wakes its readers before the event ends, React puts the old text back: letters typed
 * until then are lost, and the caret goes to the end.
 */
const tellOfText = (onChange: (text: string) => void) => (event: { target: { value: string } }) => {
  onChange(event.target.value);
  Tracker.flush();
};

interface FieldProps extends FieldText {
  inputId: string;
  className: string;
  children: ReactNode;
}

function Field({ label, hint, error, inputId, className, children }: FieldProps): ReactElement {
  return (
    <div className={`flex flex-col gap-1.5 ${className}`}>
      {label && <FieldLabel htmlFor={inputId}>{label}</FieldLabel>}
      {children}
      {(error || hint) && (
        <div
          id={`${inputId}-note`}
          className={`text-sm ${error ? "zq-clr-content-danger" : "zq-clr-content-tertiary"}`}
        >
          {error || hint}
        </div>
      )}
    </div>
  );
}

export function FieldLabel({ htmlFor, children }: { htmlFor?: string; children: ReactNode }): ReactElement {
  return (
    <label htmlFor={htmlFor} className="font-medium text-ui zq-clr-content-primary">
      {children}
    </label>
  );
}
