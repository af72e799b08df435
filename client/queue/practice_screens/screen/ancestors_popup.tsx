/*
 * Opens a popup that lists the ancestors of a card's note and lets the user switch practice on or
 * off for each. The exported function wraps the popup in a promise, so a caller can wait until it
 * is closed. Every row follows its own ancestor reactively, so a toggled switch is redrawn from
 * the changed record, not from local state.
 */
import type { ReactElement } from "react";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { ancestorsOf } from "../../practice/card/card_hierarchy.ts";

/** What the card's note stands in, with a switch each for the cards below. Resolves when the user has looked. */
export function viewOrDisableAncestors(zib: ZibObject): Promise<void> {
  return new Promise((resolve) => {
    setPopupContent(<Ancestors zib={zib} />, {
      title: translate("Where it is"),
      size: "sm",
      // Closing is what settles the promise. It carries no value, so a caller that needs to know
      // what was switched has to look at the records again.
      onClose: () => resolve(),
    });
  });
}

function Ancestors({ zib }: { zib: ZibObject }): ReactElement {
  const ancestors = useReactive(() => ancestorsOf(zib), [zib], "ancestors");
  return (
    <>
      <p className="mb-1 text-ui zq-clr-content-secondary">
        {translate("What is switched off is not practiced, with all below it.")}
      </p>
      <ul className="flex flex-col">
        {ancestors.map((ancestor) => (
          <Ancestor key={ancestor._id} ancestor={ancestor} />
        ))}
      </ul>
    </>
  );
}

function Ancestor({ ancestor }: { ancestor: ZibObject }): ReactElement {
  const { isPractised, name } = useReactive(
    () => {
      // Where reactOnUpdates gives nothing, the object from the list is used. State and name are
      // both read from the same one.
      const current = ancestor.reactOnUpdates() ?? ancestor;
      // The record marks what is disabled while the switch shows what is practised, hence the
      // negation: an ancestor with the DisableCards powerup appears switched off.
      return {
        isPractised: !current.hasPowerup(BuiltInPowerupCode.DisableCards),
        name: titleOrUntitledAsyncReactive(current),
      };
    },
    [ancestor],
    "ancestor",
  );
  // The popup is closed before the sidebar is asked to show the ancestor, and the second step
  // waits for the first.
  const open = async () => {
    await closePopup();
    await ancestor.goToZibInSidebar();
  };
  // The switch's new value is ignored, because the call flips whatever the record holds. The name
  // is a button of its own, so going to an ancestor doesn't change its setting.
  return (
    <li className="flex items-center gap-3 border-t py-2 first:border-t-0">
      <button type="button" className="min-w-0 flex-1 truncate text-start hover:underline" onClick={() => void open()}>
        {name}
      </button>
      <Switch
        checked={isPractised}
        onChange={() => void ancestor.toggleDisableDescendantCards()}
        aria-label={translate("Practice what is in {{name}}", { name })}
      />
    </li>
  );
}
