/** What no system takes in the name of a file. Half of a sign in two parts is none. */
const refused = /[/\\:*?"<>|\p{Cc}\p{Cs}]/gu;
/** Most systems take 255, and a number and an ending come behind. */
const MOST_BYTES = 200;

/** A title as the name of a file, without an ending. */
export function fileNameOf(title: string): string {
  const name = title
    .replace(refused, " ")
    .replace(/\s+/g, " ")
    .replace(/^[. ]+/, "");
  let short = "";
  let bytes = 0;
  for (const sign of name) {
    bytes += new TextEncoder().encode(sign).length;
    if (bytes > MOST_BYTES || short.length >= 100) break;
    short += sign;
  }
  // Windows drops points and blanks at the end.
  return short.replace(/[. ]+$/, "") || "Untitled";
}
