const VIDEO_ID = /^[\w-]{11}$/;
/** Before the id in the path, where it is no query. */
const PATHS = new Set(["embed", "live", "shorts", "v"]);

/** The video to which an address on YouTube leads. Nothing for any other address. */
export function youtubeVideoIdOf(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const { hostname, pathname, searchParams } = new URL(address);
  const host = hostname.replace(/^(www|m|music)\./, "");
  const [first = "", second = ""] = pathname.split("/").filter((piece) => piece);
  const id =
    host === "youtu.be"
      ? first
      : host === "youtube.com" || host === "youtube-nocookie.com"
        ? PATHS.has(first)
          ? second
          : first === "watch"
            ? (searchParams.get("v") ?? "")
            : ""
        : "";
  return VIDEO_ID.test(id) ? id : undefined;
}
