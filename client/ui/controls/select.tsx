/*
 * Shows the chosen option on a button and offers the others through `Menu`. Each option is turned
 * into a menu entry whose action reports its value to `onChange`. The component holds no choice of
 * its own: the label changes when the caller passes another `value`.
 */
import { type ReactElement, type ReactNode, useId } from "react";
import { ChevronUpDownIcon } from "../icons/icons.ts";
import type { Icon } from "../icons/make_icon.tsx";
import { Menu } from "../popups/menu.tsx";

export interface SelectOption<V> {
  value: V;
  label: string;
  /** A `SearchableSelect` finds it by these, too. */
  keywords?: string;
  artwork?: Icon;
  description?: ReactNode;
  disabled?: boolean;
}

export interface SelectProps<V> {
  options: readonly SelectOption<V>[];
  value: V;
  onChange(value: V): void;
  /** While the value is none of the options. */
  placeholder?: string;
  "aria-label"?: string;
  "aria-labelledby"?: string;
  /**
   * Reaches the button through `rest`, as do `aria-label` and `data-test`.
   */
  disabled?: boolean;
  className?: string;
  "data-test"?: string;
}

/** One of several values, where segments would take too much room. */
export function Select<V>({
  options,
  value,
  onChange,
  placeholder = "",
  className = "",
  "aria-labelledby": labelledBy,
  ...rest
}: SelectProps<V>): ReactElement {
  const id = useId();
  // Compared with `===`, so an object must be the very one in `options`. Without a match the
  // button shows the placeholder in a quieter colour.
  const chosen = options.find((option) => option.value === value);
  // Takes `value` out of the entry and passes on the remaining fields, so a field added to
  // `SelectOption` reaches the menu too.
  const entries = options.map(({ value: optionValue, ...option }) => ({
    ...option,
    isSelected: optionValue === value,
    action: () => onChange(optionValue),
  }));
  return (
    <Menu options={entries} matchesAnchorWidth>
      <button
        type="button"
        id={id}
        // The name of the field, then the value.
        aria-labelledby={labelledBy && `${labelledBy} ${id}`}
        className={`inline-flex h-[30px] min-w-28 items-center justify-between gap-2 rounded-sm border zq-clr-border-strong zq-clr-background-primary pr-2 pl-2.5 text-ui transition-colors enabled:hover:zq-clr-background-secondary disabled:opacity-50 ${className}`}
        {...rest}
      >
        <span className={`truncate ${chosen ? "" : "zq-clr-content-tertiary"}`}>{chosen?.label ?? placeholder}</span>
        <ChevronUpDownIcon size={14} className="zq-clr-content-tertiary" />
      </button>
    </Menu>
  );
}
