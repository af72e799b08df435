/*
 * Lets the user reorder the links of the sidebar and switch each on or off. The list is read
 * reactively from sidebar_links.tsx, and each change goes straight into the settings there, so
 * there is no draft to save or cancel. The buttons and the keyboard share one move function, and
 * the new order comes back through the same reactive read.
 */
import { type KeyboardEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowDownIcon, MoveUpIcon } from "#client/ui/icons/icons.ts";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { isLinkShown, showLink, sidebarLinkSettings, sidebarLinks } from "./sidebar_links.tsx";

/** For the settings: opens the list in front of them. */
export function CustomizeSidebarButton(): ReactElement {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>{translate("Customize…")}</Button>
      {isOpen && (
        <Dialog title={translate("Customize Sidebar")} size="sm" onClose={() => setOpen(false)}>
          <SidebarCustomization />
        </Dialog>
      )}
    </>
  );
}

function SidebarCustomization(): ReactElement {
  // Whether a link is shown is read in here too, so a change of the order, of the hidden links or
  // of the to-do switch redraws the list.
  const links = useReactive(
    () => sidebarLinks().map((link) => ({ link, isShown: isLinkShown(link) })),
    [],
    "SidebarCustomization",
  );
  const ids = links.map(({ link }) => link.id);
  const move = (id: string, step: 1 | -1) => {
    // The place counts in the full list, yet it also fits the list without the moved id. With a,
    // b, c and b moved by 1, the place is 2; without b the list is a, c, and inserting at 2 gives
    // a, c, b.
    const place = ids.indexOf(id) + step;
    // The keyboard can ask for a step past either end, where the buttons are disabled. That
    // changes nothing.
    if (place < 0 || place >= ids.length) return;
    void sidebarLinkSettings.order.set(ids.filter((each) => each !== id).toSpliced(place, 0, id), NOT_FOR_UNDO);
  };
  const moveByKey = (event: KeyboardEvent, id: string) => {
    // Other keys give undefined and end at the check below, before preventDefault, so they keep
    // their usual effect. So do the arrows without Alt.
    const step = ({ ArrowUp: -1, ArrowDown: 1 } as const)[event.key];
    if (!step || !event.altKey) return;
    event.preventDefault();
    move(id, step);
  };
  return (
    <ul className="rounded-md border">
      {links.map(({ link, isShown }, index) => {
        const { icon: LinkIcon, id } = link;
        const name = translate(link.name);
        return (
          <li
            key={id}
            onKeyDown={(event) => moveByKey(event, id)}
            className="flex h-11 items-center gap-1 border-t px-3 text-ui first:border-t-0"
          >
            <LinkIcon size={16} className="mr-1 zq-clr-content-secondary" />
            <span className={`min-w-0 flex-1 truncate ${isShown ? "font-medium" : "zq-clr-content-tertiary"}`}>
              {name}
            </span>
            <IconButton
              icon={MoveUpIcon}
              size="small"
              label={translate("Move “{{name}}” up", { name })}
              disabled={index === 0}
              onClick={() => move(id, -1)}
            />
            <IconButton
              icon={ArrowDownIcon}
              size="small"
              label={translate("Move “{{name}}” down", { name })}
              disabled={index === links.length - 1}
              onClick={() => move(id, 1)}
            />
            <span className="w-2" />
            <Switch checked={isShown} onChange={(next) => void showLink(link, next)} aria-label={name} />
          </li>
        );
      })}
    </ul>
  );
}
