/*
 * Marks the places where searched words stand in an article and scrolls to the chosen one. The
 * ranges go into two sets that other code shares, one for the matches and one for the current
 * match, so a new search or closing first takes the old ones out.
 */
import { currentFoundText, foundText } from "#client/ui/display/found_text.ts";
import { SourceFind } from "../text/source_find.ts";
import { findWords } from "./text_ranges.ts";

/** In pixels, of the find bar and what lies over the last lines. */
const EDGE = 72;

/** Finds words in an article, from the lines in view on. */
export class ArticleFind extends SourceFind<Range> {
  private marked?: Range;

  constructor(
    private readonly article: Element,
    private readonly scroller: Element,
  ) {
    super();
  }

  override close(): void {
    this.wipe();
    super.close();
  }

  find(query: string): void {
    // Before the new state is set: the old matches are known only from there.
    this.wipe();
    const matches = findWords(this.article, query);
    this.state.set({ matches });
    for (const match of matches) foundText.add(match);
    const { top } = this.scroller.getBoundingClientRect();
    const first = matches.find((match) => match.getBoundingClientRect().bottom > top) ?? matches[0];
    if (first) this.choose(first);
  }

  protected show(match: Range): void {
    this.mark(match);
    const { top, bottom } = match.getBoundingClientRect();
    const view = this.scroller.getBoundingClientRect();
    if (top > view.top + EDGE && bottom < view.bottom - EDGE) return;
    // Middle to middle: a match from 900 to 920 in a view from 100 to 700 scrolls by 510.
    this.scroller.scrollBy(0, (top + bottom - view.top - view.bottom) / 2);
  }

  private mark(match: Range | undefined): void {
    if (this.marked) currentFoundText.delete(this.marked);
    if (match) currentFoundText.add(match);
    this.marked = match;
  }

  private wipe(): void {
    this.mark(undefined);
    for (const match of this.state.getNonReactive().matches) foundText.delete(match);
  }
}
