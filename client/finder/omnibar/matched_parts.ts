/** Characters that a row shows before the first match. */
const SHOWN_BEFORE = 40;
const LONGEST_EXCERPT = 300;

/** Cuts the text into what the query has found and what lies between. */
export function findMatchedParts(text: string, query: string): { part: string; isMatch: boolean; start: number }[] {
  const pattern = patternOf(query);
  if (!pattern) return [{ part: text, isMatch: false, start: 0 }];
  let start = 0;
  return text.split(pattern).map((part, index) => {
    const found = { part, isMatch: index % 2 === 1, start };
    start += part.length;
    return found;
  });
}

/** The part of a long text that shows why it was found. */
export function excerpt(text: string, query: string): string {
  const at = patternOf(query) ? text.search(patternOf(query)!) : 0;
  const start = at > SHOWN_BEFORE ? text.lastIndexOf(" ", at - SHOWN_BEFORE / 2) + 1 : 0;
  return (start > 0 ? "…" : "") + text.slice(start, start + LONGEST_EXCERPT);
}

/** Beginnings of words, also where the text has accents that were not typed. */
function patternOf(query: string): RegExp | undefined {
  const words = query.split(/[\s"“”„]+/).filter(Boolean);
  if (words.length === 0) return undefined;
  const alternatives = words.map((word) => [...word.normalize("NFD").replace(/\p{M}/gu, "")].map(withAccents).join(""));
  return new RegExp(`(?<![\\p{L}\\p{N}])(${alternatives.join("|")})`, "giu");
}

function withAccents(character: string): string {
  const escaped = character.replace(/[\\^$.*+?()[\]{}|/-]/g, "\\$&");
  const accented = accentedLetters.get(character.toLowerCase());
  return accented ? `[${character}${accented}]` : escaped;
}

/** By plain letter, every Latin letter that has it below an accent. */
const accentedLetters = new Map<string, string>();
for (let code = 0xc0; code < 0x250; code++) {
  const letter = String.fromCharCode(code);
  const [plain] = letter.normalize("NFD");
  if (plain === letter) continue;
  const key = plain.toLowerCase();
  accentedLetters.set(key, (accentedLetters.get(key) ?? "") + letter);
}
