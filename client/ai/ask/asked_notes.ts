import { outlineTextOf } from "#client/ai/cards/outline_text.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { stripCodeFences } from "#client/ai_calls/replies/partial_json.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import { richTextOfLine } from "#client/editor/line/line_text.ts";
import type { LineText, SelectedText } from "#client/editor/line/needs.ts";
import type { Place } from "#client/editor/outline/notes/notes_port.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import type { ComparedPart } from "#client/editor/outline/view/proposed_edits.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { isListedBelow } from "#client/model/properties/property_places.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { asksForOthers, clozesIn } from "./kept_clozes.ts";
import { changedLine, changesOfLine, wordlessElementsOf, wordsFor } from "./kept_marks.ts";
import { cardIn, mergeGeneratedOutline, type ReplyLine, readReplyLines, toNewLine } from "./reply_lines.ts";
import { likeness, typosBetween } from "./word_changes.ts";

interface AskedNote {
  zib: ZibObject;
  /** As the model was given it. */
  text: string;
  /** With what is private in it, too. */
  whole: string;
  depth: number;
  /** The words in a table, for reading. Its rows and columns are notes, too, and a reply that arranges lines anew would take it apart. */
  table?: string;
}

interface ReplyTarget {
  parent: ZibObject;
  /** The place of the first line in it. */
  first: number;
  /** The same for a new line, as an outline has it. */
  place: Place;
  /** The line in the place of which the first one comes. */
  instead?: ZibObject;
  /** The numbers that lines have taken. */
  used: Set<number>;
  readsCards: boolean;
}

const INDENT = "  ";

/** Lines about which a model is asked, with all below them. Each has a number, by which the reply names it. */
export class AskedNotes {
  /** The first line that a reply has brought. */
  added?: string;
  private readonly byNumber = new Map<number, AskedNote>();

  private constructor(
    readonly outermost: readonly [ZibObject, ...ZibObject[]],
    /** Nothing for lines that stand at different places, such as those of a search. */
    private readonly parent: ZibObject | undefined,
    /** Of the outermost lines, by note. A portal shows only what it is given, and they live elsewhere. */
    private readonly shownAt: ReadonlyMap<string, Place>,
    /** The words of a single line that it is about. */
    private readonly selection?: { words: string; start: number },
  ) {}

  /** What is private below them stays out, and stays as it is. */
  static async read(
    notes: readonly ZibObject[],
    selected?: SelectedText,
    shownAt: ReadonlyMap<string, Place> = new Map(),
  ): Promise<AskedNotes | undefined> {
    const ids = new Set(notes.map(({ _id }) => _id));
    const [first, ...others] = notes.filter(({ parent }) => !parent || !ids.has(parent));
    if (!first) return undefined;
    const selection =
      notes.length === 1 && selected ? placeIn(textOfNote(notes[0]!), selected, notes[0]!.owner) : undefined;
    const parent = await parentInOrder([first, ...others]);
    const asked = new AskedNotes([first, ...others], parent, shownAt, selection);
    await asked.add([first, ...others]);
    return asked;
  }

  get selectedWords(): string | undefined {
    return this.selection?.words;
  }

  get zibs(): ZibObject[] {
    return [...this.byNumber.values()].map(({ zib }) => zib);
  }

  get about(): AboutNotes {
    const [first = this.outermost[0], ...others] = this.zibs;
    return [first, ...others];
  }

  /** Then a model that is asked for more of them answers with cards. Elsewhere their signs are text. */
  get hasCards(): boolean {
    return this.zibs.some(({ value }) => value?.length);
  }

  /** For a question, with what stands beside the lines, too: nothing of it can change. */
  async readText(): Promise<string> {
    return this.selectedWords ?? outlineTextOf(this.outermost);
  }

  get input(): string {
    return [...this.byNumber]
      .map(([number, note]) => `${INDENT.repeat(note.depth)}- ${this.marked(textToSend(note))} [${number}]`)
      .join("\n");
  }

  /** A reply about some words may be only what is to stand in their place. */
  wholeReply(output: string): string {
    const [, changed, around] = /^\s*(?:<selection>([\s\S]*)<\/selection>)?([\s\S]*)$/.exec(output)!;
    if (!this.selection || changed === undefined || around!.replace(/\[\d+\]/, "").trim()) return withoutTags(output);
    return `- ${this.withSelectionAs(changed, this.selection)} [1]`;
  }

  textOf(number: number | undefined): string | undefined {
    return number === undefined ? undefined : this.byNumber.get(number)?.text;
  }

  /** For each line that a model was given: its number, and how far below the outermost it stands. */
  get places(): { number: number; depth: number; text: string; zibId: string }[] {
    return [...this.byNumber].map(([number, { zib, depth, text }]) => ({ number, depth, text, zibId: zib._id }));
  }

  /** What would change in a line, or a new line whole. Without a text, the line would go. */
  compared(number: number | undefined, text?: string): ComparedPart[][] {
    const known = number === undefined ? undefined : this.byNumber.get(number);
    if (!known) {
      const { key, value } = toNewLine({ text: text ?? "", children: [] }, this.hasCards);
      return [[{ text: richTextOfLine({ key, value }), change: "added" }]];
    }
    const { zib } = known;
    const key = zib.key ?? [];
    const value = zib.value?.length ? zib.value : undefined;
    const present = { text: richTextOfLine({ key, value }), change: "removed" } as const;
    if (text === undefined) return [[present]];
    const change = changesBy(text, { key, value }, known, this.hasCards);
    const back = change.value ?? (value && [{ text: value }]);
    const sign: ComparedPart = {
      text: [{ i: RichTextElementKind.CARD_DELIMITER }],
      ...(!value && { change: "added" }),
    };
    // Nobody sees a space that goes.
    const isSeen = (part: ComparedPart) =>
      part.change !== "removed" || !RichTextStore.empty(RichTextStore.trim(part.text));
    const parts = [...change.key, ...(back ? [sign, ...back] : [])].filter(isSeen);
    const future = parts.filter(({ change }) => change !== "removed");
    const lengthOf = (some: readonly ComparedPart[]) =>
      RichTextStore.toStringWithoutMedia(
        some.flatMap((part) => part.text),
        { knowledgeBaseId: zib.owner },
      ).length;
    // Old and new words by turns could not be read.
    const isMostlyNew = lengthOf(future.filter(({ change }) => change)) > lengthOf(future) / 2;
    return isMostlyNew ? [[present], [{ text: future.flatMap((part) => part.text), change: "added" }]] : [parts];
  }

  /** How many cards would go: their lines are not in the reply, or the words of their clozes not in what takes the place of theirs. */
  countLostCards(reply: readonly ReplyLine[]): number {
    const numbersIn = (lines: readonly ReplyLine[]): (number | undefined)[] =>
      lines.flatMap(({ number, children }) => [number, ...numbersIn(children)]);
    const kept = new Set(numbersIn(reply));
    // What the model has never seen stays, such as a picture.
    const isKept = ([number, { text }]: [number, AskedNote]) => kept.has(number) || text === "";
    const removed = [...this.byNumber].flatMap((each) => (isKept(each) ? [] : cardTypesInZib(each[1].zib)));
    return removed.length + this.countLostClozes(reply);
  }

  private countLostClozes(reply: readonly ReplyLine[]): number {
    const lostIn = ({ number, text, children }: ReplyLine): number => {
      const below = this.countLostClozes(children);
      const known = this.byNumber.get(number ?? 0);
      if (!known || text === known.text) return below;
      const { key, value } = known.zib;
      const line = { key: key ?? [], ...(value && { value }) };
      const after = changedLine(line, changesBy(text, line, known, this.hasCards));
      const left = clozesIn([...after.key, ...(after.value ?? [])]);
      return below + [...clozesIn([...line.key, ...(value ?? [])])].filter((id) => !left.has(id)).length;
    };
    return reply.reduce((sum, line) => sum + lostIn(line), 0);
  }

  /** With the numbers that a model has forgotten of lines that it was given: new ones would have no history of their cards. */
  numbered(reply: readonly ReplyLine[]): readonly ReplyLine[] {
    const all = (lines: readonly ReplyLine[]): ReplyLine[] => lines.flatMap((line) => [line, ...all(line.children)]);
    const lines = all(reply);
    // Of a line that ends with the number of a source, that one is read in place of its own.
    const bare = (text: string) => text.replace(/[\s.,;:!?]/g, "");
    const ending = [...this.byNumber].filter(([, { text }]) => /\[\d+\][.,;:!?]?$/.test(text));
    for (const line of ending.length > 0 ? lines : []) {
      const sent = bare(`${line.text}[${line.number}]`);
      const [number, note] = ending.find(([, { text }]) => bare(text) === sent) ?? [];
      if (note && lines.every((each) => each.number !== number)) Object.assign(line, { number, text: note.text });
    }
    const used = new Set(lines.map(({ number }) => number));
    const free = [...this.byNumber].filter(([number]) => !used.has(number));
    // A new heading may repeat the words of a line below it.
    for (const line of lines.toSorted((a, b) => (a.headingLevel ?? 0) - (b.headingLevel ?? 0))) {
      if (line.number !== undefined) continue;
      const same = free.findIndex(([, note]) => textToSend(note) === line.text);
      if (same !== -1) line.number = free.splice(same, 1)[0]![0];
    }
    takeNumbersOfCorrected(lines, new Map(free));
    return reply;
  }

  /** Whether nobody has written into the lines since. */
  isUnchanged(): boolean {
    return [...this.byNumber.values()].every(({ zib, whole }) => {
      const present = zib.refind({ reactive: false });
      return present !== undefined && wholeTextOf(present) === whole;
    });
  }

  /**
   * Of lines that stand at different places each stays where it is: none moves, none goes, and what is new comes behind them. Of other
   * replies, only tables do.
   */
  inPlace(reply: readonly ReplyLine[]): readonly ReplyLine[] {
    const besideTables = this.besideTables(reply);
    if (this.parent) return besideTables;
    const texts = new Map<number, string>();
    const newOf = (lines: readonly ReplyLine[]): ReplyLine[] =>
      lines.flatMap((line) => {
        const isKnown = line.number !== undefined && this.byNumber.has(line.number) && !texts.has(line.number);
        if (isKnown) texts.set(line.number!, line.text);
        const below = newOf(line.children);
        return isKnown ? below : [{ ...line, number: undefined, children: below }];
      });
    const added = newOf(besideTables);
    const kept: ReplyLine[] = [];
    const open: ReplyLine[][] = [kept];
    for (const [number, { depth, text }] of this.byNumber) {
      const children: ReplyLine[] = [];
      open[depth]!.push({ number, text: texts.get(number) ?? text, children });
      open[depth + 1] = children;
    }
    return [...kept, ...added];
  }

  /** A reply can change the name of a table. What it puts below it comes behind it. */
  private besideTables(reply: readonly ReplyLine[]): ReplyLine[] {
    return reply.flatMap((line) => {
      const children = this.besideTables(line.children);
      const { table, text: nameBefore } = this.byNumber.get(line.number ?? 0) ?? {};
      if (table === undefined) {
        const text = nameBefore === "" ? line.text.replace(IMAGE, "").trim() : line.text;
        return [{ ...line, text, children }];
      }
      const end = line.text === nameBefore ? -1 : line.text.lastIndexOf(TABLE);
      const text = end < 0 ? line.text : line.text.slice(0, end).trim();
      // Without a name there is nothing to change: it is an answer.
      if (!nameBefore && text && end < 0) return [{ text, children: [] }, ...children];
      return [{ ...line, text, children: [] }, ...children];
    });
  }

  /** Makes the lines what the reply says, in one step for undo. Lines that stay keep their cards; what the reply leaves out goes. */
  async replaceWith(reply: readonly ReplyLine[]): Promise<void> {
    const { parent } = this;
    if (!parent) return this.changeInPlace(reply);
    await writeGuarantee("askAi.replace", async () => {
      const used = new Set<number>();
      const first = this.outermost[0].positionAmongSiblings() ?? 0;
      const place = this.shownAt.get(this.outermost[0]._id) ?? {
        ...{ portalId: parent._id, parentId: parent._id },
        afterId: (await parent.childrenZibAsync())[first - 1]?._id,
      };
      const instead = this.outermost[0];
      await this.place(reply, { parent, first, place, instead, used, readsCards: this.hasCards });
      for (const [number, { zib, text }] of [...this.byNumber].toReversed()) {
        // What the model has never seen stays, such as a picture, and so does the line above it.
        if (used.has(number) || text === "" || (await zib.childrenZibAsync()).length > 0) continue;
        await zib.remove(RemoveReason.EDITOR_REMOVE_TEXT, { skipLargeDeletionConfirmation: true });
      }
    });
  }

  private async changeInPlace(reply: readonly ReplyLine[]): Promise<void> {
    const readsCards = this.hasCards;
    const change = async (lines: readonly ReplyLine[]) => {
      for (const { number, text, children } of lines) {
        const known = this.byNumber.get(number ?? 0);
        if (known && text !== known.text) await rewrite(known, text, readsCards);
        await change(children);
      }
    };
    const isNew = ({ number }: ReplyLine) => number === undefined;
    await writeGuarantee("askAi.replace", async () => {
      await change(reply.filter((line) => !isNew(line)));
      await this.insertBelow(reply.filter(isNew));
    });
  }

  /** A document at the top has them in itself. */
  async insertBelow(reply: readonly ReplyLine[]): Promise<void> {
    if (reply.length === 0) return;
    const last = this.outermost.at(-1)!;
    const parent = await last.parentZibAsync();
    const { _id, owner } = parent ?? last;
    const shown = parent && this.shownAt.get(last._id);
    const place = { ...(shown ?? { portalId: _id, parentId: _id }), afterId: parent && last._id };
    const lines = withWords(reply).map((line) => toNewLine(line, this.hasCards));
    const [first] = await writeGuarantee("askAi.insert", () => createLines(getZibNotes(owner), lines, place));
    this.added = first?.zib._id;
  }

  private marked(text: string): string {
    const { selection } = this;
    return selection ? this.withSelectionAs(`<selection>${selection.words}</selection>`, selection) : text;
  }

  private withSelectionAs(text: string, { start, words }: { words: string; start: number }): string {
    const line = this.textOf(1)!;
    return line.slice(0, start) + text + line.slice(start + words.length);
  }

  private async add(notes: readonly ZibObject[], depth = 0): Promise<void> {
    for (const zib of notes) {
      if (Tracker.nonreactive(() => zib.getHasAncestorWithPrivatePowerup())) continue;
      // Nobody would see what a reply writes into it.
      if (zib.isPortal() && !zib.isTableView()) continue;
      await loadReferencedZibs(zib.getText(), zib.owner);
      const note: AskedNote = { zib, depth, text: textOfNote(zib), whole: wholeTextOf(zib) };
      this.byNumber.set(this.byNumber.size + 1, note);
      if (this.selectedWords) return;
      const children = await zib.childrenZibAsync();
      if (zib.isTableView()) {
        note.table = (await outlineTextOf(children)).trim().replace(/\s*\n\s*/g, "; ");
        continue;
      }
      await Promise.all(children.map((child) => child.getSlotThisRepresentsAsync()));
      // Those out of sight hold what belongs to this one, such as the strokes on its pictures or its values in a table: none may move or go.
      const lines = children.filter(
        (child) =>
          !child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] && Tracker.nonreactive(() => isListedBelow(child, false)),
      );
      await this.add(lines, depth + 1);
    }
  }

  private async place(lines: readonly ReplyLine[], target: ReplyTarget): Promise<void> {
    const { parent, first, readsCards, used } = target;
    let { place } = target;
    let position = first;
    let beside = target.instead;
    for (const { number, text, headingLevel, children } of lines) {
      const known = number === undefined || used.has(number) ? undefined : this.byNumber.get(number);
      let zib: ZibObject;
      if (known) {
        used.add(number!);
        zib = known.zib;
        const present = zib.parent === parent._id ? zib.positionAmongSiblings() : undefined;
        // The value of a property is known by the note in which it stands. Where the order is right already, nothing moves.
        const isValueElsewhere = present === undefined && zib.getSlotThisRepresentsId() !== undefined;
        if (!isValueElsewhere && (present === undefined || present < position)) {
          await zib.setParent(parent, position);
          if (!zib.portalContext(place.portalId).filteredIsVisibleInPortal()) await zib.addToPortal(place.portalId);
        }
        if (text !== known.text) await rewrite(known, text, readsCards);
        if (headingLevel) await zib.setFontSize(headingLevel);
      } else {
        const line = toNewLine({ text, headingLevel, children: [] }, readsCards);
        // One more answer of a list is asked like the others.
        const isCardItem = beside
          ? beside.getIsCardItem()
          : parent.anyChildHasPowerup(BuiltInPowerupCode.MultiLineCard);
        const kind = { ...line.kind, ...(isCardItem && { isCardItem }) };
        const [created] = await createLines(getZibNotes(parent.owner), [{ ...line, kind }], place);
        zib = created!.zib;
        this.added ??= zib._id;
      }
      const below = { portalId: place.portalId, parentId: zib._id };
      await this.place(children, { ...target, parent: zib, first: 0, place: below, instead: undefined });
      if (zib.parent !== parent._id) continue;
      // Lines that now stand below it may have stood before it.
      position = (zib.positionAmongSiblings() ?? position) + 1;
      place = { ...place, afterId: zib._id };
      beside = zib;
    }
  }
}

/** Nothing for notes of several parents, or in another order than there, as a sorted list has them: none of them may move. */
async function parentInOrder(notes: readonly ZibObject[]): Promise<ZibObject | undefined> {
  if (notes.some(({ parent }) => parent !== notes[0]!.parent)) return undefined;
  const parent = await notes[0]!.parentZibAsync();
  const ids = parent && notes.length > 1 ? (await parent.childrenZibAsync()).map(({ _id }) => _id) : [];
  const places = notes.map(({ _id }) => ids.indexOf(_id));
  return places.every((place, i) => i === 0 || place > places[i - 1]!) ? parent : undefined;
}

/** Between the lines that have kept theirs, each takes that of the line with which it shares most words. */
function takeNumbersOfCorrected(lines: readonly ReplyLine[], free: Map<number, AskedNote>): void {
  const hasNumber = ({ number }: ReplyLine) => number !== undefined;
  for (const [at, line] of lines.entries()) {
    if (hasNumber(line) || line.isNew || line.headingLevel) continue;
    const from = lines.slice(0, at).findLast(hasNumber)?.number ?? 0;
    const to = lines.slice(at).find(hasNumber)?.number ?? Number.POSITIVE_INFINITY;
    let best = { number: 0, share: 0.5 };
    for (const [number, note] of free) {
      const share = number > from && number < to && !isOtherCard(note, line.text) ? likeness(note.text, line.text) : 0;
      if (share > best.share) best = { number, share };
    }
    if (free.delete(best.number)) line.number = best.number;
  }
}

/** Questions of one pattern share most of their words. It is their answers that tell them apart. */
function isOtherCard({ text, zib }: AskedNote, after: string): boolean {
  const [card, sent] = [cardIn(text), cardIn(after)];
  if (!card || !sent) return asksForOthers(zib.key ?? [], after);
  if (card.front === sent.front) return false;
  return likeness(card.back, sent.back) <= 0.5 && typosBetween(card.back, sent.back) === Number.POSITIVE_INFINITY;
}

/** The same words may stand in the line several times. */
function placeIn(line: string, selected: SelectedText, owner: string) {
  const words = textToAskAbout(selected.words, owner);
  if (!words) return undefined;
  let start = line.indexOf(words);
  for (
    let earlier = textToAskAbout(selected.before, owner).split(words).length - 1;
    earlier > 0 && start !== -1;
    earlier--
  ) {
    start = line.indexOf(words, start + words.length);
  }
  return start === -1 ? undefined : { words, start };
}

const withoutTags = (text: string) => text.replace(/<\/?selection>/g, "");

const signs = { [ZibType.CONCEPT]: "::", [ZibType.DESCRIPTOR]: ";;" } as Record<number, string | undefined>;
const signOf = (zib: ZibObject) => ` ${signs[zib.type ?? ZibType.DEFAULT_TYPE] ?? ">>"} `;

function textOfNote(zib: ZibObject): string {
  const read = (text: ZibObject["value"]) => textToAskAbout(text, zib.owner);
  return zib.value?.length ? read(zib.key) + signOf(zib) + read(zib.value) : read(zib.key);
}

/** The places of pictures stay empty in a copy. */
const withWords = (lines: readonly ReplyLine[]): ReplyLine[] =>
  lines.flatMap(({ children, ...line }) => {
    const below = withWords(children);
    return line.text === "" ? below : [{ ...line, children: below }];
  });

/** Where the name of a table ends. */
const TABLE = "<table>";
/** Models leave empty lines out when they arrange others anew: a picture would lose its place among them. */
const IMAGE = "<image>";
function textToSend({ table, text, zib }: AskedNote): string {
  if (table) return `${text} ${TABLE}${table}</table>`.trim();
  return text || (wordlessElementsOf(zib.getText(), zib.owner).length > 0 ? IMAGE : "");
}

const wholeTextOf = (zib: ZibObject): string => RichTextStore.toString(zib.getText(), { knowledgeBaseId: zib.owner });

const textToAskAbout = (text: ZibObject["value"], owner: string): string =>
  wordsFor(text, owner)
    .replace(/\s*\n\s*/g, " ")
    .trim();

/** A card stays one, with its words on their sides. */
async function rewrite(known: AskedNote, text: string, readsCards: boolean): Promise<void> {
  let sign: string | undefined;
  await openLines().rewrite(known.zib, (line) => {
    const change = changesBy(text, line, known, readsCards);
    sign = change.sign;
    return changedLine(line, change);
  });
  if (sign) await known.zib.setDelimiterInfo(sign);
}

/** What a reply changes in a line. */
const changesBy = (reply: string, line: LineText, { text, zib }: AskedNote, readsCards: boolean) =>
  changesOfLine(
    line,
    { shown: richTextOfReply(text), sent: richTextOfReply(reply) },
    { knowledgeBaseId: zib.owner, readsCards: readsCards && cardIn(reply) !== undefined },
  );

export interface AssistantReply {
  lines: readonly ReplyLine[];
  /** Then it must not take the place of anything. */
  wasCut: boolean;
}

/** Has a model change the lines as the person asks. Failures are told by it. */
export async function runAskAiAssistant(
  asked: AskedNotes,
  prompt: string,
  { signal, onMessage }: { signal: AbortSignal; onMessage(lines: readonly ReplyLine[]): void },
): Promise<AssistantReply> {
  const read = (output: string) => {
    const lines = readReplyLines(asked.wholeReply(stripCodeFences(output)), (number) => asked.textOf(number));
    return asked.inPlace(mergeGeneratedOutline(asked.numbered(lines)));
  };
  const { output, wasCut } = await runAIPromptCallAsync({
    promptName: "ai_assistant",
    promptVersion: 1,
    args: { input: asked.input, prompt, partialSelection: asked.selectedWords !== undefined },
    about: asked.about,
    signal,
    onMessage: (reply) => onMessage(read(reply.output)),
  });
  return { lines: read(output), wasCut };
}
