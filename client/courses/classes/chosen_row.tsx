/*
 * Shows a choice that has been made as one line, with its icon, its name and a button to change
 * it.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

interface ChosenRowProps {
  icon: Icon;
  name: string;
  /**
   * The row keeps no state: whoever owns the choice must clear it and bring the search back.
   */
  onClear(): void;
}

/** Takes the place of a search once something is chosen. */
export function ChosenRow({ icon: RowIcon, name, onClear }: ChosenRowProps): ReactElement {
  return (
    <div className="flex items-center gap-2 text-ui">
      <RowIcon size={16} className="zq-clr-content-secondary" />
      <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
      <Button size="small" onClick={onClear}>
        {translate("Change")}
      </Button>
    </div>
  );
}
