/*
 * Draws the pieces that a condition of a query is put together from: a word that opens a menu, a
 * box that holds a value, and the label of a negation. Nothing here keeps state; what is shown
 * comes in through props, and a choice goes out through the menu entries or handlers that the
 * caller passes.
 */
import type { ButtonHTMLAttributes, ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ChevronUpDownIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";

/** Only values have a box. */
export const valueBox =
  "flex h-8 min-w-32 flex-1 items-center gap-2 truncate rounded-sm border zq-clr-border-strong zq-clr-background-primary px-2.5 text-start";

export function NotLabel(): ReactElement {
  return <span className="shrink-0 pl-2 zq-clr-content-secondary">{translate("Is Not")}</span>;
}

/** A word of a condition. It opens a menu of others. */
export function SentenceButton({
  isStrong = false,
  className = "",
  children,
  ...rest
}: { isStrong?: boolean; className?: string; children: ReactNode } & ButtonHTMLAttributes<HTMLButtonElement>) {
  // The remaining props are spread last, so handlers and aria attributes from outside reach the
  // real button. className is taken out before, since in the spread it would replace the fixed
  // classes instead of adding to them.
  return (
    <button
      type="button"
      className={`inline-flex h-[30px] min-w-0 items-center gap-1.5 rounded-sm px-2 font-medium transition-colors hover:zq-clr-background-tertiary aria-expanded:zq-clr-background-tertiary ${isStrong ? "zq-clr-content-primary" : "zq-clr-content-secondary"} ${className}`}
      {...rest}
    >
      <span className="truncate">{children}</span>
      <ChevronUpDownIcon size={14} className="shrink-0 zq-clr-content-tertiary" />
    </button>
  );
}

/** A value that is one of a few. */
export function ChoiceField({ text, options }: { text: string; options: readonly MenuEntry[] }): ReactElement {
  // Empty text counts as nothing chosen yet, and shows the hint in a paler colour.
  return (
    <Menu options={options} matchesAnchorWidth>
      <button type="button" className={`${valueBox} hover:zq-clr-background-secondary`} data-test="Query Choice">
        <span className={`truncate ${text ? "" : "zq-clr-content-tertiary"}`}>{text || translate("Choose…")}</span>
      </button>
    </Menu>
  );
}
