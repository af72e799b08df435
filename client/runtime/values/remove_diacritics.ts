/** "Ångström" becomes "Angstrom", and "Straße", which people also write with "ss", "Strasse". Lower-case the text before. */
export function removeDiacritics(text: string): string {
  return foldLetters(text.normalize("NFD").replace(/[\u0300-\u036f]/g, ""));
}

/** Letters that are written in two ways. Syllables of half the width come from old Japanese computers. */
export function foldLetters(text: string): string {
  return text.replace(/[ß\uff66-\uff9f]/g, (letter) => (letter === "ß" ? "ss" : letter.normalize("NFKD")));
}

/** The last four before the bar are letters and strokes of old Arabic texts, and behind it are vowel signs. */
const rareSigns =
  /[‘’ʼ‐‑–ıłøđðæœ\ufb00-\ufb06\u0671\u0640\u06e5\u06e6]|(?=[\u0591-\u05c7\u0610-\u061a\u064b-\u0652\u0670\u06d6-\u06ed])\p{M}/gu;
/** Small and wide digits and letters, and what Arabic and Greek write in two ways. */
const otherForms = /[²³¹\u2070-\u208e\uff01-\uff5e\u0653-\u0655ةىς]/g;
const plainSigns: Record<string, string> = {
  ...{ "‘": "'", "’": "'", ʼ: "'", "‐": "-", "‑": "-", "–": "-" },
  ...{ ı: "i", ł: "l", ø: "o", đ: "d", ð: "d", æ: "ae", œ: "oe" },
  ...{ "\u0671": "ا", ة: "ه", ى: "ي", ς: "σ" },
};

/**
 * For who looks for a text: they type the quotes, dashes and letters that their keyboard has, and Arabic and Hebrew without vowel
 * signs. "co2" is also "CO₂". Lower-case the text before.
 */
export const foldRareSigns = (text: string): string => foldTypedSigns(text).replace(otherForms, plainSign);

/** The same of a text as it stands: "MÜLLER’S" becomes "muller's". */
export const toSearchable = (text: string): string => foldRareSigns(removeDiacritics(text.toLowerCase()));

/** The same for who replaces a text or types an answer: there, "2" is not "₂". */
export const foldTypedSigns = (text: string): string => text.replace(rareSigns, plainSign);

/** Two letters printed as one, as in "ﬁ", come from PDFs. */
const plainSign = (sign: string) =>
  plainSigns[sign] ?? (/[\p{M}\u0640\u06e5\u06e6]/u.test(sign) ? "" : sign.normalize("NFKD"));
