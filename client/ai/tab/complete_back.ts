import { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { makeTabCompletionErrorHandlers } from "#client/ai_calls/calls/tab_completion_errors.ts";
import { collapseRepeatedSubstrings } from "#client/ai_calls/replies/collapse_repetition.ts";
import { withoutListSigns } from "#client/editor/clipboard/list_signs.ts";
import { whenEditsAreWritten } from "#client/editor/outline/notes/write_queue.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { sourceBeside, textBeside } from "./read_beside.ts";

/** In lower case. A model that says so has not answered. */
const TAB_COMPLETION_REFUSAL_PHRASES = [
  "i'm sorry",
  "don't understand the question",
  "provide more context",
  "i cannot answer",
  "i am a",
  "flashcard answering assistant",
  "you must attempt to answer",
  "i apologize",
  "could you please provide",
  "i'll be happy to help",
  "more information is needed",
  "insufficient information provided to answer",
  "need the question to answer",
  "provide a question",
  "need more information",
  "please provide a specific question",
  "no relevant information",
  "unable to provide a response",
  "no specific information available",
];
/** What belongs to the prompt, and not into a card. */
const TAB_COMPLETION_MARKER_WORDS = ["CONTEXT", "CONCEPT", "NONE", "ANSWER:"];
const LONGEST_REPEATED = 60;
const ALL_ITEMS = "The answer is a list. Write each of its items in a line of its own, without a sign before it.";
const ONE_ITEM =
  "The answer is a list. Write only one item of it, without a sign before it. If nothing is missing beside these, answer NONE:";

interface BackRequest {
  zibId: string;
  front: string;
  /** One item of a list is wanted, besides these. */
  others?: readonly string[];
  /** A property of the note is wanted, of which `front` is the name. */
  columnId?: string;
}

/**
 * The back of a card with this front, or all items of a list that has none yet. Null when the model knows no answer. A failure rejects, and
 * was told if somebody waits for the answer by then.
 */
export async function completeFlashcardBack(
  { front, others, zibId, columnId }: BackRequest,
  signal: AbortSignal,
  isAwaited: () => boolean,
): Promise<readonly string[] | null> {
  const collection = getZibCollection(currentKnowledgeBaseId());
  // The line may have been begun a moment ago.
  if (!(await collection.findOneAsync(zibId))) await whenEditsAreWritten();
  const zib = await collection.findOneAsync(zibId);
  const column = columnId ? await collection.findOneAsync(columnId) : undefined;
  if (!zib) return null;
  if (column) return listOf(await answerDescriptor(zib, column, signal));
  const above = await textsAbove(zib);
  const kinds = {
    [ZibType.CONCEPT]: { flashcard_type: "concept_definition", concept: front },
    [ZibType.DESCRIPTOR]: { flashcard_type: "concept_descriptor", concept: above.at(-1) ?? "", descriptor: front },
  };
  const isWholeList = others?.length === 0;
  const wanted = isWholeList
    ? ALL_ITEMS
    : `${ONE_ITEM}${others
        ?.filter(Boolean)
        .map((item) => `\n- ${item}`)
        .join("")}`;
  const question = others ? `${front}\n${wanted}` : front;
  const ofKind = others ? undefined : kinds[zib.type as keyof typeof kinds];
  const kind = ofKind ?? { flashcard_type: "question_answer", question };
  const source = sourceBeside();
  const sourceText = source && (await textBeside(source, [...above, front].join(" ")));
  const context = [above.join(" > "), sourceText && `From the source that the user reads:\n${sourceText}`];
  const { output } = await runAIPromptCallAsync({
    ...callOf("complete_flashcard_back", signal, isAwaited),
    args: { ...kind, context: context.filter(Boolean).join("\n\n"), languageSpec: languageSpecOfAnswer() },
    about: source ? [zib, source] : [zib],
  });
  return isWholeList ? readItems(output) : listOf(readCompletion(output));
}

const listOf = (text: string | null) => (text === null ? null : [text]);

/** Signs before the items come all the same. */
export function readItems(output: string): readonly string[] | null {
  const rows = output.split("\n").filter((row) => row.trim());
  const items = withoutListSigns(rows).map(readCompletion);
  return items.length > 0 && !items.includes(null) ? (items as string[]) : null;
}

/** One property of one note. */
async function answerDescriptor(row: ZibObject, column: ZibObject, signal: AbortSignal): Promise<string | null> {
  const [concept, descriptor] = [row, column].map((zib) => sharedName(zib).trim());
  if (!concept || !descriptor) return null;
  const tag = await column.parentZibAsync();
  const { output } = await runAIPromptCallAsync({
    ...callOf("answer_descriptor", signal),
    args: {
      ...{ concept, descriptor },
      context: tag && sharedName(tag).trim(),
      languageSpec: languageSpecOfAnswer(),
    },
    about: [row, column],
  });
  return readCompletion(output.split("DESCRIPTOR").at(-1)!);
}

/** Only who still waits is told of a failure. */
const callOf = (promptName: string, signal: AbortSignal, isAwaited = () => true) => ({
  promptName,
  promptVersion: 1,
  aiArea: "TabCompletion" as const,
  bucket: AiPromptBucket.TAB_COMPLETION,
  errorHandlers: makeTabCompletionErrorHandlers(promptName, () => !signal.aborted && isAwaited()),
  signal,
});

const languageSpecOfAnswer = () =>
  Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage({ includeFollowLanguageExample: false }));

/** From the document down to its parent. */
export async function textsAbove(zib: ZibObject): Promise<string[]> {
  const path = await zib.getAncestorsAsync();
  return path.filter((each) => each !== zib).map((each) => sharedName(each).trim());
}

/** In one line, as the back of a card is. Null for what is no answer. */
export function readCompletion(output: string): string | null {
  const text = collapseRepeatedSubstrings(output, LONGEST_REPEATED)
    .replace(/\s*\n\s*/g, " ")
    .trim();
  const isRefusal = TAB_COMPLETION_REFUSAL_PHRASES.some((phrase) => text.toLowerCase().includes(phrase));
  if (!text || isRefusal || TAB_COMPLETION_MARKER_WORDS.some((word) => text.includes(word))) return null;
  return text.charAt(0).toUpperCase() + text.slice(1);
}
