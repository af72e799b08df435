import type { RecordedWords } from "../player/recorded_words.ts";
import "./transcript.css";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { takePendingRecordingSeek } from "../player/current_player.ts";
import { clearSpokenWord, SPOKEN_WORD, unitsOnPage } from "../speech/spoken_word_mark.ts";
import { type Following, followPosition } from "./transcript_text.ts";

/** How long scrolling may go on after the text has been moved. It is not the reader's then. */
const OWN_SCROLL_MS = 700;

/** Marks the paragraph and the word that are being spoken, and keeps them in view until the reader looks elsewhere. */
export class VoiceFollower {
  private following: Following = { previousHighlightInView: null, userHasScrolledSinceLastAutoScroll: false };
  private ownScrollUntil = 0;
  private readonly watch: Computation;
  private readonly scroller: HTMLElement;

  /** Each timed paragraph of the text has its seconds in `data-seconds`. */
  private joined: { of?: RecordedWords; words: readonly { start: number }[] } = { words: [] };

  private shown: { paragraph?: HTMLElement; textContent?: string | null; words: readonly Range[] } = { words: [] };

  constructor(
    private readonly text: HTMLElement,
    private readonly player: AudioPlayerController,
  ) {
    this.scroller = text.closest<HTMLElement>("[data-transcript-scroller]") ?? text;
    this.scroller.addEventListener("scroll", this.onScroll);
    this.watch = Tracker.autorun(() => {
      const { loaded, currentTime } = player.readSnapshot();
      this.show(loaded ? currentTime : undefined);
    }, "VoiceFollower");
  }

  dispose(): void {
    this.watch.stop();
    this.scroller.removeEventListener("scroll", this.onScroll);
    clearSpokenWord();
  }

  private show(now: number | undefined): void {
    const paragraphs = [...this.text.querySelectorAll<HTMLElement>("[data-seconds]")];
    const index =
      now === undefined ? -1 : paragraphs.findLastIndex((each) => Number(each.dataset.seconds) <= now + 0.1);
    const paragraph = paragraphs[index];
    for (const each of paragraphs) each.parentElement!.toggleAttribute("data-spoken", each === paragraph);
    const end = Number(paragraphs[index + 1]?.dataset.seconds ?? Number.POSITIVE_INFINITY);
    const word = paragraph && this.wordIn(paragraph, now!, end);
    if (word) CSS.highlights.set(SPOKEN_WORD, new Highlight(word));
    else clearSpokenWord();
    const recordingId = this.player.zibObjectDidInitFrom?._id;
    const isAskedFor = now !== undefined && !!recordingId && takePendingRecordingSeek(recordingId, now) !== undefined;
    this.follow(word ?? paragraph, isAskedFor);
  }

  /** The text was cleaned up, so it may have fewer words than were spoken. The place is then about right. */
  private wordIn(paragraph: HTMLElement, now: number, end: number): Range | undefined {
    const start = Number(paragraph.dataset.seconds) * 1000;
    const spoken = this.allWords().filter((each) => each.start >= start && each.start < end * 1000);
    const index = spoken.findLastIndex((each) => each.start <= now * 1000);
    if (index < 0) return undefined;
    const words = this.shownWords(paragraph);
    return words[Math.floor((index * words.length) / spoken.length)];
  }

  /** Asked for with each frame, too. */
  private shownWords(paragraph: HTMLElement): readonly Range[] {
    const { textContent } = paragraph;
    if (this.shown.paragraph !== paragraph || this.shown.textContent !== textContent) {
      this.shown = { paragraph, textContent, words: unitsOnPage(paragraph).map(({ range }) => range) };
    }
    return this.shown.words;
  }

  /** Asked for with each frame: the turns are joined only when they have changed. */
  private allWords(): readonly { start: number }[] {
    const recorded = this.player.readWords();
    if (this.joined.of !== recorded) {
      this.joined = { of: recorded, words: recorded.turns.flatMap((turn) => turn.words) };
    }
    return this.joined.words;
  }

  /** `isAskedFor`: a link has led to this moment. */
  private follow(place: Range | HTMLElement | undefined, isAskedFor: boolean): void {
    const [box, view] = [place?.getBoundingClientRect(), this.scroller.getBoundingClientRect()];
    const isInView = box && box.bottom > view.top && box.top < view.bottom;
    const { scrolls, following } = followPosition(this.following, isInView, !this.player.isPlaying());
    this.following = following;
    if (!box || !(scrolls || (isAskedFor && !isInView))) return;
    this.ownScrollUntil = performance.now() + OWN_SCROLL_MS;
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    const top = this.scroller.scrollTop + box.top - view.top - (view.height - box.height) / 2;
    this.scroller.scrollTo({ top, behavior: isCalm ? "instant" : "smooth" });
  }

  private readonly onScroll = (): void => {
    if (performance.now() > this.ownScrollUntil) this.following.userHasScrolledSinceLastAutoScroll = true;
  };
}
