import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { pdfPages, sourceWords } from "../needs.ts";

const { UploadedFile } = BuiltInPowerupCode;

/** What a source says by itself, beside the notes on it: all pages of a PDF, an article, a transcript. Empty for notes. */
export async function wordsByPage(source: ZibObject): Promise<string> {
  if (source.hasPowerup(UploadedFile)) return (await pdfPages().read(source, 1, Number.POSITIVE_INFINITY)).text;
  // A recording may have no words yet.
  return source.isLearningSourceFile()
    ? sourceWords()
        .read(source)
        .catch(() => "")
    : "";
}
