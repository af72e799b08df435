/** How much of the text may be signs without a meaning. */
const MOST_UNREADABLE = 0.05;
const WITHOUT_MEANING = /[\p{Cc}\p{Co}\p{Cn}\uFFFD]/u;

/**
 * Whether a PDF's text is what one sees on its pages. Files that don't explain their glyphs give signs without a meaning. A single one
 * that stands alone doesn't count: it is the bullet of a slide.
 */
export function getLearnPdfTextLayerVerdict(text: string): "CONTENT" | "UNREADABLE" {
  let letters = 0;
  let unreadable = 0;
  for (const word of text.split(/\s+/)) {
    const signs = [...word];
    if (signs.length < 2) continue;
    letters += signs.length;
    unreadable += signs.filter((sign) => WITHOUT_MEANING.test(sign)).length;
  }
  return letters > 0 && unreadable / letters > MOST_UNREADABLE ? "UNREADABLE" : "CONTENT";
}
