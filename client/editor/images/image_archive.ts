/*
 * Searches the image archive by text and turns what it finds into image elements that carry their
 * attribution. The reply passes through the schemas before anything reads it, so `readFound` sees
 * only pages with a known image type and a complete set of addresses and sizes. No state is kept
 * between searches.
 */
import { z } from "zod";
import type { ImageElement } from "#client/records/rich_text.ts";
import { imageElement } from "./image_element.ts";

/** The open image archive. */
export const imageArchive = {
  host: "wikimedia.org",
  name: "Wikimedia Commons",
  api: "https://commons.wikimedia.org/w/api.php",
  pages: "https://commons.wikimedia.org/wiki/",
  mainPage: "https://commons.wikimedia.org/wiki/Main_Page",
};

/** The archive has smaller copies in a few widths only; these are two of them. */
const WIDTH = { preview: 330, inText: 1280 };
const MOST_FOUND = 30;
const LONGEST_NAME = 100;

export interface FoundImage {
  /** As it comes into a text, with whom to name for it. */
  image: ImageElement;
  previewUrl: string;
}

/** Anybody may ask it, and it learns nothing of who does. */
export async function askImageArchive(question: Record<string, string>): Promise<unknown> {
  // `format` and `origin` come after the spread, so a question cannot replace them, while it can
  // replace `action`. MediaWiki answers anonymous requests from other sites when `origin` is "*".
  const query = new URLSearchParams({ action: "query", ...question, format: "json", origin: "*" });
  const reply = await fetch(`${imageArchive.api}?${query}`, { referrerPolicy: "no-referrer" });
  if (!reply.ok) throw new Error(`The image archive answers ${reply.status}`);
  return reply.json();
}

/**
 * Attribution of an unexpected shape becomes an empty text instead of costing the whole page.
 */
const said = z.object({ value: z.coerce.string() }).catch({ value: "" }).optional();

const foundPage = z.object({
  title: z.string(),
  index: z.number(),
  imageinfo: z.tuple([
    z.object({
      url: z.string(),
      thumburl: z.string(),
      width: z.number(),
      height: z.number(),
      mime: z.string().regex(/^image\/(png|jpeg|gif|webp|svg\+xml)$/),
      user: z.string().optional(),
      descriptionurl: z.string(),
      extmetadata: z.object({ Artist: said, LicenseShortName: said, LicenseUrl: said }).catch({}).optional(),
    }),
  ]),
});

/** Without any result, the archive leaves out `query`. What no line could show is left out here. */
const searchAnswer = z.object({
  error: z.undefined().optional(),
  query: z.object({ pages: z.record(z.string(), foundPage.optional().catch(undefined)) }).optional(),
});

/** The best first. */
export async function searchImageArchive(text: string): Promise<FoundImage[]> {
  const answer = await askImageArchive({
    generator: "search",
    gsrsearch: `filetype:bitmap|drawing ${text}`,
    gsrnamespace: "6",
    gsrlimit: String(MOST_FOUND),
    prop: "imageinfo",
    iiprop: "url|size|mime|user|extmetadata",
    iiurlwidth: String(WIDTH.preview),
    iiextmetadatafilter: "Artist|LicenseShortName|LicenseUrl",
  });
  // A reply with an `error` fails here and the search rejects; one without `query` gives an empty
  // list. A page that does not fit the schema has become undefined and is filtered out below.
  const pages = Object.values(searchAnswer.parse(answer).query?.pages ?? {});
  // The pages are a record keyed by strings, whose order says nothing of rank, so `index` decides.
  return pages
    .filter((page) => page !== undefined)
    .sort((a, b) => a.index - b.index)
    .map(readFound);
}

function readFound({ title, imageinfo: [info] }: z.infer<typeof foundPage>): FoundImage {
  const { Artist, LicenseShortName, LicenseUrl } = info.extmetadata ?? {};
  // A drawing in SVG goes by its scaled copy whatever its width.
  const isSmall = info.width <= WIDTH.inText && info.mime !== "image/svg+xml";
  // An image of 4000 by 3000 gets the scale 0.32 and the size "1280x960"; a PNG 800 wide keeps its
  // own address and size.
  const scale = isSmall ? 1 : WIDTH.inText / info.width;
  const size = `${Math.round(info.width * scale)}x${Math.round(info.height * scale)}`;
  // Only the last part of the path changes: "/330px-a.jpg" becomes "/1280px-a.jpg". The pattern
  // has two groups, so "$11280" is read as group 1 followed by 1280.
  const url = isSmall ? info.url : info.thumburl.replace(/(\/[^/]*?)\d+px-([^/]*)$/, `$1${WIDTH.inText}px-$2`);
  const name = title.replace(/^File:/, "").replace(/\.\w+$/, "");
  // An artist without any text gives "", and `||` then falls back to `user`.
  return {
    previewUrl: info.thumburl,
    image: {
      ...imageElement(url, name, size),
      attributionUrl: info.descriptionurl,
      attributionLicenseName: LicenseShortName?.value,
      attributionLicenseUrl: LicenseUrl?.value,
      attributionLicenseSource: plainText(Artist?.value ?? "") || info.user,
      attributionLicenseSourcePageURL: info.descriptionurl,
    },
  };
}

/** Names come as pieces of web pages. */
function plainText(html: string): string {
  const text = new DOMParser().parseFromString(html, "text/html").body.textContent;
  // Whitespace is collapsed before the cut, so that line breaks and indentation do not use up the
  // length.
  return text.replace(/\s+/g, " ").trim().slice(0, LONGEST_NAME);
}
