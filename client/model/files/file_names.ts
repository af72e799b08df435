/** What no system takes in the name of a file. */
const refused = /[/\\:*?"<>|\p{Cc}]/gu;

/** A title as the name of a file, without an ending. */
export function fileNameOf(title: string): string {
  const name = title.replace(refused, " ").replace(/\s+/g, " ").trim();
  // "." and ".." are folders, and Windows drops points at the end.
  return (
    name
      .replace(/^\.+|\.+$/g, "")
      .trim()
      .slice(0, 100) || "Untitled"
  );
}
