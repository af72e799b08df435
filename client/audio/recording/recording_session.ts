import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { growingRecordingId } from "../recording_on_screen.ts";
import { type RecordingPhase, recordingPhaseFlags } from "./recording_phases.ts";

export interface StoredSegment {
  fileName: string;
  durationSeconds: number;
}

/** When a segment was captured, so that notes find their place in the recording by the time at which they were made. */
export interface TimelineSegment {
  fileName: string;
  /** Milliseconds since the epoch. */
  startTime: number;
  /** Nothing while it is being captured. */
  endTime?: number;
}

export interface SegmentStoredEvent extends StoredSegment {
  /** The document of the recording. */
  zibId: string;
  revision: number;
}

export interface AudioInputDevice {
  deviceId: string;
  label: string;
}

/** Where a recording belongs: to its documents, or to the line that gets the sound. */
export interface RecordingDocuments {
  audioRecordingDocumentId?: string;
  userNotesDocumentId?: string;
  lineId?: string;
}

const TICK_MS = 200;

/**
 * The one recording of this page. Screens read it; `recording_controller.ts` alone writes it. Time comes from the clock of
 * the page and never from counted ticks, which are rare while the window is hidden.
 */
class RecordingSession {
  readonly phase = new ReactiveVar<RecordingPhase>("idle", undefined, "recordingPhase");
  /** Sound of the whole recording, without its pauses. */
  readonly elapsedSeconds = new ReactiveVar(0, undefined, "recordingElapsedSeconds");
  /** Of the last stored segment. Players read the recording anew when it changes. */
  readonly storedRevision = new ReactiveVar(0);
  readonly finishPending = new ReactiveVar(false);
  readonly audioRecordingDocumentId = new ReactiveVar<string | undefined>(undefined);
  readonly userNotesDocumentId = new ReactiveVar<string | undefined>(undefined);
  readonly lineId = new ReactiveVar<string | undefined>(undefined);
  readonly processAdditionalAudioInBackground = new ReactiveVar(false);
  readonly recordingTimelineSegments = new ReactiveVar<readonly TimelineSegment[]>([]);
  readonly allowPausing = new ReactiveVar(false);
  readonly liveTranscriptionStatus = new ReactiveVar("disabled");
  readonly liveTranscriptionProvider = new ReactiveVar<string | null>(null);
  readonly showNoAudioDetectedWarning = new ReactiveVar(false);
  readonly microphoneAccessDenied = new ReactiveVar(false);
  readonly isChangingAudioInput = new ReactiveVar(false);

  // A reset leaves these as they are.
  readonly isUploading = new ReactiveVar(false);
  /** False while a screen shows the recording as a whole. */
  readonly showRecordingIndicator = new ReactiveVar(true);
  readonly audioInputDevices = new ReactiveVar<readonly AudioInputDevice[]>([]);

  readonly segmentStored = new EventHub<SegmentStoredEvent>("segmentStored");

  private storedSegments: readonly StoredSegment[] = [];
  /** Ended segments whose last sound is not on the disk yet. */
  private unwrittenSegments: readonly StoredSegment[] = [];
  private activeSegment?: { fileName: string; startedAt: number };
  private frozenActiveSeconds?: number;
  private phaseBeforeResume: RecordingPhase = "paused";
  private ticker?: ReturnType<typeof setInterval>;
  private readonly revisionsByDocument = new Map<string, number>();

  constructor(private readonly now = () => performance.now()) {}

  getPhase = (): RecordingPhase => this.phase.getNonReactive();
  getAudioRecordingDocumentId = () => this.audioRecordingDocumentId.getNonReactive();
  getUserNotesDocumentId = () => this.userNotesDocumentId.getNonReactive();
  getStoredSegments = () => this.storedSegments;
  isFinishRequested = () => this.finishPending.getNonReactive() || this.getPhase() === "finishing";

  /** Not reactive. Read it again after every wait: the user may have acted on another screen. */
  flags = () => recordingPhaseFlags(this.getPhase(), this.finishPending.getNonReactive());
  isSessionActive = () => this.flags().isSessionActive;
  isCapturing = () => this.flags().isCapturing;
  isStartingOrResuming = () => this.flags().isStartingOrResuming;
  canPause = () => this.flags().canPause;
  canResume = () => this.flags().canResume;
  canFinish = () => this.flags().canFinish;
  canStartRecording = () => this.getPhase() === "idle";

  getActiveSegmentElapsedSeconds(): number {
    if (!this.activeSegment) return 0;
    return this.frozenActiveSeconds ?? (this.now() - this.activeSegment.startedAt) / 1000;
  }

  /** In a view component. The name tells in diagnostics where it runs. */
  useRecordingState(name: string) {
    return useTrackerReactive(
      () => ({
        phase: this.phase.get(),
        elapsedSeconds: this.elapsedSeconds.get(),
        ...recordingPhaseFlags(this.phase.get(), this.finishPending.get()),
        isUploading: this.isUploading.get(),
        allowPausing: this.allowPausing.get(),
        userNotesDocumentId: this.userNotesDocumentId.get(),
        audioRecordingDocumentId: this.audioRecordingDocumentId.get(),
        lineId: this.lineId.get(),
      }),
      [this],
      name,
    );
  }

  useIsSessionActive(name: string): boolean {
    return useTrackerReactive(() => recordingPhaseFlags(this.phase.get()).isSessionActive, [this], name);
  }

  private enter(phase: RecordingPhase): void {
    this.phase.set(phase);
    growingRecordingId.set(phase === "recording" ? this.getAudioRecordingDocumentId() : undefined);
  }

  markStartingSegment(kind: "initial" | "resume", documents?: RecordingDocuments): void {
    if (kind === "resume") this.phaseBeforeResume = this.getPhase();
    if (documents) {
      this.audioRecordingDocumentId.set(documents.audioRecordingDocumentId);
      this.userNotesDocumentId.set(documents.userNotesDocumentId);
      this.lineId.set(documents.lineId);
    }
    this.enter(kind === "initial" ? "starting" : "resuming");
  }

  abortSegmentStart(kind: "initial" | "resume"): void {
    if (kind === "initial") this.resetRecordingSession();
    // The segment may have been stored meanwhile.
    else this.enter(this.activeSegment ? this.phaseBeforeResume : "paused");
  }

  /** Sound comes in from now on. */
  segmentStarted(fileName: string, startTime: number): void {
    this.activeSegment = { fileName, startedAt: this.now() };
    this.frozenActiveSeconds = undefined;
    this.recordingTimelineSegments.set([...this.recordingTimelineSegments.getNonReactive(), { fileName, startTime }]);
    this.enter("recording");
    this.ticker ??= setInterval(() => this.refreshTime(), TICK_MS);
  }

  markPausing(): void {
    this.enter("pausing");
  }

  markFinishing(): void {
    this.enter("finishing");
  }

  /** The time of the segment stands still from here on, however long it takes to store it. */
  prepareCaptureStop(): void {
    if (!this.activeSegment || this.frozenActiveSeconds !== undefined) return;
    this.frozenActiveSeconds = this.getActiveSegmentElapsedSeconds();
    const { fileName } = this.activeSegment;
    this.recordingTimelineSegments.set(
      this.recordingTimelineSegments
        .getNonReactive()
        .map((segment) => (segment.fileName === fileName ? { ...segment, endTime: Date.now() } : segment)),
    );
    this.stopTicking();
    this.refreshTime();
  }

  /** Whether it was the active segment, or one that had to wait for the disk. */
  storeSegment(fileName: string, durationSeconds: number): boolean {
    const wasWaiting = this.unwrittenSegments.some((segment) => segment.fileName === fileName);
    if (!wasWaiting && this.activeSegment?.fileName !== fileName) {
      console.warn("storeSegment ignored: not of this recording", fileName);
      return false;
    }
    const segment = { fileName, durationSeconds: Math.max(0, durationSeconds) };
    this.storedSegments = [...this.storedSegments, segment];
    if (wasWaiting) this.unwrittenSegments = this.unwrittenSegments.filter((each) => each.fileName !== fileName);
    else this.forgetActiveSegment();
    this.refreshTime();
    const zibId = this.getAudioRecordingDocumentId();
    if (!zibId) return true;
    const revision = (this.revisionsByDocument.get(zibId) ?? 0) + 1;
    this.revisionsByDocument.set(zibId, revision);
    this.storedRevision.set(revision);
    this.segmentStored.dispatchEvent({ zibId, revision, ...segment });
    return true;
  }

  /** The end of the segment waits in memory for the disk. The recording can go on with another one. */
  segmentStoreFailed(): void {
    if (!this.activeSegment) return;
    const durationSeconds = this.getActiveSegmentElapsedSeconds();
    this.unwrittenSegments = [...this.unwrittenSegments, { fileName: this.activeSegment.fileName, durationSeconds }];
    this.forgetActiveSegment();
    this.refreshTime();
  }

  /** As if it had never been captured. Another one may be under way by then. */
  dropSegment(dropped: string): void {
    const isKept = ({ fileName }: { fileName: string }) => fileName !== dropped;
    if (this.activeSegment && !isKept(this.activeSegment)) this.forgetActiveSegment();
    this.unwrittenSegments = this.unwrittenSegments.filter(isKept);
    this.recordingTimelineSegments.set(this.recordingTimelineSegments.getNonReactive().filter(isKept));
    this.refreshTime();
  }

  markPaused(): void {
    this.enter("paused");
  }

  finishSession(): void {
    this.resetRecordingSession();
  }

  resetRecordingSession(): void {
    this.forgetActiveSegment();
    this.storedSegments = [];
    this.unwrittenSegments = [];
    this.enter("idle");
    this.elapsedSeconds.set(0);
    this.storedRevision.set(0);
    this.finishPending.set(false);
    this.audioRecordingDocumentId.set(undefined);
    this.userNotesDocumentId.set(undefined);
    this.lineId.set(undefined);
    this.processAdditionalAudioInBackground.set(false);
    this.recordingTimelineSegments.set([]);
    this.allowPausing.set(false);
    this.liveTranscriptionStatus.set("disabled");
    this.liveTranscriptionProvider.set(null);
    this.showNoAudioDetectedWarning.set(false);
    this.microphoneAccessDenied.set(false);
    this.isChangingAudioInput.set(false);
  }

  private forgetActiveSegment(): void {
    this.stopTicking();
    this.activeSegment = undefined;
    this.frozenActiveSeconds = undefined;
  }

  private stopTicking(): void {
    clearInterval(this.ticker);
    this.ticker = undefined;
  }

  private refreshTime(): void {
    const ended = [...this.storedSegments, ...this.unwrittenSegments];
    const endedSeconds = ended.reduce((sum, { durationSeconds }) => sum + durationSeconds, 0);
    this.elapsedSeconds.set(endedSeconds + this.getActiveSegmentElapsedSeconds());
  }
}

export const LectureRecordingSession = new RecordingSession();
