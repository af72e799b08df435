import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

export interface SourceViewProps {
  paneId: string;
  zibId: string;
  prefix?: string;
}

/** What a pane shows in place of the outline: a drawing, a PDF file, the graph around a note. */
export interface SourceView {
  /** The prefix names the view that was asked for, as "graph". Without one a source shows itself. */
  matches(zib: ZibObject, prefix: string | undefined): boolean;
  /** Load it on first use, through `lazyComponent`. */
  View: ComponentType<SourceViewProps>;
  /** For a card that stands for the source: the address of an image, so many pixels wide at most. */
  pictureOf?(zib: ZibObject, width: number): Promise<string | undefined>;
}

const viewsByKind = new Map<string, SourceView>();

export const sourceViews = {
  add(kind: string, view: SourceView): void {
    viewsByKind.set(kind, view);
  },

  /** Nothing for the outline, which "editor" asks for. */
  viewOf(zib: ZibObject | undefined, prefix: string | undefined): SourceView | undefined {
    if (!zib || prefix === "editor") return undefined;
    return [...viewsByKind.values()].find((view) => view.matches(zib, prefix));
  },
};
