import { createElement } from "react";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import type { LookupSession } from "#client/search/search_session.ts";
import { moveActiveIndex, type Suggestion } from "#client/ui/popups/suggestion_list.tsx";
import { hideAtCaret, showAtCaret } from "../line/caret_popup.tsx";
import type { InlineLookup, Lookup, LookupPopup } from "../line/input/inline_lookup.ts";
import { HitList } from "./hit_list.tsx";

/**
 * Called by the key or the click that chooses: what was typed makes way at once, and the user writes on. The edit takes its place
 * in the outline's `writes` now, though `found` may resolve later, to nothing when there is no hit. `known` is one that the list
 * shows already.
 */
export type Choice<Hit> = (typed: Lookup, found: Promise<Hit | undefined>, known?: Hit) => Promise<void>;

interface SearchMenuOptions<Hit extends { text: string }> {
  label: string;
  isOfNotes?: boolean;
  lookup: InlineLookup;
  search: LookupSession<Hit>;
  toSuggestion(hit: Hit): Suggestion;
  /** It offers to make what nobody has found. */
  isNew?(hit: Hit): boolean;
  choose: Choice<Hit>;
}

/** What is found by the text that is typed at the caret: notes for references, tags and portals, or days. */
export class SearchMenu<Hit extends { text: string }> implements LookupPopup {
  private shown?: Lookup;
  private activeIndex = 0;
  private isChoosing = false;
  private readonly drawing: Computation;

  constructor(private readonly options: SearchMenuOptions<Hit>) {
    this.drawing = Tracker.autorun(() => this.draw(), "SearchMenu");
  }

  show(lookup: Lookup | undefined): void {
    const before = this.shown;
    this.shown = lookup;
    if (!lookup) {
      this.drawing.stop();
      if (!this.isChoosing) this.options.search.dispose();
      hideAtCaret();
    } else if (before?.query !== lookup.query) {
      // Days and emoji are asked for by signs that people also write. What Enter doesn't take isn't marked.
      const isPerhapsText = !this.options.isOfNotes && lookup.isBehindText && lookup.query === "";
      this.activeIndex = isPerhapsText ? -1 : 0;
      this.options.search.setQuery(lookup.query);
    }
  }

  hasResults(): boolean | undefined {
    const { hits, isSearching } = this.options.search.state.getNonReactive();
    return isSearching ? undefined : hits.length > 0;
  }

  onKeyDown({ key }: KeyboardEvent): boolean {
    const { hits, isSearching } = this.options.search.state.getNonReactive();
    const next = moveActiveIndex(key, this.activeIndex, hits.length);
    const { activeIndex } = this;
    if (next !== undefined) this.activate(next);
    else if ((key !== "Enter" && key !== "Tab") || this.hasResults() === false) return false;
    else if (isSearching) this.choose(undefined, (found) => found[activeIndex]);
    else this.choose(hits[activeIndex]);
    return true;
  }

  chooseNamed(name: string, closing: string): void {
    const wanted = name.trim().toLowerCase();
    this.options.search.setQuery(name);
    const { shown } = this;
    const isMeant = (hit: Hit) => hit.text.trim().toLowerCase() === wanted;
    // In "a[[i]] = b" they are signs like any others, unless there is such a note.
    if (shown?.isInWord) this.shown = { ...shown, query: name + closing };
    this.choose(undefined, (hits) =>
      shown?.isInWord
        ? hits.find((hit) => isMeant(hit) && !this.options.isNew?.(hit))
        : (hits.find(isMeant) ?? hits[0]),
    );
  }

  private activate(index: number): void {
    this.activeIndex = index;
    this.draw();
  }

  /** The hits for the last letters may still be on their way. */
  private choose(hit: Hit | undefined, pick?: (hits: readonly Hit[]) => Hit | undefined): void {
    const { choose, search } = this.options;
    if (!this.shown) return;
    this.isChoosing = true;
    const found = pick ? search.settled().then(pick) : Promise.resolve(hit);
    void choose(this.shown, found, hit);
    void found.then(() => search.dispose());
  }

  private draw(): void {
    const { hits } = this.options.search.state.get();
    if (!this.shown) return;
    if (hits.length === 0) {
      hideAtCaret();
      return;
    }
    const { label, isOfNotes, lookup, toSuggestion } = this.options;
    const content = createElement(HitList, {
      label,
      isOfNotes,
      suggestions: hits.map(toSuggestion),
      activeIndex: this.activeIndex,
      onActivate: (index: number) => this.activate(index),
      onChoose: (index: number) => this.choose(hits[index]),
    });
    showAtCaret(content, { anchor: this.shown.anchor, onClose: () => lookup.cancel(), label });
  }
}
