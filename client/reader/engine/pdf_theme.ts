/*
 * Turns the chosen theme into the colours that a page is drawn with. A theme that keeps the file's
 * own colours has no name, hence no tone, and its ground is white.
 */
import type { PdfThemeState } from "./pdf_types.ts";

export interface PdfTone {
  background: string;
  foreground: string;
  accents: readonly string[];
}

const tones = {
  "Kessaro dark": { background: "#232328", foreground: "#D8DEE9", accents: ["#4c82ff"] },
  "Kessaro sepia": {
    background: "#FDF6E3",
    foreground: "#2B4B57",
    accents: ["#B58900", "#CB4B16", "#DC322F", "#D33682", "#6C71C4", "#268BD2", "#2AA198", "#859900"],
  },
} satisfies Record<string, PdfTone>;

/** Nothing where a file keeps its own colours. */
export function getPdfThemeName({ darkMode, pdfTheme }: PdfThemeState): keyof typeof tones | undefined {
  // Sepia and dark are the same in both modes of the application; only "kessaro" looks at
  // darkMode. Any other string gives undefined.
  if (pdfTheme === "sepia") return "Kessaro sepia";
  return pdfTheme === "dark" || (pdfTheme === "kessaro" && darkMode) ? "Kessaro dark" : undefined;
}

export function getPdfTone(state: PdfThemeState): PdfTone | undefined {
  const name = getPdfThemeName(state);
  return name && tones[name];
}

/** What a page is before it is drawn. */
export function getPdfThemeBackgroundColor(state: PdfThemeState): string {
  return getPdfTone(state)?.background ?? "#fff";
}

export function isSamePdfTheme(a: PdfThemeState, b: PdfThemeState): boolean {
  return a.darkMode === b.darkMode && a.pdfTheme === b.pdfTheme;
}
