import { type ReactElement, useEffect, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FlagIcon, FolderOneIcon, RecordLectureIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { fileImport, folderQuestions } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { recordingSettings } from "../recording/recording_settings.ts";
import { createAudioRecordingInFolder } from "../recording/start_recording.ts";
import { LanguageChoice, RecordingAudioSourcePicker, TranscriptionChoice } from "./recorder_choices.tsx";
import { purposeOfRecording } from "./recording_panel.tsx";

const OPENED = "AudioViewerOpenedStartRecordingPopup";
const { hasOpenedLectureRecorder } = recordingSettings;

interface StartRecordingOptions {
  /** The folder of the new notes. Null stands for the top level, nothing for the folder of all that is brought in. */
  initialDestination?: ZibObject | null;
  focusId?: FocusId;
}

/** Records a lecture into notes that are still to be made. */
export function openStartRecordingPopup({ focusId, initialDestination }: StartRecordingOptions = {}): void {
  void recordUsage(OPENED);
  const form = (
    <RecordingStartForm
      initialFolder={initialDestination}
      // The question takes the place of this popup, which comes back after it.
      onFolderChosen={(folder) => openStartRecordingPopup({ initialDestination: folder, focusId })}
      onStart={async (folder) => {
        await closePopup(false);
        await createAudioRecordingInFolder(folder, focusId, { openUserNotesDocumentInCurrentPane: true });
      }}
    />
  );
  const title = backendBaseUrl ? translate("Record & Transcribe Lecture") : translate("Record Lecture");
  setPopupContent(form, { title, size: "sm" });
}

/** It may have to be made. Who takes back what they wrote last must not take it away. */
async function usualFolder(): Promise<ZibObject | undefined> {
  const { getDefaultFolder } = fileImport();
  return writeGuarantee("folderOfRecordings", { pauseUndoRedo: true }, async () =>
    getDefaultFolder?.(currentKnowledgeBaseId()),
  );
}

/** Null stands for the top level, nothing for the folder of all that is brought in. */
type Place = ZibObject | null | undefined;

interface RecordingStartFormProps {
  initialFolder?: Place;
  /** After the question for another folder, whether there is one or not. */
  onFolderChosen?(folder: Place): void;
  onStart?(folder: ZibObject | undefined): void;
  /** A picture of the form: it stores nothing and looks for no microphone. */
  isPreview?: boolean;
}

/** What one chooses before a recording into new notes. */
export function RecordingStartForm(props: RecordingStartFormProps): ReactElement {
  const { initialFolder, isPreview = false, onFolderChosen, onStart } = props;
  const [chosenFolder, setFolder] = useState(initialFolder);
  useEffect(() => {
    if (isPreview || initialFolder !== undefined) return;
    void fileImport()
      .findDefaultFolder?.(currentKnowledgeBaseId())
      // Whoever has chosen one meanwhile means that.
      .then((usual) => setFolder((chosen) => (chosen === undefined ? usual : chosen)));
  }, [isPreview, initialFolder]);
  const [isFirst] = useState(() => !hasOpenedLectureRecorder.getNonReactive());
  useEffect(() => {
    if (!isPreview) return () => void hasOpenedLectureRecorder.set(true, NOT_FOR_UNDO);
  }, [isPreview]);
  const chooseFolder = () => {
    let chosen = chosenFolder;
    folderQuestions().ofRecording?.({
      initialFolder: chosenFolder ?? undefined,
      onSelectFolder: (next) => {
        chosen = next ?? null;
        setFolder(chosen);
      },
      onBack: () => onFolderChosen?.(chosen),
    });
  };
  const hasUsualFolder = chosenFolder === undefined && !!fileImport().getDefaultFolder;
  const nameOfPlace = hasUsualFolder ? translate("Uploads") : translate("All Notes");
  return (
    <div className="flex flex-col gap-4 text-ui" inert={isPreview}>
      {isFirst ? <RecordingBenefits /> : <p className="zq-clr-content-secondary">{purposeOfRecording()}</p>}
      <div>
        <div className="mb-1.5 text-sm zq-clr-content-secondary">{translate("Save to")}</div>
        <Button className="w-full justify-start!" startEnhancer={FolderOneIcon} onClick={chooseFolder}>
          <span className="min-w-0 truncate font-normal">{chosenFolder?.getKeyAsString() || nameOfPlace}</span>
        </Button>
      </div>
      <TranscriptionChoice look="field" />
      <LanguageChoice />
      {!isPreview && <RecordingAudioSourcePicker look="field" />}
      <Button
        kind="primary"
        size="large"
        className="mt-1 w-full"
        startEnhancer={RecordLectureIcon}
        data-autofocus
        onClick={async () => onStart?.(chosenFolder === undefined ? await usualFolder() : (chosenFolder ?? undefined))}
      >
        {translate("Start Recording")}
      </Button>
    </div>
  );
}

interface FlowPreviewProps {
  /** A usage event. */
  trackable: string;
  /** For events of other features. */
  fallback: ReactElement | null;
  scale: number;
}

/** A small picture of what somebody saw when that happened. */
export function LectureRecorderFlowPreview({ fallback, scale, trackable }: FlowPreviewProps): ReactElement | null {
  if (trackable !== OPENED) return fallback;
  const [width, height] = [800, 500];
  return (
    <div
      aria-hidden
      className="overflow-hidden rounded-md border"
      style={{ width: width * scale, height: height * scale }}
    >
      <div className="grid origin-top-left place-items-center" style={{ width, height, scale }}>
        <div className="w-[420px] rounded-lg border p-6 shadow-50 zq-clr-background-elevated">
          <RecordingStartForm isPreview />
        </div>
      </div>
    </div>
  );
}

/** For who has never recorded anything. */
function RecordingBenefits(): ReactElement {
  const benefits = [
    { icon: RecordLectureIcon, text: translate("Never miss a key detail.") },
    ...(backendBaseUrl
      ? [{ icon: SparklesOneIcon, text: translate("Get AI transcript, study guide, flashcards, quizzes, and more.") }]
      : []),
    { icon: FlagIcon, text: translate("Optionally take photos or notes while recording.") },
  ];
  return (
    <ul className="flex flex-col gap-2 rounded-md p-3 zq-clr-background-secondary">
      {benefits.map(({ icon: BenefitIcon, text }) => (
        <li key={text} className="flex gap-2.5">
          <BenefitIcon size={16} className="mt-0.5 shrink-0 zq-clr-content-accent" />
          {text}
        </li>
      ))}
    </ul>
  );
}
