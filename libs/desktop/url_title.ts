import { decodePage } from "#libs/shared/decode_page.ts";

const ARXIV = "https://arxiv.org/";
const TIMEOUT_MS = 1000;
/** The title stands at the beginning. A few bytes on the way can become gigabytes here. */
const MOST_BYTES = 2 ** 20;

/** Many sites, and the image archive, send nothing to programs that they don't know. */
export const browserHeaders = {
  "Accept-Language": "en-US,en;q=0.8,fi;q=0.6",
  "User-Agent":
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 13_3_1) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/112.0.0.0 Safari/537.36",
};

/** The title of a web page, asked for as a browser would. Fails when it has none or takes too long; a list, when one of its pages does. */
export async function getTitleAtUrl(url: string): Promise<string>;
export async function getTitleAtUrl(urls: string[]): Promise<string[]>;
export async function getTitleAtUrl(urls: string | string[]): Promise<string | string[]> {
  return Array.isArray(urls) ? Promise.all(urls.map(crawl)) : crawl(urls);
}

async function crawl(url: string): Promise<string> {
  const { body, headers, status } = await fetch(remapURL(url), {
    headers: browserHeaders,
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  if (status >= 400) throw new Error(`Status ${status}`);
  const type = headers.get("content-type");
  if (!type) throw new Error("No content-type specified");
  if (!type.includes("text/html")) throw new Error("Invalid content-type");
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of body ?? []) {
    parts.push(part);
    size += part.length;
    if (size >= MOST_BYTES) break;
  }
  return getTitleFromHTML(decodePage(Buffer.concat(parts), type));
}

/** A preprint's PDF has no title, but the page of its abstract has. */
export function remapURL(url: string): string {
  return url.startsWith(ARXIV) ? url.replace(".pdf", "").replace("pdf", "abs") : url;
}

export function getTitleFromHTML(html: string): string {
  // One after the other. In one go, each of a million beginnings would be followed to the end of the page.
  const start = html.search(/<\s*title/);
  const text = start < 0 ? "" : html.slice(html.indexOf(">", start) + 1 || html.length);
  const end = text.search(/<\s*\/\s*title/);
  if (end < 1) throw new Error("Title not found");
  return text.slice(0, end).replace(/&(amp|lt|gt|quot|#039|#x27|#x60);/g, (_reference, name) => characters[name]);
}

const characters: Record<string, string> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  "#039": "'",
  "#x27": "'",
  "#x60": "`",
};
