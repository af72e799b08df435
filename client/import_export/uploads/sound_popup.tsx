import { type DragEvent, type ReactElement, useRef, useState } from "react";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { KeptPlace } from "#client/editor/line/kept_place.ts";
import { extensionOf } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { RecordLectureIcon, UploadIcon, WebsiteIcon } from "#client/ui/icons/icons.ts";
import { inlineRecorder } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** Stored: never change one. */
const UploadPopupTab = { Upload: 0, Link: 1, Record: 3 } as const;
type UploadPopupTab = (typeof UploadPopupTab)[keyof typeof UploadPopupTab];

const lastTab = createSetting<UploadPopupTab>({
  key: "lastUsedFileSelectorNodePopupTab",
  syncType: SettingSyncType.Sync,
});

/** Asks for a sound, from a file, a microphone or the web, and puts it where the caret is. */
export function openSoundPopup({ line, nodes: [node], outline }: CommandLookup): void {
  if (!line || !node || !outline) return;
  const place = new KeptPlace(line, node.zibId);
  const insert = async (url: string) => {
    await closePopup();
    outline.texts.endTyping();
    await place.insert([{ i: RichTextElementKind.AUDIO, url }]);
    outline.texts.endTyping();
  };
  setPopupContent(<SoundPopup lineId={node.zibId} knowledgeBaseId={outline.notes.knowledgeBaseId} onSound={insert} />, {
    title: translate("Sound"),
    size: "sm",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
  });
}

const closeSoundPopup = () => void closePopup();

interface SoundPopupProps {
  lineId: string;
  knowledgeBaseId: string;
  onSound(url: string): Promise<void>;
}

function SoundPopup({ lineId, knowledgeBaseId, onSound }: SoundPopupProps): ReactElement {
  const [chosen, setChosen] = lastTab.useAsState();
  const { View: Recorder } = inlineRecorder();
  const tab = chosen === UploadPopupTab.Record && !Recorder ? UploadPopupTab.Upload : (chosen ?? UploadPopupTab.Upload);
  const tabs = [
    { value: UploadPopupTab.Upload, label: translate("Upload"), icon: <UploadIcon size={16} /> },
    ...(Recorder
      ? [{ value: UploadPopupTab.Record, label: translate("Record"), icon: <RecordLectureIcon size={16} /> }]
      : []),
    { value: UploadPopupTab.Link, label: translate("Embed Link"), icon: <WebsiteIcon size={16} /> },
  ];
  return (
    <div className="flex flex-col gap-4 text-ui">
      <SegmentedControl value={tab} segments={tabs} onSelect={(next) => void setChosen(next)} />
      {tab === UploadPopupTab.Upload && <SoundFile knowledgeBaseId={knowledgeBaseId} onSound={onSound} />}
      {tab === UploadPopupTab.Link && <SoundLink onSound={onSound} />}
      {tab === UploadPopupTab.Record && Recorder && <Recorder lineId={lineId} onDone={closeSoundPopup} />}
    </div>
  );
}

function SoundFile({ knowledgeBaseId, onSound }: Omit<SoundPopupProps, "lineId">): ReactElement {
  const input = useRef<HTMLInputElement>(null);
  const [isDropping, setDropping] = useState(false);
  const take = async (file: File | undefined) => {
    if (!file) return;
    const isSound = /^(audio|video)\//.test(file.type);
    if (!isSound) return void toast.error(translate("Sorry, Kessaro cannot accept file uploads of this type."));
    try {
      const extension = extensionOf(file.type) ?? file.name.split(".").at(-1);
      await onSound(await saveFile(file, extension, knowledgeBaseId));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  const onDrop = (event: DragEvent) => {
    event.preventDefault();
    setDropping(false);
    void take(event.dataTransfer.files[0]);
  };
  return (
    <>
      <input
        ref={input}
        type="file"
        accept="audio/*"
        hidden
        data-test="sound-file"
        onChange={({ target }) => void take(target.files?.[0])}
      />
      <button
        type="button"
        className={`flex h-24 flex-col items-center justify-center gap-2 rounded-md border border-dashed zq-clr-content-secondary hover:zq-clr-background-secondary ${isDropping ? "zq-clr-border-accent" : "zq-clr-border-strong"}`}
        onClick={() => input.current!.click()}
        onDragOver={(event) => {
          event.preventDefault();
          setDropping(true);
        }}
        onDragLeave={() => setDropping(false)}
        onDrop={onDrop}
      >
        <UploadIcon size={20} />
        {translate("Choose a sound, or drop it here")}
      </button>
    </>
  );
}

function SoundLink({ onSound }: Pick<SoundPopupProps, "onSound">): ReactElement {
  const [address, setAddress] = useState("");
  const [problem, setProblem] = useState<string>();
  const add = () => {
    const url = address.trim();
    const isWeb = URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);
    if (isWeb) void onSound(url);
    else setProblem(translate("This is not a web address."));
  };
  return (
    <form
      className="flex items-start gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        add();
      }}
    >
      <TextField
        autoFocus
        icon={WebsiteIcon}
        aria-label={translate("Address")}
        placeholder="https://"
        value={address}
        error={problem}
        onChange={(typed) => {
          setAddress(typed);
          setProblem(undefined);
        }}
        className="flex-1"
      />
      <Button type="submit" disabled={!address.trim()}>
        {translate("Add")}
      </Button>
    </form>
  );
}
