import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { service } from "#libs/shared/service.ts";

export interface OpenReaderOptions {
  /** Never in the pane in which the user is. */
  forceOtherPane?: boolean;
  /** The document that has it as a source. */
  fromDocumentSourcePill?: string | false;
  newPaneIsFirst?: boolean;
}

/** Opens files, web pages and recordings beside the notes. Without it they open as documents do. */
export const sourceReaders = service<{
  openPDFOrWebOrAudioReader(source: ZibObject, focusId?: FocusId, options?: OpenReaderOptions): Promise<void>;
}>("sourceReaders", {
  openPDFOrWebOrAudioReader: (source, _, { forceOtherPane, fromDocumentSourcePill } = {}) =>
    source.zoomIntoZib({ openInNewPane: forceOtherPane || !!fromDocumentSourcePill }),
});
