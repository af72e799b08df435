/*
 * Plays the sound files of a recording one after another, as if they were a single track with one
 * clock. Loading finds the length of the files and reads the words, then raises the flag that
 * playing and seeking wait for. A position in the recording is turned into a file and an offset
 * within it, and a file gets its own audio element when one is needed. Views read a reactive
 * snapshot, which a frame loop keeps up to date during playback. Unloading raises a version
 * number, by which asynchronous steps notice that they are out of date.
 */
import { addressOfFile, isFileThere, isFileWithinReach } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { translate } from "#client/runtime/translate.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { reportAudioError } from "../audio_log.ts";
import { recordingWords } from "../needs.ts";
import { urlOfAudioFile } from "../recording/recorded_files.ts";
import { recordedFilesOf } from "../recording/recording_document.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import type { RecordedWords } from "./recorded_words.ts";
import { lengthOf, placeAt, secondsAtUnixTime, startsOf, type TimelineFile } from "./timeline.ts";

export interface PlayerSnapshot {
  loaded: boolean;
  isPlaying: boolean;
  /** In seconds from the beginning of the recording. */
  currentTime: number;
  playbackRate: number;
}

/**
 * Shared by all players. That is fine as long as nobody writes to it: change() puts a new object
 * in its place.
 */
const EMPTY: PlayerSnapshot = { loaded: false, isPlaying: false, currentTime: 0, playbackRate: 1 };
const NO_WORDS: RecordedWords = { files: [], turns: [] };

/**
 * Plays the files of a recording as one. Each load has a number: what belongs to an earlier one is dropped when it comes. While
 * a recording runs nothing plays, or it would record itself.
 */
export class AudioPlayerController {
  /** Raised while a recording is loaded. */
  readonly hasLoadedFlag = new WaitableFlag("audioPlayerHasLoaded");
  /** The recording that it was last loaded with. */
  zibObjectDidInitFrom?: ZibObject;
  /**
   * Set when the words could not be read. It does not keep the sound from loading.
   */
  transcriptLoadError?: Error;

  private readonly snapshot = new ReactiveVar(EMPTY);
  private readonly words = new ReactiveVar(NO_WORDS);
  /**
   * Replaced as a whole and not altered in place, since reloadTranscripts compares the array
   * itself to see whether another load came in between.
   */
  private files: readonly TimelineFile[] = [];
  /**
   * Runs parallel to files by index. A gap means that this file has no element yet.
   */
  private elements: (HTMLAudioElement | undefined)[] = [];
  private trackIndex = 0;
  private loadVersion = 0;
  private initialization: Promise<void> = Promise.resolve();
  /**
   * Owner, id and files of the current load as text, by which a reload without any change is
   * recognized.
   */
  private signature?: string;
  /** Where it stood before a load that has not finished, so that one more load knows it too. */
  private beforeReload?: PlayerSnapshot;
  private frame?: number;
  private recordingWatch?: Computation;

  /** `isReload`: the recording has changed, such as by more sound. One listens on from the same place. */
  async initFromZibObject(recording: ZibObject, isReload = false): Promise<void> {
    // Read without tracking, so that a reactive caller does not come to depend on the recording. A
    // file that is still being written is left out until its segment has ended.
    const files = Tracker.nonreactive(() => recordedFilesOf(recording)).filter(({ name }) => !isBeingRecorded(name));
    const signature = JSON.stringify([recording.owner, recording._id, files]);
    // Nothing has changed, so playback is not disturbed and the caller waits for the load that
    // runs or has ended.
    if (isReload && signature === this.signature) return this.initialization;
    // Must be read before unload, which clears both sources. If one listens at 90 seconds and two
    // reloads follow quickly, the snapshot is already empty for the second, and beforeReload still
    // has the 90.
    const before = (isReload && this.beforeReload) || this.getSnapshot();
    // What was said before stays on screen until all is there.
    if (isReload) this.unload();
    else this.cleanUp();
    // Taken after unload has raised it, so this is the number of this very load.
    const version = this.loadVersion;
    this.zibObjectDidInitFrom = recording;
    this.signature = signature;
    if (isReload && before.loaded) this.beforeReload = before;
    this.initialization = this.load(recording, files, version);
    try {
      await this.initialization;
    } catch (error) {
      reportAudioError("player-initialization", error, { recordingDocumentId: recording._id });
      // Without a signature the next reload tries again instead of getting the same rejected
      // promise.
      if (version === this.loadVersion) this.signature = undefined;
      throw error;
    }
    if (version !== this.loadVersion) return;
    // A load without files ends without being loaded, and then there is no place to return to. The
    // player is not playing at this point, so seekTo just sets the position and play() starts the
    // sound afterwards.
    if (isReload && before.loaded && this.isLoaded()) {
      this.setPlaybackRate(before.playbackRate);
      await this.seekTo(before.currentTime);
      if (before.isPlaying && version === this.loadVersion) await this.play();
    }
    if (version === this.loadVersion) this.beforeReload = undefined;
  }

  /** Waits until the recording has loaded. */
  async play(): Promise<void> {
    await this.hasLoadedFlag.waitUntilTrue();
    if (this.isPlaying()) return;
    if (isRecording()) {
      toast.info(translate("Pause recording to listen."), { id: "pause-to-listen" });
      return;
    }
    // The end of the last file sets currentTime to the total: after 120 of 120 seconds, this
    // starts at 0.
    const { currentTime } = this.getSnapshot();
    // Whoever presses play at the end wants to hear it again.
    await this.seekTo(currentTime >= this.getTotalDurationSeconds() ? 0 : currentTime);
    await this.startTrack();
  }

  pause(): void {
    if (!this.isPlaying()) return;
    this.elements[this.trackIndex]?.pause();
    // Takes the exact position from the element, as the last frame may be a little behind it.
    this.showTime();
    this.stopShowingTime();
    this.change({ isPlaying: false });
  }

  /** `isResuming`: what plays goes on there. */
  async seekTo(seconds: number, isResuming = false): Promise<void> {
    // Noted before the wait, so a seek that was asked for during one load is not carried out on
    // the files of the next.
    const version = this.loadVersion;
    await this.hasLoadedFlag.waitUntilTrue();
    if (version !== this.loadVersion || this.files.length === 0 || (isResuming && isRecording())) return;
    const { index, offset } = placeAt(this.files, seconds);
    // Stops the other files, so that two never sound together. When resuming, the target itself is
    // not paused and goes on without a gap.
    for (const [each, element] of this.elements.entries()) {
      if (each !== index || !isResuming) element?.pause();
    }
    this.trackIndex = index;
    this.elementOf(index).currentTime = offset;
    // Back to the clock of the whole recording: offset 15 in a file that starts at 60 gives 75.
    this.change({ currentTime: startsOf(this.files)[index]! + offset });
    if (this.isPlaying()) await this.startTrack();
  }

  goForwardSeconds(seconds: number): Promise<void> {
    // No bounds are checked here: going back 10 from second 5 hands -5 to placeAt.
    return this.seekTo(this.getSnapshot().currentTime + seconds, true);
  }

  goBackwardSeconds(seconds: number): Promise<void> {
    return this.goForwardSeconds(-seconds);
  }

  setPlaybackRate(playbackRate: number): void {
    // Reaches only the elements that exist. Later ones take the rate from the snapshot in
    // elementOf, so both steps are needed.
    for (const element of this.elements) if (element) element.playbackRate = playbackRate;
    this.change({ playbackRate });
  }

  getSnapshot = (): PlayerSnapshot => this.snapshot.getNonReactive();
  isLoaded = (): boolean => this.getSnapshot().loaded;
  isPlaying = (): boolean => this.getSnapshot().isPlaying;
  getTotalDurationSeconds = (): number => lengthOf(this.files);
  includesAudioFile = (audioFileName: string): boolean => this.files.some(({ name }) => name === audioFileName);

  get timeline(): readonly TimelineFile[] {
    return this.files;
  }

  /** Reactive. */
  readSnapshot = (): PlayerSnapshot => this.snapshot.get();
  /** Reactive. */
  readWords = (): RecordedWords => this.words.get();

  /** In a view component. A selector keeps it from a new render in every frame. */
  useStateHook<T = PlayerSnapshot>(select: (snapshot: PlayerSnapshot) => T = (all) => all as T): T {
    return useTrackerReactive(() => select(this.snapshot.get()), [this], "AudioPlayerController");
  }

  /** Where in the recording one was at that time, in seconds. */
  getAudioTimestampInSecondsForUnixTime(time: number): number | undefined {
    return secondsAtUnixTime(this.files, time, this.words.getNonReactive().turns);
  }

  async reloadTranscripts(): Promise<void> {
    const { files, zibObjectDidInitFrom: recording } = this;
    if (!recording) return;
    try {
      const names = files.map(({ name }) => name);
      // Without a reader, or when it gives nothing, the recording simply has no words.
      const words = (await recordingWords().read?.(recording, names)) ?? NO_WORDS;
      if (files !== this.files) return;
      this.transcriptLoadError = undefined;
      this.words.set(words);
    } catch (error) {
      // One can listen all the same.
      if (files === this.files) this.transcriptLoadError = error as Error;
    }
  }

  /**
   * Forgets the text too, unlike a reload, which calls unload alone to keep it on screen.
   */
  cleanUp(): void {
    this.unload();
    this.forgetText();
  }

  private forgetText(): void {
    this.files = [];
    this.words.set(NO_WORDS);
  }

  private unload(): void {
    // Comes first, so that whatever is still waiting finds itself outdated when it goes on.
    this.loadVersion++;
    this.stopShowingTime();
    for (const element of this.elements) {
      if (!element) continue;
      element.pause();
      element.onended = null;
      // Removing the source and calling load() makes the browser let go of the file and end its
      // download.
      element.removeAttribute("src");
      element.load();
    }
    this.elements = [];
    this.trackIndex = 0;
    this.signature = undefined;
    this.beforeReload = undefined;
    this.transcriptLoadError = undefined;
    // From here on play and seekTo wait again until the next load is done.
    this.hasLoadedFlag.set(false);
    this.snapshot.set(EMPTY);
  }

  private async load(recording: ZibObject, files: ReturnType<typeof recordedFilesOf>, version: number): Promise<void> {
    if (files.length === 0) {
      console.warn("No audio files to load");
      // A reload has kept the old text until now. The flag stays down, so play() goes on waiting.
      this.forgetText();
      return;
    }
    // The files are prepared side by side, yet keep their order. A known length is used as it is,
    // even 0; only a missing one is measured. One failure fails the whole load.
    const loaded = await Promise.all(
      files.map(async ({ name, startTime, seconds }) => {
        // It may have been recorded on another device.
        if (!isAddress(name)) await isFileWithinReach(urlOfAudioFile(name), recording.owner);
        return { name, startTime, seconds: seconds ?? (await measure(addressOf(name, recording))) };
      }),
    );
    if (version !== this.loadVersion) return;
    // Has to be set before the transcripts are read, because reloadTranscripts takes the names
    // from it.
    this.files = loaded;
    await this.reloadTranscripts();
    if (version !== this.loadVersion) return;
    // Creates the first element now, so that the browser can fetch its sound before play is
    // pressed.
    this.elementOf(0);
    this.hasLoadedFlag.set(true);
    this.change({ loaded: true });
  }

  /**
   * Gives the element of a file and creates it on first use. The index must lie within files, and
   * the recording must be set.
   */
  private elementOf(index: number): HTMLAudioElement {
    let element = this.elements[index];
    if (!element) {
      element = new Audio(addressOf(this.files[index]!.name, this.zibObjectDidInitFrom!));
      element.preload = "auto";
      element.playbackRate = this.getSnapshot().playbackRate;
      // Not the display: a window that nobody sees has no frames, and one listens on.
      element.onended = () => void this.goToNextTrack(index);
      this.elements[index] = element;
    }
    return element;
  }

  private async startTrack(): Promise<void> {
    const version = this.loadVersion;
    const index = this.trackIndex;
    const element = this.elementOf(index);
    this.change({ isPlaying: true });
    // This method runs for each new file and after seeks, so ??= keeps it to one frame loop and
    // one watch.
    this.frame ??= requestAnimationFrame(this.showFrames);
    // Reading the phase makes this run again when it changes, so that playback stops as soon as a
    // recording starts.
    this.recordingWatch ??= Tracker.autorun(() => {
      LectureRecordingSession.phase.get();
      if (isRecording()) this.pause();
    }, "pauseWhileRecording");
    try {
      await element.play();
      // The next one begins without a wait.
      if (version === this.loadVersion && index + 1 < this.files.length) this.elementOf(index + 1);
    } catch (error) {
      // A failure that belongs to an earlier load, or to a file that a seek has left, no longer
      // matters.
      if (version !== this.loadVersion || index !== this.trackIndex) return;
      const wasInterrupted = String(error).includes("was interrupted");
      // Browsers reject a pending play() when pause() interrupts it. If the player was paused,
      // that is expected and not reported.
      if (wasInterrupted && !this.isPlaying()) return;
      console.error("Error playing audio:", error);
      reportAudioError("audio-playback", error, this.contextOf(index, element), !wasInterrupted);
      // A file that cannot be played is skipped. Of three files, a failure in the first goes on
      // with the second; only one in the last stops playback and shows a message.
      if (!wasInterrupted && index + 1 < this.files.length) return this.goToNextTrack(index);
      const { name } = this.files[index]!;
      const recording = this.zibObjectDidInitFrom!;
      this.stopShowingTime();
      this.change({ isPlaying: false });
      if (!wasInterrupted) toast.error(await whyItIsSilent(name, recording));
    }
  }

  private async goToNextTrack(index: number): Promise<void> {
    // Ignores the end of a file that is no longer the current one, and an end after a pause.
    if (index !== this.trackIndex || !this.isPlaying()) return;
    if (index + 1 < this.files.length) {
      this.trackIndex = index + 1;
      // The element may have been used before and still stand somewhere in the middle.
      this.elementOf(index + 1).currentTime = 0;
      return this.startTrack();
    }
    this.stopShowingTime();
    this.change({ isPlaying: false, currentTime: this.getTotalDurationSeconds() });
  }

  /**
   * An arrow function, because requestAnimationFrame calls it without its object. It plans the
   * next frame itself and ends only when stopShowingTime cancels that.
   */
  private readonly showFrames = (): void => {
    this.showTime();
    this.frame = requestAnimationFrame(this.showFrames);
  };

  private showTime(): void {
    const element = this.elements[this.trackIndex];
    if (element) this.change({ currentTime: startsOf(this.files)[this.trackIndex]! + element.currentTime });
  }

  /**
   * Clears both fields as well, or the ??= in startTrack would not start them again.
   */
  private stopShowingTime(): void {
    if (this.frame !== undefined) cancelAnimationFrame(this.frame);
    this.frame = undefined;
    this.recordingWatch?.stop();
    this.recordingWatch = undefined;
  }

  private change(changes: Partial<PlayerSnapshot>): void {
    this.snapshot.set({ ...this.getSnapshot(), ...changes });
  }

  /**
   * Details for the error report. Of the source it gives the scheme, not the address.
   */
  private contextOf(fileIndex: number, element: HTMLAudioElement): Record<string, unknown> {
    const { buffered, currentSrc, error, networkState, readyState, src } = element;
    return {
      audioFileName: this.files[fileIndex]?.name,
      fileIndex,
      recordingDocumentId: this.zibObjectDidInitFrom?._id,
      playbackSourceProtocol: schemeOf(currentSrc || src),
      mediaErrorCode: error?.code,
      networkState,
      readyState,
      bufferedRangeCount: buffered.length,
    };
  }
}

/**
 * "blob:" gives blob, a scheme outside the list gives other, and an empty source gives absent.
 */
const schemeOf = (source: string) => (source ? (/^(blob|https?|file):/.exec(source)?.[1] ?? "other") : "absent");

/**
 * Starting and resuming count too, so that nothing is heard in the first moments of a recording.
 */
function isRecording(): boolean {
  const { isCapturing, isStartingOrResuming } = LectureRecordingSession.flags();
  return isCapturing || isStartingOrResuming;
}

/**
 * A segment without an end time is still open. One open segment is enough for its file.
 */
const isBeingRecorded = (audioFileName: string): boolean =>
  LectureRecordingSession.recordingTimelineSegments
    .getNonReactive()
    .some(({ fileName, endTime }) => fileName === audioFileName && endTime === undefined);

const isAddress = (audioFileName: string) => /^https?:/.test(audioFileName);

function addressOf(audioFileName: string, { owner }: ZibObject): string {
  return isAddress(audioFileName) ? audioFileName : addressOfFile(urlOfAudioFile(audioFileName), owner);
}

/**
 * A web address is answered without looking on the device. For other files the message depends on
 * whether the file is there but unplayable, or missing.
 */
async function whyItIsSilent(audioFileName: string, { owner }: ZibObject): Promise<string> {
  if (isAddress(audioFileName)) return translate("The sound of this recording lies on the web, and can’t be reached.");
  return (await isFileThere(urlOfAudioFile(audioFileName), owner))
    ? translate("The sound of this recording can’t be played.")
    : translate("The sound of this recording is missing on this device.");
}

/** For sound that was brought in: its seconds. 0 for what cannot be played. */
export function measure(address: string): Promise<number> {
  return new Promise((resolve) => {
    const element = new Audio(address);
    element.preload = "metadata";
    // Takes the handlers off first, so that emptying the element cannot set off another call.
    const finish = (seconds: number) => {
      element.onerror = element.onloadedmetadata = element.ondurationchange = null;
      element.removeAttribute("src");
      element.load();
      resolve(seconds);
    };
    element.onerror = () => finish(0);
    element.onloadedmetadata = () => {
      if (Number.isFinite(element.duration)) return finish(element.duration);
      // A file without its length tells it when one asks for its end.
      element.ondurationchange = () => Number.isFinite(element.duration) && finish(element.duration);
      // Asking for a place far beyond the end makes the browser look for the real one. The length
      // changes from infinite to finite, and the handler above picks it up.
      element.currentTime = Number.MAX_SAFE_INTEGER;
    };
  });
}
