const link = document.querySelector<HTMLLinkElement>("link[rel=icon]");
const applicationIcon = link?.href;
const signs = new Intl.Segmenter();

/** The task bar tells windows apart by the emoji with which the first of the texts begins that has one. */
export function updateEmojiFavicon(texts: readonly string[]): void {
  const emoji = texts
    .map(firstSign)
    .find((sign) => /\p{Emoji_Presentation}|\p{Extended_Pictographic}\uFE0F/u.test(sign));
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100"><text x="50" y="82" font-size="84" text-anchor="middle">${emoji}</text></svg>`;
  const address = emoji ? `data:image/svg+xml,${encodeURIComponent(picture)}` : applicationIcon;
  if (link && address && link.href !== address) link.href = address;
}

function firstSign(text: string): string {
  return signs.segment(text.trim()).containing(0)?.segment ?? "";
}
