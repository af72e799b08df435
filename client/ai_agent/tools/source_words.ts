import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { sourceWords } from "../needs.ts";

/** What a source says by itself, beside the notes on it: all pages of a PDF, an article, a transcript. Empty for notes. */
export async function wordsByPage(source: ZibObject): Promise<string> {
  // A recording may have no words yet.
  return source.isLearningSourceFile()
    ? sourceWords()
        .read(source)
        .catch(() => "")
    : "";
}
