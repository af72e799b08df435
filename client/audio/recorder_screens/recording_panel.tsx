/*
 * Shows the recording session as a waiting notice, a set of running controls or a start form. The
 * session holds the state, which the components read through its hooks; presses go to the
 * recording controller or to `finishRecording`, so that hardly anything is kept here. Whether
 * notes are given decides much of the look: with them come highlights, key moments and, in live
 * mode, a transcript, without them a way to discard. The status line and the silence notice can
 * also stand outside the panel.
 */
import type { ReactElement, ReactNode } from "react";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useElementSize } from "#client/ui/hooks/use_resize_observer.ts";
import { FlagIcon, PauseThickerIcon, RecordLectureIcon, StopIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { sourceReaders } from "../needs.ts";
import { GlobalAudioRecordingController, recordingWaveformTracker } from "../recording/recording_controller.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { recordingSettings } from "../recording/recording_settings.ts";
import { finishRecording } from "./finish_recording.ts";
import { highlightMenu } from "./highlight_menu.tsx";
import { type RecordingHighlight, useKeyMoments } from "./key_moments.ts";
import { LanguageChoice, RecordingAudioSourcePicker, TranscriptionChoice } from "./recorder_choices.tsx";
import { RecordingHistoryList } from "./recording_history.tsx";
import { RecordingWaveform } from "./waveform.tsx";

interface RecordingPanelProps {
  /** Where the notes are. Without it the sound goes into a line, and nobody marks moments of it. */
  document?: ZibObject;
  /** Those that the document has already. */
  audioRecordings?: readonly ZibObject[];
  /**
   * Disables the start button and takes play and delete from the history. A recording that already
   * runs keeps its controls, since `ActiveRecording` is not given this.
   */
  readOnly?: boolean;
  onStartRecording(): void;
}

/** What one sees of the recording of this page, or what begins one. */
export function RecordingPanel(props: RecordingPanelProps): ReactElement {
  const { isSessionActive, isUploading, showFinishing } = LectureRecordingSession.useRecordingState("recording-panel");
  // Tested first, so the notice replaces the controls even while the session still counts as
  // active.
  if (showFinishing) return <Waiting>{translate("Finishing recording...")}</Waiting>;
  // An upload beside an active session stays unmentioned, so the controls of the running recording
  // remain in reach.
  if (!isSessionActive && isUploading) return <Waiting>{translate("Uploading recording...")}</Waiting>;
  return isSessionActive ? <ActiveRecording notes={props.document} /> : <BeforeRecording {...props} />;
}

function Waiting({ children }: { children: ReactNode }): ReactElement {
  return (
    <div className="flex flex-col items-center gap-3 py-12 text-ui zq-clr-content-secondary">
      <Spinner size={28} />
      {children}
    </div>
  );
}

/** Whether sound comes in, in a word and a colour. */
export function RecordingStatus(): ReactElement {
  // The dot has the danger colour only while sound is captured and a neutral one in the other
  // phases. Idle has no dot, though the words beside it are shown in any case.
  const { isCapturing, phase, showFinishing } = LectureRecordingSession.useRecordingState("recording-status");
  return (
    <span className="flex min-w-0 items-center gap-2 font-medium text-ui">
      {phase !== "idle" && (
        <i className={`size-2 shrink-0 rounded-full ${isCapturing ? "bg-(--danger)" : "bg-(--border-strong)"}`} />
      )}
      <span className="truncate">{nameOfPhase(phase, showFinishing)}</span>
    </span>
  );
}

/**
 * Finishing outranks the phase: a paused recording that is being finished reads as finishing, not
 * as paused. The last line takes whatever phase is not named above it, so a new phase needs its
 * own test before that line, or it reads as recording.
 */
function nameOfPhase(phase: string, isFinishing: boolean): string {
  if (isFinishing) return translate("Finishing recording...");
  if (phase === "starting") return translate("Starting recording...");
  if (phase === "resuming") return translate("Resuming recording...");
  if (phase === "pausing") return translate("Saving pause...");
  return phase === "paused" ? translate("Paused") : translate("Recording");
}

/**
 * Pausing is offered only where the session allows it. Finishing and discarding share `canFinish`,
 * so both are blocked at the same times.
 */
function ActiveRecording({ notes }: { notes?: ZibObject }): ReactElement {
  // The canvas needs its width as a number, so the box around it is measured. At least 1 is passed
  // on, which covers a box measured as 0.
  const [box, { width }] = useElementSize<HTMLDivElement>();
  const state = LectureRecordingSession.useRecordingState("recording-panel");
  return (
    <div>
      <div ref={box} className="pt-3">
        <RecordingWaveform
          tracker={recordingWaveformTracker}
          width={Math.max(1, width)}
          height={47}
          className={waveColour(state.isPausedUi)}
        />
      </div>
      <time className="mt-3 block text-center font-semibold text-2xl tabular-nums">
        {formatRecordingClock(state.elapsedSeconds)}
      </time>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only keeps its buttons from taking the caret */}
      <div className="mt-4 flex items-end justify-center gap-8" onMouseDown={keepCaret}>
        {notes && (
          <Menu options={() => highlightMenu(notes)}>
            <RecordControlButton label={translate("Highlight")} icon={FlagIcon} />
          </Menu>
        )}
        {state.allowPausing && <PauseOrResume {...state} />}
        <RecordControlButton
          variant="finish"
          label={translate("Finish")}
          icon={StopIcon}
          disabled={!state.canFinish}
          onClick={() => void finishRecording()}
        />
      </div>
      <NoSoundNotice className="mt-4 text-center" />
      {notes && <KeyMomentHint />}
      {!notes && (
        <Button
          kind="quiet"
          className="mt-4 w-full"
          disabled={!state.canFinish}
          onClick={() => void GlobalAudioRecordingController.discardRecording()}
        >
          {translate("Discard")}
        </Button>
      )}
      {notes && GlobalAudioRecordingController.getRecordingTranscriptionMode() === "live" && (
        <Button className="mt-5 w-full" onClick={() => void viewTranscript(notes)}>
          {translate("View Transcript")}
        </Button>
      )}
      {notes && <KeyMoments notes={notes} />}
    </div>
  );
}

/** A muted microphone still delivers silence, for hours. */
export function NoSoundNotice({ className = "" }: { className?: string }): ReactElement | null {
  const isSilent = LectureRecordingSession.showNoAudioDetectedWarning.useHook("NoSoundNotice");
  // Both hooks run before the early return, because React needs the same hooks in the same order
  // on each render. The source only picks the words: muting is suggested just when the microphone
  // is the source.
  const source = recordingSettings.selectedRecordingAudioSource.useHook();
  if (!isSilent) return null;
  return (
    <p role="alert" className={`text-sm zq-clr-content-danger ${className}`}>
      {source === "microphone"
        ? translate("No sound is coming in. Is the microphone muted?")
        : translate("No sound is coming in.")}
    </p>
  );
}

/**
 * Sets the text colour, which `RecordingWaveform` reads from its canvas to fill the bars. A class
 * that coloured only the background or border would leave the bars as they were.
 */
export const waveColour = (isPaused: boolean): string =>
  isPaused ? "text-(--border-strong)" : "zq-clr-content-accent";

/** Whoever writes meanwhile writes on after a press. */
export const keepCaret = (event: { preventDefault(): void }): void => event.preventDefault();

/**
 * `isPausedUi` picks which button stands here, while `canResume` and `canPause` merely enable it.
 * A recording that shows as paused but cannot resume yet therefore has a disabled Resume button
 * and not a Pause button.
 */
function PauseOrResume(state: { isPausedUi: boolean; canResume: boolean; canPause: boolean }): ReactElement {
  return state.isPausedUi ? (
    <RecordControlButton
      variant="primary"
      label={translate("Resume")}
      icon={RecordLectureIcon}
      disabled={!state.canResume}
      onClick={() => void GlobalAudioRecordingController.unpauseRecording()}
    />
  ) : (
    <RecordControlButton
      variant="primary"
      label={translate("Pause")}
      icon={PauseThickerIcon}
      disabled={!state.canPause}
      onClick={() => void GlobalAudioRecordingController.pauseRecording()}
    />
  );
}

/**
 * Opens the running recording in the other pane, so the notes stay in view, and hands the notes
 * along as the place it was opened from. Without a recording id, or if nothing is found under it,
 * the press has no effect.
 */
async function viewTranscript(notes: ZibObject): Promise<void> {
  const recordingId = LectureRecordingSession.getAudioRecordingDocumentId();
  const recording = recordingId && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(recordingId));
  if (!recording) return;
  await sourceReaders().openPDFOrWebOrAudioReader(recording, undefined, {
    forceOtherPane: true,
    newPaneIsFirst: false,
    fromDocumentSourcePill: notes,
  });
}

/**
 * Whatever is neither label, icon nor variant goes straight to the `button` element, so a property
 * added here must be one that the element knows.
 */
interface RecordControlButtonProps {
  label: string;
  icon: Icon;
  variant?: "default" | "primary" | "finish";
  disabled?: boolean;
  onClick?(): void;
}

/**
 * Hovering anywhere on the button, its label included, colours the circle, since the button is the
 * group. `group-enabled` leaves a disabled button unchanged; the primary look has no hover colour.
 */
const looksByVariant = {
  default: "size-10 zq-clr-border-strong zq-clr-content-secondary group-enabled:group-hover:zq-clr-background-tertiary",
  primary: "size-12 border-transparent bg-(--content-accent) zq-clr-content-on-accent",
  finish: "size-10 border-(--danger) text-(--danger) group-enabled:group-hover:bg-(--danger-soft)",
};

/**
 * Members are compared by identity with the component that is passed in, so a wrapped copy of an
 * icon would no longer be filled.
 */
const filledIcons = new Set<Icon>([PauseThickerIcon, StopIcon]);

/** A round button with its name below. */
function RecordControlButton({
  label,
  icon: ControlIcon,
  variant = "default",
  ...button
}: RecordControlButtonProps): ReactElement {
  return (
    <button
      type="button"
      className="group flex w-14 flex-col items-center gap-2 text-sm disabled:opacity-50"
      {...button}
    >
      <span className={`grid place-items-center rounded-full border transition-colors ${looksByVariant[variant]}`}>
        <ControlIcon
          size={variant === "primary" ? 18 : 16}
          className={filledIcons.has(ControlIcon) ? "[&_*]:fill-current" : undefined}
        />
      </span>
      {label}
    </button>
  );
}

/** Until somebody has read it. */
function KeyMomentHint(): ReactElement | null {
  const { hasSeenKeyMomentHint } = recordingSettings;
  // Read reactively, so the hint vanishes as soon as the button below stores the setting.
  const hasSeen = useReactive(() => hasSeenKeyMomentHint.get(), [], "KeyMomentHint");
  if (hasSeen) return null;
  return (
    <aside className="mt-5 rounded-md p-3 text-ui zq-clr-background-secondary">
      <h3 className="flex items-center gap-2 font-semibold">
        <span className="rounded-sm px-1.5 text-xs zq-clr-background-accent zq-clr-content-accent">
          {translate("New")}
        </span>
        {translate("Highlight Key Moment")}
      </h3>
      <p className="my-2 zq-clr-content-secondary">
        {translate("Capture whiteboards, flag key moments, or add notes.")}
      </p>
      <Button size="small" onClick={() => void hasSeenKeyMomentHint.set(true, NOT_FOR_UNDO)}>
        {translate("Got it")}
      </Button>
    </aside>
  );
}

/** A click on one shows its line in the notes. */
function KeyMoments({ notes }: { notes: ZibObject }): ReactElement | null {
  const moments = useKeyMoments(notes);
  // Without moments the whole section is left out, so that no heading or border stands over
  // nothing.
  if (moments.length === 0) return null;
  return (
    <section aria-label={translate("Key moments")} className="-mx-6 mt-7 border-t px-6 pt-4">
      <h2 className="mb-2 font-semibold text-sm zq-clr-content-secondary">{translate("Key moments")}</h2>
      <ul>
        {moments.map((moment) => (
          <RecordingHighlightRow key={moment.zibId} moment={moment} knowledgeBaseId={notes.owner} />
        ))}
      </ul>
    </section>
  );
}

/** With what was drawn on it, which has the size of its frame. */
const photoLook =
  "pointer-events-none [&_.line-image]:w-auto! [&_img]:max-h-[70px] [&_img]:w-auto! [&_img]:max-w-[70px]!";

function RecordingHighlightRow({
  moment: { kind, zibId, timestampSeconds, text, photo, isTicked },
  knowledgeBaseId,
}: {
  moment: RecordingHighlight;
  /**
   * The owner of the notes, because the line is looked up in its collection and not in that of
   * whatever is currently open.
   */
  knowledgeBaseId: string;
}): ReactElement {
  // Finds the line anew at each press, since a moment carries its id and not the object. If the
  // line is no longer found, the press does nothing. The checkbox and the text both go through
  // here.
  const change = async (act: (zib: ZibObject) => Promise<void>) => {
    const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
    if (zib) await act(zib);
  };
  return (
    <li className="flex gap-2 py-1.5 text-ui">
      <time className="w-12 shrink-0 pt-px text-sm tabular-nums zq-clr-content-tertiary">
        {formatRecordingClock(timestampSeconds)}
      </time>
      {kind === "flag" && (
        <Checkbox checked={isTicked} aria-label={text} onChange={() => void change((zib) => zib.toggleTodoStatus())} />
      )}
      <button
        type="button"
        aria-label={kind === "photo" ? translate("Photo") : undefined}
        className="min-w-0 flex-1 whitespace-pre-line text-start hover:zq-clr-content-accent"
        onClick={() => void change((zib) => zib.goToZib())}
      >
        {photo ? <RichTextViewer richText={[photo]} className={photoLook} /> : text}
      </button>
    </li>
  );
}

/**
 * Past recordings come first if there are some; otherwise an introduction fills the top. Without a
 * document there is no history, even if recordings are passed, and the choices of transcription
 * and language are left out.
 */
function BeforeRecording({
  document,
  audioRecordings = [],
  readOnly,
  onStartRecording,
}: RecordingPanelProps): ReactElement {
  // The test of `document` serves the types as well: TypeScript narrows it through this constant,
  // and the list demands a document. An omitted `audioRecordings` counts as empty.
  const hasHistory = !!document && audioRecordings.length > 0;
  return (
    <div className="text-ui">
      {hasHistory && (
        <>
          <h2 className="mb-1 font-semibold text-sm zq-clr-content-secondary">{translate("Recordings")}</h2>
          <RecordingHistoryList {...{ document, audioRecordings, readOnly }} />
          <h2 className="-mx-6 mt-4 mb-3 border-t px-6 pt-4 font-semibold text-sm zq-clr-content-secondary">
            {translate("Record more")}
          </h2>
        </>
      )}
      {!hasHistory && (
        <div className="flex flex-col items-center pt-4 pb-5 text-center">
          <span className="mb-3 grid size-12 place-items-center rounded-full zq-clr-background-accent zq-clr-content-accent">
            <RecordLectureIcon size={22} />
          </span>
          <h2 className="font-semibold text-md">
            {document ? translate("Record Your Lecture") : translate("Record Audio")}
          </h2>
          <p className="mt-1 zq-clr-content-secondary">
            {document ? purposeOfRecording() : translate("Add an audio recording to your notes.")}
          </p>
        </div>
      )}
      <Button
        kind="primary"
        size="large"
        className="w-full"
        startEnhancer={RecordLectureIcon}
        disabled={readOnly}
        onClick={onStartRecording}
      >
        {translate("Start Recording")}
      </Button>
      <div className="-mx-2 mt-3 flex flex-col">
        <RecordingAudioSourcePicker />
        {document && <TranscriptionChoice />}
      </div>
      {document && (
        <div className="mt-3">
          <LanguageChoice />
        </div>
      )}
    </div>
  );
}

/**
 * A function and not a constant, so the text is translated at the time it is shown. Notes and
 * flashcards are promised only if a backend address is set.
 */
export const purposeOfRecording = (): string =>
  backendBaseUrl
    ? translate("We'll turn it into notes and flashcards as you go.")
    : translate("Afterwards a click on a note plays what was said when you wrote it.");
