import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

export interface LineToShow {
  /** What is opened. */
  document: ZibObject;
  /** The portal in it through which the line is reached, or the document itself. */
  portalId: string;
  /** The line that gets the caret. */
  zib: ZibObject;
  /** Where to scroll to. Nothing leaves the document where it was. */
  anchorId?: string;
}

export interface ShowOptions {
  openInNewPane?: boolean;
  openInNewTab?: boolean;
  /** The path of the focus from which the user came. */
  sourceFocusId?: unknown;
  /** Show an uploaded file in its editor rather than beside the notes. */
  openPdfEditor?: boolean;
}

export interface ZoomOptions {
  openInNewPane?: boolean;
  sourceFocusId?: unknown;
  /** The search portal in which the user clicked. */
  viaPortal?: ZibObject;
  skipSpecialPageNavigation?: boolean;
  /** Another way to look at the Zib, such as "graph". */
  pathPrefix?: string;
  forceFocus?: boolean;
}

/** Puts Zibs on screen. The model says what is to be seen, the window how. */
// Filled in client/window/documents/zib_navigation.tsx
export const zibNavigation = service<{
  /** Some Zibs have a page of their own in place of an outline. Answers whether it was opened. */
  openSpecialPage(zib: ZibObject): Promise<boolean>;
  showLine(line: LineToShow, options: ShowOptions): Promise<void>;
  showAsPage(zib: ZibObject, options: ZoomOptions): Promise<void>;
  /** Whether a document fits beside the page. */
  hasRoomBeside(): boolean;
  showLineInSidebar(line: LineToShow): Promise<void>;
  showAsPageInSidebar(zib: ZibObject): Promise<void>;
  showLineInPopup(line: LineToShow): Promise<void>;
  showAsPageInPopup(zib: ZibObject): Promise<void>;
  showInformation(zib: ZibObject): void;
}>("zibNavigation");
