/*
 * Hands a div over to the editor's line drawing, so that rich text is drawn outside React.
 */
import { type ReactElement, useLayoutEffect, useRef } from "react";
import { eraseLine, renderLine } from "#client/editor/line/draw_line.ts";
import { duringReactCommit } from "#client/editor/line/react_drawing.tsx";
import type { RichText } from "#client/records/rich_text.ts";
import { separateAdjacentZibReferences } from "../card/card_text.ts";

interface RichTextViewerProps {
  richText: RichText;
  className?: string;
}

/** A text to read. An equal text draws nothing anew. */
export function RichTextViewer({ richText, className }: RichTextViewerProps): ReactElement {
  const element = useRef<HTMLDivElement>(null);
  // Without a dependency list this runs after each render; renderLine is left to find out whether
  // something changed.
  useLayoutEffect(() => duringReactCommit(() => renderLine(element.current!, separateAdjacentZibReferences(richText))));
  useLayoutEffect(() => {
    // Kept for the cleanup, when the ref may already be empty.
    const line = element.current!;
    return () => eraseLine(line);
  }, []);
  return (
    <div className={className}>
      <div ref={element} />
    </div>
  );
}
