import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { openPDFOrWebOrAudioReader } from "../sources/open_source.ts";
import { findViewer, waitForViewer } from "../sources/open_viewers.ts";
import { showAsText } from "../text_mode.ts";
import { sourceIdOfWebHighlight } from "../web/web_highlights.ts";
import { pdfIdOfHighlight } from "./highlight_zibs.ts";

export const openBesideNotes = (source: ZibObject) =>
  openPDFOrWebOrAudioReader(source, surroundingWindow().getLastFocusedPaneComponentFocusId());

/** Leads from a reference to the marked words, beside the notes in which it stands. False for a note that is no highlight. */
export async function openPassage(
  highlight: ZibObject,
  open: (source: ZibObject) => unknown = openBesideNotes,
): Promise<boolean> {
  const sourceId = pdfIdOfHighlight(highlight) ?? sourceIdOfWebHighlight(highlight);
  const source = sourceId && (await getZibCollection(highlight.owner).findOneAsync(sourceId));
  if (!source) return false;
  // Marks stand on the pages.
  await showAsText(source, false);
  if (!findViewer(source._id)) await open(source);
  const viewer = await waitForViewer(() => findViewer(source._id));
  await viewer?.scrollToHighlight(highlight._id);
  return true;
}

/** Leads to words of an article that is open, or opens. */
export async function showWords(article: ZibObject, words: string): Promise<void> {
  const viewer = await waitForViewer(() => findViewer(article._id));
  viewer?.showWords?.(words);
}

/** Of an article that is open, or opens. */
export async function headingsOf(article: ZibObject): Promise<HTMLHeadingElement[]> {
  const viewer = await waitForViewer(() => findViewer(article._id));
  return viewer?.getHeadings?.() ?? [];
}
