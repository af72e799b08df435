import { addressForNewFile, nameOfStoredFile } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import { recordingWords } from "../needs.ts";
import { forgetRecordedFile, settleRecordedFile, soundFileOf } from "./recorded_files.ts";
import { appendAudioFileToRecordingDocument, removeIfWithoutSound } from "./recording_document.ts";
import { notesTakenDuring } from "./recording_notes.ts";
import { type QueuedRecording, recordingLock, recordingQueue, recordingUnderWay } from "./recording_queue.ts";
import { LectureRecordingSession as session } from "./recording_session.ts";
import {
  getRecordingLanguageCode,
  type RecordingAudioSource,
  recordingSettings,
  type TranscriptionMode,
} from "./recording_settings.ts";
import { createSoundFile, type SoundFile } from "./sound_file.ts";
import { WaveformTracker } from "./sound_levels.ts";
import { isInputLive, MissingTabAudioError, openAudioInput, stopInput, WebAudioCapture } from "./web_audio_capture.ts";

export interface StartRecordingOptions {
  transcriptionMode?: TranscriptionMode;
  /** Where the user writes meanwhile. */
  userNotesDocument?: ZibObject;
  audioRecordingTargetDocument?: ZibObject;
  /** The line that gets the sound, in place of a document. */
  zibToStoreInlineAudioInAfterUpload?: string;
}

interface Segment {
  entry: QueuedRecording;
  file: SoundFile;
  capture: WebAudioCapture;
  /** Writes down what is said, as it is said. */
  words?: { stop(): Promise<void> };
}

/** How long the words of a segment may take to come after its end. */
const LONGEST_FLUSH_MS = 10_000;
/** Who speaks on while a segment is being stored is not heard: the next one does not wait longer for it. */
const LONGEST_STORE_MS = 1000;

interface Input {
  stream: MediaStream;
  source: RecordingAudioSource;
}

/** A recorder gives sound twice a second, also in silence. */
const NO_AUDIO_TIMEOUT_MS = 10_000;
const DISK_TOAST = "recording-disk";
const INPUT_TOAST = "recording-input";

const { selectedAudioInputDeviceId, selectedRecordingAudioSource } = recordingSettings;

/** The wave of the recording, for screens. */
export const recordingWaveformTracker = new WaveformTracker((isSilent) =>
  session.showNoAudioDetectedWarning.set(isSilent),
);

/**
 * Records the one recording of this page. Each stretch without a pause is a segment with a file of its own, which is on the
 * disk while it grows. Every step reads the phase again after it has waited: the user may act meanwhile.
 */
class RecordingController {
  private options: StartRecordingOptions = {};
  private segment?: Segment;
  private input?: Input;
  /** The segment that a pause has ended. Whoever needs it whole waits for this. */
  private pendingStore?: Promise<void>;
  /** Segments that wait for the disk, while the recording goes on. */
  private readonly waitingForDisk = new Map<Segment, Promise<void>>();
  private readonly isDiskRefusing = new WaitableFlag("recordingDiskRefuses");
  private recorded: QueuedRecording[] = [];
  private endSession?: () => void;
  private isPageLeaving = false;
  private readonly noAudioTimer = new NamedTimer(
    "noAudioRecovery",
    () => void this.goOnWithAnotherInput("silence"),
    NO_AUDIO_TIMEOUT_MS,
  );

  /** Whether sound comes in now. Refusals are told to the user. */
  async startRecording(options: StartRecordingOptions): Promise<boolean> {
    logRecordingEvent("startRecording.request", {
      mode: options.transcriptionMode,
      audioRecordingTargetDocumentId: options.audioRecordingTargetDocument?._id,
      userNotesDocumentId: options.userNotesDocument?._id,
      zibToStoreInlineAudioInAfterUpload: options.zibToStoreInlineAudioInAfterUpload,
    });
    if (!session.canStartRecording()) return false;
    this.options = options;
    this.recorded = [];
    session.markStartingSegment("initial", {
      audioRecordingDocumentId: options.audioRecordingTargetDocument?._id,
      userNotesDocumentId: options.userNotesDocument?._id,
      lineId: options.zibToStoreInlineAudioInAfterUpload,
    });
    // Waiting for another window could take hours.
    if (await recordingLock.anyTabHoldingLock()) {
      session.resetRecordingSession();
      toast.info(translate("An audio recording is already in progress."));
      return false;
    }
    await this.holdSession();
    recordingWaveformTracker.clear();
    return this.startSegment("initial");
  }

  /** Resolves before the segment is stored. */
  async pauseRecording(): Promise<void> {
    logRecordingEvent("pauseRecording.request", { phase: session.getPhase() });
    if (!session.canPause()) return;
    void recordUsage("AudioViewerPausedRecording");
    session.markPausing();
    void this.storeSegment();
  }

  async unpauseRecording(): Promise<void> {
    logRecordingEvent("unpauseRecording.request", { phase: session.getPhase() });
    if (!session.canResume()) return;
    session.markStartingSegment("resume");
    await this.pendingStore;
    if (session.getPhase() !== "resuming") return;
    if (await this.startSegment("resume")) void recordUsage("AudioViewerResumedRecording");
  }

  /** Ends the recording. Answers its files, once all of them are on the disk: none when there was no sound. */
  async finishRecording(): Promise<readonly QueuedRecording[]> {
    logRecordingEvent("finishRecording.request", { phase: session.getPhase() });
    if (!session.isSessionActive() || session.isFinishRequested()) return [];
    void recordUsage("AudioViewerStoppedRecording");
    session.finishPending.set(true);
    await this.pendingStore;
    session.markFinishing();
    await this.storeSegment();
    await Promise.all(this.waitingForDisk.values());
    const { recorded } = this;
    const recording = this.options.audioRecordingTargetDocument;
    this.reset();
    if (recorded.length === 0 && recording) await removeIfWithoutSound(recording);
    return recorded;
  }

  /** What the button does: ends the recording and shows it. */
  async stopAndUploadRecording(): Promise<void> {
    const finished = await this.finishRecording();
    if (finished.length > 0) await (await import("./after_recording.ts")).routeAfterRecordingStop(finished);
    else toast.info(translate("No sound was recorded."));
  }

  /** After a question: drops the segment that is being recorded, or the last one. */
  async discardRecording(): Promise<void> {
    if (
      !(await confirmUser(translate("Are you sure you want to discard the last recording?"), { buttonKind: "danger" }))
    )
      return;
    try {
      await this.pendingStore;
      const { segment } = this;
      if (segment) await this.endCapture(segment);
      const last = segment ?? [...this.waitingForDisk.keys()].at(-1) ?? this.lastRecorded();
      if (last) await forgetRecordedFile(last.entry, last.file);
    } finally {
      // Else nothing could be recorded until the page loads anew.
      this.reset();
    }
  }

  /** The whole recording, with the notes that were taken during it. Whoever calls it has asked the user. */
  async discardCurrentRecording(): Promise<void> {
    if (!session.isSessionActive()) return;
    session.markFinishing();
    try {
      await this.pendingStore;
      const { segment } = this;
      if (segment) await this.endCapture(segment);
      const { userNotesDocument } = this.options;
      const timeline = session.recordingTimelineSegments.getNonReactive();
      const notes = userNotesDocument ? await notesTakenDuring(userNotesDocument, timeline) : [];
      await writeGuarantee("discardRecording", async () => {
        for (const note of notes) await note.remove(RemoveReason.DISCARD_RECORDING);
      });
      if (segment) await forgetRecordedFile(segment.entry, segment.file);
      for (const { entry, file } of this.waitingForDisk.keys()) await forgetRecordedFile(entry, file);
      for (const entry of this.recorded) await forgetRecordedFile(entry, soundFileOf(entry));
    } finally {
      this.reset();
    }
  }

  async selectRecordingAudioSource(
    source: RecordingAudioSource,
    deviceId: string | null = selectedAudioInputDeviceId.getNonReactive(),
  ): Promise<void> {
    const isSameDevice = source !== "microphone" || deviceId === selectedAudioInputDeviceId.getNonReactive();
    if (source === selectedRecordingAudioSource.getNonReactive() && isSameDevice) return;
    let shared: MediaStream | undefined;
    if (source === "browser_tab" && session.canPause()) {
      // The microphone runs on while the user looks what could be shared, and also if that comes to nothing.
      try {
        shared = await openAudioInput(source);
      } catch (error) {
        return this.tellOfFailedStart(error, source);
      }
    }
    if (source === "microphone") await selectedAudioInputDeviceId.set(deviceId);
    await selectedRecordingAudioSource.set(source);
    await this.restartCapture({ shared });
  }

  selectAudioInputDevice(deviceId: string | null): Promise<void> {
    return this.selectRecordingAudioSource("microphone", deviceId);
  }

  async refreshAudioInputDevices(): Promise<void> {
    const devices = await navigator.mediaDevices.enumerateDevices();
    session.audioInputDevices.set(
      devices.filter(({ kind }) => kind === "audioinput").map(({ deviceId, label }) => ({ deviceId, label })),
    );
  }

  getRecordingTranscriptionMode(): TranscriptionMode {
    return this.options.transcriptionMode ?? "none";
  }

  /** The notes have become private. The recording goes on, also after a pause, and nobody hears it. */
  stopTranscription(): void {
    this.options = { ...this.options, transcriptionMode: "none" };
  }

  getElapsedSecondsForDeleteCopy(): number {
    return session.elapsedSeconds.getNonReactive();
  }

  private async startSegment(kind: "initial" | "resume", deviceId?: string | null): Promise<boolean> {
    try {
      const input = await this.openInput(deviceId);
      if (!session.isStartingOrResuming()) {
        this.releaseInput();
        return false;
      }
      await this.capture(input);
      logRecordingEvent("startSegment.success", { kind, audioFileName: this.segment?.entry.audioFileName });
      return true;
    } catch (error) {
      this.releaseInput();
      if (kind === "initial") this.reset();
      else session.abortSegmentStart(kind);
      await this.tellOfFailedStart(error);
      return false;
    }
  }

  private async capture({ stream, source }: Input): Promise<void> {
    const {
      audioRecordingTargetDocument: recording,
      userNotesDocument,
      zibToStoreInlineAudioInAfterUpload,
    } = this.options;
    const knowledgeBaseId = recording?.owner ?? currentKnowledgeBaseId();
    const url = addressForNewFile("webm", knowledgeBaseId);
    const entry: QueuedRecording = {
      audioFileName: nameOfStoredFile(url)!,
      knowledgeBaseId,
      startTime: Date.now(),
      audioRecordingDocumentId: recording?._id,
      userNotesDocumentId: userNotesDocument?._id,
      zibToStoreInlineAudioInAfterUpload,
      shouldAutoTranscribe: this.getRecordingTranscriptionMode() !== "none",
    };
    // The next page knows of the file before there is any sound in it. Nobody waits for that: a full disk refuses it for seconds.
    recordingQueue.put(entry).catch((error) => reportAudioError("queue-entry", error));
    const file = createSoundFile({ url, knowledgeBaseId, onTrouble: (error) => this.tellOfDisk(error) });
    const capture = new WebAudioCapture(stream, file);
    const segment: Segment = { entry, file, capture };
    this.segment = segment;
    capture.onEndedByItself(() => void this.goOnWithAnotherInput("ended"));
    capture.onChunk(() => this.noAudioTimer.startOrRestart());
    this.noAudioTimer.startOrRestart();
    recordingWaveformTracker.attach(stream);
    // Each stretch would be a sound of its own in the line.
    session.allowPausing.set(!zibToStoreInlineAudioInAfterUpload);
    session.segmentStarted(entry.audioFileName, entry.startTime);
    if (source === "microphone") void this.refreshAudioInputDevices();
    if (this.options.transcriptionMode === "live") segment.words = this.listenTo(segment);
    // Should this fail, the recording goes on, and the file is entered at its end.
    if (recording) {
      // What the live words miss is written down later, in the same language.
      const languageCode =
        this.options.transcriptionMode === "live" ? Tracker.nonreactive(getRecordingLanguageCode) : undefined;
      const { audioFileName, startTime } = entry;
      await appendAudioFileToRecordingDocument(recording, audioFileName, startTime, { languageCode }).catch((error) =>
        reportAudioError("list-file", error),
      );
    }
  }

  /** The recording is paused afterwards, unless more was asked for meanwhile. */
  private storeSegment(): Promise<void> {
    const { segment } = this;
    if (!segment) return Promise.resolve();
    const store = this.endCapture(segment)
      .then(() => this.settle(segment))
      .catch((error) => {
        session.segmentStoreFailed();
        tellOfFailedStore(error, segment);
      })
      .then(() => {
        if (this.pendingStore === store) this.pendingStore = undefined;
        if (session.getPhase() === "pausing") session.markPaused();
      });
    this.pendingStore = store;
    return store;
  }

  /** Words never cost any sound: without them the recording goes on. */
  private listenTo({ capture, entry }: Segment): Segment["words"] {
    try {
      return recordingWords().listen?.({
        stream: capture.audioStream,
        audioFileName: entry.audioFileName,
      });
    } catch (error) {
      reportAudioError("live-transcription", error, {}, false);
      return undefined;
    }
  }

  private async endCapture({ capture, words }: Segment): Promise<void> {
    this.segment = undefined;
    this.noAudioTimer.cancel();
    session.prepareCaptureStop();
    recordingWaveformTracker.detach();
    await capture.stop();
    const flush = words?.stop().catch((error) => reportAudioError("transcription-flush", error));
    await orAfter(LONGEST_FLUSH_MS, flush);
    // What is shared cannot be shared again without asking. A microphone is free while nobody records.
    if (this.input?.source === "microphone") this.releaseInput();
  }

  private async settle(segment: Segment): Promise<void> {
    const { entry, file } = segment;
    const { recorded } = this;
    const store = settleRecordedFile(entry, file, { isRecordingOn: true }).then((seconds) => {
      if (seconds === 0) return session.dropSegment(entry.audioFileName);
      recorded.push(entry);
      session.storeSegment(entry.audioFileName, seconds);
    });
    const isRefused = this.isDiskRefusing.waitUntilTrue().then(() => false);
    const isStored = await orAfter(LONGEST_STORE_MS, Promise.race([store.then(() => true), isRefused]));
    if (isStored) return;
    // It has its turn as soon as there is room. The recording need not wait for that.
    session.segmentStoreFailed();
    const waiting = store.catch((error) => tellOfFailedStore(error, segment));
    this.waitingForDisk.set(segment, waiting);
    void waiting.then(() => this.waitingForDisk.delete(segment));
  }

  /** Records on with the chosen input, with another microphone, or with what the user has just shared. */
  private restartCapture({ deviceId, shared }: { deviceId?: null; shared?: MediaStream } = {}): Promise<void> {
    return withLock("audioInputChange", async () => {
      if (!session.canPause()) {
        if (shared) stopInput(shared);
        if (!session.isSessionActive()) this.releaseInput();
        return;
      }
      session.isChangingAudioInput.set(true);
      session.markPausing();
      await this.storeSegment();
      this.releaseInput();
      if (session.getPhase() === "paused" && !session.isFinishRequested()) {
        if (shared) this.input = { source: "browser_tab", stream: shared };
        session.markStartingSegment("resume");
        await this.startSegment("resume", deviceId);
      } else if (shared) stopInput(shared);
      session.isChangingAudioInput.set(false);
    });
  }

  /** An unplugged microphone ends a recorder without a word, and nobody looks at the screen in a lecture. */
  private async goOnWithAnotherInput(reason: "ended" | "silence"): Promise<void> {
    logRecordingEvent("noAudioRecovery", { reason, ...this.segment?.capture.getWebCaptureDiagnostics() });
    if (!session.canPause()) return;
    if (this.input?.source === "browser_tab") {
      this.releaseInput();
      await this.pauseRecording();
      toast.warning(translate("The sound is no longer shared. Your recording is paused."), {
        id: INPUT_TOAST,
        autoClose: false,
      });
      return;
    }
    await this.restartCapture({ deviceId: null });
    if (!session.isCapturing()) return;
    toast.warning(translate("The microphone was gone. Your recording goes on with another one."), {
      id: INPUT_TOAST,
      autoClose: false,
    });
  }

  private async openInput(deviceId = selectedAudioInputDeviceId.getNonReactive()): Promise<Input> {
    const source = selectedRecordingAudioSource.getNonReactive();
    if (this.input?.source === source && isInputLive(this.input.stream)) return this.input;
    this.releaseInput();
    this.input = { source, stream: await openAudioInput(source, deviceId) };
    return this.input;
  }

  private releaseInput(): void {
    if (this.input) stopInput(this.input.stream);
    this.input = undefined;
  }

  private lastRecorded(): { entry: QueuedRecording; file: SoundFile } | undefined {
    const entry = this.recorded.at(-1);
    return entry && { entry, file: soundFileOf(entry) };
  }

  /** Other windows know that one records, and this one stays while it does. */
  private async holdSession(): Promise<void> {
    this.isPageLeaving = false;
    const forgetWork = unwrittenWork.add({
      has: () => session.isSessionActive(),
      write: async () => {
        this.isPageLeaving = true;
        await this.finishRecording();
      },
      question: () =>
        session.phase.get() === "idle" ? undefined : translate("A recording is running. Do you want to end it?"),
    });
    await new Promise<void>((hasLock) => {
      void recordingLock.withLock(() => {
        hasLock();
        return new Promise<void>((release) => {
          recordingUnderWay.set(this.options.audioRecordingTargetDocument?._id);
          this.endSession = () => {
            if (!this.isPageLeaving) recordingUnderWay.set(undefined);
            forgetWork();
            release();
          };
        });
      });
    });
  }

  private reset(): void {
    this.noAudioTimer.cancel();
    this.releaseInput();
    recordingWaveformTracker.clear();
    toast.dismiss(INPUT_TOAST);
    this.options = {};
    this.recorded = [];
    session.resetRecordingSession();
    this.endSession?.();
    this.endSession = undefined;
  }

  private tellOfDisk(error: unknown): void {
    this.isDiskRefusing.set(error !== undefined);
    if (error === undefined) {
      toast.dismiss(DISK_TOAST);
      return;
    }
    reportAudioError("chunk-write", error, {}, false);
    toast.error(
      translate(
        "The disk takes no more of your recording. Please make some room: until then Kessaro keeps it in memory.",
      ),
      { id: DISK_TOAST, autoClose: false },
    );
  }

  private async tellOfFailedStart(
    error: unknown,
    source = selectedRecordingAudioSource.getNonReactive(),
  ): Promise<void> {
    const name = error instanceof DOMException ? error.name : "";
    if (error instanceof MissingTabAudioError) {
      toast.error(translate("Choose a tab or screen with audio sharing enabled to record audio from your computer."));
    } else if (source === "browser_tab") {
      // The user has closed the choice.
      if (name === "NotAllowedError" || name === "AbortError") return;
      console.error("Could not start browser tab audio capture", error);
      toast.error(
        translate("Could not start recording audio from your computer: {{error}}", { error: messageOf(error) }),
      );
    } else if (name === "NotAllowedError") {
      session.microphoneAccessDenied.set(true);
      await showMicrophoneAccessPopup();
    } else if (name === "NotFoundError") {
      toast.error(translate("No microphone was found. Please connect one and try again."), { id: INPUT_TOAST });
    } else {
      reportAudioError("segment-start", error);
      toast.error(translate("The recording could not start: {{error}}", { error: messageOf(error) }));
    }
  }
}

/** The file and its entry are there: the next start completes it. */
function tellOfFailedStore(error: unknown, { capture }: Segment): void {
  reportAudioError("pause-store", error, capture.getWebCaptureDiagnostics());
  toast.error(
    translate("The recording could not be completed. Its sound is kept, and Kessaro tries again when it starts."),
  );
}

export const GlobalAudioRecordingController = new RecordingController();

async function showMicrophoneAccessPopup(): Promise<void> {
  await confirmUser(translate("Please provide microphone access to continue."), {
    title: translate("Microphone Access Required"),
    hint: translate("Give Kessaro access in your system settings"),
    acceptButtonLabel: translate("Got it"),
    hasCancelButton: false,
  });
}
