import { isFileWithinReach, nameOfStoredFile, readStoredFile, saveFile } from "#client/model/files/stored_files.ts";
import { filesElsewhere } from "#client/model/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { isUserKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { sortPagesOf } from "../sources/websites.ts";
import { ArticleError } from "./article_errors.ts";
import { type Article, fetchArticle } from "./fetch_article.ts";

const { Link } = BuiltInPowerupCode;
const { FileURL, ShouldOpenInTextReader, Title, URL: URL_SLOT } = PowerupSlotCodes.Link;

export const addressOfWebSource = (source: ZibObject): string | undefined =>
  source.getPowerupProperty(Link, URL_SLOT) || undefined;

/** From then on the link is shown as an article. */
export async function openInReaderFromNowOn(source: ZibObject): Promise<void> {
  if (!source.getPowerupPropertyBoolean(Link, ShouldOpenInTextReader)) {
    await source.setPowerupProperty(Link, ShouldOpenInTextReader, ["true"]);
  }
}

/**
 * The stored article, which is fetched once. As long as it is there, it is never fetched anew by itself: highlights know their
 * places by what stands around them, and another copy would move that.
 */
export function loadArticle(source: ZibObject): Promise<string> {
  return withLock(`article:${source._id}`, async () => {
    const url = source.getPowerupProperty(Link, FileURL);
    if (!url || nameOfStoredFile(url) === undefined) return refreshArticle(source);
    if (await bringArticle(url, source.owner)) return (await readStoredFile(url, source.owner)).text();
    // A copy fetched now would take its place on all devices. Whether it has to, only the user can tell.
    if (SignInStore.get() && isUserKnowledgeBase(source.owner)) throw new ArticleError("Elsewhere");
    return refreshArticle(source);
  });
}

/** It may be on another device of the user, or on its way from there. In other knowledge bases it is missing, as in a backup without files. */
const bringArticle = async (url: string, owner: string): Promise<boolean> =>
  (await isFileWithinReach(url, owner)) || filesElsewhere().fetch(url, owner, { mayBeOnItsWay: true });

/** The page as it is now. Nobody is asked: there is no other text, or none in reach. */
export async function refreshArticle(source: ZibObject): Promise<string> {
  const address = addressOfWebSource(source);
  if (!address) throw new ArticleError("NotUrl");
  const article = await fetchArticle(address, source.owner, [source]);
  await keepArticle(source, article);
  return article.html;
}

/** Whether it was fetched before, here or on another device. */
export const hasArticle = (source: ZibObject): boolean =>
  nameOfStoredFile(source.getPowerupProperty(Link, FileURL) ?? "") !== undefined;

export async function keepArticle(source: ZibObject, { title, html }: Article): Promise<void> {
  const url = await saveFile(new Blob([html], { type: "text/html" }), "html", source.owner);
  await writeGuarantee("saveArticle", { pauseUndoRedo: true }, async () => {
    await source.setPowerupProperty(Link, FileURL, [url], { storeInHistory: false });
    await source.setPowerupProperty(Link, Title, [title]);
    // Who pasted the address has given it no name yet.
    if (source.getKeyAsString().trim() !== addressOfWebSource(source)) return;
    await source.update({ key: [title] });
    const site = await source.parentZibAsync();
    if (site) await sortPagesOf(site);
  });
}
