import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { sleep } from "#client/runtime/sleep.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { openPDFOrWebOrAudioReader } from "../sources/open_source.ts";
import { findViewer, type PdfViewer } from "../sources/open_viewers.ts";
import { pdfIdOfHighlight } from "./highlight_zibs.ts";

const TRIES = 100;
const BETWEEN_TRIES_MS = 100;

/** Leads from a reference to the marked words, beside the notes in which it stands. False for a note that is no highlight. */
export async function openPassage(highlight: ZibObject): Promise<boolean> {
  const pdfId = pdfIdOfHighlight(highlight);
  const pdf = pdfId && (await getZibCollection(highlight.owner).findOneAsync(pdfId));
  if (!pdf) return false;
  if (!findViewer(pdf._id)) {
    await openPDFOrWebOrAudioReader(pdf, surroundingWindow().getLastFocusedPaneComponentFocusId());
  }
  const viewer = await waitForViewer(pdf._id);
  await viewer?.scrollToHighlight(highlight._id);
  return true;
}

/** Nothing when it can't be opened, or takes longer than anybody waits. */
export async function waitForViewer(sourceId: string | undefined, tries = TRIES): Promise<PdfViewer | undefined> {
  for (let i = 0; i < tries; i++) {
    const viewer = findViewer(sourceId);
    if (viewer?.hasFailed()) return undefined;
    if (viewer?.isReady()) return viewer;
    await sleep(BETWEEN_TRIES_MS);
  }
  return undefined;
}
