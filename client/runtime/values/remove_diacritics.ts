/** "Ångström" becomes "Angstrom", and "Straße", which people also write with "ss", "Strasse". Lower-case the text before. */
export function removeDiacritics(text: string): string {
  return foldLetters(text.normalize("NFD").replace(/[\u0300-\u036f]/g, ""));
}

/** Letters that are written in two ways. Syllables of half the width come from old Japanese computers. */
export function foldLetters(text: string): string {
  return text.replace(/[ß\uff66-\uff9f]/g, (letter) => (letter === "ß" ? "ss" : letter.normalize("NFKD")));
}

const rareSigns = /[‘’ʼ‐‑–ıłøđðæœ\ufb00-\ufb06\u064b-\u0652]|(?=[\u0591-\u05c7])\p{M}/gu;
const plainSigns: Record<string, string> = {
  ...{ "‘": "'", "’": "'", ʼ: "'", "‐": "-", "‑": "-", "–": "-" },
  ...{ ı: "i", ł: "l", ø: "o", đ: "d", ð: "d", æ: "ae", œ: "oe" },
};

/**
 * For who looks for a text or types an answer: they type the quotes, dashes and letters that their keyboard has, and Arabic and
 * Hebrew without vowel signs. Lower-case the text before.
 */
export function foldRareSigns(text: string): string {
  // Two letters printed as one, as in "ﬁ", come from PDFs.
  return text.replace(rareSigns, (sign) => plainSigns[sign] ?? (sign >= "\ufb00" ? sign.normalize("NFKD") : ""));
}
