/*
 * Turns texts into blocks for the read-aloud player and shows a small control while something is
 * read. Each block carries callbacks, through which the player's progress comes back as the
 * beginning of a text or a word to mark. The control shows what `currentSpeech` holds. Changes of
 * speed and volume go into the settings first, and then the player is told to apply them.
 */
import type { ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { SpeedChip, VolumeButton } from "#client/ui/controls/sound_controls.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PauseThickerIcon, PlayFilledIcon, StopIcon } from "#client/ui/icons/icons.ts";
import type { TextsToRead } from "#client/ui/needs.ts";
import { currentSpeech } from "./current_speech.ts";
import { tellOfMissingVoice, voicesOfDevice } from "./device_voice.ts";
import { readAloudPlayer } from "./read_aloud_player.ts";
import { canUseServerVoice } from "./server_voice.ts";
import { partsOfSpeech, speechOf } from "./speakable_text.ts";
import { speechSettings } from "./speech_settings.ts";
import { clearSpokenWord, SpokenWordMark } from "./spoken_word_mark.ts";

/**
 * The control is mounted once and stays in the page. Without speech it renders nothing, so later
 * calls need no second root.
 */
let isMounted = false;

export function readAloud({ texts, languageIso, onDone, onText, showIn, ...request }: TextsToRead): void {
  showSpeechControl();
  clearSpokenWord();
  const blocks = texts.flatMap((text, index) => {
    const { said } = speechOf(text);
    // Shared by the parts of one text: the first part makes the mark when it starts, and the later
    // ones move it.
    let mark: SpokenWordMark | undefined;
    let length = 0;
    return partsOfSpeech(said).map((part) => {
      // Where this part begins in all that is said of the text. The player counts a word from the
      // beginning of its part, the mark from the beginning of the text: offset 10 in a part that
      // starts at 1400 is shown at 1410.
      const start = length;
      length += part.length;
      return {
        text: part,
        languageIso,
        onStart() {
          // A later part continues a text that has been announced already, and uses the mark that
          // is there.
          if (start > 0) return;
          onText?.(index);
          const around = showIn?.(index);
          // Only now: a whole book has many words.
          mark = around ? new SpokenWordMark(around, speechOf(text).units) : undefined;
        },
        onWord: (offset: number) => mark?.show(start + offset),
      };
    });
  });
  readAloudPlayer.play({
    ...request,
    blocks,
    onDone() {
      clearSpokenWord();
      onDone?.();
    },
  });
}

/** Tells why not. */
export async function canReadAloud(): Promise<boolean> {
  // The device is asked for its voices only where the server's can't be used.
  if (canUseServerVoice() || (await voicesOfDevice()).length > 0) return true;
  tellOfMissingVoice();
  return false;
}

/** While something is read aloud: what it is, how fast, and the way to silence. */
function showSpeechControl(): void {
  if (isMounted) return;
  isMounted = true;
  const host = document.createElement("div");
  document.body.append(host);
  createRoot(host).render(<SpeechControl />);
}

function SpeechControl(): ReactElement | null {
  const speech = useReactive(currentSpeech.read, [], "SpeechControl");
  if (!speech) return null;
  const isPaused = speech.status === "paused";
  return (
    <section
      aria-label={translate("Reading aloud")}
      onMouseDown={(event) => event.preventDefault()}
      className="fixed right-4 bottom-[calc(8px+anchor(--chat-field_top,64px))] z-10 flex max-w-96 items-center gap-1 rounded-md border zq-clr-border zq-clr-background-elevated py-1.5 pr-1.5 pl-3 text-ui shadow-lg"
    >
      {speech.status === "loading" && <Spinner size={14} />}
      <span className="mr-1 truncate zq-clr-content-secondary">{speech.label}</span>
      <SoundOfSpeech />
      <IconButton
        icon={isPaused ? PlayFilledIcon : PauseThickerIcon}
        label={isPaused ? translate("Resume") : translate("Pause")}
        onClick={speech.togglePause}
      />
      <IconButton icon={StopIcon} label={translate("Stop")} onClick={speech.stop} />
    </section>
  );
}

/** What is changed counts at once, also for what is being read. */
function SoundOfSpeech(): ReactElement {
  const { isOutputMuted, outputVolume, textToSpeechRate } = speechSettings;
  const { isMuted, rate, volume } = useReactive(
    () => ({ isMuted: isOutputMuted.get(), rate: textToSpeechRate.get(), volume: outputVolume.get() }),
    [],
    "SoundOfSpeech",
  );
  const change = async (...changes: Promise<unknown>[]) => {
    // `applySound` is given no values, so it has to wait until the settings are written. If one of
    // them fails, it isn't called.
    await Promise.all(changes);
    readAloudPlayer.applySound();
  };
  return (
    <>
      <SpeedChip surface="readAloud" rate={rate} onChange={(next) => void change(textToSpeechRate.set(next))} />
      <VolumeButton
        surface="readAloud"
        volume={volume}
        isMuted={isMuted}
        onVolumeChange={(next) => void change(outputVolume.set(next), isOutputMuted.set(false))}
        onToggleMute={() => void change(isOutputMuted.set(!isMuted))}
      />
    </>
  );
}
