/** What a document is printed on, and how. */
export interface PageSetup {
  /**
   * Already turned for landscape: A4 lying on its side has 297 here and 210 as its height.
   */
  paperWidthMm: number;
  paperHeightMm: number;
  marginMm: number;
  /** A size that style sheets know by name. */
  paperCssSizeName?: string;
  /** Highlighted lines and cells print on white. */
  hideBackgroundHighlights: boolean;
}

export interface Paper {
  name: string;
  widthMm: number;
  heightMm: number;
  cssSizeName: string;
}

export const papers: readonly Paper[] = [
  { name: "A4", widthMm: 210, heightMm: 297, cssSizeName: "A4" },
  { name: "A5", widthMm: 148, heightMm: 210, cssSizeName: "A5" },
  { name: "A3", widthMm: 297, heightMm: 420, cssSizeName: "A3" },
  { name: "Letter", widthMm: 215.9, heightMm: 279.4, cssSizeName: "letter" },
  { name: "Legal", widthMm: 215.9, heightMm: 355.6, cssSizeName: "legal" },
];

const countriesWithLetter = ["US", "CA", "MX", "PH", "CL", "CO", "VE"];

/** What lies in the printer where the user lives. */
export function usualPaper(locale: string): Paper {
  // Fills in a likely region where the locale names none: "en" becomes "en-Latn-US" and gives
  // Letter, "de" gets DE and so A4.
  const { region } = new Intl.Locale(locale).maximize();
  return papers.find(({ name }) => name === (countriesWithLetter.includes(region ?? "") ? "Letter" : "A4"))!;
}

export function setupFor(
  { widthMm, heightMm, cssSizeName }: Paper,
  { isLandscape, ...setup }: { isLandscape: boolean; marginMm: number; hideBackgroundHighlights: boolean },
): PageSetup {
  // The name is left out, since in a page rule a bare "A4" means the upright sheet. The swapped
  // millimetres speak for themselves.
  if (isLandscape) return { ...setup, paperWidthMm: heightMm, paperHeightMm: widthMm };
  return { ...setup, paperWidthMm: widthMm, paperHeightMm: heightMm, paperCssSizeName: cssSizeName };
}

export function pageRuleOf({ paperCssSizeName, paperWidthMm, paperHeightMm, marginMm }: PageSetup): string {
  // Upright A4 with a margin of 20 gives "size: A4; margin: 20mm", and in landscape "size: 297mm
  // 210mm; margin: 20mm".
  return `@page { size: ${paperCssSizeName ?? `${paperWidthMm}mm ${paperHeightMm}mm`}; margin: ${marginMm}mm; }`;
}
