/*
 * Has a model turn the text of a line into a flashcard and writes that over the line.
 * makeCardOfLine collects the text, what stands above it and a source read beside it;
 * readCardOfLine parses the reply, and lineOfCard gives the result back its pictures and
 * references. The call takes time, so the line is compared with its earlier state twice, once as
 * stored and once as on screen, before anything is replaced. The sign of the card and the lines
 * below it follow only after the text has been replaced.
 */
import type { GeneratedCardItem } from "#client/ai/cards/generated_cards.ts";
import { type CardLine, linesOfCards } from "#client/ai/cards/save_cards.ts";
import { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { makeTabCompletionErrorHandlers } from "#client/ai_calls/calls/tab_completion_errors.ts";
import { parseKeyedFields } from "#client/ai_calls/replies/tagged_sections.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { isRichTextZibReferenceItem } from "#client/model/rich_text/elements.ts";
import { equals } from "#client/model/rich_text/tidying.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { withNamedElements, wordlessElementsOf } from "../ask/kept_marks.ts";
import { textsAbove } from "./complete_back.ts";
import { sourceBeside, textBeside } from "./read_beside.ts";

/**
 * Makes a card of what a line says: a question, or what belongs to a concept where somebody reads a source beside it. Whoever has written on
 * meanwhile keeps that.
 */
export async function makeCardOfLine(zib: ZibObject): Promise<void> {
  // Kept only for comparing after the reply. The model gets the shared name instead.
  const before = zib.getKeyAsString();
  const text = sharedName(zib).trim();
  if (!text) return;
  const above = await textsAbove(zib);
  const source = sourceBeside();
  const sourceText = source && (await textBeside(source, text));
  // The text decides and not the source: one that yields no text gets the prompt for a plain card.
  const promptName = sourceText ? "tab_replace_flashcard_cdf" : "tab_replace_flashcard";
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  const reply = await runAIPromptCallAsync({
    promptName,
    promptVersion: 1,
    args: { text, context: above.join(" > "), languageSpec, ...(sourceText && { source_text: sourceText }) },
    aiArea: "TabCompletion",
    bucket: AiPromptBucket.TAB_COMPLETION,
    about: source ? [zib, source] : [zib],
    errorHandlers: makeTabCompletionErrorHandlers(promptName, () => true),
  }).catch(() => undefined);
  // A failed call was turned into undefined above and ends here, with the line untouched.
  if (!reply) return;
  // Half an answer would take the place of the whole line.
  const card = reply.wasCut ? undefined : readCardOfLine(reply.output);
  if (!card) {
    toast.info(translate("AI could not make a flashcard of this line."));
    return;
  }
  // Edits still waiting are written first, so that the comparison below sees what was typed during
  // the call.
  await writeAllEdits();
  const present = zib.refind({ reactive: false });
  // A note that is gone gives undefined, which differs from the earlier text too. A line that has
  // got a back in the meantime is left alone as well.
  if (present?.getKeyAsString() !== before || present.value?.length) return;
  // If the last entry above is “Nucleus” and the card names “nucleus”, the concept is already
  // there and must not be written a second time.
  const isBelowConcept = above.at(-1)?.toLowerCase() === card.concept.toLowerCase();
  const line = lineOfCard(card, present.key ?? [], { isBelowConcept, knowledgeBaseId: present.owner });
  await writeGuarantee("makeCardOfLine", async () => {
    // Set inside the callback, because only there is the text on screen known. The steps after it
    // depend on the outcome.
    let isUnchanged = false;
    // What is on screen now. Somebody may be typing there.
    await openLines().rewrite(zib, (text) => {
      isUnchanged = equals(text.key, present.key ?? []) && !text.value?.length;
      return isUnchanged ? { key: line.key, ...(line.value && { value: line.value }) } : text;
    });
    // Otherwise the sign and the children of the card would be added to a line that kept its own
    // words.
    if (!isUnchanged) return;
    await zib.setDelimiterInfo(line.kind!.cardDelimiter!);
    // The lines of the card go behind the children that the line already has.
    const last = (await zib.childrenZibAsync()).at(-1)?._id;
    const place = { portalId: zib._id, parentId: zib._id, afterId: last };
    await createLines(getZibNotes(zib.owner), line.children, place);
  });
}

/** What the line has besides its words stays: pictures in the question, references where the card names them. */
export function lineOfCard(
  card: GeneratedCardItem,
  text: RichText,
  { isBelowConcept, knowledgeBaseId }: { isBelowConcept: boolean; knowledgeBaseId: string },
): CardLine {
  const [outer] = linesOfCards([card]);
  // For a concept with a descriptor the question is the first child. Without children the line
  // itself asks.
  const question = outer!.children[0] ?? outer!;
  const stays = wordlessElementsOf(text, knowledgeBaseId);
  // This changes the line inside outer, so it has to happen before withElements makes its copies.
  // References get a space in front so that they don't stick to the last word.
  question.key = [
    ...question.key,
    ...stays.flatMap((item): RichTextItem[] => (isRichTextZibReferenceItem(item) ? [" ", item] : [item])),
  ];
  const withElements = ({ key, value, children, ...line }: CardLine): CardLine => ({
    ...line,
    key: withNamedElements(key, text, knowledgeBaseId),
    ...(value && { value: withNamedElements(value, text, knowledgeBaseId) }),
    children: children.map(withElements),
  });
  // Below its concept only the asking line is used: for “Pump” with the descriptor “Fuel” that is
  // “Fuel” and its answer. Where outer has no children, both are the same line.
  return withElements(isBelowConcept ? question : outer!);
}

/** Nothing for a reply without a question or an answer. */
export function readCardOfLine(output: string): GeneratedCardItem | undefined {
  const { ANSWER, CONCEPT, KIND, QUESTION } = parseKeyedFields(output, ["CONCEPT", "QUESTION", "ANSWER", "KIND"]);
  // An answer is required, and beside it at least a question or a concept.
  if (!ANSWER || !(QUESTION || CONCEPT)) return undefined;
  const item = { concept: CONCEPT ?? "", sectionIndex: "1", sectionTitle: "" };
  // Tested before the definition, so a KIND that names both a concept and a descriptor counts as a
  // descriptor.
  if (CONCEPT && QUESTION && /descriptor/i.test(KIND ?? "")) {
    return { ...item, card: { type: "concept_descriptor", descriptor: QUESTION, answer: ANSWER } };
  }
  // Without a question a concept can only be defined, whatever KIND says. If KIND asks for a
  // definition, a question that came along is dropped.
  if (CONCEPT && (!QUESTION || /concept|definition/i.test(KIND ?? ""))) {
    return { ...item, card: { type: "concept_definition", definition: ANSWER } };
  }
  // QUESTION is certain to be there: a reply without one needed a concept to get past the first
  // check, and was then taken as a definition. A concept with a question but no known KIND also
  // ends here and keeps its concept in item.
  return { ...item, card: { type: "question_answer", question: QUESTION, answer: ANSWER } };
}
