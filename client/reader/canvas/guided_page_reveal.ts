import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { FastSession } from "#client/settings/fast_session.ts";

/**
 * Which pages of an open PDF are shown while somebody reads one section: those of the section, and those that were asked
 * for. Whoever is led to a page has asked for it.
 */
export class GuidedReadingPageReveal {
  private readonly revealed = new ReactiveVar<ReadonlySet<number>>(new Set(), Object.is, "revealedPDFPages");

  constructor(private readonly sourceId: string) {}

  /** Nothing while no section of this source is read. Reactive. */
  getPagesToReadForCurrentPDF(): readonly number[] | undefined {
    const sources = FastSession.guidedReading.get()?.sourcesToRead;
    const pages = sources?.find(({ sourceZibId }) => sourceZibId === this.sourceId)?.pages;
    return pages?.length ? pages : undefined;
  }

  /** Reactive. */
  isHidden(pageNumber: number): boolean {
    const toRead = this.getPagesToReadForCurrentPDF();
    return toRead !== undefined && !toRead.includes(pageNumber) && !this.revealed.get().has(pageNumber);
  }

  reveal(...pageNumbers: readonly number[]): void {
    const shown = this.revealed.getNonReactive();
    if (pageNumbers.some((page) => !shown.has(page))) this.revealed.set(new Set([...shown, ...pageNumbers]));
  }
}
