import { type ReactElement, useLayoutEffect, useRef } from "react";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/zib_notes.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { focusIdOfOutline } from "../panes/pane_focus.ts";
import { DocumentFacts } from "./document_facts.tsx";
import { openInNewTab } from "./documents.ts";

interface DocumentViewProps {
  paneId: string;
  zibId: string;
  readOnly?: boolean;
}

/** A document: its title, where it stands, and its outline. */
export function DocumentView({ paneId, zibId, readOnly }: DocumentViewProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const title = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const mounted = mountOutline(outline.current!, {
      notes: getZibNotes(CURRENT_KNOWLEDGE_BASE),
      rootId: zibId,
      scroller: scroller.current!,
      focusId: focusIdOfOutline(paneId),
      titleElement: title.current!,
      readOnly,
      openZib: (id, event) => void zoomInto(id, event),
    });
    return () => mounted.dispose();
  }, [paneId, zibId, readOnly]);

  return (
    <div ref={scroller} id="tile__document" className="zq-pane__body tile__document h-full overflow-y-auto px-6 pt-11">
      <div className="mx-auto flex min-h-full max-w-[720px] flex-col">
        {/* biome-ignore lint/a11y/useSemanticElements: the editor takes the element over, also what it is called */}
        <div ref={title} role="heading" aria-level={1} className="outline-title" />
        <DocumentFacts zibId={zibId} />
        <div ref={outline} className="outline pb-[40vh]" />
      </div>
    </div>
  );
}

async function zoomInto(zibId: string, event: MouseEvent): Promise<void> {
  const zib = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(zibId);
  if (!zib) return;
  if (event.ctrlKey || event.metaKey) openInNewTab(zib);
  else await zib.zoomIntoZib({ openInNewPane: event.shiftKey });
}
