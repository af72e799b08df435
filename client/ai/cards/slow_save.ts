/*
 * Times the phases of one save. If it takes more than 30 seconds, it sends a report with these
 * times and shows a message, while the save itself goes on.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { toast } from "#client/ui/popups/toast.ts";

const SLOW_SAVE_MS = 30_000;
const SLOW_SAVE = "cards-save-slowly";
/**
 * Has to equal the phase that saveGeneratedCards tells before it creates lines. Otherwise the
 * message would say that no cards were added when some may be.
 */
const WRITING = "create cards";

/** Who presses again while cards are being saved, or starts the application anew, would have them twice. */
export class SlowSaveWatch {
  private phase = "start";
  private since = currentTimeMs();
  private readonly phaseTimingsMs: Record<string, number> = {};

  constructor(private readonly cardCount: number) {}

  /**
   * Writes down the time of the phase that ends. The one still running is missing from
   * phaseTimingsMs, so tell works it out separately.
   */
  enter(phase: string): void {
    this.phaseTimingsMs[this.phase] = currentTimeMs() - this.since;
    this.phase = phase;
    this.since = currentTimeMs();
  }

  /**
   * The timer covers the whole save, not one phase. The message goes away on failure, too.
   */
  async during<T>(saving: Promise<T>): Promise<T> {
    const timer = setTimeout(() => this.tell(), SLOW_SAVE_MS);
    try {
      return await saving;
    } finally {
      clearTimeout(timer);
      toast.dismiss(SLOW_SAVE);
    }
  }

  private tell(): void {
    const { phase, phaseTimingsMs, cardCount } = this;
    const currentPhaseElapsedMs = currentTimeMs() - this.since;
    reportErrorToSentry("AI card generation save timed out", {
      extra: { phase, phaseTimingsMs, currentPhaseElapsedMs, cardCount },
    });
    const text =
      phase === WRITING
        ? "Saving is taking longer than expected. Your cards may already have been added — check the document before saving again, so you do not end up with duplicates. {{reloadHint}}"
        : "Saving is taking longer than expected. No cards have been added yet. {{reloadHint}}";
    const reloadHint = translate("If it does not end, reload the page.");
    toast.error(translate(text, { reloadHint }), { id: SLOW_SAVE, autoClose: false });
  }
}
