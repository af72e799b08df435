import type { KeyboardEvent, MouseEvent, ReactElement, ReactNode } from "react";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

export interface SidebarRowProps {
  icon: Icon;
  label: ReactNode;
  /** Where the user is. */
  isCurrent?: boolean;
  shortcut?: string;
  /** Such as the number of cards that wait. */
  count?: number;
  onClick(event: MouseEvent): void;
  onContextMenu?(event: MouseEvent): void;
  dataTest?: string;
}

/** The current row is where the user works; what else is open stands out only a little. */
export function rowLook(isCurrent = false, isOpen = false): string {
  const color = isCurrent
    ? "zq-clr-background-tertiary zq-clr-content-primary"
    : `${isOpen ? "zq-clr-content-primary" : "zq-clr-content-secondary"} hover:zq-clr-background-tertiary`;
  return `flex h-[30px] w-full shrink-0 items-center gap-2 rounded-sm px-2 text-left font-medium transition-colors ${color}`;
}

export function SidebarRow({
  icon: RowIcon,
  label,
  isCurrent,
  shortcut,
  count = 0,
  dataTest,
  ...listeners
}: SidebarRowProps): ReactElement {
  return (
    <button
      type="button"
      data-sidebar-row
      data-test={dataTest}
      aria-current={isCurrent ? "page" : undefined}
      className={rowLook(isCurrent)}
      {...listeners}
    >
      <RowIcon size={16} />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {count > 0 && (
        <span className="rounded-full zq-clr-background-accent px-[7px] font-semibold text-sm zq-clr-content-accent">
          {count}
        </span>
      )}
      {shortcut && <KeyHint keys={shortcut} />}
    </button>
  );
}

/** The arrow keys lead from row to row, whatever stands between them. */
export function moveBetweenRows(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
  if (step === 0) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-sidebar-row]")];
  const next = rows[rows.indexOf(document.activeElement as HTMLElement) + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
}
