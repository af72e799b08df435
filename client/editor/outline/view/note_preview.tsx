import { type ReactElement, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { passagesBesideCards } from "../../references/passages_beside_cards.ts";
import { mountOutline } from "../mount_outline.ts";
import { getZibNotes } from "../notes/zib_notes.ts";
import { outlinesOnScreen } from "../outlines_on_screen.ts";

/** Long enough for the way from the reference into the preview. */
const CLOSE_DELAY_MS = 200;

let root: Root | undefined;

export async function showReferencedNote(reference: HTMLElement, zibId: string, isPressed = false): Promise<void> {
  if (isPressed && (await passagesBesideCards().show?.(zibId))) {
    void recordUsage("clickReference");
    return;
  }
  const around = [...outlinesOnScreen].find(({ view }) => view.element.contains(reference));
  const { readOnly } = around?.controller ?? {};
  if (reference.matches(":hover")) showNotePreview(reference, zibId, { readOnly });
}

/**
 * Stays while the pointer is on the reference or in the preview, and while somebody writes in it. With `takesCaret` the next keys
 * are meant for it.
 */
export function showNotePreview(
  reference: HTMLElement,
  zibId: string,
  { readOnly = false, takesCaret = false } = {},
): void {
  root ??= createRoot(document.createElement("div"));
  const props = { reference, zibId, readOnly, takesCaret, onClose: () => root!.render(null) };
  root.render(<NotePreview key={zibId} {...props} />);
}

interface NotePreviewProps {
  reference: HTMLElement;
  zibId: string;
  readOnly: boolean;
  takesCaret: boolean;
  onClose(): void;
}

function NotePreview({ reference, zibId, readOnly, takesCaret, onClose }: NotePreviewProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const title = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  const [focusId] = useState<FocusId>(() => [{ type: FocusContext.HoverPreview, key: zibId }]);
  const hasLines = useReactive(() => hasChildren(zibId), [zibId], "NotePreview");
  const [before] = useState(() => [FocusManager.getFocusProps(), FocusManager.getFocusedElementId()] as const);

  useLayoutEffect(() => {
    const mounted = mountOutline(outline.current!, {
      notes: getZibNotes(currentKnowledgeBaseId()),
      rootId: zibId,
      scroller: scroller.current!,
      focusId,
      titleElement: title.current!,
      readOnly,
    });
    const { focus, tree } = mounted.controller;
    if (takesCaret && !readOnly) focus.focusOn(tree.root);
    return () => {
      mounted.dispose();
      if (!FocusManager.isInFocusOrHasChildInFocus(focusId)) return;
      // Whoever has written in it goes on where the caret was before.
      FocusManager.setFocusedElementProps(before[0]);
      FocusManager.setFocusedElementId(before[1]);
    };
  }, [zibId, before, focusId, readOnly, takesCaret]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: it looks again and again until it closes
  useEffect(() => {
    let wasWanted = true;
    const timer = setInterval(() => {
      const isUnderPointer = reference.matches(":hover") || scroller.current?.matches(":hover") === true;
      const isWanted = isUnderPointer || FocusManager.isInFocusOrHasChildInFocus(focusId);
      // The first look may fall on the moment between the two.
      if (!isWanted && !wasWanted) onClose();
      wasWanted = isWanted;
    }, CLOSE_DELAY_MS);
    return () => clearInterval(timer);
  }, [reference]);

  return (
    <Popup anchor={reference} dontTakeFocus onClose={onClose} aria-label={translate("Preview")}>
      <div
        ref={scroller}
        className={`max-h-[500px] w-[min(75vw,700px)] max-w-full overflow-y-auto px-6 py-5 ${hasLines ? "min-h-[max(30vh,300px)]" : ""}`}
      >
        <div ref={title} className="outline-title" />
        {/* Without lines it takes no room, but its first one can get the caret at once: nothing typed is lost. */}
        <div ref={outline} className={`outline ${hasLines ? "mt-3" : "h-0 overflow-hidden"}`} />
      </div>
    </Popup>
  );
}

const hasChildren = (zibId: string): boolean =>
  getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId)?.anyChildrenThatAreVisibleInEditor() === true;
