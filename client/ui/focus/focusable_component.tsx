/*
 * Wraps a component so that a hook, run in each render of the wrapper, tells it about the focus,
 * while its own calls go back to `FocusManager` with the same `focusId`.
 */
import type { ComponentType, FunctionComponent } from "react";
import type { FocusId, FocusProps } from "#client/records/focus_id.ts";
import { FocusManager } from "./focus_manager.ts";
import { useIsInFocusOrHasChildInFocus } from "./use_focus.ts";

export interface FocusableProps {
  isInFocusOrHasChildInFocus: boolean;
  takeFocus(props?: Partial<FocusProps>): void;
}

/** Tells a component whether its `focusId` holds the focus, and lets it take the focus there. */
export function FocusableComponentContainer<Props extends { focusId: FocusId }>(
  Component: ComponentType<Props & FocusableProps>,
  displayName: string,
): FunctionComponent<Props> {
  function Focusable(props: Props) {
    // Both added props stand behind the spread, so they win over what a caller passes under these
    // names.
    return (
      <Component
        {...props}
        isInFocusOrHasChildInFocus={useIsInFocusOrHasChildInFocus(props.focusId)}
        takeFocus={(selected) => FocusManager.takeFocus(props.focusId, selected)}
      />
    );
  }
  return Object.assign(Focusable, { displayName });
}
