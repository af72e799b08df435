import { decodePage } from "#libs/shared/decode_page.ts";
import { sendRequest } from "#libs/shared/http_request.ts";

const ARXIV = "https://arxiv.org/";
const TIMEOUT_MS = 1000;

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
  const options = { method: "GET", headers: browserHeaders, responseType: "arraybuffer", timeout: TIMEOUT_MS } as const;
  const answer = await sendRequest<ArrayBuffer>(remapURL(url), options);
  if (answer.status >= 400) throw new Error(`Status ${answer.status}`);
  const type = answer.headers["content-type"];
  if (!type) throw new Error("No content-type specified");
  if (!type.includes("text/html")) throw new Error("Invalid content-type");
  return getTitleFromHTML(decodePage(new Uint8Array(answer.data), type));
}

/** A preprint's PDF has no title, but the page of its abstract has. */
export function remapURL(url: string): string {
  return url.startsWith(ARXIV) ? url.replace(".pdf", "").replace("pdf", "abs") : url;
}

export function getTitleFromHTML(html: string): string {
  const [, title] = /<\s*title[^>]*>([\s\S]+?)<\s*\/\s*title>/.exec(html) ?? [];
  if (title === undefined) throw new Error("Title not found");
  return title.replace(/&(amp|lt|gt|quot|#039|#x27|#x60);/g, (_reference, name) => characters[name]);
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
