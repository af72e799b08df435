import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import { titleToPublish } from "#client/model/daily/title_to_publish.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { shareClassContentPublicly } from "#client/settings/experiments/feature_switches.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { notesToPublish } from "../articles/published_notes.ts";
import { findArticleOf, PublishingLevel, publishVersion, unpublishArticle } from "../requests/article_requests.ts";
import { publishedVersions } from "./published_versions.ts";
import { withSeenImages } from "./seen_images.ts";

interface PublishOptions {
  publishingLevel: PublishingLevel;
  /** Where it belongs. Without one, what everybody can find stands under the user's own school. */
  institutionId?: string;
}

/** Makes a new version of the document for others. Answers its article, which stays the same one. */
export async function publishFolderOrDocument(
  document: ZibObject,
  { institutionId, publishingLevel }: PublishOptions,
): Promise<string> {
  void recordUsage("PublishArticle");
  await flushAllTextCaches();
  const zib = await notesToPublish(document);
  const title = await titleToPublish(document);
  const ownSchool = publishingLevel === PublishingLevel.PUBLIC ? SignInStore.get()?.user.institutionId : undefined;
  const place = { publishingLevel, institutionId: institutionId ?? ownSchool };
  const sent = await withSeenImages(zib, document.owner);
  const articleId = await publishVersion({ ...place, zibId: document._id, title, zib: sent });
  void recordUsage("SharedPlatformContent");
  await publishedVersions.setNested(document._id, signOf(zib), NOT_FOR_UNDO);
  return articleId;
}

/** Who folds a line has changed nothing for others. */
const folding: readonly string[] = [ZibFieldKeys.IS_COLLAPSED, ZibFieldKeys.PORTAL_EXPANDED_ZIB];
const signOf = (notes: readonly object[]) =>
  murmurHash3(JSON.stringify(notes, (field, value) => (folding.includes(field) ? undefined : value)));

/** Also when nobody knows: the version may be from before. */
export async function hasChangedSincePublished(document: ZibObject): Promise<boolean> {
  return publishedVersions.getNested(document._id) !== signOf(await notesToPublish(document));
}

/** False when the backend keeps it. */
export async function unpublishDocument(document: ZibObject, articleId: string): Promise<boolean> {
  const isGone = await unpublishArticle(articleId, document._id);
  if (isGone) await publishedVersions.setNested(document._id, null, NOT_FOR_UNDO);
  return isGone;
}

/** Who can find what was only shared with a class. */
export const levelForClass = (): PublishingLevel =>
  shareClassContentPublicly() ? PublishingLevel.PUBLIC : PublishingLevel.UNLISTED;

/** For a class. Who can find it stays as it is. */
export async function publishForClass(document: ZibObject, institutionId: string): Promise<string> {
  const article = await findArticleOf(document._id, Accounts.userId()!);
  const publishingLevel = article?.publishingLevel ?? levelForClass();
  return publishFolderOrDocument(document, { publishingLevel, institutionId });
}

/** Why others would see nothing in it. */
export async function reasonAgainstPublishing(document: ZibObject): Promise<string | undefined> {
  // The first line may still be being typed.
  await flushAllTextCaches();
  const hasContent = (await document.childrenZibAsync()).some((child) => !child.isTextEmpty() || child.hasChildren());
  return hasContent ? undefined : translate("This document needs some content before it can be shared.");
}
