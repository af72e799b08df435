/**
 * Tells a reply that only reports silence from real speech: one bracketed direction, or nothing
 * but report phrases and punctuation.
 */
const reports = /(?:now silent|no speech|no audio|silence|pause)/giu;
const directions =
  /(?:\bno (?:response|reply|answer)\b|\bsilen\w*|\bquiet\b|\bsays nothing\b|\bwait(?:s|ing)?\b|\blisten(?:s|ing)?\b|\bpauses?\b)/iu;

/** Speaking models sometimes tell that they say nothing. */
export function isSilenceReport(reply: string): boolean {
  const text = reply.trim();
  if (/^(?:\([^()]*\)|\[[^[\]]*\])$/.test(text) && directions.test(text)) return true;
  const rest = text.replace(reports, "");
  // “No speech... silence.” leaves only dots and counts; “Silence is golden” keeps letters and
  // does not, nor does an empty reply.
  return rest !== text && !/[\p{L}\p{N}]/u.test(rest);
}
