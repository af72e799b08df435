/*
 * Turns pasted question-and-answer lines into flashcards once somebody accepts the offer in a
 * toast. The press looks the lines up again below their parent, writes them out as text with their
 * images and has a model convert that. Notes may change while the model works, so the text is made
 * a second time and compared before anything is written. Then the cards are saved after the last
 * pasted line, and the lines whose pictures and words they cover are removed; the others stay.
 */
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { type ImageElement, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { wordlessElementsOf } from "../ask/kept_marks.ts";
import { countSourceSentences, parseGeneratedFlashcards } from "./generated_cards.ts";
import { outlineTextOf } from "./outline_text.ts";
import { type CardLine, type CardToSave, linesOfCards, saveGeneratedCards } from "./save_cards.ts";
import { sendImages } from "./section_images.ts";

/**
 * The offer, the progress toast and the final dismissal share this id.
 */
const OFFER = "cards-of-paste";
const OFFERED_FOR_MS = 15_000;

/** Questions with their answers were pasted as plain lines. */
export function offerCardsOfPaste(lines: readonly CopiedLine[], parentId: string): void {
  if (!Tracker.nonreactive(isMagicCopyPasteEnabled)) return;
  // The button keeps the copied lines and the parent's id but no notes, so makeCardsOfPaste has to
  // find the notes when it is pressed.
  toast.info(translate("These look like questions and answers."), {
    id: OFFER,
    autoClose: OFFERED_FOR_MS,
    action: { label: translate("Make flashcards"), run: () => void makeCardsOfPaste(lines, parentId) },
  });
}

/** Cards take the place of the lines that they were made of, in one step for undo. Nothing happens to lines that somebody has changed. */
async function makeCardsOfPaste(lines: readonly CopiedLine[], parentId: string): Promise<void> {
  await writeAllEdits();
  const pasted = await findPasted(lines, parentId);
  // outlineTextOf fills this array while it writes a placeholder into the text for each image, so
  // the two belong together.
  const images: ImageElement[] = [];
  const text = await outlineTextOf(pasted, images);
  const [first, ...others] = pasted;
  // `first` is undefined when no run of notes matched. The text is empty when the notes found are
  // private or have neither words nor images.
  if (!first || !text) {
    toast.warning(translate("The pasted lines have changed meanwhile."));
    return;
  }
  // Stays open until the `finally` below dismisses it, whether the call succeeds or throws.
  toast.info(translate("Making flashcards…"), { id: OFFER, autoClose: false });
  try {
    const cards = await convert(text, images, [first, ...others]);
    // findPasted compares keys alone; the text also shows changed values and changes further down.
    // A new empty array lets the placeholders start as they did in the first pass.
    const isUnchanged = (await outlineTextOf(await findPasted(lines, parentId), [])) === text;
    if (cards.length > 0 && isUnchanged) await replace(pasted, cards);
    else toast.warning(translate("No flashcards could be made of these lines. They are as they were."));
  } catch (error) {
    // The person was told by the call.
    console.warn("Pasted lines did not become cards", error);
  } finally {
    toast.dismiss(OFFER);
  }
}

/** They stand one after the other. */
async function findPasted(lines: readonly CopiedLine[], parentId: string): Promise<ZibObject[]> {
  const children =
    (await (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(parentId))?.childrenZibAsync()) ?? [];
  const isPasted = (zib: ZibObject | undefined, { key }: CopiedLine) => RichTextStore.equals(zib?.key ?? [], key);
  // With children A, B, C, D and lines B, C, index 0 fails on A, index 1 fits, and slice(1, 3)
  // gives B and C. Of two equal runs the first is taken.
  const first = children.findIndex((_, i) => lines.every((line, n) => isPasted(children[i + n], line)));
  return first === -1 ? [] : children.slice(first, first + lines.length);
}

/** Nothing of a reply that ends early: the rest would be lost. */
async function convert(
  written: string,
  writtenImages: readonly ImageElement[],
  about: AboutNotes,
): Promise<CardToSave[]> {
  const { section, imageUrls } = await sendImages(
    { title: "", text: written, images: writtenImages },
    about,
    new AbortController().signal,
  );
  const { text, images } = section;
  // Two lines that start with a choice letter make it a quiz: "a) Paris" and "(b) Rome" count 2. A
  // single "A. Smith" counts 1 and is still converted as plain flashcards.
  const isQuiz = (text.match(/^\s*\(?[a-e][.)]\s/gim)?.length ?? 0) > 1;
  // Sets the upper limit for cards below: 0 sentences still allow 1 card, 40 allow 40, and 1500
  // are held at 1000.
  const sentences = countSourceSentences(text);
  const { output, wasCut } = await runAIPromptCallAsync({
    promptName: isQuiz ? "convert_existing_mcq_to_kessaro_cards" : "convert_existing_flashcards_to_kessaro_cards",
    promptVersion: isQuiz ? 3 : 1,
    args: {
      input: text,
      ...(imageUrls.length > 0 && { imageUrls }),
      enableConcept: false,
      enableDescriptor: false,
      enableCloze: false,
      enableQuestionAnswer: true,
      enableMultilineCard: true,
      levelOfDetail: "exhaustive",
      minCardTarget: 1,
      maxCardTarget: Math.min(Math.max(1, sentences), 1000),
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
      includeCitations: false,
      customInstructions: "",
    },
    aiArea: "BulkGenerateCards",
    about,
  });
  // An empty list brings up the warning in makeCardsOfPaste and leaves the lines alone. Each card
  // gets the whole image list, not just the images it mentions.
  return wasCut ? [] : parseGeneratedFlashcards(output).map((card) => ({ ...card, images }));
}

async function replace(pasted: readonly ZibObject[], cards: readonly CardToSave[]): Promise<void> {
  const parent = await pasted[0]!.parentZibAsync();
  if (!parent) return;
  const written = linesOfCards(cards);
  const done = await linesWithin(pasted, {
    pictures: new Set(written.flatMap(picturesOf)),
    words: written.map((card) => new Set(wordsIn(textOf(card)))),
  });
  // Saving comes first: the last pasted line is the anchor for the new cards, and if saving
  // throws, no line has been removed yet.
  await writeGuarantee("makeCardsOfPaste", async () => {
    await saveGeneratedCards(cards, { parent, after: pasted.at(-1) }, { isNewMatter: true });
    for (const zib of done) {
      await zib.remove(RemoveReason.EDITOR_REMOVE_TEXT, { skipLargeDeletionConfirmation: true });
    }
  });
}

interface Written {
  pictures: ReadonlySet<string>;
  /** Of each card by itself: all together have the words of any sentence. */
  words: readonly ReadonlySet<string>[];
}

/** Those that can go, each with all below it. What says more than a card stays, and so do the lines that it stands in. */
async function linesWithin(zibs: readonly ZibObject[], written: Written): Promise<ZibObject[]> {
  const done: ZibObject[] = [];
  for (const zib of zibs) {
    const children = await zib.childrenZibAsync();
    const below = await linesWithin(children, written);
    // `below` has a child itself only if all of that child can go. If a question has the children
    // A, covered, and B, not covered, `below` is [A], so the question stays and only A is passed
    // up. A parent that can go replaces its children in the list, so no note is listed along with
    // one above it.
    const isDone = children.every((child) => below.includes(child)) && isWithin(zib, written);
    done.push(...(isDone ? [zib] : below));
  }
  return done;
}

function isWithin(zib: ZibObject, { pictures, words }: Written): boolean {
  const media = wordlessElementsOf(zib.getText(), zib.owner).filter((item) => !isDelimiter(item));
  // A wordless element that is no image, or an image that no card took over, keeps the line.
  if (!media.every((item) => RichTextStore.isRichTextImageItem(item) && pictures.has(item.url))) return false;
  // Of a link or a reference, a card has the words alone.
  const isLink = (item: RichTextItem) =>
    RichTextStore.isRichTextZibReferenceItem(item) ||
    (typeof item === "object" && RichTextMark.INLINE_LINK_URL in item);
  if (zib.getText().some(isLink)) return false;
  const own = wordsIn(withoutLabel(RichTextStore.toStringWithoutMedia(zib.getText(), { knowledgeBaseId: zib.owner })));
  // More than half of the words must be in one and the same card: of 4 words 3 suffice, 2 do not.
  // A line without words of its own passes.
  return own.length === 0 || words.some((card) => own.filter((word) => card.has(word)).length > own.length / 2);
}

/** No card has the "A:" of "A: Paris". The letter of a choice alone says nothing beside the card, either. */
function withoutLabel(text: string): string {
  const names = ["question", "answer", translate("Question"), translate("Answer")].map((name) => name.toLowerCase());
  // "Question 12: Why?" gives the label "Question 12: " and the name "Question". Without a match
  // both are empty, and the text comes back unchanged.
  const [label, name = ""] = /^\s*([^\s\d:]+) ?\d{0,3}\s*:\s*/.exec(text) ?? [""];
  const isLabel = /^\p{L}$/u.test(name) || names.includes(name.toLowerCase());
  const words = isLabel ? text.slice(label.length) : text;
  // "Answer: B" leaves "B" after the label and becomes empty, so isWithin finds no words to look
  // for. A bare "B" without a label is kept.
  return isLabel && /^\(?[a-z]?[.)]?\s*$/i.test(words) ? "" : words;
}

const isDelimiter = (item: RichTextItem): boolean =>
  typeof item === "object" && item.i === RichTextElementKind.CARD_DELIMITER;

/**
 * Finds words also in scripts that put no spaces between them, which splitting at blanks would
 * not.
 */
const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

/** The letter of a choice and the number of a question are none. */
const wordsIn = (text: string): string[] =>
  Array.from(segmenter.segment(text.toLowerCase().replace(/^\s*\(?(?:[a-z]|\d{1,3})[.)]\s+/, "")))
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment);

/**
 * Takes in the lines below, so the answers of a multiline card count among its words. The spaces
 * keep neighbouring words from running together.
 */
const textOf = ({ key, value = [], children }: CardLine): string =>
  [RichTextStore.toString(key), RichTextStore.toString(value), ...children.map(textOf)].join(" ");

const picturesOf = ({ key, value = [], children }: CardLine): string[] => [
  ...[...key, ...value].filter(RichTextStore.isRichTextImageItem).map(({ url }) => url),
  ...children.flatMap(picturesOf),
];
