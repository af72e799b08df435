import { captureException } from "#client/diagnostics/error_reporter.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { type SearchOptions, type SearchQueryText, searchRows } from "./search.ts";
import { askForRightOfWay } from "./search_cache.ts";
import type { SearchHit } from "./search_hits.ts";

export interface LookupState<Hit> {
  /** What the hits answer. While something newer is looked for, they stay as they are. */
  query: SearchQueryText;
  hits: readonly Hit[];
  isSearching: boolean;
  /** There are no hits because nobody could look. The next key asks again. */
  hasFailed?: boolean;
}

/** After an import the index is behind for minutes. */
const LONGEST_CATCHING_UP_MS = 2000;

/**
 * The results for a text that somebody is typing, for popups and search fields. One search runs at a time; of the queries
 * that come meanwhile only the newest gets its turn.
 */
export class LookupSession<Hit> {
  readonly state = new ReactiveVar<LookupState<Hit>>({ query: "", hits: [], isSearching: false }, undefined, "lookup");
  private wanted?: SearchQueryText;
  private running?: Promise<void>;
  private newest?: SearchQueryText;
  private catchingUp?: Promise<void>;
  private isDisposed = false;

  /**
   * `caughtUp` resolves when `find` knows what was written a moment ago. It is asked again then, and its answers until then
   * are shown but not chosen from: Enter would make a note anew that is there already.
   */
  constructor(
    private readonly find: (query: SearchQueryText) => Promise<readonly Hit[]>,
    caughtUp?: Promise<unknown>,
  ) {
    if (!caughtUp) return;
    const askAgain = () => {
      this.catchingUp = undefined;
      if (this.newest !== undefined && !this.isDisposed) this.setQuery(this.newest);
    };
    this.catchingUp = orAfter(LONGEST_CATCHING_UP_MS, caughtUp.then(askAgain, askAgain), askAgain);
  }

  setQuery(query: SearchQueryText): void {
    this.wanted = this.newest = query;
    this.state.set({ ...this.state.getNonReactive(), isSearching: true });
    this.running ??= this.run().finally(() => {
      this.running = undefined;
    });
  }

  /** The hits of the newest query, for the key that chooses one. None when the user has given up meanwhile. */
  async settled(): Promise<readonly Hit[]> {
    await this.catchingUp;
    while (this.running) await this.running;
    return this.isDisposed ? [] : this.state.getNonReactive().hits;
  }

  dispose(): void {
    this.isDisposed = true;
    this.wanted = undefined;
  }

  private async run(): Promise<void> {
    while (this.wanted !== undefined) {
      const query = this.wanted;
      this.wanted = undefined;
      const found = await this.find(query).then(
        (hits) => ({ hits }),
        (error) => {
          captureException(error);
          return { hits: [], hasFailed: true };
        },
      );
      if (this.isDisposed) return;
      this.state.set({ query, ...found, isSearching: this.wanted !== undefined || this.catchingUp !== undefined });
    }
  }
}

/** Without waiting for notes that the index does not hold yet. */
export function searchWhileTyping(query: SearchQueryText, options: SearchOptions): Promise<SearchHit[]> {
  return searchRows(query, { prepareCache: async (knowledgeBaseId) => askForRightOfWay(knowledgeBaseId), ...options });
}
