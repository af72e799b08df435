import { type ReactElement, useEffect, useState } from "react";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { failures } from "#client/runtime/needs.ts";
import { lineTexts } from "../line/needs.ts";
import { RichTextEditor3 } from "../line/rich_text_editor3.tsx";
import { ZibTextCache } from "../line/zib_text_cache.ts";
import { getZibNotes } from "../outline/notes/zib_notes.ts";

interface ZibSideEditorProps {
  zib: ZibObject;
  side: "key" | "value";
  placeholder?: string;
  className?: string;
  /** Enter does nothing in it. */
  singleLine?: boolean;
}

/** One side of a note, to be written outside an outline. It shares what is typed with the lines that show the note: none writes old words over new ones. */
export function ZibSideEditor({
  zib,
  side,
  placeholder,
  className,
  singleLine,
}: ZibSideEditorProps): ReactElement | null {
  const { _id: zibId, owner } = zib;
  const [line, setLine] = useState<ZibTextCache>();
  const [version, setVersion] = useState(0);
  useEffect(() => {
    const opened = new ZibTextCache(zibId);
    setLine(opened);
    const stop = getZibNotes(owner).onChange((change) => {
      const isNew = change.zibId === zibId && change.text && (change.rewritten || opened.takeStored());
      if (isNew) setVersion((before) => before + 1);
    });
    return () => {
      stop();
      opened.dispose().catch((error) => failures().report(error, "writing a line"));
    };
  }, [zibId, owner]);
  if (!line) return null;
  return (
    <RichTextEditor3
      className={className}
      text={line.currentZibCache[side] ?? []}
      externalTextUpdateVersion={version}
      // It is written in the next pause, as one step for undo.
      setText={(typed) => {
        const written = side === "value" && RichTextStore.empty(typed) ? undefined : typed;
        line.edit({ ...line.currentZibCache, [side]: written });
        // The caret may still stand in a line of the outline, which then takes the text too.
        lineTexts().triggerExternalTextUpdateVersion(zibId);
      }}
      contextZibId={zibId}
      keyOnlyMode={side === "key"}
      valueOnlyMode={side === "value"}
      placeholder={placeholder}
      onPressedEnter={singleLine ? () => {} : undefined}
    />
  );
}
