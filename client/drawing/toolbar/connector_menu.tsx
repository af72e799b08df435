/*
 * Opens a menu where a new arrow ended in empty space and passes the answer to the connectors.
 * Shapes, texts and sticky notes are made at once, while a document has to be created or found
 * first and is connected when its id arrives. Closing the menu or the search without an answer
 * gives the arrow up.
 */
import { type ReactElement, useState } from "react";
import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { translate } from "#client/runtime/translate.ts";
import { type MenuEntry, MenuPopup } from "#client/ui/popups/menu.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { OpenConnector } from "../tools/connectors.ts";

/** Asks what stands at the end of an arrow that leads into empty space. Without an answer the arrow goes. */
export function ConnectorMenu({ controller }: { controller: DrawingCanvasController }): ReactElement | null {
  const { connectors, documentEmbeds } = controller;
  const connector = connectors.open.useHook();
  // Keeps the answered connector itself instead of a flag. The menu stays away while a document is
  // awaited, and the next arrow, being another object, opens it again without a reset.
  const [answered, setAnswered] = useState<OpenConnector>();
  if (!connector || answered === connector) return null;
  const { clientX: x, clientY: y } = connector;
  const connectDocument = (zibId: string | undefined) => {
    // Read when the id arrives, not when the menu opened: the end may be gone by then, and in that
    // case the arrow is given up.
    const end = connectors.end;
    if (zibId && end) connectors.connectTo(documentEmbeds.makeBeside(zibId, end.point, end.edge));
    else connectors.giveUp();
  };
  // A plain variable, because `onClose` of this same render must see the choice at once. The state
  // set beside it shows up in the next render, too late to keep a closing menu from giving up the
  // arrow.
  let isChosen = false;
  const choose = (action: () => void) => () => {
    isChosen = true;
    setAnswered(connector);
    action();
  };
  const options: MenuEntry[] = [
    { label: translate("Shape"), action: choose(() => connectors.connectNew("shape")) },
    { label: translate("Text"), action: choose(() => connectors.connectNew("text")) },
    { label: translate("Sticky note"), action: choose(() => connectors.connectNew("stickynote")) },
    "divider",
    {
      label: translate("New document"),
      action: choose(() => void documentEmbeds.createDocument().then(connectDocument)),
    },
    {
      label: translate("Find document…"),
      action: choose(() => void askForNote(translate("Find document"), new DOMRect(x, y)).then(connectDocument)),
    },
  ];
  const onClose = () => {
    if (!isChosen) connectors.giveUp();
  };
  return <MenuPopup anchor={{ x, y }} options={options} placement="right-start" onClose={onClose} />;
}
