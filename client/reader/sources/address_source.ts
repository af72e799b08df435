import { getOrCreateLinkZib } from "#client/editor/clipboard/named_notes.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { fetchArticle, fetchFromWeb } from "../web/fetch_article.ts";
import { hasArticle, keepArticle, openInReaderFromNowOn } from "../web/web_source.ts";
import { videoSourceOf } from "./video_source.ts";
import { getOrCreateWebsiteZibForHost, hostNameOf, sortPagesOf } from "./websites.ts";

/** Nothing for what is no address. The beginning may be missing. */
export function asWebAddress(text: string): string | undefined {
  const address = /^[a-z]+:/i.test(text.trim()) ? text.trim() : `https://${text.trim()}`;
  const isWeb = URL.canParse(address) && /^https?:$/.test(new URL(address).protocol);
  return isWeb && new URL(address).hostname.includes(".") ? address : undefined;
}

/** Nothing for an address that leads to something else. Fails with an `ArticleError`. */
export async function pdfAt(address: string): Promise<File | undefined> {
  const { pathname, search } = new URL(address);
  if (!/[./=]pdf(?:[/?&]|$)/i.test(pathname + search)) return undefined;
  const { data, contentType } = await fetchFromWeb(address);
  if (!contentType.includes("pdf")) return undefined;
  const lastPart = pathname.split("/").findLast((part) => part !== "") ?? "";
  const name = decodeUri(lastPart).replace(/(\.pdf)?$/i, ".pdf");
  return new File([data as Uint8Array<ArrayBuffer>], name, { type: "application/pdf" });
}

/** Something to write the document from. To the user it is one step: the note of the page, and that the document has it. */
export async function addSourceAt(address: string, document: ZibObject): Promise<ZibObject> {
  const before = currentTimeMs();
  const isNew = (source: ZibObject) => (source.createdAt ?? 0) >= before;
  // The web is asked for its title, so it is made before.
  const video = await videoSourceOf(address, document.owner);
  await document.getTinyGraphAsync();
  return writeGuarantee("addSourceAt", async () => {
    if (video && isNew(video)) undoHistory.continueMakingOf(video._id);
    const source = video ?? (await webSourceOf(address, document.owner));
    // It stands below its site: what is marked and noted there for a private document would go to AI.
    if (isNew(source) && document.getHasAncestorWithPrivatePowerup()) await source.setIsPrivate(true);
    await document.addSource(source);
    return source;
  });
}

/** Makes nothing of a page that can't be read: that fails with an `ArticleError`. */
export async function readableSourceAt(address: string, knowledgeBaseId: string): Promise<ZibObject> {
  const video = await videoSourceOf(address, knowledgeBaseId);
  if (video) return video;
  const article = await fetchArticle(address, knowledgeBaseId, "no note");
  const source = await webSourceOf(address, knowledgeBaseId);
  if (!hasArticle(source)) await keepArticle(source, article);
  return source;
}

/** One note for each page, gathered under its site. */
function webSourceOf(address: string, knowledgeBaseId: string): Promise<ZibObject> {
  return writeGuarantee("addWebSource", async () => {
    const source = await getOrCreateLinkZib(address, knowledgeBaseId);
    if (source.isTopLevel()) {
      const site = await getOrCreateWebsiteZibForHost(hostNameOf(address), source.owner);
      await source.setParent(site);
      await sortPagesOf(site);
    }
    await openInReaderFromNowOn(source);
    return source;
  });
}
