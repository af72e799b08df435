/*
 * Shows a card's microphone button in one of two forms. Where the tutor can listen, a click hands
 * it the card; otherwise the button listens itself and writes the words to the field that onListen
 * returns. The ref holds the controller of the current round, and results are compared with it, so
 * clearing it cuts off a round that is still under way. A shared session flag tells the screen
 * whether listening is on.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { RecordLectureIcon } from "#client/ui/icons/icons.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { isAnswerShared, readingOf } from "../card/spoken_card.ts";
import { queueTutor, spokenAnswers } from "../needs.ts";

interface VoiceButtonProps {
  card: SpacedRepetitionBase;
  /** Called when listening begins. What it answers gets the words as they come, and hears of the end. */
  onListen(): { write(text: string): void; end(): void };
}

/** Speak the answer instead of typing it, or to the tutor where that can listen. */
export function TypeInAnswerVoiceButton({ card, onListen }: VoiceButtonProps): ReactElement | null {
  const { isListening, isOffered, isTutorListening } = useReactive(
    () => {
      // The sound goes to a server.
      const mayBeHeard = isAnswerShared(card);
      // A card whose answer isn't shared gets neither form, so nothing is rendered for it.
      return {
        isListening: FastSession.isListeningInQueue.get(),
        isOffered: mayBeHeard && spokenAnswers().isOffered(),
        isTutorListening: mayBeHeard && queueTutor().canListen(card.item.q),
      };
    },
    [card],
    "voiceButton",
  );
  // A ref and not state, because a round that is still waiting must see the latest controller, not
  // the one from its own render.
  const listening = useRef<AbortController>(undefined);
  const stop = () => {
    listening.current?.abort();
    listening.current = undefined;
    FastSession.isListeningInQueue.set(false);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: at the end of the card
  useEffect(() => stop, []);
  if (isTutorListening) {
    const label = translate("Answer out loud with Zibby");
    return (
      <IconButton
        icon={RecordLectureIcon}
        label={label}
        onClick={() => {
          // Ends a round of its own before the tutor starts to listen.
          stop();
          queueTutor().answerByVoice(card.item);
        }}
      />
    );
  }
  if (!isOffered) return null;
  const listen = async () => {
    const controller = new AbortController();
    listening.current = controller;
    FastSession.isListeningInQueue.set(true);
    const field = onListen();
    // The default covers a round in which nothing was heard, and empty text never overwrites the
    // field.
    const writeHeard = (text = "") => {
      // The card may have left meanwhile.
      if (text && listening.current === controller) field.write(text);
    };
    try {
      // The end result is written as well as the words on the way, since a listener may return its
      // text without having reported any, as the mock does.
      writeHeard(await spokenAnswers().listen(readingOf(card, true).about, controller.signal, writeHeard));
    } catch (error) {
      // An error after an abort is taken as part of stopping and isn't reported.
      if (!controller.signal.aborted) captureException(error);
    }
    // When stop has run, the ref is empty and the field is left alone. A click while listening
    // only aborts and keeps the ref, so that round still gets here, turns the flag off and tells
    // the field of the end.
    if (listening.current !== controller) return;
    stop();
    field.end();
  };
  return (
    <span className="flex min-h-11 items-center gap-2 self-end">
      {isListening && <span className="text-ui zq-clr-content-secondary">{translate("Listening...")}</span>}
      <IconButton
        icon={RecordLectureIcon}
        label={translate("Speak your answer.")}
        aria-pressed={isListening}
        className={isListening ? "zq-clr-content-accent" : ""}
        onClick={() => (isListening ? listening.current?.abort() : void listen())}
      />
    </span>
  );
}
