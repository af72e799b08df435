/*
 * Shows the notes that match the text typed at the caret and passes the chosen one on. Each new
 * lookup sets the query of the search, whose state redraws the popup through an autorun. Keys and
 * the pointer move the active row, which isn't reactive, so they draw again themselves. A lookup
 * of `undefined` ends the menu for good, as it stops the drawing and disposes of the search.
 */
import { createElement } from "react";
import type { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import type { SearchHit } from "#client/search/search_hits.ts";
import { moveActiveIndex } from "#client/ui/popups/suggestion_list.tsx";
import type { InlineLookup, Lookup, LookupPopup } from "../line/inline_lookup.ts";
import { hideAtCaret, showAtCaret } from "./caret_popup.tsx";
import { NoteHits } from "./note_hits.tsx";

/** A search that follows the typing. */
export interface NoteSearch {
  readonly state: ReactiveVar<{ query: string; hits: readonly SearchHit[] }>;
  setQuery(query: string): void;
  /** The hits of the newest query. */
  settled(): Promise<readonly SearchHit[]>;
  dispose(): void;
}

interface NoteMenuOptions {
  lookup: InlineLookup;
  search: NoteSearch;
  /** Puts the note in place of what was typed. */
  choose(hit: SearchHit): Promise<void> | void;
}

/** Notes at the caret, found by what is typed there: for references, tags and portals. */
export class NoteMenu implements LookupPopup {
  private anchor?: DOMRect;
  private query = "";
  private activeIndex = 0;
  private readonly drawing: Computation;

  constructor(private readonly options: NoteMenuOptions) {
    this.drawing = Tracker.autorun(() => this.draw(), "NoteMenu");
  }

  show(lookup: Lookup | undefined): void {
    if (!lookup) {
      this.drawing.stop();
      this.options.search.dispose();
      hideAtCaret();
      return;
    }
    // The same query again keeps the row that the user has moved to. The anchor is tested as well
    // because `query` starts as "", which would otherwise swallow a first lookup with nothing
    // typed.
    if (this.anchor && lookup.query === this.query) return;
    this.anchor = lookup.anchor;
    this.query = lookup.query;
    this.activeIndex = 0;
    this.options.search.setQuery(lookup.query);
  }

  hasResults(): boolean | undefined {
    const { query, hits } = this.options.search.state.getNonReactive();
    // Three answers: with "cat" typed and the state still at "ca" it is `undefined`, and later
    // true or false. `onKeyDown` gives Enter and Tab back to the editor only on false.
    return query === this.query ? hits.length > 0 : undefined;
  }

  onKeyDown({ key }: KeyboardEvent): boolean {
    const { hits } = this.options.search.state.getNonReactive();
    const next = moveActiveIndex(key, this.activeIndex, hits.length);
    if (next !== undefined) {
      this.activeIndex = next;
      this.draw();
    } else if ((key === "Enter" || key === "Tab") && this.hasResults() !== false) void this.chooseActive();
    else return false;
    return true;
  }

  /** Enter may come before the hits for the last letters. What is typed while they come stays behind the note. */
  private async chooseActive(): Promise<void> {
    const { search } = this.options;
    const isCurrent = this.hasResults() !== undefined;
    const hits = isCurrent ? search.state.getNonReactive().hits : await search.settled();
    const hit = hits[this.activeIndex];
    if (hit) await this.options.choose(hit);
  }

  private draw(): void {
    // Must be read before the anchor is tested. The first run comes from the constructor, when
    // there is no anchor yet, and an autorun that returned before this read would depend on
    // nothing and never run again.
    const { hits } = this.options.search.state.get();
    if (!this.anchor) return;
    if (hits.length === 0) {
      hideAtCaret();
      return;
    }
    const content = createElement(NoteHits, {
      hits,
      activeIndex: this.activeIndex,
      onActivate: (index: number) => {
        this.activeIndex = index;
        this.draw();
      },
      onChoose: (hit: SearchHit) => void this.options.choose(hit),
    });
    showAtCaret(content, {
      anchor: this.anchor,
      onClose: () => this.options.lookup.cancel(),
      label: translate("Notes"),
    });
  }
}
