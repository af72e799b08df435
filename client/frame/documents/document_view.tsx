/*
 * Shows a document in a pane. React draws the frame, and the outline editor is mounted into two
 * elements that React leaves empty, one for the title and one for the lines. A layout effect
 * mounts it, registers it for the pane and returns to the place that was left; its cleanup takes
 * this back in turn. The find bar and the hint for an empty document wait until the mounted
 * outline is in the state.
 */
import { type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { Backlinks } from "#client/editor/backlinks/backlinks.tsx";
import { type MountedOutline, mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/zib_notes.ts";
import { FindBarPlace } from "#client/finder/find/find_bar_place.tsx";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { focusIdOfOutline, focusIdOfPane, paneOutlines } from "../panes/pane_focus.ts";
import { DocumentFacts } from "./document_facts.tsx";
import { findZib, isWide, openInNewTab } from "./documents.ts";
import { EmptyDocumentHint } from "./empty_document_hint.tsx";
import { returnToLeftPlace } from "./left_places.ts";
import { MissingDocument, useIsMissing } from "./missing_document.tsx";

export interface DocumentViewProps {
  paneId: string;
  zibId: string;
  readOnly?: boolean;
  /** In place of the focused pane. */
  openNote?(zibId: string): void;
}

/** A document: its title, where it stands, and its outline. */
export function DocumentView(props: DocumentViewProps): ReactElement {
  // Two components, so that the hooks of `PresentDocument` exist only while the document does.
  // When it goes missing, that component unmounts and its cleanup disposes of the outline.
  return useIsMissing(props.zibId) ? <MissingDocument /> : <PresentDocument {...props} />;
}

function PresentDocument({ paneId, zibId, readOnly, openNote }: DocumentViewProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const title = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  // Undefined at the first render, because the outline needs elements that exist only after it.
  const [mounted, setMounted] = useState<MountedOutline>();
  const hasWholeWidth = useReactive(() => isWide(findZib(zibId)), [zibId], "hasWholeWidth");

  // Layout effects run once the refs are filled, which is what the `!` marks below rely on, and
  // before the browser paints.
  useLayoutEffect(() => {
    const opened = mountOutline(outline.current!, {
      notes: getZibNotes(CURRENT_KNOWLEDGE_BASE),
      rootId: zibId,
      scroller: scroller.current!,
      focusId: focusIdOfOutline(paneId),
      titleElement: title.current!,
      readOnly,
      // `openNote` is a dependency of the effect: a parent that passes a new function at each
      // render would have the outline torn down and mounted again each time.
      openZib: (id, event) => (openNote ? openNote(id) : void zoomInto(id, event)),
    });
    setMounted(opened);
    paneOutlines.set(paneId, opened);
    const notePlace = returnToLeftPlace(opened, { paneId, zibId, scroller: scroller.current! });
    return () => {
      // Has to come before `dispose`, while the outline and its scroller are still in place.
      notePlace();
      // Another outline may have been registered for the same pane by now; deleting without the
      // comparison would drop that one.
      if (paneOutlines.getNonReactive(paneId) === opened) paneOutlines.delete(paneId);
      opened.dispose();
    };
  }, [paneId, zibId, readOnly, openNote]);

  return (
    <div
      ref={scroller}
      id="tile__document"
      className="zq-pane__body tile__document h-full overflow-y-auto [scrollbar-gutter:stable] px-6 pt-11 [container-type:size]"
    >
      {mounted && <FindBarPlace outline={mounted.controller} />}
      {/* A press on its own ground goes on writing, so the room below the lines is part of it. */}
      <div className={`mx-auto min-h-[calc(100cqh-44px)] pb-[40cqh] ${hasWholeWidth ? "" : "max-w-[720px]"}`}>
        {/* biome-ignore lint/a11y/useSemanticElements: the editor takes the element over, also what it is called */}
        <div ref={title} role="heading" aria-level={1} className="outline-title" />
        <DocumentFacts zibId={zibId} />
        <div ref={outline} className="outline" />
        {mounted && !readOnly && <EmptyDocumentHint zibId={zibId} outline={mounted} />}
        <Backlinks
          key={zibId}
          zibId={zibId}
          focusId={focusIdOfPane(paneId)}
          scroller={scroller}
          readOnly={readOnly}
          openZib={(id, event) => void zoomInto(id, event)}
        />
      </div>
    </div>
  );
}

async function zoomInto(zibId: string, event: MouseEvent): Promise<void> {
  // An id that leads to no zib ends quietly on the next line, and nothing opens.
  const zib = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(zibId);
  if (!zib) return;
  // Ctrl and Cmd count alike and win over Shift: Ctrl with Shift opens a tab, Shift alone a new
  // pane, and a plain press passes false for `openInNewPane`.
  if (event.ctrlKey || event.metaKey) openInNewTab(zib);
  else await zib.zoomIntoZib({ openInNewPane: event.shiftKey });
}
