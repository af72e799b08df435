/*
 * Turns the pages of a canvas into SVG markup for the part that a box cuts out. Each page that
 * meets the box becomes either the picture of its PDF page with the marks on it, or a coloured
 * sheet with an optional repeating pattern. The pieces are joined in page order and keep workspace
 * coordinates, so nothing is shifted to the box here.
 */
import { paperColour } from "../items/colours.ts";
import { type DrawingPageInfo, pageRects } from "../items/pages.ts";
import { type Box, doBoxesMeet } from "../items/points.ts";

export interface PictureOfPage {
  address: string;
  /** What lies on it, as markup. */
  marks?: string;
}

interface PaperOptions {
  isDark: boolean;
  /** Of the PDF below. */
  pictureOf?(pdfPageNumber: number): PictureOfPage | undefined;
}

/** The pages that meet the box, with their lines, as markup for an SVG. */
export function paperToSvg(pages: readonly DrawingPageInfo[], box: Box, options: PaperOptions): string {
  const { isDark, pictureOf } = options;
  // Rectangles and pages are matched by index, so pages outside the box yield an empty string
  // instead of being filtered out first.
  return pageRects(pages)
    .map((rect, i) => {
      if (!doBoxesMeet(rect, box)) return "";
      const { background = "blank", pdfPageNumber } = pages[i]!;
      const { x, y, width, height } = rect;
      const place = `x="${x}" y="${y}" width="${width}" height="${height}"`;
      const picture = pdfPageNumber === undefined ? undefined : pictureOf?.(pdfPageNumber);
      // Comes before the check for "transparent": a picture that is found is drawn whatever the
      // background. Without one, a PDF page falls through to its plain paper.
      if (picture)
        return `<image ${place} href="${picture.address}" preserveAspectRatio="none"/>${picture.marks ?? ""}`;
      if (background === "transparent") return "";
      const sheet = `<rect ${place} fill="${paperColour(isDark)}"/>`;
      const pattern = patternOf(background, isDark);
      if (!pattern) return sheet;
      // The index keeps ids apart within one result, since `url(#…)` finds a pattern by id.
      const id = `paper${i}`;
      const { size, drawing } = pattern;
      // The tiles start at the page's own corner, so the lines stay in place on the page whichever
      // box is cut out.
      const tile = `<pattern id="${id}" x="${x}" y="${y}" width="${size}" height="${size}" patternUnits="userSpaceOnUse">${drawing}</pattern>`;
      return `${sheet}${tile}<rect ${place} fill="url(#${id})"/>`;
    })
    .join("");
}

/** As the style sheet draws them on screen. */
function patternOf(background: string, isDark: boolean): { size: number; drawing: string } | undefined {
  const line = isDark ? "#2e2e36" : "#e3e3ea";
  const path = (d: string) => `<path d="${d}" stroke="${line}" fill="none"/>`;
  // A stroke one unit wide, centred at 31.5, covers 31 to 32 and so stays whole inside the tile;
  // at 32 the tile's edge would cut half of it off.
  if (background === "lines") return { size: 32, drawing: path("M0 31.5H32") };
  if (background === "grid") return { size: 20, drawing: path("M0 19.5H20M19.5 0V20") };
  const dot = `<circle cx="10" cy="10" r="1" fill="${isDark ? "#45454f" : "#cacad9"}"/>`;
  return background === "dots" ? { size: 20, drawing: dot } : undefined;
}
