/*
 * Shows a document with its header and outline, and below them the lines that refer to it and the
 * days before it. A layout effect mounts the outline into elements that React has drawn, registers
 * its controller under the pane id and takes both back when the pane, the document or the right to
 * write changes. Parts that need the controller are drawn after the mount, through state. A line
 * that is opened is looked up in the collection first, if need be after pending edits are written.
 */
import { type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { Backlinks } from "#client/editor/backlinks/backlinks.tsx";
import { type MountedOutline, mountOutline } from "#client/editor/outline/mount_outline.ts";
import { whenEditsUntilNowAreWritten } from "#client/editor/outline/notes/write_queue.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { FindBarPlace } from "#client/finder/find/find_bar_place.tsx";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { isVoiceTypingActive, setVoiceTypingActive } from "#client/ui/focus/voice_typing.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { openDocumentViewCount, openFolderViewCount, useOpenViewCounter } from "#client/ui/registries/open_views.ts";
import { findZib } from "../looks/note_look.ts";
import { focusIdOfOutline, focusIdOfPane, goToLastLine, nextPress, paneControllers } from "../panes/pane_focus.ts";
import { BlankDocument } from "./blank_document.tsx";
import { isLocked } from "./document_read_only.ts";
import { EarlierDays } from "./earlier_days.tsx";
import { DocumentHeader } from "./header/document_header.tsx";
import { useDocumentTitle } from "./header/document_title.ts";
import { placeToReadOn, returnToLeftPlace } from "./left_places.ts";
import { MissingDocument, useIsMissing } from "./missing_document.tsx";
import { isWide, openPageInNewTab } from "./open_document.ts";
import { makeOutlineCounter } from "./open_document_counts.ts";
import { StickyEditButton } from "./sticky_edit_button.tsx";

export interface DocumentViewProps {
  paneId: string;
  zibId: string;
  /**
   * Set by the caller, apart from the lock of the document. Either one makes the outline
   * read-only, but only this one removes the sticky edit button, which stays for a locked
   * document.
   */
  readOnly?: boolean;
  /** In place of the focused pane. */
  openNote?(zibId: string): void;
  /** Without the lines of others that name it. */
  hideReferences?: boolean;
  /** The document was removed while it was shown. Without this the view stays and says so. */
  closePane?(): void;
}

/** A document: its title, where it stands, and its outline. */
export function DocumentView(props: DocumentViewProps): ReactElement {
  // A document that goes missing unmounts the present one, and with it runs the cleanup that
  // disposes of the outline.
  return useIsMissing(props.zibId, props.closePane) ? (
    <MissingDocument zibId={props.zibId} />
  ) : (
    <PresentDocument {...props} />
  );
}

function PresentDocument(props: DocumentViewProps): ReactElement {
  const { paneId, zibId, openNote, hideReferences } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const title = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  const [mounted, setMounted] = useState<MountedOutline>();
  // The hook has to stand before the "or": behind it, a true value from the caller would skip it
  // and change the order of hooks.
  const readOnly = useReactive(() => isLocked(zibId), [zibId], "isLocked") || props.readOnly;
  const hasWholeWidth = useReactive(
    () => editingSettings.useFullScreenWidth.get() || isWide(findZib(zibId)),
    [zibId],
    "hasWholeWidth",
  );

  // Undefined means that the document is not found yet, which is different from false; until then
  // the counter below is told not to count.
  const isFolder = useReactive(() => findZib(zibId)?.isFolder(), [zibId], "isFolder");
  useOpenViewCounter(isFolder ? openFolderViewCount : openDocumentViewCount, isFolder !== undefined);

  // Runs before the browser paints, so the page does not appear first without its lines. The way
  // of opening notes is among the dependencies: a caller that passes a new function at each
  // drawing would have the outline taken down and mounted again every time.
  useLayoutEffect(() => {
    const countOutline = makeOutlineCounter();
    const opened = mountOutline(outline.current!, {
      notes: getZibNotes(currentKnowledgeBaseId()),
      rootId: zibId,
      scroller: scroller.current!,
      focusId: focusIdOfOutline(paneId),
      titleElement: title.current!,
      place: placeToReadOn(zibId),
      readOnly,
      onTreeChanged: countOutline,
      // The caller's way of opening gets the id alone, so Ctrl, Meta and Shift count only in the
      // default way.
      openZib: (id, event) => (openNote ? openNote(id) : void zoomInto(id, event)),
    });
    setMounted(opened);
    countOutline(opened.controller.tree.root);
    paneControllers.set(paneId, opened.controller);
    const notePlace = returnToLeftPlace(opened, { paneId, zibId, scroller: scroller.current! });
    return () => {
      // Comes first, while the outline still stands and its place can be read; after the disposal
      // below it would be too late.
      notePlace();
      if (isVoiceTypingActive()) setVoiceTypingActive(false);
      // Another view may have registered under the same pane id meanwhile. Its entry must stay, so
      // the controller is compared before anything is deleted.
      if (paneControllers.getNonReactive(paneId) === opened.controller) paneControllers.delete(paneId);
      opened.dispose();
      countOutline();
    };
  }, [paneId, zibId, readOnly, openNote]);
  useDocumentTitle(title, { paneId, zibId, controller: mounted?.controller });

  return (
    <div
      ref={scroller}
      id="tile__document"
      className="zq-pane__body tile__document h-full scroll-pb-[90px] overflow-y-auto [scrollbar-gutter:stable] px-6 pt-11 [container-type:size]"
    >
      {mounted && <FindBarPlace outline={mounted.controller} />}
      {mounted && !props.readOnly && <StickyEditButton zibId={zibId} outline={mounted.controller} />}
      {/* A press on its own ground goes on writing, so the room below the lines is part of it. */}
      <div className={`mx-auto min-h-[calc(100cqh-44px)] pb-[40cqh] ${hasWholeWidth ? "" : "max-w-[720px]"}`}>
        <DocumentHeader zibId={zibId} titleRef={title} readOnly={readOnly} openNote={openNote} />
        <div ref={outline} className="outline" />
        {mounted && !readOnly && <BlankDocument paneId={paneId} outline={mounted.controller} />}
        {!hideReferences && (
          <Backlinks
            key={zibId}
            zibId={zibId}
            focusId={focusIdOfPane(paneId)}
            scroller={scroller}
            readOnly={readOnly}
            openZib={(id, event) => void zoomInto(id, event)}
            onEmptied={() => goToLastLine(paneControllers.getNonReactive(paneId)!)}
          />
        )}
        {!hideReferences && (
          <EarlierDays
            key={`days of ${zibId}`}
            zibId={zibId}
            paneId={paneId}
            scroller={scroller}
            readOnly={readOnly}
            openZib={(id, event) => void zoomInto(id, event)}
            onEmptied={() => goToLastLine(paneControllers.getNonReactive(paneId)!)}
          />
        )}
      </div>
    </div>
  );
}

/** What is typed meanwhile is meant for the page that comes. */
function zoomInto(zibId: string, event: MouseEvent): Promise<void> {
  return holdingKeys(async () => {
    const zib = await findWritten(zibId);
    if (!zib) return;
    // Ctrl or Meta wins over Shift: with both held, the page opens in a new tab.
    if (event.ctrlKey || event.metaKey) openPageInNewTab(zib);
    else await zib.zoomIntoZib({ openInNewPane: event.shiftKey });
  });
}

/** A line that was begun a moment ago is still to be written. Whoever presses elsewhere meanwhile goes on there. */
async function findWritten(zibId: string): Promise<ZibObject | undefined> {
  // Taken before the first wait, so that a press during the lookup counts too.
  const pressed = nextPress(window);
  const collection = getZibCollection(currentKnowledgeBaseId());
  const zib = await collection.findOneAsync(zibId);
  if (zib) return zib;
  const isPressed = new Promise((resolve) => pressed.addEventListener("abort", resolve));
  // Whichever comes first ends the wait: the edits made until now are stored, or the user presses
  // somewhere.
  await Promise.race([whenEditsUntilNowAreWritten(), isPressed]);
  // Asks the signal and not the race who won. A press during the first lookup came before the
  // listener was added, and is still seen here.
  return pressed.aborted ? undefined : collection.findOneAsync(zibId);
}
