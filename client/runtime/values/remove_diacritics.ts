/** "Ångström" becomes "Angstrom", and "Straße", which people also write with "ss", "Strasse". Lower-case the text before. */
export function removeDiacritics(text: string): string {
  return foldLetters(text.normalize("NFD").replace(/[\u0300-\u036f]/g, ""));
}

/** Letters that are written in two ways. Syllables of half the width come from old Japanese computers. */
export function foldLetters(text: string): string {
  return text.replace(/[ß\uff66-\uff9f]/g, (letter) => (letter === "ß" ? "ss" : letter.normalize("NFKD")));
}
