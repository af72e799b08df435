import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** What questions are written from. */
export interface QuizSource {
  text: string;
  /** Pages as pictures, as data. */
  imageUrls: string[];
  textOfPages?(pages: readonly number[]): string;
}

export interface QuizSourceRequest {
  source: ZibObject;
  /** Nothing for the whole source. */
  pages?: readonly number[];
  /** Where the source has no text of its own. */
  outline: string;
  withImages: boolean;
}

/** Nothing when there is no text at all. */
export async function readQuizSource({ outline }: QuizSourceRequest): Promise<QuizSource | undefined> {
  return outline.trim() ? { text: outline, imageUrls: [] } : undefined;
}
