import type { ReactElement } from "react";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

interface ToolProps {
  icon: Icon;
  label: string;
  isDisabled?: boolean;
  /** A menu around it may act instead. */
  onPress?(): void;
}

/** A button in the bars at the foot of the screen, as large as a finger. */
export function Tool({ icon: ToolIcon, label, isDisabled, onPress }: ToolProps): ReactElement {
  return (
    <button
      type="button"
      aria-label={label}
      disabled={isDisabled}
      onClick={onPress}
      className="grid size-11 min-w-10 place-items-center rounded-sm zq-clr-content-secondary active:zq-clr-background-tertiary disabled:opacity-40"
    >
      <ToolIcon size={20} />
    </button>
  );
}
