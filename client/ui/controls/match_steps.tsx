/*
 * Draws two small icon buttons that ask for the match before or the next one; no position is kept
 * here, the owner does the moving in `onStep`.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ChevronDownIcon, ChevronUpIcon } from "../icons/icons.ts";
import { IconButton } from "./button.tsx";

interface MatchStepsProps {
  /**
   * Applies to both buttons together: neither is turned off by itself at the first or last match.
   */
  disabled: boolean;
  onStep(by: 1 | -1): void;
}

/** Beside a field for words to be found: to the match before, and to the next one. */
export function MatchSteps({ disabled, onStep }: MatchStepsProps): ReactElement {
  return (
    <>
      <IconButton
        size="small"
        icon={ChevronUpIcon}
        label={translate("Previous match")}
        shortcut="Shift+Enter"
        data-test="Ctrl F Up Button"
        disabled={disabled}
        onClick={() => onStep(-1)}
      />
      <IconButton
        size="small"
        icon={ChevronDownIcon}
        label={translate("Next match")}
        shortcut="Enter"
        data-test="Ctrl F Down Button"
        disabled={disabled}
        onClick={() => onStep(1)}
      />
    </>
  );
}
