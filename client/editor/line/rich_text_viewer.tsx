/*
 * Draws a rich text into a div that React renders empty, and takes the drawing down on unmount.
 */
import { type ReactElement, useLayoutEffect, useRef } from "react";
import { separateAdjacentReferences } from "#client/model/rich_text/zib_references.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { eraseLine, renderLine } from "./view/draw_line.ts";
import { duringReactCommit } from "./view/react_drawing.tsx";

interface RichTextViewerProps {
  richText: RichText;
  className?: string;
}

/** A text to read. An equal text draws nothing anew. */
export function RichTextViewer({ richText, className }: RichTextViewerProps): ReactElement {
  const element = useRef<HTMLDivElement>(null);
  // Needs no dependency list: renderLine compares by content, so a new array with equal content
  // costs a comparison.
  useLayoutEffect(() => duringReactCommit(() => renderLine(element.current!, separateAdjacentReferences(richText))));
  useLayoutEffect(() => {
    // Held from the mount on, so the cleanup does not depend on what the ref has by then.
    const line = element.current!;
    return () => eraseLine(line);
  }, []);
  return (
    <div className={className}>
      <div ref={element} />
    </div>
  );
}
