import { type ReactElement, useEffect, useLayoutEffect, useRef } from "react";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { picturesOf } from "#client/model/payloads/pictures.ts";
import { imageElementHasClozeIdentifier } from "#client/model/rich_text/clozes.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import type { CardItem } from "../../queue_items.ts";

const focusId = [{ type: FocusContext.Queue }, { type: FocusContext.HierarchyEditorTree }];

/** The line of the card with what is below it, to be written in place. A cell of a table stands in its row. */
export function CardEditor({ item, onDone }: { item: CardItem; onDone(): void }): ReactElement {
  const { cardType, q } = item;
  const row = q.getSlotThisRepresents()?.parentZib()?.isTagStoredInTable() ? q.parentZib() : undefined;
  const { _id: zibId, owner } = row ?? q;
  const scroller = useRef<HTMLElement>(null);
  const title = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  const done = useRef<HTMLButtonElement>(null);
  const latestOnDone = useLatestRef(onDone);

  useLayoutEffect(() => {
    const opened = mountOutline(outline.current!, {
      notes: getZibNotes(owner),
      rootId: zibId,
      scroller: scroller.current!,
      focusId,
      titleElement: title.current!,
      isRootLine: true,
      documentId: (q.isTaggedAsDocument() ? q : q.ancestorThatIsADocument())?._id ?? null,
    });
    void opened.opened.then(() => {
      const { focus, tree } = opened.controller;
      // The editor of the picture comes on top. Who is done there has the next card in mind, and would write its grade into the line.
      if (pictureOf(q, cardType)) done.current?.focus();
      else focus.focusOnZib(tree.root.portalId, q._id);
    });
    const box = scroller.current!;
    const endEditing = (event: KeyboardEvent) => {
      event.preventDefault();
      // The next key is for the card.
      FocusManager.blurFocusedElement();
      (document.activeElement as HTMLElement | null)?.blur();
      latestOnDone.current();
      // Else the same key again would find the editor still open, and leave it without a caret.
      Tracker.flush();
    };
    const onEscape = (event: KeyboardEvent) => {
      if (event.key === "Escape" && !event.defaultPrevented) endEditing(event);
    };
    // Before the editor, which would split the line.
    const onEnter = (event: KeyboardEvent) => {
      if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey) return;
      event.stopPropagation();
      endEditing(event);
    };
    box.addEventListener("keydown", onEscape);
    box.addEventListener("keydown", onEnter, { capture: true });
    return () => {
      box.removeEventListener("keydown", onEscape);
      box.removeEventListener("keydown", onEnter, { capture: true });
      opened.dispose();
    };
  }, [cardType, latestOnDone, owner, q, zibId]);

  // What a picture is asked for is changed on the picture.
  useEffect(() => {
    const picture = pictureOf(q, cardType);
    if (isRichTextImageItem(picture)) pictureEditors().coverImage?.(q._id, picture);
    else if (picture) pictureEditors().editDrawing?.(q._id, picture);
  }, [cardType, q]);

  return (
    <>
      <section
        ref={scroller}
        aria-label={translate("Edit")}
        className="max-h-[60vh] overflow-y-auto rounded-lg border zq-clr-border-accent zq-clr-background-elevated px-[34px] py-[26px] shadow-10"
      >
        {/* biome-ignore lint/a11y/useSemanticElements: the editor takes the element over, also what it is called */}
        <div ref={title} role="heading" aria-level={1} className="queue-edited-line" />
        <div ref={outline} className="outline mt-3" />
      </section>
      <div className="mt-[18px] flex justify-end">
        <Button ref={done} kind="primary" size="large" shortcut="Escape" onClick={onDone}>
          {translate("Done")}
        </Button>
      </div>
    </>
  );
}

/** On which something is asked. */
const pictureOf = (zib: ZibObject, cardType: string) =>
  picturesOf(zib).find((each) => each.imgId === cardType || imageElementHasClozeIdentifier(each, cardType));
