/*
 * Marks known terms in a rendered element and opens explanations for what is pressed, pointed at
 * or selected in it. Painting reads the element's text, finds terms and turns their positions into
 * DOM ranges, which go into named highlights, so no markup is added. It runs again when its
 * reactive sources change, and a mutation observer calls for new reading once the text has rested.
 * Pointer events use those same ranges first, and only then look for a marked concept, a sentence
 * or a plain word. An instance listens from its construction on, so its owner must call `dispose`
 * to release listeners, timers and highlights.
 */
import { isAnyPrivate, mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { Computation } from "#client/runtime/signals/computation.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { highlightNamed } from "#client/ui/display/painted_text.ts";
import type { ExplainedText } from "#client/ui/needs.ts";
import "./concepts.css";
import { cardSources } from "../needs.ts";
import { areConceptUnderlinesShownIn, extractedConceptsIn, findConceptsInText } from "./index/concept_index.ts";
import type { ConceptOccurrence } from "./index/concept_words.ts";
import { findWordMatches } from "./index/term_places.ts";
import { changedBlocks, isInRange, ReadText, sentenceAt, textOfRange, UNEXPLAINED, wordAt } from "./read_text.ts";
import { showSelectedTextChips } from "./selected_text_chips.tsx";
import { isAiExplainPopupEnabled } from "./term_tabs.tsx";
import { explainWords, type WordsToExplain } from "./word_popup.tsx";

/** Long texts would be full of lines. Only terms that are given are underlined there. */
const LONGEST_TEXT = 3000;
/**
 * How long the pointer has to stay on a term before its explanation opens without a press.
 */
const REST_MS = 400;
/** A double click selects the word. */
const NAMED_CONCEPT = "[data-key-concept]";
/**
 * A press waits this long before it explains, so that the second press of a double click can still
 * call it off.
 */
const DOUBLE_CLICK_MS = 250;
/** A text that grows is looked through when it rests. */
const PAINT_DELAY_MS = 250;

interface UnderlinedTerm {
  name: string;
  range: Range;
}

/**
 * What lies under the pointer. `words.isTerm` lets it open on hover, and `isSentence` makes a
 * press select it instead of explaining it.
 */
interface FoundWords {
  range: Range;
  words: WordsToExplain;
  isSentence?: boolean;
}

/** Underlines terms in what an element shows, and explains words that are pressed or pointed at. Its elements stay as they are. */
export class ExplainedElement {
  /**
   * Ranges are taken out one by one, never by clearing the highlight, so ranges added elsewhere
   * under the same name would stay.
   */
  private readonly underlines = highlightNamed("unexplored_concept_squiggly");
  private readonly pointed = highlightNamed("hover_unexplored_concept_squiggly");
  private readonly listening = new AbortController();
  private readonly painting: Computation;
  /**
   * Each batch of changes starts the wait anew. They are collected meanwhile, because `followText`
   * needs all changes since the last painting to know which blocks to read.
   */
  private readonly observer = new MutationObserver((changes) => {
    this.changes.push(...changes);
    clearTimeout(this.paintTimer);
    this.paintTimer = setTimeout(() => this.followText(), PAINT_DELAY_MS);
  });
  private changes: MutationRecord[] = [];
  /**
   * Set by `paint`, which the autorun in the constructor calls. `followText` does not replace it
   * when it reads single blocks.
   */
  private content!: ReadText;
  /**
   * The terms whose ranges are in `underlines` now. Both must change together, or old lines would
   * stay behind.
   */
  private terms: UnderlinedTerm[] = [];
  private pointedWord?: Range;
  /**
   * `text` is what the range held when the popup opened. The range is live, so comparing the two
   * shows whether the words have changed since.
   */
  private explained?: { range: Range; text: string; close(): void };
  private paintTimer?: ReturnType<typeof setTimeout>;
  private restTimer?: ReturnType<typeof setTimeout>;
  private pressTimer?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly element: HTMLElement,
    private readonly read: () => ExplainedText,
  ) {
    this.painting = Tracker.autorun(() => this.paint(), "conceptUnderlines");
    const { signal } = this.listening;
    element.addEventListener("pointermove", (event) => this.point(event), { signal });
    element.addEventListener("pointerleave", () => this.leave(), { signal });
    element.addEventListener("click", (event) => this.press(event), { signal });
    element.addEventListener(
      "pointerdown",
      () => {
        // Calls off the explanation that the first press of a double click has scheduled.
        clearTimeout(this.pressTimer);
        // The selection may end anywhere, and is there after the event.
        document.addEventListener("pointerup", () => setTimeout(() => void this.offerChips()), { once: true, signal });
      },
      { signal },
    );
    // A line in which somebody writes is not explained, and the caret changes nothing else about it.
    const attributeFilter = ["contenteditable"];
    this.observer.observe(element, { childList: true, characterData: true, attributeFilter, subtree: true });
  }

  /**
   * The computation and the timers are stopped before the last underlines are removed, so nothing
   * paints again afterwards. Aborting also drops a `pointerup` listener that may still wait on the
   * document.
   */
  dispose(): void {
    this.listening.abort();
    this.observer.disconnect();
    this.painting.stop();
    clearTimeout(this.paintTimer);
    clearTimeout(this.pressTimer);
    this.leave();
    this.explained?.close();
    for (const { range } of this.terms) this.underlines.delete(range);
  }

  private paint(): void {
    // Everything is read anew here, so changes collected before have no more to tell.
    this.changes = [];
    this.closeOutdated();
    for (const { range } of this.terms) this.underlines.delete(range);
    this.content = new ReadText(this.element);
    this.terms = this.underline(this.content);
  }

  /** Where many notes stand together, only those are read again whose text has changed. */
  private followText(): void {
    // Without `noteAt` the element counts as one text, and the whole painting runs again, which
    // also renews what it depends on.
    if (!this.read().noteAt) {
      this.painting.invalidate();
      return;
    }
    // Takes the changes out of the list while reading them, so the next round starts empty.
    const changed = changedBlocks(this.changes.splice(0), this.element);
    this.closeOutdated();
    // A range collapses when its nodes are removed. Such a term is dropped even if no changed
    // block contains its start.
    const isSame = ({ range }: UnderlinedTerm) =>
      !range.collapsed && !changed.some((block) => block.contains(range.startContainer));
    const kept = this.terms.filter(isSame);
    for (const term of this.terms) if (!kept.includes(term)) this.underlines.delete(term.range);
    // Called from a timer for the changed blocks alone. Following reactive sources is left to
    // `paint`.
    const found = Tracker.nonreactive(() => changed.flatMap((block) => this.underline(new ReadText(block))));
    this.terms = [...kept, ...found];
  }

  /** Other words may stand there now, such as those of the next card. */
  private closeOutdated(): void {
    // If "enzyme" was explained and its node is replaced, the live range now gives other text or
    // none, and the popup closes.
    if (this.explained && this.explained.range.toString() !== this.explained.text) this.explained.close();
  }

  private underline(content: ReadText): UnderlinedTerm[] {
    const terms = termsOf(content.text, this.read()).flatMap(({ text: name, start, end }) => {
      const range = content.rangeOf(start, end);
      // A term for which the content gives no range is dropped, so `terms` and `underlines` hold
      // the same ranges.
      return range ? [{ name, range }] : [];
    });
    for (const { range } of terms) this.underlines.add(range);
    return terms;
  }

  private point(event: PointerEvent): void {
    // While a button is held, somebody may be selecting, so nothing is looked up and the mark goes
    // away.
    const found = event.buttons === 0 ? this.find(event) : undefined;
    // Leaving early keeps the rest timer running. Otherwise each small move over the same term
    // would start the wait again.
    if (found && found.range === this.pointedWord) return;
    this.leave();
    this.element.style.cursor = found ? "pointer" : "";
    if (!found) return;
    this.pointedWord = found.range;
    this.pointed.add(found.range);
    // Plain words, marked or not, wait for a press. Touch has no resting pointer, so it does not
    // open on hover either.
    if (!found.words.isTerm || event.pointerType === "touch") return;
    this.restTimer = setTimeout(() => this.explain(found, "hover"), REST_MS);
  }

  private leave(): void {
    clearTimeout(this.restTimer);
    if (this.pointedWord) this.pointed.delete(this.pointedWord);
    this.pointedWord = undefined;
  }

  private press(event: MouseEvent): void {
    // Who marks words, or presses something else there, wants no explanation. In notes a press places the caret.
    if (event.defaultPrevented || getSelection()?.toString() || this.read().surface === "editor") return;
    const found = this.find(event);
    if (!found) return;
    // Stops the hover timer, so that the same term is not explained twice.
    this.leave();
    event.preventDefault();
    this.pressTimer = setTimeout(() => {
      if (!found.isSentence) return this.explain(found, "press");
      const { startContainer, startOffset, endContainer, endOffset } = found.range;
      // A sentence is selected as if by hand, and `offerChips` then reads it from the selection.
      getSelection()!.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
      void this.offerChips();
    }, DOUBLE_CLICK_MS);
  }

  private explain({ range, words }: FoundWords, openedBy: "press" | "hover"): void {
    const { showSource } = this.read();
    this.explained = { range, text: range.toString(), close: explainWords({ ...words, showSource }, range, openedBy) };
  }

  /** For words that somebody has selected here. Lines of notes have a menu of their own for that. */
  private async offerChips(): Promise<void> {
    const selection = getSelection();
    const { contextText, showSource, surface, zib: note } = this.read();
    // A selection of nothing but white space counts as none.
    const words = selection?.toString().trim() && textOfRange(selection.getRangeAt(0));
    if (!words || surface === "editor" || !this.element.contains(selection!.anchorNode)) return;
    if (!Tracker.nonreactive(() => mayUseAi(note ? [note] : [], AiFeature.ExplainPopup))) return;
    const { text } = this.content;
    // The first place where the words occur is taken. For "cell" in "A cell divides" that is 2; if
    // they are not found, the words serve as their own text, from 0.
    const start = text.indexOf(words);
    const around = start < 0 ? { text: words, start: 0 } : { text, start };
    // Copied before the wait below, during which the selection may move or vanish.
    const place = selection!.getRangeAt(0).cloneRange();
    // A source given by the caller goes first. Only without one is the note's source looked up.
    const show = showSource ?? (note && (await isMadeOfPdf(note)) ? () => void cardSources().show(note) : undefined);
    showSelectedTextChips({ words, note, contextText, ...around }, place, show);
  }

  /** What can be explained under the pointer. */
  private find({ target, clientX, clientY }: MouseEvent): FoundWords | undefined {
    if ((target as Element).closest(UNEXPLAINED)) return undefined;
    const { noteAt, contextText, onlyTerms, surface, ...explained } = this.read();
    const term = this.terms.find(({ range }) => isInRange(range, clientX, clientY));
    // Each move of the pointer asks, and in notes nearly all of them end here.
    if (!term && (onlyTerms || noteAt)) return undefined;
    // With `noteAt`, the element holds many notes, and the one under the pointer brings its own
    // line and its own privacy.
    const part = noteAt?.(target as Element);
    const note = part?.zib ?? explained.zib;
    if ((noteAt && !part) || (note && isAnyPrivate([note]))) return undefined;
    const content = part ? new ReadText(part.line) : this.content;
    const { text } = content;
    const given = { text, note, contextText };
    const place = content.placeAt(clientX, clientY);
    // The search goes back from the pointer: in "cell wall and cell", place 15 gives the "cell" at
    // 14 and place 2 gives the one at 0.
    if (term) {
      // The text may name it more than once, and the sentence around it says how it is meant.
      const start = place === undefined ? -1 : text.lastIndexOf(term.range.toString(), place);
      return { range: term.range, words: { ...given, words: term.name, ...(start >= 0 && { start }), isTerm: true } };
    }
    // A text may have marked what it names, and nobody needs to be asked what that belongs to.
    const concept = (target as Element).closest(NAMED_CONCEPT);
    if (concept && this.element.contains(concept)) {
      // The same range object is handed out again, because `point` compares by identity to see
      // that the pointer is still on the same concept.
      const isPointed = this.pointedWord?.startContainer === concept;
      const range = isPointed ? this.pointedWord! : document.createRange();
      range.selectNodeContents(concept);
      return { range, words: { ...given, words: range.toString(), isTerm: true } };
    }
    if (explained.selectsSentences) {
      const sentence = place === undefined ? undefined : sentenceAt(text, place);
      const range = sentence && content.rangeWithin(sentence.start, sentence.end);
      // A place in the text is not enough: the pointer itself has to lie within the range, or
      // nothing is offered.
      if (!range || !isInRange(range, clientX, clientY)) return undefined;
      const isOffered = Tracker.nonreactive(() => mayUseAi(note ? [note] : [], AiFeature.ExplainPopup));
      return isOffered ? { range, words: { ...given, words: range.toString() }, isSentence: true } : undefined;
    }
    const word = place === undefined ? undefined : wordAt(text, place);
    // `this.content` is the same as `content` here, since with `noteAt` this method has returned
    // before.
    const range = word && this.content.rangeOf(word.start, word.end);
    if (!range || !isInRange(range, clientX, clientY)) return undefined;
    const words = text.slice(word.start, word.end);
    // Asked last, once a word is known, and nonreactively, as this answers an event.
    const isOffered = Tracker.nonreactive(() => areConceptUnderlinesShownIn(surface) && isAiExplainPopupEnabled(words));
    return isOffered ? { range, words: { ...given, words, start: word.start } } : undefined;
  }
}

async function isMadeOfPdf(card: ZibObject): Promise<boolean> {
  // The source is looked up in the collection of the card's owner. No source id, or a source that
  // is not found, gives false.
  const sourceId = card[ZibFieldKeys.SOURCE_SENTENCE_ZIB_ID];
  const source = sourceId ? await getZibCollection(card.owner).findOneAsync(sourceId) : undefined;
  return source?.hasPowerup(BuiltInPowerupCode.UploadedFile) === true;
}

/** Reactive. */
function termsOf(text: string, { conceptNames, noteAt, surface, zib }: ExplainedText): ConceptOccurrence[] {
  // Given names replace the search for known concepts, and no length limit applies to them. An
  // empty list counts as not given.
  if (conceptNames?.length) {
    return conceptNames.flatMap((name) => findWordMatches(text, name).map((place) => ({ ...place, text: name })));
  }
  const find = (part: string) => findConceptsInText(part, surface, zib ? extractedConceptsIn(part, zib) : []);
  // A text of exactly 3000 characters is still searched. With `noteAt` there is no limit, as each
  // line is searched by itself.
  if (!noteAt) return text.length > LONGEST_TEXT ? [] : find(text);
  let at = 0;
  return text.split("\n").flatMap((line) => {
    const from = at;
    // The one extra is the line break that `split` took away. In "ab\ncell" the second line starts
    // at 3, so a term at 0 to 4 in it becomes 3 to 7 in the whole text.
    at += line.length + 1;
    return find(line).map((term) => ({ ...term, start: term.start + from, end: term.end + from }));
  });
}
