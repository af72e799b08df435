/*
 * Draws the tutor below the queue's card and ties it to the queue's state. QueueTutor chooses the
 * card and the small or the full form; QueueCardTutor owns one CardTutor while card and question
 * stay the same, and disposes of it when it unmounts. The parts inside read that tutor's reactive
 * variables, and keys in the field go either to the tutor or, as new key events, to the queue.
 * Whether the voice is on and who owns the keyboard is kept outside the tutor, so both outlast a
 * change of card.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useLayoutEffect, useRef, useState } from "react";
import {
  doesQueueTutorOwnKeyboard,
  getQueueTutorCard,
  isQueueTutorFooterCollapsed,
  isQueueTutorVoiceOn,
  type PublishedCard,
  setQueueTutorFooterCollapsed,
  setQueueTutorOwnsKeyboard,
  setQueueTutorVisible,
  setQueueTutorVoiceOn,
} from "#client/ai/queue_tutor/queue_tutor.ts";
import { Transcript } from "#client/ai_agent/views/transcript.tsx";
import { TutorMicrophoneWaveform } from "#client/ai_agent/views/voice_bar.tsx";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAutorun } from "#client/ui/hooks/use_autorun.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  ChevronDownIcon,
  PlayFilledIcon,
  RecordLectureIcon,
  SendIcon,
  SparklesOneIcon,
  StopIcon,
} from "#client/ui/icons/icons.ts";
import { CardTutor, queueVoiceAutoAdvance } from "./card_tutor.ts";
import { END_OF_ANSWER_MS } from "./spoken_answer_countdown.ts";

/** Between two cards there is none for a moment. */
const KEEPS_CARD_MS = 500;

/** Below the card: a tutor that takes answers and questions, written or spoken. */
export function QueueTutor(): ReactElement | null {
  const card = useCardToShow();
  const isCollapsed = useReactive(isQueueTutorFooterCollapsed, [], "queueTutorCollapsed");
  const isShown = card !== undefined;
  useEffect(() => {
    setQueueTutorVisible(isShown);
    if (isShown) void recordUsage("QueueTutorToolbarSeen", {}, { onlyRecordOnce: true });
  }, [isShown]);
  // Kept apart from the effect above, with no dependencies, so that the voice is switched off only
  // when the whole tutor leaves and not when isShown changes.
  useEffect(() => {
    return () => {
      setQueueTutorVoiceOn(false);
      setQueueTutorVisible(false);
    };
  }, []);
  if (!card) return null;
  if (isCollapsed) return <SmallTutor card={card} />;
  // Another card or question gives another key, and with it a fresh CardTutor and an empty field.
  // Revealing the answer doesn't change the key, so the conversation stays.
  return <QueueCardTutor key={JSON.stringify([card.cardId, card.question])} card={card} />;
}

function useCardToShow(): PublishedCard | undefined {
  const present = useReactive(getQueueTutorCard, [], "queueTutorCard");
  const [last, setLast] = useState(present);
  // Bridges the gap between cards. If the next one comes after 200 ms, the cleanup stops the timer
  // and the tutor never leaves the page; after 500 ms without a card, the last one is dropped.
  useEffect(() => {
    if (present) return setLast(present);
    const timer = setTimeout(() => setLast(undefined), KEEPS_CARD_MS);
    return () => clearTimeout(timer);
  }, [present]);
  // A present card wins at once, without waiting for the effect to store it.
  return present ?? last;
}

/**
 * The collapsed form has no CardTutor, so there is no field, conversation or voice. The play
 * button is there only for a card that brings readAloud.
 */
function SmallTutor({ card }: { card: PublishedCard }): ReactElement {
  return (
    <div className="flex shrink-0 justify-center px-6 pb-3">
      <div className="flex items-center rounded-full border px-1 py-0.5 zq-clr-background-elevated">
        <Button
          kind="quiet"
          size="small"
          startEnhancer={SparklesOneIcon}
          onClick={trackClick("tutor", "QueueTutor", "Expand Queue Tutor", () => setQueueTutorFooterCollapsed(false))}
        >
          {translate("Ask Zibby")}
        </Button>
        {card.readAloud && (
          <IconButton
            size="small"
            icon={PlayFilledIcon}
            label={card.revealed ? translate("Play back of card") : translate("Play front of card")}
            onClick={() => card.readAloud?.()}
          />
        )}
      </div>
    </div>
  );
}

function QueueCardTutor({ card }: { card: PublishedCard }): ReactElement {
  // The initializer function keeps later renders from making another tutor. To go on, the tutor
  // presses Enter in the queue, just as the student would.
  const [tutor] = useState(() => new CardTutor(card.cardId, () => pressInQueue({ key: "Enter", code: "Enter" })));
  const { voice, isDeciding, notice, state } = useReactive(
    () => {
      // A voice that isn't active counts as none for the controls, but its error text is still
      // shown when the tutor has no notice of its own.
      const voice = tutor.voice.get();
      return {
        voice: voice?.isActive ? voice : undefined,
        isDeciding: tutor.isDeciding.get(),
        notice: tutor.notice.get() ?? voice?.state.get().errorText,
        state: tutor.conversation.state.get(),
      };
    },
    [tutor],
    "queueCardTutor",
  );
  const isVoiceOn = useReactive(isQueueTutorVoiceOn, [], "queueTutorVoiceOn");
  useEffect(() => () => tutor.dispose(), [tutor]);
  // The flag belongs to the queue and stays on when a card's tutor is disposed of, so the next
  // card's tutor starts listening by itself. When it listens already, startVoice returns at once.
  useEffect(() => {
    if (isVoiceOn) void tutor.startVoice();
  }, [isVoiceOn, tutor]);
  // Also runs on mount, for a card that is already revealed. readAnswer does nothing unless the
  // tutor is listening.
  useEffect(() => {
    if (card.revealed) tutor.readAnswer();
  }, [card.revealed, tutor]);
  const collapse = () => {
    void recordUsage("QueueTutorToolbarCollapsed");
    // Stopped before collapsing, because collapsing unmounts this part: once disposed of, the
    // tutor no longer reports its voice state to the queue, and the voice would count as on.
    tutor.stopVoice();
    setQueueTutorFooterCollapsed(true);
  };
  // The tutor's notice comes first, then an error of the voice, then one of the conversation.
  const errorText = notice ?? state.errorText;
  return (
    <section aria-label={translate("Tutor")} className="shrink-0 px-6 pb-3">
      <div className="mx-auto max-w-[1104px] rounded-lg border zq-clr-background-elevated focus-within:zq-clr-border-accent">
        {(state.events.length > 0 || state.isStreaming) && <Replies tutor={tutor} />}
        {errorText && (
          <div role="alert" className="flex items-center gap-3 px-4 pt-2 text-ui text-(--danger)">
            {errorText}
            {state.canRetry && (
              <Button size="small" onClick={() => void tutor.conversation.retryLastSubmittedMessage()}>
                {translate("Retry")}
              </Button>
            )}
          </div>
        )}
        {voice && <ListeningLine tutor={tutor} card={card} />}
        <div className="flex items-end gap-1 p-1.5">
          <SparklesOneIcon size={20} className="m-2 shrink-0 zq-clr-content-accent" />
          <TutorField tutor={tutor} card={card} />
          {isDeciding && <Spinner size={16} className="m-2.5" />}
          <IconButton
            icon={RecordLectureIcon}
            label={voice ? translate("Stop talking") : translate("Practise by voice")}
            isActive={voice !== undefined}
            onClick={() => (voice ? tutor.stopVoice() : void tutor.startVoice())}
          />
          {state.isStreaming ? (
            <IconButton icon={StopIcon} label={translate("Stop")} onClick={() => tutor.conversation.stopStreaming()} />
          ) : (
            <IconButton icon={SendIcon} label={translate("Send")} onClick={() => void tutor.submit()} />
          )}
          <IconButton icon={ChevronDownIcon} label={translate("Hide the tutor")} onClick={collapse} />
        </div>
      </div>
    </section>
  );
}

/** The newest is seen. */
function Replies({ tutor: { conversation } }: { tutor: CardTutor }): ReactElement {
  const state = useReactive(() => conversation.state.get(), [conversation], "queueTutorReplies");
  const box = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each piece of a reply
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so a new piece of a reply doesn't first
    // appear at the old scroll position.
    box.current!.scrollTop = box.current!.scrollHeight;
  }, [state]);
  return (
    <div ref={box} className="max-h-[min(36vh,360px)] overflow-y-auto border-b px-4 py-3">
      <Transcript conversation={conversation} state={state} />
    </div>
  );
}

function ListeningLine({ tutor, card }: { tutor: CardTutor; card: PublishedCard }): ReactElement {
  // The voice may end while this line is still drawn, hence the optional reads.
  const { meter, state, endOfAnswerAt, advances } = useReactive(
    () => ({
      meter: tutor.voice.get()?.session.inputWaveform,
      state: tutor.voice.get()?.state.get().state,
      endOfAnswerAt: tutor.countdown.endOfAnswerAt.get(),
      advances: queueVoiceAutoAdvance.get(),
    }),
    [tutor],
    "queueListening",
  );
  const play = card.revealed ? translate("Play answer") : translate("Read again");
  return (
    <div className="flex flex-wrap items-center gap-3 px-4 pt-2 text-ui zq-clr-content-secondary">
      {state === "connecting" ? <Spinner size={16} /> : <TutorMicrophoneWaveform meter={meter} />}
      <span role="status">{state === "connecting" ? translate("Connecting…") : translate("Listening")}</span>
      {endOfAnswerAt !== undefined && <EndOfAnswer key={endOfAnswerAt} />}
      <Button
        kind="quiet"
        size="small"
        startEnhancer={PlayFilledIcon}
        onClick={trackClick("tutor", "QueueLessonDock", play, () => tutor.readCard())}
      >
        {play}
      </Button>
      <span className="flex-1" />
      <Tooltip
        label={translate(
          "After Zibby reads the answer, go to the next card on its own. Your grade is applied automatically.",
        )}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: its keys are not those of the queue */}
        <span onKeyDown={(event) => [" ", "Enter"].includes(event.key) && event.nativeEvent.stopPropagation()}>
          <Checkbox
            label={translate("Auto advance")}
            checked={advances}
            onChange={(isOn) => {
              // trackClick returns a handler. It wraps an empty one here and is called on the
              // spot, so that it records the click and nothing else; the setting is changed
              // separately.
              trackClick("queue", "VoiceAutoAdvanceCheckbox", "Queue Voice Auto Advance", () => {})();
              void queueVoiceAutoAdvance.set(isOn);
            }}
          />
        </span>
      </Tooltip>
    </div>
  );
}

/** Fills up until the answer counts as finished. */
function EndOfAnswer(): ReactElement {
  const bar = useRef<HTMLSpanElement>(null);
  // Starts once per mount. The parent uses endOfAnswerAt as the key, so a new end time mounts a
  // new bar that fills from zero.
  useLayoutEffect(() => {
    const keyframes = [{ transform: "scaleX(0)" }, { transform: "scaleX(1)" }];
    // "forwards" keeps the bar full once the time is up, instead of letting it jump back to its
    // own style.
    const animation = bar.current!.animate(keyframes, { duration: END_OF_ANSWER_MS, fill: "forwards" });
    return () => animation.cancel();
  }, []);
  return (
    <span aria-hidden className="h-1 w-16 overflow-hidden rounded-full zq-clr-background-tertiary">
      <span ref={bar} className="block h-full origin-left bg-(--content-accent)" />
    </span>
  );
}

function TutorField({ tutor, card }: { tutor: CardTutor; card: PublishedCard }): ReactElement {
  const field = useRef<HTMLTextAreaElement>(null);
  // The field keeps its text itself: the next key may come before the page is drawn anew.
  useAutorun(() => {
    const kept = tutor.input.get();
    // While somebody types, setInput has stored the same text already and nothing is written here.
    // Speech, clearing and a message that came back do change the field; writing only then leaves
    // the cursor alone during typing.
    if (field.current && field.current.value !== kept) field.current.value = kept;
  }, "queueTutorText");
  // Whoever writes to the tutor goes on doing so with the next card.
  useLayoutEffect(() => {
    // Ownership is set on focus and outlasts this field. Scrolling is prevented so that the page
    // doesn't jump when a card comes.
    if (doesQueueTutorOwnKeyboard()) field.current?.focus({ preventScroll: true });
  }, []);
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    const { key, nativeEvent, shiftKey, ctrlKey, metaKey, altKey } = event;
    // During composition Enter belongs to the input method, which uses it to accept a word; it
    // must not send anything.
    if (nativeEvent.isComposing) return;
    if (key === "Escape") {
      // Given up explicitly, for otherwise the next card's field would take the focus again.
      setQueueTutorOwnsKeyboard(false);
      field.current?.blur();
      return;
    }
    const isPlain = !shiftKey && !ctrlKey && !metaKey && !altKey;
    const isEmpty = event.currentTarget.value === "";
    // In an empty field "3" is a grade once the answer is revealed. Before that, or after other
    // text, it is typed as usual. Enter in an empty field goes to the queue in either case, and
    // with a modifier none of these keys do.
    const isForQueue = isPlain && isEmpty && (key === "Enter" || (card.revealed && /^[1-4]$/.test(key)));
    if (isForQueue) {
      // Keeps the digit or the line break out of the field.
      event.preventDefault();
      pressInQueue(nativeEvent);
    } else if (key === "Enter" && !shiftKey) {
      event.preventDefault();
      // A spoken answer that the countdown holds goes first. submit runs only when there was none,
      // so one Enter doesn't send twice. Shift with Enter gets here not at all and makes a new
      // line.
      if (!tutor.countdown.submitHeldAnswer()) void tutor.submit();
    }
  };
  // Also the field's accessible name, so it changes along with what the field takes.
  const placeholder =
    !card.revealed && card.isComparable
      ? translate("Answer, or ask Zibby about this card")
      : translate("Ask Zibby about this card");
  return (
    <textarea
      ref={field}
      rows={1}
      dir="auto"
      defaultValue=""
      aria-label={placeholder}
      placeholder={placeholder}
      className="field-sizing-content block max-h-40 min-h-9 min-w-0 flex-1 resize-none bg-transparent py-2 text-base outline-none"
      onChange={({ target }) => tutor.setInput(target.value)}
      onFocus={() => setQueueTutorOwnsKeyboard(true)}
      onKeyDown={onKeyDown}
    />
  );
}

/** As if the field did not have the focus: the queue has its own keys for going on and for grades. */
function pressInQueue({ key, code }: Pick<globalThis.KeyboardEvent, "key" | "code">): void {
  // Sent from the body and not from the field, so the field's own onKeyDown doesn't see it and
  // can't pass it on again. It bubbles up to listeners on the document and the window.
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key, code, bubbles: true, cancelable: true }));
}
