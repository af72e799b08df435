import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { sharedText } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { cardSources } from "../needs.ts";
import { sourceBeside } from "./read_beside.ts";

const { AI_DATA, SOURCE_SENTENCE } = ZibFieldKeys;

/** What a model would write: one text, or the items of a list. Null when it knew no answer. */
export type Suggestion = readonly RichText[] | null;

interface CardBack {
  zibId: string;
  front: string;
  /** Of a list. */
  others?: readonly string[];
}

/** As a model is told of it. */
const frontOf = (zib: ZibObject): string => sharedText(zib, zib.key, { excludeAudio: true }).trim();

/** As it was kept with the note. It belongs to the front for which it was written. */
export function keptSuggestion(zib: ZibObject | undefined, { front, others }: CardBack): Suggestion | undefined {
  const kept = zib?.getAIData();
  if (kept?.SUGGESTED_FOR !== front) return undefined;
  if (kept.SUGGESTED_DEFINITION_NOT_FOUND) return null;
  if (others) return kept.SUGGESTED_LINES as readonly RichText[] | undefined;
  const text = kept.SUGGESTED_DEFINITION as RichText | undefined;
  return text && [text];
}

/** Nobody pays twice for the same answer. Undo knows nothing of it. */
export async function keepSuggestion({ zibId, front, others }: CardBack, suggestion: Suggestion): Promise<void> {
  await writeAllEdits();
  await writeGuarantee("storeContent", { pauseUndoRedo: true }, async () => {
    const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
    if (!zib || frontOf(zib) !== front) return;
    const { SUGGESTED_DEFINITION, SUGGESTED_LINES, SUGGESTED_DEFINITION_NOT_FOUND, ...data } = zib.getAIData() ?? {};
    const found = others ? { SUGGESTED_LINES: suggestion } : { SUGGESTED_DEFINITION: suggestion?.[0] };
    const added = suggestion ? found : { SUGGESTED_DEFINITION_NOT_FOUND: true };
    await zib.update({ [AI_DATA]: { ...data, SUGGESTED_FOR: front, ...added } });
  });
}

/** Of a card that was made of a sentence, while its source is open: what leads there from the answer. */
export async function pinToSentence(zib: ZibObject | undefined): Promise<RichText> {
  const [sentence] = (zib?.[SOURCE_SENTENCE] ?? "").split("\n");
  const source = sentence ? sourceBeside() : undefined;
  const mark =
    source &&
    (await cardSources()
      .mark(source, sentence!)
      .catch(() => undefined));
  return mark ? [" ", { i: RichTextElementKind.ZIB, _id: mark.zib._id, pin: true }] : [];
}
