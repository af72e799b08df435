import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { learningPlace } from "./needs.ts";

const KEY = "learnPdfToReopenAfterQuizImagesSignUp";

/** Signing up begins the window anew: whoever did so for a quiz comes back to its source. */
export const rememberLearnPdfToReopen = (sourceId: string): void => localStorageIfAny()?.setItem(KEY, sourceId);

/** Once. */
export async function reopenRememberedLearnPdf(): Promise<void> {
  const sourceId = localStorageIfAny()?.getItem(KEY);
  if (!sourceId) return;
  localStorageIfAny()?.removeItem(KEY);
  const source = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(sourceId);
  if (source) await learningPlace().open(sourceId);
}
