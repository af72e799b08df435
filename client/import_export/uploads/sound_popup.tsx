/*
 * Shows a popup that gets a sound from a file, a recorder or a web address. `askForSound` needs no
 * caret: it closes the popup and hands the address to the caller's `onSound`. `openSoundPopup`
 * builds on it and inserts the address at the line where the command was called. A recording takes
 * another path: an element without an address is inserted when it starts, and `onSound` isn't
 * called for it.
 */
import { type ReactElement, useEffect, useState } from "react";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { UploadPopupTab, UploadTabs, useUploadTab } from "#client/editor/images/upload_tabs.tsx";
import { KeptPlace } from "#client/editor/line/kept_place.ts";
import { extensionOf } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { AddressForm } from "#client/ui/controls/address_form.tsx";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { inlineRecorder } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";

const { Upload, Record, Link } = UploadPopupTab;

/** Asks for a sound, from a file, a microphone or the web, and puts it where the caret is. */
export function openSoundPopup({ line, outline }: CommandLookup): void {
  if (!line || !outline) return;
  // Kept before the popup opens, as the address arrives much later and the caret may have moved by
  // then.
  const place = new KeptPlace(line);
  const insert = async (url?: string) => {
    outline.texts.endTyping();
    // Without an address the element has no `url` key at all, which is the form that `keepPlace`
    // inserts for a recording.
    await place.insert([{ i: RichTextElementKind.AUDIO, ...(url && { url }) }]);
    outline.texts.endTyping();
  };
  const lineToRecordIn = async () => {
    const { notes, texts } = outline;
    // An empty cell has a note from its first words on, and a sound that is recorded meanwhile needs one.
    if (notes.isDraft?.(place.zibId)) await notes.writeText(place.zibId, texts.textOf(place.zibId));
    return place.zibId;
  };
  const { knowledgeBaseId } = outline.notes;
  // The recording fills it when it ends. What is typed meanwhile stands behind it.
  const keepPlace = () => void insert();
  askForSound({ lineToRecordIn, knowledgeBaseId, onRecording: keepPlace, onSound: insert });
}

export function askForSound({ onSound, ...props }: SoundPopupProps): void {
  // `onClose` clears this however the popup ends. A sound that is still being stored then is
  // handed over all the same; only the closing is left out.
  let isOpen = true;
  const take = async (url: string) => {
    // A long sound takes a while to be stored, and another dialog may stand there by then.
    if (isOpen) await closePopup();
    await onSound(url);
  };
  // `take` stands in for the caller's `onSound`, so files and links both close the popup before
  // the address is used.
  setPopupContent(<SoundPopup {...props} onSound={take} />, {
    onClose: () => {
      isOpen = false;
    },
    title: translate("Sound"),
    size: "sm",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
  });
}

const closeSoundPopup = () => void closePopup();

interface SoundPopupProps {
  lineToRecordIn(): Promise<string | undefined>;
  knowledgeBaseId: string;
  /** It comes in now. */
  onRecording?(): void;
  onSound(url: string): Promise<unknown>;
}

function SoundPopup({ lineToRecordIn, knowledgeBaseId, onRecording, onSound }: SoundPopupProps): ReactElement {
  const { View: Recorder } = inlineRecorder();
  // Without a recorder its tab isn't offered.
  const offered = Recorder ? [Upload, Record, Link] : [Upload, Link];
  const [tab, showTab] = useUploadTab(offered);
  // Undefined until the line is ready, and the recorder isn't mounted before that.
  const [lineId, setLineId] = useState<string>();
  const ask = useLatestRef(lineToRecordIn);
  // Asking may turn a draft cell into a real note, so it happens only when the recording tab is
  // shown. The ref stays the same between renders, so a new `lineToRecordIn` doesn't start the
  // effect again, yet `ask.current` gives the latest one.
  useEffect(() => {
    if (tab === Record) void ask.current().then(setLineId);
  }, [ask, tab]);
  return (
    <div className="flex flex-col gap-4 text-ui">
      <UploadTabs offered={offered} shown={tab} onShow={showTab} />
      {tab === Upload && <SoundFile knowledgeBaseId={knowledgeBaseId} onSound={onSound} />}
      {tab === Link && <SoundLink onSound={onSound} />}
      {tab === Record && Recorder && lineId && (
        <Recorder lineId={lineId} onStart={onRecording} onDone={closeSoundPopup} />
      )}
    </div>
  );
}

function SoundFile({ knowledgeBaseId, onSound }: Omit<SoundPopupProps, "lineToRecordIn">): ReactElement {
  const take = async (file: File | undefined) => {
    if (!file) return;
    // Video types pass as well, beyond what `accept` below names. A file whose type the browser
    // doesn't know has an empty one and is refused.
    const isSound = /^(audio|video)\//.test(file.type);
    if (!isSound) return void toast.error(translate("Sorry, Kessaro cannot accept file uploads of this type."));
    try {
      // The type decides the extension first. Only if it gives none does the name count:
      // "memo.final.m4a" yields "m4a".
      const extension = extensionOf(file.type) ?? file.name.split(".").at(-1);
      // Failures of storing and of inserting both end in the toast below.
      await onSound(await saveFile(file, extension, knowledgeBaseId));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  // Only the first of several files is taken, and `during` spans its storing and its handing over.
  return (
    <FileDrop accept="audio/*" data-test="sound-file" onFiles={([file]) => void unwrittenWork.during(take(file))}>
      {translate("Choose a sound, or drop it here")}
    </FileDrop>
  );
}

function SoundLink({ onSound }: Pick<SoundPopupProps, "onSound">): ReactElement {
  const add = (url: string) => {
    // `canParse` comes first because `new URL` throws on text such as "song.mp3", which has no
    // scheme. A `data:` address parses but fails the protocol test.
    const isWeb = URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);
    // The refusal is returned to the form as text; after an accepted address nothing is returned.
    if (!isWeb) return translate("This is not a web address.");
    void onSound(url);
  };
  return <AddressForm autoFocus label={translate("Address")} onAddress={add} />;
}
