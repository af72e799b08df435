import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { Icon } from "../icons/make_icon.tsx";

export interface SourceViewProps {
  paneId: string;
  zibId: string;
  prefix?: string;
  /** Of a view that shows a part of the source: which one. */
  slug?: string;
  /** Whether the keys are for this pane, and nobody types elsewhere. To be asked when the view opens. */
  takesFocus?(): boolean;
}

/** What a pane shows in place of the outline: a drawing, a PDF file, the graph around a note. */
export interface SourceView {
  /** The prefix names the view that was asked for, as "graph". Without one a source shows itself. */
  matches(zib: ZibObject, prefix: string | undefined): boolean;
  /** Load it on first use, through `lazyComponent`. */
  View: ComponentType<SourceViewProps>;
  /** What its tab is called, where that is not the name of the source. Reactive. */
  titleOf?(zib: ZibObject, slug: string): string | undefined;
  icon?: Icon;
  /** In the top bar, in place of what can be done with a document. */
  Actions?: ComponentType<SourceViewProps>;
  /** For reading: the left sidebar is away while it shows. */
  hidesLeftSidebar?: boolean;
  /** Opens a field for words to be found in the source. False when it has none. */
  find?(zib: ZibObject): Promise<boolean>;
  /** In place of the outline of the source. */
  print?(zib: ZibObject): Promise<void>;
  /** For a card that stands for the source: the address of an image of its first page, so many pixels wide at most. */
  pictureOf?(zib: ZibObject, width: number, pageNumber?: number): Promise<string | undefined>;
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
