import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { leaveCardsToExamPlan } from "#client/cards/card/need_to_learn.ts";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { type CreatedLine, createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { findConceptsWithMatchingKey } from "#client/model/zib/zib_by_key.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type ImageElement, type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { cardSources } from "../needs.ts";
import type { CardPicture } from "./card_pictures.ts";
import type { GeneratedCard, GeneratedCardItem } from "./generated_cards.ts";

const { CORRECTNESS_CHECKED_AT_GENERATION, LEARN_PDF_RESULT, SOURCE_SENTENCE, SOURCE_SENTENCE_ZIB_ID } = ZibFieldKeys;

/** Where the cards go: behind a line, or at the end of the parent. */
export interface CardPlace {
  parent: ZibObject;
  after?: ZibObject;
  /** They stand below a line of their own, which the document lists. */
  heading?: string;
  /** Where notes are not shown in place of what the person reads. */
  show?(note: ZibObject): void;
}

export interface SaveOptions {
  /** The PDF, page or document that the cards were made of. */
  source?: ZibObject;
  /** What belongs to a concept that people have a note about goes there. A portal shows it in its place. */
  joinsOwnConcepts?: boolean;
  /** Marks the sentences in the source, and has a pin on each card lead there. */
  marksSentences?: boolean;
  /** They are asked with what is due, also where an exam has new cards learnt by its plan. */
  joinsPractice?: boolean;
  /** They take the place of lines that somebody has added: what those said is still to be learnt there. */
  isNewMatter?: boolean;
  /** Told what begins now. */
  onPhase?(phase: "mark sentences" | "create cards"): void;
}

export interface CardToSave extends GeneratedCardItem {
  /** The sentence that it was made of. */
  sentence?: string;
  picture?: CardPicture;
  /** Of the text that it was made of. The card may show them by their numbers. */
  images?: readonly ImageElement[];
  /** Somebody has looked for mistakes in it: nobody pays for that again. */
  isChecked?: boolean;
}

export interface CardLine extends CopiedLine, Pick<CardToSave, "isChecked" | "picture" | "sentence"> {
  children: CardLine[];
}

/** In one step for undo. Answers the notes in which the cards stand now, the outermost ones. */
export async function saveGeneratedCards(
  cards: readonly CardToSave[],
  { parent, after, heading }: CardPlace,
  { source, joinsOwnConcepts, marksSentences, joinsPractice, isNewMatter, onPhase }: SaveOptions = {},
): Promise<ZibObject[]> {
  if (cards.length === 0) return [];
  if (marksSentences) onPhase?.("mark sentences");
  const newMarks: ZibObject[] = [];
  const marks = source && marksSentences ? await markSentences(cards, source, newMarks) : undefined;
  const follow = source && (await cardSources().followCards(source, newMarks));
  onPhase?.("create cards");
  // Before there are new ones of the same name.
  const ownConcepts = joinsOwnConcepts ? await findOwnConcepts(cards, parent.owner) : new Map<string, ZibObject>();
  const unmarked = besideOwnDefinitions(linesOfCards(cards), ownConcepts);
  const written = marks ? withPins(unmarked, marks) : unmarked;
  const powerupCodes = [BuiltInPowerupCode.AIGeneratedFlashcardSection];
  const below: CardLine[] = heading ? [{ key: [heading], kind: { powerupCodes }, children: written }] : written;
  const last = after ?? (await parent.childrenZibAsync()).at(-1);
  const place = { portalId: parent._id, parentId: parent._id, afterId: last?._id };
  return writeGuarantee("saveGeneratedCards", async () => {
    const created = await createLines(getZibNotes(parent.owner), below, place);
    follow?.();
    await addOrigins(below, created, { source, isNewMatter });
    const lines = heading ? created.flatMap(({ children }) => children) : created;
    const saved: ZibObject[] = [];
    for (const { zib } of lines) saved.push(await joinOwnConcept(zib, ownConcepts, parent._id));
    // What has joined a concept is asked like the rest there.
    const own = lines.filter(({ zib }, i) => saved[i] === zib);
    if (!joinsPractice) await leaveCardsToExamPlan(own.flatMap(notesOf), parent);
    return heading ? created.map(({ zib }) => zib) : saved;
  });
}

const notesOf = ({ zib, children }: CreatedLine): ZibObject[] => [zib, ...children.flatMap(notesOf)];

/** One mark for each sentence, however many cards were made of it. */
async function markSentences(
  cards: readonly CardToSave[],
  source: ZibObject,
  newMarks: ZibObject[],
): Promise<Map<string, ZibObject>> {
  const marks = new Map<string, ZibObject>();
  for (const sentence of new Set(cards.flatMap(({ sentence }) => sentence ?? []))) {
    const mark = await cardSources().mark(source, sentence);
    if (mark) marks.set(sentence, mark.zib);
    if (mark?.isNew) newMarks.push(mark.zib);
  }
  return marks;
}

/** Behind the answer, or behind the only text. */
function withPins(lines: readonly CardLine[], marks: ReadonlyMap<string, ZibObject>): CardLine[] {
  return lines.map((line) => {
    const { key, value, sentence } = line;
    const children = withPins(line.children, marks);
    const mark = sentence && marks.get(sentence);
    if (!mark) return { ...line, children };
    const pin: RichText = [" ", { i: RichTextElementKind.ZIB, _id: mark._id, pin: true }];
    return { ...line, children, ...(value?.length ? { value: [...value, ...pin] } : { key: [...key, ...pin] }) };
  });
}

async function findOwnConcepts(cards: readonly CardToSave[], knowledgeBaseId: string): Promise<Map<string, ZibObject>> {
  const names = new Set(cards.map(({ concept }) => concept));
  const found = new Map<string, ZibObject>();
  for (const name of names) {
    const [own] = name ? await findConceptsWithMatchingKey(knowledgeBaseId, name) : [];
    // Its definition may be a list.
    await own?.childrenZibAsync();
    if (own) found.set(nameOf(own), own);
  }
  return found;
}

const nameOf = (zib: ZibObject) => zib.getKeyAsString().trim().toLowerCase();

/** A concept that is joined keeps its own definition, or the first that it gets: further ones go below it. */
function besideOwnDefinitions(lines: readonly CardLine[], ownConcepts: ReadonlyMap<string, ZibObject>): CardLine[] {
  const definitions = new Map<string, Set<string>>();
  return lines.map((line) => {
    const { value, sentence, picture, isChecked, ...concept } = line;
    const name = plainText(line.key);
    const own = line.kind?.cardDelimiter === "::" ? ownConcepts.get(name) : undefined;
    if (!own || !value?.length) return line;
    const present = own.getValueOrChildrenCardItemsAsText()?.trim().toLowerCase();
    const known = definitions.get(name) ?? new Set(present ? [present] : []);
    definitions.set(name, known);
    const text = plainText(value);
    // A picture is one, too.
    const hasNone = RichTextStore.empty(own.value) && !own.anyChildHasPowerup(BuiltInPowerupCode.MultiLineCard);
    const [isFirst, isKnown] = [known.size === 0 && hasNone, known.has(text)];
    known.add(text);
    if (isFirst || (text === present && own.value?.length)) return line;
    const further = isKnown ? [] : [definitionLine({ value, sentence, picture, isChecked })];
    return { ...concept, children: [...further, ...line.children] };
  });
}

const plainText = (text: RichText): string => RichTextStore.toString(text, {}).trim().toLowerCase();
const isSameText = (one: RichText, other: RichText): boolean => plainText(one) === plainText(other);

const definitionLine = (definition: Partial<CardLine>): CardLine => ({
  key: [translate("Definition")],
  kind: { cardDelimiter: ";;" },
  children: [],
  ...definition,
});

/** Answers what stands in its place now. */
async function joinOwnConcept(
  line: ZibObject,
  ownConcepts: ReadonlyMap<string, ZibObject>,
  portalId: string,
): Promise<ZibObject> {
  const own = line.type === ZibType.CONCEPT ? ownConcepts.get(nameOf(line)) : undefined;
  return (await own?.mergeAndSetAlias(line, { askAboutValues: false, portalId })) ?? line;
}

/** So that a card leads back to where it comes from, and is no new matter to learn there. */
async function addOrigins(
  lines: readonly CardLine[],
  created: readonly CreatedLine[],
  { source, isNewMatter = false }: Pick<SaveOptions, "isNewMatter" | "source"> = {},
): Promise<void> {
  for (const [i, { sentence, picture, isChecked, children }] of lines.entries()) {
    const { zib, children: below } = created[i]!;
    await zib.update({
      // On each: those of a concept may come to stand below an older line.
      ...(!isNewMatter && { [LEARN_PDF_RESULT]: true }),
      ...(sentence && { [SOURCE_SENTENCE]: sentence, ...(source && { [SOURCE_SENTENCE_ZIB_ID]: source._id }) }),
      ...(isChecked && { [CORRECTNESS_CHECKED_AT_GENERATION]: true }),
    });
    if (picture) await zib.addRightSideImage(picture);
    await addOrigins(children, below, { source, isNewMatter });
  }
}

/** What belongs to one concept stands below it, where the concept has a line of its own. */
export function linesOfCards(cards: readonly CardToSave[]): CardLine[] {
  const lines: CardLine[] = [];
  const concepts = new Map<string, CardLine>();
  const conceptLine = (concept: string, textOf: TextReader) => {
    const known = concepts.get(concept);
    if (known) return known;
    const line: CardLine = { key: textOf(concept), kind: { cardDelimiter: "::" }, children: [] };
    concepts.set(concept, line);
    lines.push(line);
    return line;
  };
  for (const { concept, card, images, picture, sentence, isChecked } of cards) {
    const textOf: TextReader = (text = "", newClozeId) => richTextOfReply(text, { numberedImages: images, newClozeId });
    const origin = { sentence, picture, ...(isChecked && { isChecked }) };
    if (card.type === "concept_definition") {
      const line = conceptLine(concept, textOf);
      const definition = { value: textOf(card.definition), ...origin };
      if (!line.value) Object.assign(line, definition);
      else if (!isSameText(line.value, definition.value)) line.children.push(definitionLine(definition));
    } else if (card.type === "concept_descriptor") {
      const text = { key: textOf(card.descriptor), value: textOf(card.answer) };
      conceptLine(concept, textOf).children.push({ ...text, kind: { cardDelimiter: ";;" }, ...origin, children: [] });
    } else lines.push({ ...lineOfCard(card, textOf), ...origin });
  }
  return lines;
}

type TextReader = (text?: string, newClozeId?: () => string) => RichText;

function lineOfCard(card: GeneratedCard, textOf: TextReader): CardLine {
  const { type, question, answer, answers = [], sentenceWithOcclusion } = card;
  if (type === "cloze") return { key: textOf(sentenceWithOcclusion, generateId), children: [] };
  if (type === "multiple_choice") return quizLine(card, textOf);
  const line: CardLine = { key: textOf(question), kind: { cardDelimiter: ">>" }, children: [] };
  if (type === "question_answer") return { ...line, value: textOf(answer) };
  const items = answers.map((text): CardLine => ({ key: textOf(text), kind: { isCardItem: true }, children: [] }));
  return { ...line, children: items };
}

/** The right answers stand first. Practice mixes them. */
function quizLine(card: GeneratedCard, textOf: TextReader): CardLine {
  const { question, answers = [], distractors = [], explanation } = card;
  const choice = (text: string, isRightChoice: boolean): CardLine => ({
    key: textOf(text),
    kind: { isCardItem: true, isChoice: true, ...(isRightChoice && { isRightChoice }) },
    children: [],
  });
  const children = [...answers.map((text) => choice(text, true)), ...distractors.map((text) => choice(text, false))];
  if (explanation) {
    const powerupCodes = [BuiltInPowerupCode.QuizExplanation];
    children.push({ key: textOf(explanation), kind: { powerupCodes }, children: [] });
  }
  return { key: textOf(question), kind: { cardDelimiter: ">>", hasChoices: true }, children };
}

interface ConceptCard {
  concept: string;
  descriptor: string;
  answer: string;
  /** The note that people have of the concept. */
  ownConcept?: ZibObject;
  /** That the words are from. Beside it the concept gets a line, while it has none. */
  note?: ZibObject;
}

/** For a card on some words of a note: behind their line, or with the notes on the document or source that has them. */
export async function placeOfCardOn(note: ZibObject): Promise<CardPlace> {
  if (note.isTaggedAsDocument() || note.isLearningSourceFile()) return { parent: await cardSources().notesOn(note) };
  const parent = await note.parentZibAsync();
  if (!parent) throw new Error("A card needs a place");
  return { parent, after: note };
}

/** Something that belongs to a concept, below it. */
export async function saveCardOfConcept({ ownConcept, note, ...card }: ConceptCard): Promise<void> {
  const [line] = linesOfCards([
    { concept: card.concept, card: { type: "concept_descriptor", ...card }, sectionIndex: "1", sectionTitle: "" },
  ]);
  const { parent, after } = ownConcept ? { parent: ownConcept } : await placeOfCardOn(note!);
  const last = after ?? (await parent.childrenZibAsync()).at(-1);
  const place = { portalId: parent._id, parentId: parent._id, afterId: last?._id };
  const lines = ownConcept ? line!.children : [line!];
  await writeGuarantee("saveCardOfConcept", async () =>
    addOrigins(lines, await createLines(getZibNotes(parent.owner), lines, place)),
  );
}
