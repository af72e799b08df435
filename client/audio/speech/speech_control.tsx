import type { ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PauseThickerIcon, PlayFilledIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { currentSpeech } from "./current_speech.ts";
import { readAloudPlayer } from "./read_aloud_player.ts";
import { speakableText } from "./speakable_text.ts";
import { speakingSpeedOptions, speechSettings } from "./speech_settings.ts";

let isMounted = false;

interface TextsToRead {
  key: string;
  label: string;
  /** With formulas between dollar signs. */
  texts: readonly string[];
  languageIso?: string;
  onText?(index: number): void;
  isPrivate?: boolean;
  onDone?(): void;
}

export function readAloud({ texts, languageIso, onText, ...request }: TextsToRead): void {
  showSpeechControl();
  const blocks = texts.map((text, i) => ({ text: speakableText(text), languageIso, onStart: () => onText?.(i) }));
  readAloudPlayer.play({ ...request, blocks });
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
      className="fixed right-4 bottom-4 z-10 flex max-w-80 items-center gap-1 rounded-md border zq-clr-border zq-clr-background-elevated py-1.5 pr-1.5 pl-3 text-ui shadow-lg"
    >
      {speech.status === "loading" && <Spinner size={14} />}
      <span className="mr-1 truncate zq-clr-content-secondary">{speech.label}</span>
      <SpeedChip />
      <IconButton
        icon={isPaused ? PlayFilledIcon : PauseThickerIcon}
        label={isPaused ? translate("Resume") : translate("Pause")}
        onClick={speech.togglePause}
      />
      <IconButton icon={StopIcon} label={translate("Stop")} onClick={speech.stop} />
    </section>
  );
}

function SpeedChip(): ReactElement {
  const speed = useReactive(() => speechSettings.textToSpeechRate.get(), [], "SpeedChip");
  const options = speakingSpeedOptions.map((rate) => ({
    label: labelOfSpeed(rate),
    isSelected: rate === speed,
    action: () => void readAloudPlayer.changeSpeed(rate),
  }));
  return (
    <Menu options={options} placement="top">
      <Button kind="quiet" title={translate("Speaking speed")} className="px-2! tabular-nums">
        {labelOfSpeed(speed)}
      </Button>
    </Menu>
  );
}

export const labelOfSpeed = (rate: number): string => translate("{{rate, number}}×", { rate });
