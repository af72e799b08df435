import { createElement } from "react";
import { type Computation, Tracker } from "#client/runtime/tracker.ts";
import type { LookupSession } from "#client/search/search_session.ts";
import { moveActiveIndex, type Suggestion } from "#client/ui/popups/suggestion_list.tsx";
import type { InlineLookup, Lookup, LookupPopup } from "../line/inline_lookup.ts";
import { hideAtCaret, showAtCaret } from "./caret_popup.tsx";
import { HitList } from "./hit_list.tsx";

interface SearchMenuOptions<Hit> {
  label: string;
  lookup: InlineLookup;
  search: LookupSession<Hit>;
  toSuggestion(hit: Hit): Suggestion;
  /** Puts the hit in place of what was typed to find it. What is typed after the choice stays, also while this waits. */
  choose(hit: Hit, typedSince: () => string): Promise<void>;
}

/** What is found by the text that is typed at the caret: notes for references, tags and portals, or days. */
export class SearchMenu<Hit> implements LookupPopup {
  private shown?: Lookup;
  private activeIndex = 0;
  private isChosen = false;
  private readonly drawing: Computation;

  constructor(private readonly options: SearchMenuOptions<Hit>) {
    this.drawing = Tracker.autorun(() => this.draw(), "SearchMenu");
  }

  show(lookup: Lookup | undefined): void {
    const before = this.shown;
    this.shown = lookup;
    if (!lookup) {
      this.drawing.stop();
      this.options.search.dispose();
      hideAtCaret();
    } else if (!this.isChosen && before?.query !== lookup.query) {
      this.activeIndex = 0;
      this.options.search.setQuery(lookup.query);
    }
  }

  hasResults(): boolean | undefined {
    const { hits, isSearching } = this.options.search.state.getNonReactive();
    return isSearching || this.isChosen ? undefined : hits.length > 0;
  }

  onKeyDown({ key }: KeyboardEvent): boolean {
    const { hits } = this.options.search.state.getNonReactive();
    const next = moveActiveIndex(key, this.activeIndex, hits.length);
    if (next !== undefined) this.activate(next);
    else if ((key === "Enter" || key === "Tab") && this.hasResults() !== false) void this.chooseActive();
    else return false;
    return true;
  }

  private activate(index: number): void {
    this.activeIndex = index;
    this.draw();
  }

  /** Enter may come before the hits for the last letters. */
  private async chooseActive(): Promise<void> {
    if (this.isChosen || !this.shown) return;
    const { search } = this.options;
    const { query } = this.shown;
    const isCurrent = this.hasResults() !== undefined;
    this.isChosen = true;
    const hits = isCurrent ? search.state.getNonReactive().hits : await search.settled();
    const hit = hits[this.activeIndex];
    if (hit) await this.choose(hit, query);
    else this.isChosen = false;
  }

  private async choose(hit: Hit, query = this.shown?.query ?? ""): Promise<void> {
    this.isChosen = true;
    await this.options.choose(hit, () => {
      this.options.lookup.onSelectionChange();
      return this.shown?.query.slice(query.length) ?? "";
    });
  }

  private draw(): void {
    const { hits } = this.options.search.state.get();
    if (!this.shown) return;
    if (hits.length === 0) {
      hideAtCaret();
      return;
    }
    const { label, lookup, toSuggestion } = this.options;
    const content = createElement(HitList, {
      label,
      suggestions: hits.map(toSuggestion),
      activeIndex: this.activeIndex,
      onActivate: (index: number) => this.activate(index),
      onChoose: (index: number) => void this.choose(hits[index]),
    });
    showAtCaret(content, { anchor: this.shown.anchor, onClose: () => lookup.cancel(), label });
  }
}
