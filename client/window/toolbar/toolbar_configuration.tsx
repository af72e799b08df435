/*
 * Opens a popup with a checkbox for each insert action on offer, and stores the ids of the
 * unticked ones in the setting by which the floating toolbar filters its buttons. Because the
 * hidden ids are stored and not the shown ones, an action nobody has decided about appears.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { floatingToolbarInsertActions } from "./insert_actions.ts";
import { hiddenToolbarActions } from "./toolbar_place.ts";

/** Lets the user choose which buttons the floating toolbar has. */
export function openToolbarConfiguration(): void {
  setPopupContent(<ToolbarConfiguration />, {
    title: translate("Configure Toolbar"),
    size: "content",
    width: 360,
    contentClassName: "flex flex-col gap-3 px-5 pt-1 pb-5",
    allowClickOutsideToCancel: true,
  });
}

/** The toolbar behind it follows at once. */
function ToolbarConfiguration(): ReactElement {
  // Takes the unfiltered list: from the toolbar's own, a hidden button could not be brought back.
  const actions = useReactive(floatingToolbarInsertActions, [], "ToolbarConfiguration");
  const hidden = useReactive(() => hiddenToolbarActions.get(), [], "hiddenToolbarActions");
  const show = (id: string, isShown: boolean) => {
    // Taking the id out first keeps it from standing there twice. With "image" hidden, unticking
    // "newTable" stores both, and ticking "image" again leaves "newTable".
    const others = hidden.filter((each) => each !== id);
    void hiddenToolbarActions.set(isShown ? others : [...others, id], NOT_FOR_UNDO);
  };
  return (
    <>
      {actions.map(({ id, title }) => (
        <Checkbox key={id} label={title} checked={!hidden.includes(id)} onChange={(isShown) => show(id, isShown)} />
      ))}
    </>
  );
}
