/** Whether the microphone has only heard what the tutor is saying. Four of five words are enough: some are always misheard. */
export function isSpokenTextMatch(heardText: string, spokenText: string): boolean {
  const heard = wordsOf(heardText);
  const spoken = wordsOf(spokenText);
  let place = 0;
  const found = heard.filter((word) => {
    const at = spoken.indexOf(word, place);
    if (at >= 0) place = at + 1;
    return at >= 0;
  });
  return found.length >= 0.8 * heard.length;
}

const wordsOf = (text: string) =>
  text
    .toLocaleLowerCase()
    .replace(/[^\p{L}\p{N}\s]/gu, " ")
    .split(/\s+/)
    .filter(Boolean);
