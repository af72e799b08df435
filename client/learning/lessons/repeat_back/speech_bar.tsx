/*
 * Gives the student one bar with two ways to answer: a microphone whose results are shown and
 * passed on, and a text field that Enter sends. One flag drives the recognition hook, the other
 * picks between the field and the transcript, and both buttons set the two together so that
 * listening and typing do not overlap. Either way the parent gets the words through a callback,
 * while unsent text is kept through useKeptText.
 */
import { type ReactElement, useState } from "react";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { isSpeechToTextAvailable, useSpeechToText } from "#client/ui/hooks/use_speech_to_text.ts";
import { KeyboardV2Icon, RecordLectureIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { useKeptText } from "../player/kept_text.ts";

interface SpeechBarProps {
  about: AboutNotes;
  /** What was left in the field. */
  typed?: string;
  onTyped(text: string): Promise<void>;
  /**
   * Gets trimmed text that is not empty, as onHeard does; blank input stops in this component.
   */
  onSay(text: string): void;
  /** The same, from the microphone. */
  onHeard(text: string): void;
}

/** Where the student speaks, or writes. What is heard stands there until it is a line of the outline. */
export function SpeechBar({ about, typed = "", onTyped, onSay, onHeard }: SpeechBarProps): ReactElement {
  // The function form of useState asks once, on the first render, so the bar does not change its
  // shape later.
  const [canSpeak] = useState(() => isSpeechToTextAvailable());
  // Opens with the field where speech cannot be recognized, and also where unsent words were left,
  // since those would otherwise be hidden behind the transcript.
  const [isTyping, setTyping] = useState(!canSpeak || typed !== "");
  const [isListening, setListening] = useState(false);
  const { text, change } = useKeptText(typed, onTyped);
  const [heard, setHeard] = useState({ certain: "", uncertain: "" });
  useSpeechToText(isListening, about, {
    onResults(uncertain, certain) {
      setHeard({ certain, uncertain });
      // Uncertain words are only shown, as they may still change. Certain ones go to the parent at
      // once, without a button to send them.
      if (certain.trim()) onHeard(certain.trim());
    },
    // Recognition that ends by itself has to reset the flag too, or the button would go on
    // offering to stop it.
    onError: () => setListening(false),
    onNoSpeech: () => setListening(false),
  });
  return (
    <div className="flex min-w-0 flex-1 items-center gap-3">
      {canSpeak && (
        <button
          type="button"
          aria-label={isListening ? translate("Stop") : translate("Speak")}
          aria-pressed={isListening}
          onClick={() => {
            // Works as a switch for listening but always leaves the field. The unsent text is held
            // by the bar and not by the form, so it outlasts the form.
            setListening(!isListening);
            setTyping(false);
          }}
          className={`grid size-9 shrink-0 place-items-center rounded-full bg-(--content-accent) zq-clr-content-on-accent ${isListening ? "ring-4 ring-(--background-accent)" : ""}`}
        >
          {isListening ? <StopIcon size={16} /> : <RecordLectureIcon size={16} />}
        </button>
      )}
      {isTyping ? (
        <form
          className="min-w-0 flex-1"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            if (!text.trim()) return;
            // Emptying the field first is harmless to the next line: text is a constant of this
            // render and still holds the words that were sent.
            change("");
            onSay(text.trim());
          }}
        >
          <TextField
            size="large"
            autoFocus
            aria-label={translate("Your explanation")}
            placeholder={translate("Say it as you would to a friend. Enter sends it.")}
            value={text}
            onChange={change}
          />
        </form>
      ) : (
        <p aria-live="polite" className="min-w-0 flex-1 truncate text-base zq-clr-content-tertiary">
          {heard.certain || heard.uncertain ? (
            <>
              <span className="zq-clr-content-primary">{heard.certain}</span> {heard.uncertain}
            </>
          ) : isListening ? (
            translate("I am listening…")
          ) : (
            // Half of it would say nothing.
            <span className="@max-lg:sr-only">
              {translate("Press the microphone and explain it in your own words")}
            </span>
          )}
        </p>
      )}
      {canSpeak && !isTyping && (
        <Button
          kind="quiet"
          startEnhancer={KeyboardV2Icon}
          onClick={() => {
            // Listening has to end here, because the microphone button would otherwise keep
            // sending what it hears while the student writes.
            setListening(false);
            setTyping(true);
          }}
        >
          {translate("Type")}
        </Button>
      )}
    </div>
  );
}
