/*
 * Leads to a new audio recording on a phone, through a function that asks for the start screen and
 * through the page that holds the start form. Both look for an active session first and then point
 * to its recorder, so that no second start is offered. The form passes the chosen folder on to the
 * code that creates the recording.
 */
import type { ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { phoneScreens } from "../needs.ts";
import { RecordingStartForm } from "../recorder_screens/start_recording_popup.tsx";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { createAudioRecordingInFolder } from "../recording/start_recording.ts";
import { confirmOpenRecorderWhilePracticing, expandMobileRecorder } from "./phone_recorder.tsx";

/** Begins a recording, or shows the one that runs. Answers whether something is on screen for it. */
export async function openMobileStartRecording(folderId?: string): Promise<boolean> {
  void recordUsage("AudioViewerClickedRecord");
  // With a session running, folderId is not used, and the answer is that of expandMobileRecorder.
  if (LectureRecordingSession.isSessionActive()) return expandMobileRecorder();
  // Asked before the popup is counted, so a refusal leaves only the click in the usage.
  if (!(await confirmOpenRecorderWhilePracticing())) return false;
  void recordUsage("AudioViewerOpenedStartRecordingPopup");
  phoneScreens().showStart?.(folderId);
  return true;
}

/** A page of its own, with the folder that gets the notes in its address. */
export function MobileStartRecordingPage({ folderId }: { folderId?: string }): ReactElement | null {
  const isActive = LectureRecordingSession.useIsSessionActive("MobileStartRecordingPage");
  // Without a folderId the page is ready at once and has no folder. With one, isKnown stays false
  // until the lookup gives the folder.
  const { folder, isKnown } = useReactive(
    () => {
      const folder = folderId ? getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(folderId) : undefined;
      return { folder, isKnown: !folderId || !!folder };
    },
    [folderId],
    "MobileStartRecordingPage",
  );
  // Stands before the check for the folder, so that this notice does not wait for the lookup.
  if (isActive) {
    return (
      <EmptyState
        icon={RecordLectureIcon}
        title={translate("An audio recording is already in progress.")}
        action={<Button onClick={() => void expandMobileRecorder()}>{translate("Show the recorder")}</Button>}
      />
    );
  }
  // The form takes the folder as its initial value, so it is not mounted before the folder is
  // there.
  if (!isKnown) return null;
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto max-w-[460px] p-5 sm:pt-12">
        <RecordingStartForm
          initialFolder={folder}
          onStart={(chosen) =>
            void createAudioRecordingInFolder(chosen, undefined, { openUserNotesDocumentInCurrentPane: true })
          }
        />
      </div>
    </div>
  );
}
