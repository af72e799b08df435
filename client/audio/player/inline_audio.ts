import "./inline_audio.css";
import { addressOfFile, isFileThere, isFileWithinReach, nameOfStoredFile } from "#client/model/files/stored_files.ts";
import type { AudioElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { keepVolumeOf } from "#client/ui/sound/media_preferences.ts";

/** Only one speaks at a time. */
let playing: HTMLVideoElement | undefined;

/**
 * Sound within a line: a button that plays it, with its length. Without an address it is still to be recorded. What has pictures too
 * is shown as a film.
 */
export class InlineAudio {
  private readonly button = document.createElement("button");
  private audio?: HTMLVideoElement;

  constructor(
    private readonly host: HTMLElement,
    element: AudioElement,
  ) {
    host.classList.add("line-audio");
    this.button.type = "button";
    // The caret stays where somebody takes notes of what is said.
    this.button.onpointerdown = (event) => event.stopPropagation();
    this.button.onmousedown = (event) => event.preventDefault();
    this.button.onclick = () => this.toggle();
    this.update(element);
  }

  update({ url }: AudioElement): void {
    this.dispose();
    this.host.replaceChildren(this.button);
    this.button.disabled = !url;
    this.button.ariaLabel = translate("Play");
    this.button.textContent = url ? "" : translate("Recording");
    if (!url) return;
    const audio = document.createElement("video");
    audio.src = addressOfFile(url);
    audio.preload = "metadata";
    audio.onloadedmetadata = () => audio.videoWidth > 0 && this.showFilm(audio);
    audio.ondurationchange = audio.ontimeupdate = () => this.showTime();
    audio.onplay = audio.onpause = () => this.followState(audio);
    audio.onerror = async () => {
      const isLate = nameOfStoredFile(url) && !(await isFileThere(url)) && (await isFileWithinReach(url));
      if (isLate && this.audio === audio) this.update({ url } as AudioElement);
      else this.button.textContent = translate("This sound cannot be played.");
    };
    this.audio = audio;
    this.showState();
  }

  dispose(): void {
    this.audio?.pause();
    if (playing === this.audio) playing = undefined;
    this.audio = undefined;
  }

  private showFilm(film: HTMLVideoElement): void {
    film.controls = true;
    keepVolumeOf(film);
    returnFocusToNotes(film);
    this.host.replaceChildren(film);
  }

  private toggle(): void {
    const { audio } = this;
    if (!audio) return;
    // `onerror` tells of a file that cannot be played. Anything else was a press on pause.
    if (audio.paused) void audio.play().catch(() => {});
    else audio.pause();
  }

  /** A film has buttons of its own. */
  private followState(audio: HTMLVideoElement): void {
    if (!audio.paused && playing !== audio) {
      playing?.pause();
      playing = audio;
    }
    this.showState();
  }

  private showState(): void {
    const isPlaying = this.audio?.paused === false;
    this.button.toggleAttribute("data-playing", isPlaying);
    this.button.ariaLabel = isPlaying ? translate("Pause") : translate("Play");
    this.showTime();
  }

  private showTime(): void {
    const { duration = 0, currentTime = 0, paused } = this.audio ?? {};
    const seconds = paused && currentTime === 0 ? duration : currentTime;
    this.button.textContent = Number.isFinite(seconds) ? formatRecordingClock(seconds) : "";
    const part = duration > 0 && Number.isFinite(duration) ? currentTime / duration : 0;
    this.button.style.setProperty("--played", `${part * 100}%`);
  }
}

/** The page of a recording plays only sound: nobody would see a film again there. Answers whether it is one, and says so. */
export async function refuseFilm(url: string): Promise<boolean> {
  const sound = document.createElement("video");
  const isKnown = new Promise((resolve) => {
    sound.onloadedmetadata = sound.onerror = resolve;
  });
  sound.preload = "metadata";
  sound.src = addressOfFile(url);
  await isKnown;
  const isFilm = sound.videoWidth > 0;
  sound.removeAttribute("src");
  if (isFilm) toast.info(translate("This is a film, and a recording has only sound."));
  return isFilm;
}

/** The controls of a film take the focus and swallow all letters, but who has pressed one goes on writing. */
function returnFocusToNotes(film: HTMLVideoElement): void {
  let notes: EventTarget | null = null;
  film.onfocus = ({ relatedTarget }) => {
    notes = relatedTarget;
  };
  const goBack = () => {
    const isWriting = notes instanceof HTMLElement && notes.isContentEditable;
    if (isWriting && document.activeElement === film && !document.fullscreenElement) (notes as HTMLElement).focus();
  };
  for (const event of ["play", "pause", "seeked"]) film.addEventListener(event, goBack);
}
