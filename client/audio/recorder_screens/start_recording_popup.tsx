import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FolderOneIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { folderQuestions } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { createAudioRecordingInFolder } from "../recording/start_recording.ts";
import { RecordingAudioSourcePicker, TranscriptionChoice } from "./recorder_choices.tsx";
import { purposeOfRecording } from "./recording_panel.tsx";

interface StartRecordingOptions {
  /** The folder of the new notes. Nothing stands for the top level. */
  initialDestination?: ZibObject;
  focusId?: FocusId;
}

/** Records a lecture into notes that are still to be made. */
export function openStartRecordingPopup(options: StartRecordingOptions = {}): void {
  void recordUsage("AudioViewerOpenedStartRecordingPopup");
  setPopupContent(<StartRecordingPopup {...options} />, { title: translate("Record Lecture"), size: "sm" });
}

function StartRecordingPopup({ initialDestination: folder, focusId }: StartRecordingOptions): ReactElement {
  const start = async () => {
    await closePopup(false);
    await createAudioRecordingInFolder(folder, focusId, { openUserNotesDocumentInCurrentPane: true });
  };
  const chooseFolder = () => {
    // The question takes the place of this popup, which comes back after it.
    let chosen = folder;
    folderQuestions().ofRecording?.({
      initialFolder: folder,
      onSelectFolder: (next) => {
        chosen = next;
      },
      onBack: () => openStartRecordingPopup({ initialDestination: chosen, focusId }),
    });
  };
  return (
    <div className="flex flex-col gap-4 text-ui">
      <p className="zq-clr-content-secondary">{purposeOfRecording()}</p>
      <div>
        <div className="mb-1.5 text-sm zq-clr-content-secondary">{translate("Save to")}</div>
        <Button className="w-full justify-start!" startEnhancer={FolderOneIcon} onClick={chooseFolder}>
          <span className="min-w-0 truncate font-normal">{folder?.getKeyAsString() || translate("All Notes")}</span>
        </Button>
      </div>
      <TranscriptionChoice look="field" />
      <RecordingAudioSourcePicker look="field" />
      <Button
        kind="primary"
        size="large"
        className="mt-1 w-full"
        startEnhancer={RecordLectureIcon}
        data-autofocus
        onClick={() => void start()}
      >
        {translate("Start Recording")}
      </Button>
    </div>
  );
}
