import type { ReactElement } from "react";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CopyReferenceIcon, EditBoxIcon } from "#client/ui/icons/icons.ts";
import { BarDivider } from "./bar_over_page.tsx";
import { HighlightColours } from "./highlight_colours.tsx";

interface SelectionActionsProps {
  onHighlight(colour: HighlightColorName): void;
  onCloze(): void;
  onCopy(): void;
}

/** What can be done with selected words, in a PDF or an article. */
export function SelectionActions({ onHighlight, onCloze, onCopy }: SelectionActionsProps): ReactElement {
  return (
    <>
      <HighlightColours onChoose={onHighlight} />
      <BarDivider />
      <Button kind="quiet" startEnhancer={EditBoxIcon} onClick={onCloze}>
        {translate("Cloze")}
      </Button>
      <IconButton icon={CopyReferenceIcon} label={translate("Copy")} onClick={onCopy} />
    </>
  );
}
