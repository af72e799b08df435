/*
 * Draws controls for choosing one of several: radio buttons, wide cards with an explanation, and a
 * round check mark. A `Group` hands its name, value and `onChange` down through context; a
 * `RadioButton` within it compares its own `value` with the group's and reports a change back the
 * same way. The caller holds the choice, so a new one shows only once it comes down again as a
 * prop. An `OptionCard` needs no group: its usual mark is a read-only `RadioButton` that follows
 * `isSelected`.
 */
import { createContext, type ReactElement, type ReactNode, useContext, useId } from "react";
import { CheckMark } from "./checkbox.tsx";

interface GroupState {
  name: string;
  value: unknown;
  /**
   * `any`, because one context serves groups of every `V`; the compiler therefore doesn't compare
   * a button's `value` with the type of its group.
   */
  onChange(value: any): void;
}
/**
 * Undefined outside of a group, where a `RadioButton` goes by `checked` alone.
 */
const GroupContext = createContext<GroupState | undefined>(undefined);

interface RadioGroupProps<V> {
  value: V;
  onChange(value: V): void;
  "aria-label"?: string;
  className?: string;
  children: ReactNode;
}

function Group<V>({ value, onChange, className = "", children, ...rest }: RadioGroupProps<V>): ReactElement {
  // The browser treats radio inputs of one name as one set, so two groups on a screen need
  // different names.
  const name = useId();
  return (
    <GroupContext value={{ name, value, onChange }}>
      <div role="radiogroup" className={`flex flex-col gap-2 ${className}`} {...rest}>
        {children}
      </div>
    </GroupContext>
  );
}

export interface RadioButtonProps {
  /** What the group has when this one is chosen. */
  value?: unknown;
  /** Outside of a group. */
  checked?: boolean;
  /** Only shows the choice of the control around it. */
  readOnly?: boolean;
  label?: ReactNode;
  hint?: ReactNode;
  disabled?: boolean;
  className?: string;
  "data-test"?: string;
}

export function RadioButton({
  value,
  checked,
  readOnly,
  label,
  hint,
  disabled,
  className = "",
  ...rest
}: RadioButtonProps): ReactElement {
  const group = useContext(GroupContext);
  // `checked` wins over the group, even when it is false. Values are compared by identity, so an
  // equal but newly made object doesn't count as chosen. Without the test for a group, a button
  // with neither group nor `value` would compare undefined with undefined and look chosen.
  const isChecked = checked ?? (group !== undefined && group.value === value);
  // The dot of a chosen button is what its thick border leaves free: of 16 px, 5 on each side
  // leave 6.
  const look = `size-4 shrink-0 rounded-full border-[1.5px] zq-clr-background-primary ${isChecked ? "border-[5px] border-(--content-accent)" : "border-(--border-control)"}`;
  // No input here: an `OptionCard` puts this inside its own button, which must not contain another
  // control.
  if (readOnly) return <span aria-hidden className={`${look} ${className}`} />;
  return (
    <label
      className={`inline-flex items-start gap-2 text-ui ${disabled ? "opacity-50" : "cursor-pointer"} ${className}`}
    >
      <input
        type="radio"
        name={group?.name}
        checked={isChecked}
        disabled={disabled}
        onChange={() => group?.onChange(value)}
        className={`zq-radio-button my-px cursor-[inherit] appearance-none transition-colors ${look}`}
        {...rest}
      />
      <span className="flex flex-col">
        <span>{label}</span>
        {hint && <span className="text-sm zq-clr-content-tertiary">{hint}</span>}
      </span>
    </label>
  );
}

export const RadioGroup = { Group, Button: RadioButton };

export interface OptionCardProps {
  title: ReactNode;
  subtitle?: ReactNode;
  isSelected: boolean;
  /** Called on every click; the card shows what `isSelected` says. */
  onSelect(): void;
  /** For a question that has the whole screen. */
  isLarge?: boolean;
  disabled?: boolean;
  /** In place of the usual one. */
  mark?: ReactNode;
  /** At the far right. */
  rightSideInfo?: ReactNode;
  dataTest?: string;
  className?: string;
  contentClassName?: string;
}

/**
 * `open` is the hover look of a card that isn't selected; a selected one has the accent border
 * instead.
 */
const cardLooks = {
  small: {
    card: "items-start gap-2.5 px-3 py-2.5 text-ui shadow-10 transition-colors zq-clr-background-elevated",
    open: "hover:zq-clr-border-strong",
    words: "gap-0.5",
    title: "",
  },
  large: {
    card: "items-center gap-3 p-4 disabled:cursor-not-allowed disabled:opacity-50",
    open: "enabled:hover:zq-clr-background-secondary",
    words: "",
    title: "text-md",
  },
};

/** One wide option of a short list of choices that need a word of explanation. */
export function OptionCard({
  title,
  subtitle,
  isSelected,
  onSelect,
  isLarge = false,
  disabled,
  mark = <RadioButton readOnly checked={isSelected} className="mt-px" />,
  rightSideInfo,
  dataTest,
  className = "",
  contentClassName = "",
}: OptionCardProps): ReactElement {
  const look = cardLooks[isLarge ? "large" : "small"];
  return (
    <button
      type="button"
      data-test={dataTest}
      aria-pressed={isSelected}
      disabled={disabled}
      onClick={onSelect}
      className={`flex w-full rounded-md border text-start ${look.card} ${isSelected ? "zq-clr-border-accent" : look.open} ${className}`}
    >
      {mark}
      <span className={`flex min-w-0 flex-col ${look.words} ${contentClassName}`}>
        <span className={`font-medium ${look.title}`}>{title}</span>
        {subtitle && <span className="text-sm zq-clr-content-secondary">{subtitle}</span>}
      </span>
      {rightSideInfo && <span className="ms-auto shrink-0 text-sm zq-clr-content-tertiary">{rightSideInfo}</span>}
    </button>
  );
}

export function RoundCheckIndicator({ selected }: { selected: boolean }): ReactElement {
  return (
    <span
      className={`grid size-[22px] shrink-0 place-items-center rounded-full ${selected ? "bg-(--content-accent) zq-clr-content-on-accent" : "border-[1.5px] border-(--border-control) zq-clr-background-primary"}`}
    >
      {selected && <CheckMark size={14} />}
    </span>
  );
}
