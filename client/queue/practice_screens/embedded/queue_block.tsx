/*
 * Draws a portal's queue as a block inside an outline. A container holds a frame, filled either
 * with a live React queue or, on a print sheet, with a read-only outline of the same portal. Both
 * fillings return their own clean-up function, which dispose runs before it takes the container
 * away.
 */
import { type ReactElement, useState } from "react";
import { createRoot } from "react-dom/client";
import { makeQueueSwitch } from "#client/editor/outline/badges/look_badges.ts";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import type { BlockPlace, OutlineBlock } from "#client/editor/outline/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { FocusContext, FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { QueueMain } from "../screen/queue_main.tsx";
import "./queue_block.css";

/** The cards of one portal, practised where it stands. */
export async function drawQueue(place: BlockPlace): Promise<OutlineBlock> {
  const container = document.createElement("div");
  container.className = "embedded-queue__container";
  const frame = document.createElement("div");
  container.append(frame);
  place.element.append(container);
  // The choice is made once, at drawing time, so the element must already stand within the print
  // sheet by then.
  const close = place.element.closest(".print-sheet") ? showLines(frame, place) : showCards(frame, place);
  return {
    update() {},
    // The caret passes it by: practice begins with a click.
    enter: () => false,
    show() {},
    reveal() {},
    focusedPart: () => undefined,
    textElementOf: () => undefined,
    copy() {},
    dispose() {
      // The content is torn down while its frame is still in the page, and the container goes
      // last.
      close();
      container.remove();
    },
  };
}

function showCards(frame: HTMLElement, { node, outline: { controller } }: BlockPlace): () => void {
  frame.className = "embedded-queue__frame";
  const { focus, notes, readOnly } = controller;
  // Unlike focus, focusin bubbles, so one listener on the frame hears about every element inside
  // it.
  frame.addEventListener("focusin", ({ target }) => {
    // A card that is edited has a focus of its own.
    if (!(target as Element).closest("[contenteditable=true]"))
      focus.focusInBlock(node, undefined, { type: FocusPropsType.Text }, FocusContext.ArticleQueue);
  });
  // For the outline a click on a card would be one on its lines.
  frame.addEventListener("click", (event) => event.stopPropagation());
  const text = readOnly ? translate("View This Queue in a Portal") : translate("Embedded Queue: Switch to Edit Mode");
  // The switch stands beside the frame, not in it, so its clicks aren't stopped by the listener
  // above. It still goes away with the container.
  frame.after(makeQueueSwitch(text));
  // React listens on the frame itself, and stopPropagation doesn't silence other listeners on the
  // same element, so buttons in the queue keep working.
  const root = createRoot(frame);
  root.render(<EmbeddedQueue knowledgeBaseId={notes.knowledgeBaseId} portalId={node.zibId} readOnly={readOnly} />);
  return () => root.unmount();
}

interface EmbeddedQueueProps {
  knowledgeBaseId: string;
  portalId: string;
  readOnly: boolean;
}

function EmbeddedQueue({ knowledgeBaseId, portalId, readOnly }: EmbeddedQueueProps): ReactElement {
  const [isAll, setAll] = useState(false);
  // Held in state so that the queue gets the same object on every render.
  const [embedded] = useState(() => ({ readOnly, practiseAll: () => setAll(true) }));
  const props = { knowledgeBaseId, embedded, subQueueId: portalId, subQueueAllMode: isAll };
  // The key turns from "false" to "true" when all cards are asked for, which makes React mount a
  // fresh queue instead of carrying over the state of the old one.
  return <QueueMain key={String(isAll)} {...props} />;
}

/** Nobody practises on paper. */
function showLines(frame: HTMLElement, { node, outline: { controller, view } }: BlockPlace): () => void {
  const lines = mountOutline(frame, {
    notes: controller.notes,
    rootId: node.zibId,
    scroller: view.scroller,
    focusId: [{ type: FocusContext.ArticleQueue, key: node.zibId }],
    readOnly: true,
    isPart: true,
  });
  return () => lines.dispose();
}
