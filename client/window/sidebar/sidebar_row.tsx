import type { MouseEvent, ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

export interface SidebarRowProps {
  icon: Icon;
  label: ReactNode;
  /** Where the user is. */
  isCurrent?: boolean;
  shortcut?: string;
  /** Such as the number of cards that wait. */
  count?: number;
  /** What it counts, where that is not plain. */
  countHint?: ReactNode;
  onClick(event: MouseEvent): void;
}

/** The current row is where the user works; what else is open stands out only a little. */
export function rowLook(isCurrent = false, isOpen = false): string {
  const color = isCurrent
    ? "zq-clr-background-tertiary zq-clr-content-primary"
    : `${isOpen ? "zq-clr-content-primary" : "zq-clr-content-secondary"} hover:zq-clr-background-tertiary`;
  return `flex h-[30px] w-full shrink-0 items-center gap-2 rounded-sm px-2 text-start font-medium transition-colors focus-visible:-outline-offset-2 ${color}`;
}

export function SidebarRow({
  icon: RowIcon,
  label,
  isCurrent,
  shortcut,
  count = 0,
  countHint,
  onClick,
}: SidebarRowProps): ReactElement {
  return (
    <button
      type="button"
      data-row
      aria-current={isCurrent ? "page" : undefined}
      className={rowLook(isCurrent)}
      onClick={onClick}
    >
      <RowIcon size={16} />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {count > 0 && (
        <Tooltip label={countHint}>
          <span className="rounded-full zq-clr-background-accent px-[7px] font-semibold text-sm zq-clr-content-accent">
            {translate("{{count, number}}", { count })}
          </span>
        </Tooltip>
      )}
      {shortcut && (
        <span className="contents @max-[220px]/sidebar:hidden">
          <KeyHint keys={shortcut} />
        </span>
      )}
    </button>
  );
}
