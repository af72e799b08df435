/*
 * Keeps a small bar at the bottom of the window from which a running recording can be watched,
 * annotated, paused and finished. showRecordingBar mounts it in a React root of its own beside the
 * rest of the app, so it outlives the view or popup that asked for it. From then on the session
 * state and showRecordingIndicator decide whether anything is drawn, and the clicks go to the
 * recording controller, the highlight menu or the questions for finishing and deleting.
 */
import type { ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { coverBelow } from "#client/editor/outline/view/outline_view.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { AudioLevelIndicator } from "#client/ui/controls/audio_levels.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FlagIcon, PauseThickerIcon, RecordLectureIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { GlobalAudioRecordingController, recordingWaveformTracker } from "../recording/recording_controller.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { showRecorderOf } from "../recording_on_screen.ts";
import { askToDeleteRecording } from "./delete_question.ts";
import { finishRecording } from "./finish_recording.ts";
import { highlightMenu } from "./highlight_menu.tsx";
import { keepCaret, NoSoundNotice, RecordingStatus, waveColour } from "./recording_panel.tsx";
import { RecordingWaveform } from "./waveform.tsx";

/**
 * Never set back: the root stays in the page after a recording, and RecordingBar draws nothing
 * until the next one.
 */
let isMounted = false;

/** What one sees of a recording wherever one is in the window, while no recorder is open. It goes with the recording. */
export function showRecordingBar(): void {
  if (isMounted) return;
  // Set before rendering, so a second call at once adds no second bar.
  isMounted = true;
  const host = document.createElement("div");
  document.body.append(host);
  createRoot(host).render(<RecordingBar />);
}

/**
 * React calls this ref with the element when the bar appears and with null when it goes. In a
 * window 800 high with the bar's top at 680, it reports 120 as covered, and 0 once the bar is
 * gone. It is defined outside the component so that it stays the same function; a new one at each
 * render would be called and measure again with every tick of the clock.
 */
const keepLinesAbove = (bar: HTMLElement | null): void =>
  coverBelow(bar ? innerHeight - bar.getBoundingClientRect().top : 0);

function RecordingBar(): ReactElement | null {
  const state = LectureRecordingSession.useRecordingState("recording-bar");
  const isIndicatorShown = LectureRecordingSession.showRecordingIndicator.useHook("recording-bar");
  const notes = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(state.userNotesDocumentId ?? ""),
    [state.userNotesDocumentId],
    "recording-bar",
  );
  // Returning nothing also removes the section, which frees the covered space through its ref.
  if (!state.isSessionActive || !isIndicatorShown) return null;
  // Until the notes are found, the recorder cannot be opened from here and Annotate is left out.
  // Pausing and finishing do not depend on them.
  return (
    <section
      ref={keepLinesAbove}
      aria-label={translate("Recording")}
      onMouseDown={keepCaret}
      className="-translate-x-1/2 fixed bottom-[72px] left-1/2 z-10 flex max-w-[calc(100vw-16px)] items-center gap-2 rounded-md border zq-clr-border zq-clr-background-elevated py-1.5 pr-1.5 pl-3 text-ui shadow-lg"
    >
      <button
        type="button"
        title={translate("Show the recorder")}
        disabled={!notes}
        className="flex min-w-0 items-center gap-2"
        onClick={() => notes && showRecorderOf(notes)}
      >
        <RecordingStatus />
        <span className="sm:hidden">
          <AudioLevelIndicator tracker={recordingWaveformTracker} isPaused={state.isPausedUi} />
        </span>
        <RecordingWaveform
          tracker={recordingWaveformTracker}
          width={87}
          height={24}
          barSpacing={3}
          className={`max-sm:hidden ${waveColour(state.isPausedUi)}`}
        />
        <NoSoundNotice className="max-w-40 text-start leading-tight" />
        <time className="min-w-12 font-medium tabular-nums">{formatRecordingClock(state.elapsedSeconds)}</time>
      </button>
      {notes && <Annotate notes={notes} />}
      {state.allowPausing && <PauseOrResume {...state} />}
      <Button startEnhancer={StopIcon} disabled={!state.canFinish} onClick={() => void finishRecording()}>
        {translate("Finish")}
      </Button>
    </section>
  );
}

/**
 * Whether it is there at all is decided by allowPausing in RecordingBar. canPause and canResume
 * only disable the button that isPausedUi has picked.
 */
function PauseOrResume(state: { isPausedUi: boolean; canResume: boolean; canPause: boolean }): ReactElement {
  return state.isPausedUi ? (
    <IconButton
      icon={RecordLectureIcon}
      label={translate("Resume")}
      disabled={!state.canResume}
      onClick={() => void GlobalAudioRecordingController.unpauseRecording()}
    />
  ) : (
    <IconButton
      icon={PauseThickerIcon}
      label={translate("Pause")}
      disabled={!state.canPause}
      onClick={() => void GlobalAudioRecordingController.pauseRecording()}
    />
  );
}

function Annotate({ notes }: { notes: ZibObject }): ReactElement {
  // The bar may be seen far from the notes, so the entry that leads to them is asked for here. The
  // const keeps "divider" a literal type, as a plain string is no menu entry.
  const options = () => [
    ...highlightMenu(notes, { leadsToNotes: true }),
    "divider" as const,
    {
      label: translate("Delete/Discard Recording"),
      isDangerous: true,
      action: () => void askToDeleteRecording(),
    },
  ];
  return (
    <Menu options={options} placement="top">
      <IconButton icon={FlagIcon} label={translate("Add annotation")} />
    </Menu>
  );
}
