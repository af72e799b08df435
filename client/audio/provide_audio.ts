/*
 * Hooks audio into the registries and services of the client through one call to `provideAudio`.
 * Most entries are thin and import the code that records, plays or transcribes only when they run,
 * so start-up does not wait for it. What needs the server is provided only if there is a backend
 * address. A start-up hook looks for traces of an unfinished recording and loads the recovery code
 * only if it finds some.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { itemDrawings } from "#client/editor/line/needs.ts";
import { drawWhenLoaded } from "#client/editor/line/view/loaded_drawing.ts";
import { notesOfRecording, outlineAdditions } from "#client/editor/outline/needs.ts";
import { getZibIdsFromRichText, isRichTextAudioItem } from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { getIndexedDBKeysWithPrefix } from "#client/storage/local_store/device_key_value_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { PlayFilledIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { readingAloud, type SpeechRecognizer, speechRecognition } from "#client/ui/needs.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { recorderPlace, recordingWords, transcriptHighlights } from "./needs.ts";
import { SOUND_FILE_ENDINGS } from "./player/sound_kinds.ts";
import { growingRecordingId, hasOpenedRecording, showRecorderOf } from "./recording_on_screen.ts";
import { isTextToSpeechEnabledFor } from "./speech/reads_aloud.ts";
import { speechSettings } from "./speech/speech_settings.ts";

const { AudioRecording } = BuiltInPowerupCode;

/** Called once, at start-up. What records and plays loads on first use. */
export function provideAudio(): void {
  sourceViews.add("audio", {
    matches: (zib, prefix) => !prefix && zib.hasPowerup(AudioRecording),
    View: lazyComponent(async () => (await import("./viewer/audio_viewer.tsx")).AudioViewer),
    // The highlights may come without a `find`, and the answer is then false.
    find: async (recording) => (await transcriptHighlights().find?.(recording)) ?? false,
  });
  // Copies the drawings provided so far and puts audio beside them, so that those of other kinds
  // are kept.
  provide(itemDrawings, { ...itemDrawings(), [RichTextElementKind.AUDIO]: drawInlineAudio });
  addCommands({
    audio: {
      action: {
        run: async ({ document }) => {
          if (document) await (await import("./recording/start_recording.ts")).startRecordingForDocument(document);
        },
      },
    },
    recorder: {
      row: {
        name: "Recorder",
        category: "Document",
        quickCode: "recorder",
        when: "always",
        icon: RecordLectureIcon,
        keywords: "recordings microphone lecture listen",
        description: "Recordings of this document",
      },
      action: {
        isOffered: ({ document }) => !!document,
        run: ({ document }) => {
          if (document) showRecorderOf(document);
        },
      },
    },
    soundToRecording: {
      row: {
        name: "Turn Sound Into Recording",
        category: "Record Audio/Video",
        quickCode: "str",
        when: "onOneLine",
        icon: RecordLectureIcon,
        keywords: "audio lecture transcript document source",
        description: "With a page of its own",
      },
      action: {
        // `run` relies on this check: it converts the line with the address from `soundOfLine` and
        // takes for granted that there is one.
        isOffered: ({ zibs: [line] }) => !!soundOfLine(line),
        async run(lookup) {
          // The words that chose the command may still stand beside it.
          const url = lookup.zibs[0]?.getText().find(isRichTextAudioItem)?.url;
          // Asked before the write begins, so a film is turned down while the line is still as it
          // was. `refuseFilm` has told the user by then.
          if (url && (await (await import("./player/inline_audio.ts")).refuseFilm(url))) return;
          // Filled inside the write and used after it. If the conversion yields nothing, no page
          // is opened.
          let recording: ZibObject | undefined;
          await lookup.write("convertInlineAudioToAudioRecording", async ([line]) => {
            // Asked before the conversion, while the line still holds the sound, and carried over
            // to the new recording below.
            const isPrivate = line!.getHasAncestorWithPrivatePowerup();
            // The address is looked up again in the line that the write hands over, because `url`
            // was read when other words could still stand beside the sound.
            recording = await line!.convertInlineAudioToAudioRecording(soundOfLine(line)!);
            // It stands elsewhere, and a server could be asked to listen to it.
            if (isPrivate) await recording.setIsPrivate(true);
          });
          await recording?.zoomIntoZib();
        },
      },
    },
    playWhatWasSaid: {
      row: {
        name: "Play What Was Said",
        category: "Document",
        quickCode: "said",
        when: "onOneLine",
        icon: PlayFilledIcon,
        keywords: "recording lecture listen moment",
        description: "When this note was written",
      },
      action: {
        // Asks only whether a recording is among the sources. Whether it was running when the note
        // was written is found out in `playWhatWasSaid`, which shows a toast if not.
        isOffered: ({ document }) => !!document?.getSources().some((each) => each.hasPowerup(AudioRecording)),
        async run(lookup) {
          // The document and the note are read from the lookup only after this, so that they are
          // the ones that hold once it has settled.
          await lookup.settle();
          const { document } = lookup;
          const [note] = lookup.zibs;
          if (document && note) await (await import("./player/said_moment.ts")).playWhatWasSaid(note, document);
        },
      },
    },
  });
  // A line counts as a note of the growing recording if one of its ancestors names that recording
  // among its sources.
  provide(notesOfRecording, {
    include(line) {
      const recordingId = growingRecordingId.getNonReactive();
      const isSourceOf = (zib: ZibObject) => getZibIdsFromRichText(zib.getSourcesRichText()).includes(recordingId!);
      // The test for undefined has to come first: `isSourceOf` takes the id for granted, and it
      // does not run without one.
      return recordingId !== undefined && line.getAncestors().some(isSourceOf);
    },
  });
  // A function and not a promise, so nothing loads until words are read or written down. Later
  // calls get the module that is already loaded.
  const loadWords = () => import("./transcripts/written_words.ts");
  provide(recordingWords, {
    // Also those that came with a backup.
    read: async (...files) => (await loadWords()).readRecordedWords(...files),
    ...(backendBaseUrl && {
      // The handle is returned at once, while the code may still be loading. `stop` waits for that
      // loading first, so a segment that ends right after it began is stopped as well.
      listen(segment) {
        const listening = import("./transcripts/live_words.ts").then(({ listenToSegment }) => listenToSegment(segment));
        return { stop: async () => (await listening).stop() };
      },
      writeDown: async (...files) => (await loadWords()).writeDownRecording(...files),
    }),
  });
  if (backendBaseUrl) {
    provide(speechRecognition, {
      // A getter, so the setting is asked whenever `listen` is read. Switching AI features off
      // takes effect without providing the service again.
      get listen() {
        return enableAIFeatures() ? hearWithServer : undefined;
      },
    });
  }
  provide(readingAloud, {
    isEnabledFor: isTextToSpeechEnabledFor,
    isEnabledForAll: () => speechSettings.globalTextToSpeech.getNonReactive(),
    setForAll: (isOn) => speechSettings.globalTextToSpeech.set(isOn),
    canRead: async () => (await import("./speech/speech_control.tsx")).canReadAloud(),
    // Either setting is enough. Unlike `isEnabledForAll`, this reads with `get`, not with
    // `getNonReactive`.
    startsByItself: () => speechSettings.autoPlayTextToSpeech.get() || speechSettings.readContentAloud.get(),
    read: async (request) => (await import("./speech/speech_control.tsx")).readAloud(request),
    stop: async (key) => (await import("./speech/read_aloud_player.ts")).readAloudPlayer.stop(key),
    stopAll: async () => (await import("./speech/current_speech.ts")).currentSpeech.stop(),
  });
  addSettings({
    pane: "Queue",
    order: 5,
    load: async () => (await import("./speech/read_aloud_settings.tsx")).readAloudSettings(),
  });
  newDocumentKinds.add({
    getLabel: () => translate("Record lecture"),
    icon: RecordLectureIcon,
    async create(initialDestination) {
      await beginLecture(initialDestination);
      // There is no document to hand over yet, since `beginLecture` only opens the screen from
      // which a recording is started.
      return undefined;
    },
  });
  importedFileKinds.add({
    getLabel: () => translate("Audio files"),
    endings: SOUND_FILE_ENDINGS,
    makeSource: async (...file) => (await import("./recording/added_sound.ts")).addSoundFile(...file),
  });
  outlineAdditions.add(async (outline) => {
    // Holds back the code for note times until a recording has been opened. Until then the promise
    // for this outline stays pending.
    await hasOpenedRecording.waitUntilTrue();
    return new (await import("./viewer/note_times.ts")).NoteTimes(outline);
  });
  onAppStarted(async () => {
    // Most starts have nothing to recover, and need no code for it.
    const left = await getIndexedDBKeysWithPrefix("recordingQueue.").catch(() => []);
    // Either trace is enough: queued entries on the device, or the mark in the session storage,
    // which survives a reload of the tab. If the keys cannot be read, they count as none and the
    // mark alone decides.
    const isLeft = left.length > 0 || sessionStorage.getItem("recordingUnderWay") !== null;
    if (isLeft) await (await import("./recording/recovery.ts")).recoverAndTell();
  });
}

/** The address of a sound that is all the line holds. */
function soundOfLine(line: ZibObject | undefined): string | undefined {
  const url = line?.getText().find(isRichTextAudioItem)?.url;
  // No sound, no address or a line that is not fit for conversion all give undefined, which also
  // keeps the command from being offered.
  return url && line?.isInlineAudioConversionCandidate(url) ? url : undefined;
}

/** Into notes that are still to be made. */
async function beginLecture(folder?: ZibObject): Promise<void> {
  if (Env.mobile.mode.isPhone) {
    await (await import("./phone/start_page.tsx")).openMobileStartRecording(folder?._id);
  } else {
    const { openStartRecordingPopup } = await import("./recorder_screens/start_recording_popup.tsx");
    // A folder from the caller comes first, then the course on screen if there is one. The phone
    // page above gets only the folder's id.
    openStartRecordingPopup({ initialDestination: folder ?? recorderPlace().courseOnScreen?.() });
  }
}

/**
 * Gives back its handle before the dictation code has loaded. `stop` is chained to that loading,
 * so an early call still takes effect, but it returns without waiting for it.
 */
const hearWithServer: SpeechRecognizer = (...heard) => {
  const dictation = import("./transcripts/dictation.ts").then(({ dictate }) => dictate(...heard));
  return { stop: () => void dictation.then(({ stop }) => stop()) };
};

/**
 * Stands below its use in `provideAudio`, as `hearWithServer` does. That works because the
 * function is called after the whole module has been evaluated; an earlier call would throw.
 */
const drawInlineAudio = drawWhenLoaded(async () => (await import("./player/inline_audio.ts")).InlineAudio);
