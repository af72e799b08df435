/*
 * Takes one chosen file through the import and opens the learning place on the first note that
 * comes of it.
 */
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { fileImport } from "#client/ui/needs.ts";
import { chooseFile } from "#client/ui/pickers/choose_file.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { learningPlace } from "./needs.ts";

/** Asks for a file, and opens the way to learn it. */
export async function uploadPdfForLearning(): Promise<void> {
  const endings = importedFileKinds.all().flatMap(({ endings }) => endings);
  const file = await chooseFile(endings.join(), "file-to-learn");
  // No file, no `uploadFiles` or an empty result all leave `source` undefined: then nothing is
  // counted or opened.
  const [source] = (file && (await fileImport().uploadFiles?.([file], { context: "global" }))) ?? [];
  if (!source) return;
  void recordUsage("createPDFFromGlobalUploadSurface");
  await learningPlace().open(source._id);
}
