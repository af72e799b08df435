import { type ReactElement, useEffect, useState } from "react";
import { findSharedNote } from "#client/editor/note_views/shared_notes.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { visibleDocumentIds } from "../contexts/page_contexts.ts";

/** Below the composer: what goes along with a message. */
export function VisibleContext(): ReactElement {
  const ids = useReactive(visibleDocumentIds, [], "agentVisibleDocuments");
  const key = ids.join();
  const [documents, setDocuments] = useState<readonly ZibObject[]>([]);
  useEffect(() => {
    let isCurrent = true;
    void Promise.all(key.split(",").map((id) => findSharedNote(id))).then((found) => {
      if (isCurrent) setDocuments(found.filter((zib) => zib !== undefined));
    });
    return () => {
      isCurrent = false;
    };
  }, [key]);
  if (documents.length === 0) return <div className="pb-3" />;
  const [before, highlighted, after] = translate(
    "The AI tutor can see <highlight>your open documents and notes</highlight> and search your knowledge base.",
  ).split(/<\/?highlight>/);
  return (
    <p className="px-5 pb-3 text-sm zq-clr-content-tertiary">
      {before}
      <Tooltip label={documents.map((document) => document.getKeyAsString() || translate("Untitled")).join(", ")}>
        <span className="underline decoration-dotted underline-offset-2">{highlighted}</span>
      </Tooltip>
      {after}
    </p>
  );
}
