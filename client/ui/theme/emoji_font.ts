import address from "@fontsource/noto-color-emoji/files/noto-color-emoji-emoji-400-normal.woff2?url";

/** Some systems come without a font for coloured emoji, and show empty boxes: the page brings one, loaded with the first. */
export function bringEmojiFont(): void {
  if (drawsEmoji()) return;
  const source = `url(${address})`;
  document.fonts.add(new FontFace("Noto Color Emoji", source));
  // Text fonts have some faces too, in black. Signs such as ✔ stay theirs.
  document.fonts.add(new FontFace("Pictographs", source, { unicodeRange: "U+200D, U+FE0F, U+1F000-1FBFF" }));
}

/** Whether a red heart comes out red. */
function drawsEmoji(): boolean {
  const context = new OffscreenCanvas(16, 16).getContext("2d", { willReadFrequently: true })!;
  context.font = "12px sans-serif";
  context.fillText("\u{2764}\u{fe0f}", 0, 12);
  const { data } = context.getImageData(0, 0, 16, 16);
  for (let i = 0; i < data.length; i += 4) if (data[i] > data[i + 1] + 50) return true;
  return false;
}
