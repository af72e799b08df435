/*
 * Runs a rewarded screen recording from start to result and sends its slices to the backend while
 * it goes on. `startScreenRecording` asks the backend for a session and a segment, then hands the
 * streams to the injected `record`, whose slices come back through `upload`. `pause` and
 * `finishScreenRecording` both go through `endRecording`, which stops the recorder and waits for
 * the uploads still under way. The phase in `state` decides which calls are let through, and the
 * session id kept there turns the next start into a resumption.
 */
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { retryUploadRequest } from "#client/storage/backend/file_uploads.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { sendRequest } from "#libs/shared/http_request.ts";

export type RecordingPhase =
  | "none"
  | "recording"
  | "pausing"
  | "paused"
  | "finishing"
  /** It was too short to count, which stands on screen for a moment. */
  | "endingEarly"
  | "finished";

interface RewardResult {
  rewardGranted: boolean;
}

interface SessionState {
  /**
   * Present from the first successful start until the session is finished or ends early, and kept
   * when an upload fails, so that the user can go on or finish again.
   */
  phase: RecordingPhase;
  /** Survives pauses: the backend counts what was recorded in all parts of one session. */
  sessionId?: string;
  /** What it had counted when this part began. */
  baseRecordedMs: number;
  result?: RewardResult;
}

export interface Slice {
  blob: Blob;
  durationMs: number;
  speechMs: number;
  /**
   * Together these tell a slice from the others: `index` counts within one segment, and the
   * backend names the segment at each start.
   */
  fields: { sessionId: string; segment: number; index: number };
}

/** Cuts what the user shows and says into slices. */
export interface SliceRecorder {
  readonly recordedMs: number;
  /** Resolves when the last slice has been handed over. */
  stop(): Promise<void>;
}

export interface RecorderOptions {
  sessionId: string;
  segment: number;
  microphone: MediaStream;
  screen: MediaStream;
  onSlice(slice: Slice): Promise<void>;
  onSharingEnded(): void;
}

/** Shorter sessions earn nothing. */
const LEAST_RECORDED_MS = 600_000;
const TELLS_OF_EARLY_END_MS = 3000;
const RETRY_DELAYS_MS = [3000, 6000];

/**
 * Shared by all resets, so it must not be changed in place; `change` makes a new object each time.
 */
const nothing: SessionState = { phase: "none", baseRecordedMs: 0 };

/** Users of a study record their screen and what they say. The backend alone decides whether that earns the reward. */
export class RewardSession {
  readonly state = new ReactiveVar<SessionState>(nothing, Object.is, "screenRecordingReward");
  private recorder?: SliceRecorder;
  /**
   * Holds the bare upload promises, without the error handling that `upload` adds, so that a
   * failure also reaches whoever waits in `endRecording`.
   */
  private uploads = new Set<Promise<unknown>>();
  private hasUploadFailed = false;

  constructor(private readonly record: (options: RecorderOptions) => SliceRecorder) {}

  /** Begins a session, or goes on with the present one. */
  async startScreenRecording(microphone: MediaStream, screen: MediaStream): Promise<void> {
    const { sessionId } = this.state.getNonReactive();
    const isResuming = sessionId !== undefined;
    // If the start fails, no recorder is there to stop the tracks later, and microphone and screen
    // would stay captured.
    const release = () => {
      for (const track of [...microphone.getTracks(), ...screen.getTracks()]) track.stop();
    };
    try {
      const opened = await post<{ sessionId: string; segment: number; recordedMs: number }>("start", { sessionId });
      // Each part that starts may show the upload message once again.
      this.hasUploadFailed = false;
      this.recorder = this.record({
        sessionId: opened.sessionId,
        segment: opened.segment,
        microphone,
        screen,
        onSlice: (slice) => this.upload(slice),
        onSharingEnded: () => void this.pause(),
      });
      void recordUsage(`ScreenRecordingRewardRecording${isResuming ? "Resumed" : "Started"}`);
      // The count comes from the backend, not from the local sum, so a resumed part builds on what
      // was really received.
      this.state.set({ phase: "recording", sessionId: opened.sessionId, baseRecordedMs: opened.recordedMs });
    } catch (error) {
      release();
      // A refusal that came with a status carries a message for the user; other errors get the
      // general text.
      const refusal = error instanceof DomainError && error.transportStatusCode ? error.message : "";
      toast.error(refusal || translate("Recording couldn't start. Please try again."));
      this.change({ phase: isResuming ? "paused" : "none" });
    }
  }

  async pause(): Promise<void> {
    // Also called when sharing ends and when an upload fails, perhaps several times or while
    // finishing; only the first call during a recording does something.
    if (this.state.getNonReactive().phase !== "recording") return;
    this.change({ phase: "pausing" });
    // A failed upload is told but doesn't keep the session from becoming paused.
    await this.endRecording().catch((error) => this.tellOfFailedUpload(error));
    this.change({ phase: "paused" });
  }

  /** The user says that it is done. */
  async finishScreenRecording(): Promise<void> {
    const { baseRecordedMs, phase, sessionId } = this.state.getNonReactive();
    if (!sessionId || phase === "pausing" || phase === "finishing" || phase === "endingEarly") return;
    void recordUsage("ScreenRecordingRewardClickedDone");
    // Must be worked out before `endRecording`, which moves the recorder's time into the base and
    // drops the recorder. With 480,000 ms from before and 130,000 ms in this part the sum is
    // 610,000, so it counts; exactly 600,000 counts too. After a pause the base alone is compared.
    const endsEarly = baseRecordedMs + (this.recorder?.recordedMs ?? 0) < LEAST_RECORDED_MS;
    const begun = currentTimeMs();
    this.change({ phase: endsEarly ? "endingEarly" : "finishing" });
    try {
      await this.endRecording();
      const result = await post<RewardResult>("done", { sessionId });
      if (result.rewardGranted) void recordUsage("ScreenRecordingRewardGranted");
      // Starting from `nothing` drops the session id, so a later start opens a new session.
      if (!endsEarly) return void this.state.set({ ...nothing, phase: "finished", result });
      // Stopping and asking the backend count towards the three seconds: if they took 1,200 ms,
      // this waits 1,800 ms more, and after a slow answer not at all.
      await sleep(Math.max(0, TELLS_OF_EARLY_END_MS - (currentTimeMs() - begun)));
      // The next one is a session of its own.
      this.state.set(nothing);
    } catch (error) {
      this.tellOfFailedUpload(error);
      // The session id is still there, so the user may resume or press done again.
      this.change({ phase: "paused" });
    }
  }

  private async endRecording(): Promise<void> {
    const recorder = this.recorder;
    // Cleared before the first wait, so a second call neither stops the same recorder twice nor
    // adds its time twice.
    this.recorder = undefined;
    // Read before `stop`, while the slice in progress is still part of the recorder's count.
    if (recorder) this.change({ baseRecordedMs: this.state.getNonReactive().baseRecordedMs + recorder.recordedMs });
    await recorder?.stop();
    // Must come after `stop`: the last slice joins the set while the recorder stops. One failed
    // upload rejects here and so reaches the caller.
    await Promise.all(this.uploads);
  }

  private upload(slice: Slice): Promise<void> {
    const uploading = uploadRecordingSlice(slice);
    this.uploads.add(uploading);
    // The recorder doesn't wait for this promise, so errors end here: the user is told and the
    // recording pauses. If `endRecording` waits for the same upload, it sees the failure as well,
    // and `hasUploadFailed` keeps the message from showing twice.
    return uploading
      .catch((error) => {
        this.tellOfFailedUpload(error);
        void this.pause();
      })
      .finally(() => this.uploads.delete(uploading));
  }

  private tellOfFailedUpload(error: unknown): void {
    console.warn("A part of the recording was not sent", error);
    if (this.hasUploadFailed) return;
    this.hasUploadFailed = true;
    toast.error(translate("Your recording could not be sent. Please check your connection and go on."));
  }

  private change(changes: Partial<SessionState>): void {
    this.state.set({ ...this.state.getNonReactive(), ...changes });
  }
}

const post = <T>(path: string, data: object): Promise<T> =>
  callServerApi(`/screen_recording_reward/${path}`, { method: "POST", data });

export function uploadRecordingSlice({ blob, durationMs, speechMs, fields }: Slice): Promise<void> {
  const statusOf = (error: unknown) => (error instanceof DomainError ? error.transportStatusCode : undefined);
  // One attempt is all three steps: get an address, put the film there, report it as uploaded. A
  // retry begins with a new address, and the report is sent only after the storage has accepted
  // the film.
  const attempt = async () => {
    const { signedUrl } = await post<{ signedUrl: string }>("slice_upload_url", fields);
    const headers = { "content-type": "video/webm" };
    const { status } = await sendRequest(signedUrl, { method: "PUT", data: blob, headers });
    if (status < 200 || status >= 300) {
      const error = new DomainError(status, "upload-failed", `Slice upload failed with status ${status}`);
      // `statusOf` reads this field, so without it the retry logic would not learn the status of a
      // refused upload.
      error.transportStatusCode = status;
      throw error;
    }
    await post("slice_uploaded", { ...fields, durationMs, speechMs });
  };
  return retryUploadRequest(attempt, statusOf, { retryDelaysMs: RETRY_DELAYS_MS });
}
