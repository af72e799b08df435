import { addSourceToDocumentOrFile, reasonAgainst } from "#client/import_export/uploads/upload_files.ts";
import { learningPlace } from "#client/learning/needs.ts";
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { pdfAt, readableSourceAt } from "#client/reader/sources/address_source.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { showAfterWait } from "#client/ui/popups/after_wait.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";

/** What can't be learnt from, before anything is done with it. */
export const reasonAgainstLearningFrom = (file: File): string | undefined =>
  importedFileKinds.of(file) ? undefined : reasonAgainst(file);

/** Answers false when the person changes their mind. A failure has a text for people. */
export async function learnFromFile(file: File, visit = pages().visit()): Promise<boolean> {
  const source = await importedFileKinds.of(file)?.makeSource(file, currentKnowledgeBaseId());
  if (source) await startLearning(source, visit);
  return source !== undefined;
}

/** Leaves nothing of a page that can't be read. */
export async function learnFromAddress(address: string): Promise<void> {
  const visit = pages().visit();
  const pdf = await pdfAt(address);
  if (pdf) await learnFromFile(pdf, visit);
  else await startLearning(await readableSourceAt(address, currentKnowledgeBaseId()), visit);
}

async function startLearning(source: ZibObject, visit: object): Promise<void> {
  // Somebody who has it already keeps it where it is.
  const isFiled = source.isTaggedAsDocument() && !source.isTopLevel();
  if (!isFiled) await addSourceToDocumentOrFile(source, { context: "global" });
  // Where AI makes study plans, beside its own.
  const isForPlan = enableAIFeatures(AiFeature.LearnPDF);
  await showAfterWait(visit, source, () => (isForPlan ? learningPlace().open(source._id) : source.zoomIntoZib()));
}
