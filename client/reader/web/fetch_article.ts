import { z } from "zod";
import { type AboutNotes, isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { keepWebImage } from "#client/model/files/stored_images.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import { ipcFetchHttpFile } from "#client/runtime/window/desktop_host.ts";
import { callServerApi, isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { cleanArticle } from "#client/ui/clean_html.ts";
import { decodePage } from "#libs/shared/decode_page.ts";
import { ArticleError, articleErrorKinds, kindOfFailure } from "./article_errors.ts";
import { noteListNumbers } from "./list_numbers.ts";
import { markFormulas } from "./page_formulas.ts";

export interface Article {
  title: string;
  /** Clean, with images that are files of the knowledge base. */
  html: string;
}

const IMAGES_AT_ONCE = 4;

/** The article of a web page, ready to be stored. Fails with an `ArticleError`. `about`: the note that has the address. */
export async function fetchArticle(address: string, knowledgeBaseId: string, about: AboutNotes): Promise<Article> {
  if (!URL.canParse(address)) throw new ArticleError("NotUrl");
  if (!/^https?:$/.test(new URL(address).protocol)) throw new ArticleError("NotHttp");
  const { title, html } = await readArticle(address).catch((error) => {
    if (!isBackendInReach()) throw error;
    if (isAnyPrivate(about)) throw new ArticleError("Private", { cause: error });
    // It also runs the scripts of pages that are empty without them.
    return askBackend(address, error);
  });
  const article = await cleanArticle(html, { keepsWebImages: true });
  if (!article.textContent?.trim()) throw new ArticleError("NoContent");
  leadLinksBackIntoArticle(article, address);
  await keepImages(article, knowledgeBaseId);
  const holder = document.implementation.createHTMLDocument().createElement("div");
  holder.append(article);
  return { title: title.trim() || new URL(address).hostname, html: holder.innerHTML };
}

async function readArticle(address: string): Promise<Article> {
  const { data, contentType } = await fetchFromWeb(address);
  if (contentType.includes("pdf")) throw new ArticleError("PdfFile");
  if (!/html|xml|text\/plain|^$/.test(contentType)) throw new ArticleError("Unsupported");
  const text = decodePage(data, contentType);
  if (contentType.startsWith("text/plain")) return plainText(text, address);
  // In a document of its own, nothing runs and nothing is loaded.
  const page = new DOMParser().parseFromString(text, "text/html");
  setBase(page, address);
  markFormulas(page);
  noteListNumbers(page);
  const { Readability } = await import("@mozilla/readability");
  const article = new Readability(page).parse();
  if (!article?.content) throw new ArticleError("NoContent");
  return { title: article.title ?? "", html: article.content };
}

/** Nothing in it is a tag, and an empty line begins a paragraph. */
function plainText(text: string, address: string): Article {
  const paragraphs = text.split(/\n\s*\n/).map((part) => {
    const paragraph = document.createElement("p");
    for (const line of part.trim().split("\n")) paragraph.append(line, document.createElement("br"));
    return paragraph.outerHTML;
  });
  return { title: new URL(address).pathname.split("/").at(-1)!, html: paragraphs.join("") };
}

/** Fails with an `ArticleError`. */
export const fetchFromWeb = (address: string) =>
  ipcFetchHttpFile(address).catch((error: Error) => {
    throw new ArticleError(kindOfFailure(error), { cause: error });
  });

/** Without a whole address there, "/page" would lead into this application. Many pages give only a part of one. */
function setBase(page: Document, address: string): void {
  const given = page.querySelector("base[href]")?.getAttribute("href") ?? "";
  const base = URL.canParse(given, address) ? new URL(given, address) : undefined;
  const href = base && /^https?:$/.test(base.protocol) ? base.href : address;
  page.head.prepend(Object.assign(page.createElement("base"), { href }));
}

const readableFile = z.object({
  html: z.string().optional(),
  title: z.string().optional(),
  error: z.string().optional(),
});

async function askBackend(address: string, failure: unknown): Promise<Article> {
  const { html, title, error } = await callServerApi("/files/get_readable_file", {
    method: "POST",
    data: { url: address },
    schema: readableFile,
  }).catch(() => {
    throw failure;
  });
  const kind = articleErrorKinds.find((each) => each === error);
  if (kind) throw new ArticleError(kind);
  if (!html) throw failure;
  return { title: title ?? "", html };
}

/** With a base, "#note" has become the whole address of the page. */
function leadLinksBackIntoArticle(article: DocumentFragment, address: string): void {
  const own = address.replace(/#.*$/, "");
  for (const link of article.querySelectorAll("a[href]")) {
    const href = link.getAttribute("href")!;
    if (href.startsWith(`${own}#`)) link.setAttribute("href", href.slice(own.length));
  }
}

/** One that cannot be saved is left out: reading must ask nobody on the web for anything. */
async function keepImages(article: DocumentFragment, knowledgeBaseId: string): Promise<void> {
  const images = [...article.querySelectorAll("img")].filter((image) => /^https?:/i.test(image.getAttribute("src")!));
  await someAtOnce(IMAGES_AT_ONCE, images, async (image) => {
    const kept = await keepWebImage(image.getAttribute("src")!, knowledgeBaseId);
    if (kept) image.setAttribute("src", kept);
    else image.remove();
  });
}
