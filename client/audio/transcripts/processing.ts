import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { reportAudioError } from "../audio_log.ts";

/** What becomes of a recording once it has ended, in this order. */
export const recordingProcessingSteps = ["saving", "transcription", "cleanup", "summary"] as const;
export type RecordingProcessingStep = (typeof recordingProcessingSteps)[number];

export interface RecordingProcessingState {
  documentId: string;
  status: "idle" | "processing" | "waiting-for-connection" | "success" | "failure";
  /** "screen": the user watches it. Else they are told when it is done. */
  presentation: "screen" | "background";
  activeStep?: RecordingProcessingStep;
  completedSegmentCountByStep: Readonly<Record<RecordingProcessingStep, number>>;
  /** A segment is one file. */
  totalSegmentCount: number;
  /** `isSilent`: a server has listened to all segments, and nobody speaks. */
  failure?: { step: RecordingProcessingStep; reason: string; isSilent?: boolean };
  recordingDurationSeconds: number;
  /** Milliseconds since the epoch. */
  startedAtMs?: number;
}

const NOTHING_DONE = { saving: 0, transcription: 0, cleanup: 0, summary: 0 };
const idleStateOf = (documentId: string): RecordingProcessingState => ({
  documentId,
  status: "idle",
  presentation: "background",
  completedSegmentCountByStep: NOTHING_DONE,
  totalSegmentCount: 1,
  recordingDurationSeconds: 60,
});

const states = new ReactiveMap<string, RecordingProcessingState>("recordingProcessing");
const keyOf = (documentId: string) => `audioTranscriptProcessing:${currentKnowledgeBaseId()}:${documentId}`;

/** Reactive. */
export const processingStateOf = (documentId: string): RecordingProcessingState =>
  states.get(documentId) ?? idleStateOf(documentId);

/** Reactive. */
export const isBeingProcessed = (documentId: string): boolean =>
  ["processing", "waiting-for-connection"].includes(processingStateOf(documentId).status);

/** The next page knows of it too. */
export function setRecordingProcessingState(
  documentId: string,
  change: (before: RecordingProcessingState) => RecordingProcessingState,
): void {
  const state = change(states.getNonReactive(documentId) ?? idleStateOf(documentId));
  states.set(documentId, state);
  try {
    localStorageIfAny()?.setItem(keyOf(documentId), JSON.stringify(state));
  } catch (error) {
    reportAudioError("processing-state-save", error, { recordingDocumentId: documentId });
  }
}

export function beginProcessing(documentId: string, totalSegmentCount: number, recordingDurationSeconds: number): void {
  setRecordingProcessingState(documentId, ({ presentation }) => ({
    ...idleStateOf(documentId),
    presentation,
    status: "processing",
    activeStep: "saving",
    totalSegmentCount: Math.max(1, totalSegmentCount),
    recordingDurationSeconds: Math.max(1, recordingDurationSeconds),
    startedAtMs: Date.now(),
  }));
}

/** One more segment has this step behind it. */
export function completeSegment(documentId: string, step: RecordingProcessingStep): void {
  setRecordingProcessingState(documentId, (before) => {
    const counts = before.completedSegmentCountByStep;
    const completedSegmentCountByStep = { ...counts, [step]: counts[step] + 1 };
    return {
      ...before,
      completedSegmentCountByStep,
      activeStep: getCurrentProcessingStep({ ...before, completedSegmentCountByStep }),
    };
  });
}

export function failProcessing(
  documentId: string,
  reason: string,
  step?: RecordingProcessingStep,
  isSilent?: boolean,
): void {
  setRecordingProcessingState(documentId, (before) => ({
    ...before,
    status: "failure",
    failure: { step: step ?? before.activeStep ?? "transcription", reason, isSilent },
  }));
}

/** Of all windows one at a time has a recording written down. */
export const whileProcessing = <Result>(documentId: string, run: () => Promise<Result>): Promise<Result> =>
  navigator.locks.request(keyOf(documentId), run);

/** While a recording is on screen: another window may have it written down. Answers the way to stop. */
export function followProcessing(documentId: string): () => void {
  const key = keyOf(documentId);
  const follow = (stored: string | null) => {
    const state = stateIn(stored, documentId);
    if (state) states.set(documentId, state);
  };
  const hear = (event: StorageEvent) => event.key === key && follow(event.newValue);
  addEventListener("storage", hear);
  follow(readLocalStorage(key));
  if (states.getNonReactive(documentId)?.status === "processing") void tellOfInterruption(documentId);
  return () => removeEventListener("storage", hear);
}

/**
 * What a page has begun and left is not taken up again by itself: it may cost something. It isn't stored: the news that another
 * window has come to its end may still be on its way.
 */
const tellOfInterruption = (documentId: string) =>
  whileProcessing(documentId, async () => {
    const state = states.getNonReactive(documentId);
    if (state?.status !== "processing") return;
    const reason = translate("Processing was interrupted. Please try again.");
    const step = state.activeStep ?? "transcription";
    states.set(documentId, { ...state, status: "failure", failure: { step, reason } });
  });

function stateIn(stored: string | null, documentId: string): RecordingProcessingState | undefined {
  try {
    const state = stored ? (JSON.parse(stored) as RecordingProcessingState) : undefined;
    return state?.documentId === documentId ? state : undefined;
  } catch (error) {
    reportAudioError("processing-state-restore", error, { recordingDocumentId: documentId });
    return undefined;
  }
}

function getCurrentProcessingStep({
  completedSegmentCountByStep: counts,
  totalSegmentCount,
}: Pick<RecordingProcessingState, "completedSegmentCountByStep" | "totalSegmentCount">): RecordingProcessingStep {
  return recordingProcessingSteps.find((step) => counts[step] < totalSegmentCount) ?? "summary";
}

/** In whole minutes, at least one. A server takes about as long as somebody who listens. */
export function estimateRemainingProcessingMinutes(
  {
    activeStep,
    recordingDurationSeconds,
    startedAtMs,
  }: Pick<RecordingProcessingState, "activeStep" | "recordingDurationSeconds" | "startedAtMs">,
  now = Date.now(),
): number {
  const total = Math.max(1, Math.ceil(recordingDurationSeconds / 60));
  if (startedAtMs === undefined) return total;
  const stepsDone = Math.max(0, recordingProcessingSteps.indexOf(activeStep ?? "saving")) / 4;
  const minutesPassed = (now - startedAtMs) / 60_000;
  return Math.max(1, Math.ceil(total * (1 - 0.75 * stepsDone) - 0.25 * minutesPassed));
}

export type StepStatus = "done" | "current" | "failed" | "upcoming";

export function statusOfStep(
  step: RecordingProcessingStep,
  {
    activeStep,
    completedSegmentCountByStep,
    failure,
    status,
    totalSegmentCount,
  }: Omit<RecordingProcessingState, "documentId" | "presentation" | "recordingDurationSeconds">,
): StepStatus {
  if (status === "success") return "done";
  const place = recordingProcessingSteps.indexOf(step);
  const reached = recordingProcessingSteps.indexOf(failure?.step ?? activeStep ?? "saving");
  if (failure) return place === reached ? "failed" : place < reached ? "done" : "upcoming";
  if (!activeStep) return "upcoming";
  if (place < reached || completedSegmentCountByStep[step] >= totalSegmentCount) return "done";
  return place === reached ? "current" : "upcoming";
}
