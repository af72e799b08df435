import { pages } from "#client/model/decks/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { learningPlace } from "./needs.ts";

const KEY = "learnPdfToReopenAfterQuizImagesSignUp";

/**
 * Whether nobody is signed in, so that AI would refuse. They can sign up or in at once. That begins the window anew, and leads back to the
 * source.
 */
export function sendsToSignUp(source: ZibObject | undefined, from: "Quiz" | "StudyPlan" | "Summary"): boolean {
  if (!isSignedOut()) return false;
  if (source) localStorageIfAny()?.setItem(KEY, source._id);
  pages().open("SignUp", {}, { source: from });
  return true;
}

/** Once. Who has not signed up after all is not led there when they do so later for something else. */
export async function reopenRememberedLearnPdf(): Promise<void> {
  const sourceId = localStorageIfAny()?.getItem(KEY);
  if (!sourceId) return;
  localStorageIfAny()?.removeItem(KEY);
  if (isSignedOut()) return;
  const source = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(sourceId);
  if (source) await learningPlace().open(sourceId);
}
