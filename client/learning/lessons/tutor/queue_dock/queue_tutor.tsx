/*
 * Decides what stands below the practice card: the tutor of a card, the tutor of a slide, an empty
 * space of a remembered height, or nothing. The tutor object is made one level above the bar and
 * disposed by it, so folding the bar swaps only the view and the conversation stays. Whether the
 * bar is folded, whether voice is on and who owns the keyboard are read from the queue_tutor
 * module by whoever needs them. Keys for which an empty field has no use are dispatched again on
 * the document body, outside the field. On a phone the same conversation sits in a bottom sheet.
 */
import {
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import {
  doesQueueTutorOwnKeyboard,
  getQueueTutorCard,
  getQueueTutorSlide,
  isQueueTutorFooterCollapsed,
  isQueueTutorVoiceOn,
  type PublishedCard,
  type QueueTutorSlide,
  setQueueTutorFooterCollapsed,
  setQueueTutorOwnsKeyboard,
  setQueueTutorVisible,
  setQueueTutorVoiceOn,
} from "#client/ai/queue_tutor/queue_tutor.ts";
import { TutorMicrophoneWaveform } from "#client/ai_agent/views/voice_bar.tsx";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PlayFilledIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { BottomSheet } from "#client/ui/sheets/bottom_sheet.tsx";
import { Env } from "#libs/shared/env.ts";
import {
  LessonPhoneAskButton,
  TutorConversationView,
  type TutorConversationViewProps,
} from "../conversation/tutor_conversation_view.tsx";
import { CardTutor, queueVoiceAutoAdvance } from "./card_tutor.ts";
import { SlideTutor } from "./slide_tutor.ts";
import { END_OF_ANSWER_MS } from "./spoken_answer_countdown.ts";

/** Between two cards there is none for a moment. */
const KEEPS_CARD_MS = 500;
/**
 * A first card that takes longer than this finds no room kept, and the layout moves when its tutor
 * comes.
 */
const KEEPS_ROOM_MS = 1500;
/**
 * Each is measured only once that form of the footer has been on screen. Until then it is missing,
 * and the placeholder has a height of 0.
 */
type FooterHeights = { collapsed?: number; expanded?: number };
/**
 * Kept on the device, so that a later visit knows the height before anything has been rendered.
 */
const footerHeights = new DeviceStoredValue<FooterHeights>({ key: "queueTutorFooterContentHeights", defaultValue: {} });

/** Below the card, or what stands in its place: a tutor that takes answers and questions, written or spoken. */
export function QueueTutor(): ReactElement | null {
  // Who practises at a computer writes at once. The first field asks for this when it is there, before any effect from here.
  useState(() => setQueueTutorOwnsKeyboard(!Env.mobile.isPhoneOrTablet));
  const { card, slide } = useWhatToShow();
  const isCollapsed = useReactive(isQueueTutorFooterCollapsed, [], "queueTutorCollapsed");
  const isShown = card !== undefined || slide !== undefined;
  const hasCard = card !== undefined;
  // On a phone this reports false even while a card is shown, because the conversation is in a
  // sheet there.
  useEffect(() => setQueueTutorVisible(isShown && !Env.mobile.mode.isPhone), [isShown]);
  // Depends on whether there is a card and not on which, so going from card to card does not run
  // it again.
  useEffect(() => {
    if (hasCard) void recordUsage("QueueTutorToolbarSeen", {}, { onlyRecordOnce: true });
  }, [hasCard]);
  // Runs its cleanup on unmount only: a later mount must not find voice still on from this one.
  // Whether the bar is folded is not reset.
  useEffect(() => {
    return () => {
      setQueueTutorVoiceOn(false);
      setQueueTutorVisible(false);
    };
  }, []);
  // Has to stand above the early returns, since hooks must be called in the same order on each
  // render.
  const isAwaited = useIsAwaited(isShown);
  if (!isShown) return isAwaited ? <FooterPlaceholder isCollapsed={isCollapsed} /> : null;
  // A new id mounts a new component and with it a new SlideTutor. A changed text under the same id
  // keeps the conversation.
  if (slide) return <QueueSlideTutor key={slide.id} slide={slide} />;
  // The question belongs to the key: with the card's id alone, a second question of the same card
  // would inherit the conversation and the draft of the first. Whether the card is revealed is
  // left out on purpose of the key, so turning it over keeps both.
  return card ? <QueueCardTutor key={JSON.stringify([card.cardId, card.question])} card={card} /> : null;
}

/** Before the first card is there. One that no tutor goes with leaves its room to the card. */
function useIsAwaited(isShown: boolean): boolean {
  const [isAwaited, setAwaited] = useState(!Env.mobile.mode.isPhone);
  // The state only goes from true to false. Once something was shown, or after 1500 ms without
  // anything, a later gap gets no placeholder.
  useEffect(() => {
    if (isShown) return setAwaited(false);
    const timer = setTimeout(() => setAwaited(false), KEEPS_ROOM_MS);
    return () => clearTimeout(timer);
  }, [isShown]);
  return isAwaited;
}

/** The card doesn't jump when the tutor comes. */
function FooterPlaceholder({ isCollapsed }: { isCollapsed: boolean }): ReactElement {
  const { collapsed, expanded } = footerHeights.useValue();
  return <div aria-hidden className="shrink-0" style={{ height: (isCollapsed ? collapsed : expanded) ?? 0 }} />;
}

/** Of the element that gets the ref. What a conversation adds is not counted: it is as high as it was at first. */
function useRememberedHeight(state: keyof FooterHeights): RefObject<HTMLDivElement | null> {
  const footer = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const height = footer.current?.offsetHeight;
    // Read without tracking, so that nothing here comes to depend on the value that the next line
    // may write.
    const heights = Tracker.nonreactive(() => footerHeights.get());
    // A height of 0 or a missing element is not stored. The spread keeps the other form: with {
    // collapsed: 40, expanded: 120 }, a new collapsed height of 44 leaves the 120 alone.
    if (height && heights[state] !== height) footerHeights.set({ ...heights, [state]: height });
  }, [state]);
  return footer;
}

/**
 * A present card wins over a slide, and a slide over a card that has just gone. Say card A goes
 * and B comes 200 ms later: A is still returned in between, so its tutor stays mounted, and B's
 * arrival clears the timer. If nothing comes within 500 ms, both fields are undefined and the
 * tutor unmounts.
 */
function useWhatToShow(): { card?: PublishedCard; slide?: QueueTutorSlide } {
  const present = useReactive(getQueueTutorCard, [], "queueTutorCard");
  const slide = useReactive(getQueueTutorSlide, [], "queueTutorSlide");
  const [last, setLast] = useState(present);
  useEffect(() => {
    if (present) return setLast(present);
    const timer = setTimeout(() => setLast(undefined), KEEPS_CARD_MS);
    return () => clearTimeout(timer);
  }, [present]);
  if (!present && slide) return { slide };
  // A new card is returned in the same render, before the effect has copied it to the state.
  return { card: present ?? last };
}

/**
 * Needs no tutor, only the card, which it can ask to read itself aloud. A slide passes none and
 * gets just the button that unfolds the bar.
 */
function SmallTutor({ card }: { card?: PublishedCard }): ReactElement {
  // What is read has a control of its own.
  const canPlay = useReactive(() => !!card?.readAloud && !FastSession.isReadingAloud.get(), [card], "queueTutorPlay");
  const footer = useRememberedHeight("collapsed");
  return (
    <div ref={footer} className="flex shrink-0 justify-center px-6 pb-3">
      <div className="flex items-center rounded-full border px-1 py-0.5 zq-clr-background-elevated">
        <Button
          kind="quiet"
          size="small"
          startEnhancer={SparklesOneIcon}
          onClick={trackClick("tutor", "QueueTutor", "Expand Queue Tutor", () => setQueueTutorFooterCollapsed(false))}
        >
          {translate("Ask Zibby")}
        </Button>
        {card && canPlay && (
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
  // The initialiser runs for the first render only. Another card id reaches a new CardTutor
  // through the key in QueueTutor, not through this line.
  const [tutor] = useState(() => new CardTutor(card.cardId));
  const isDeciding = useReactive(() => tutor.isDeciding.get(), [tutor], "queueCardTutor");
  // Also runs on mount, so a card that is already revealed has its answer handled at once. New
  // card data with the same flag does not call it again.
  useEffect(() => {
    if (card.revealed) tutor.readAnswer();
  }, [card.revealed, tutor]);
  useEffect(() => {
    // After other lines of a list, a private one may be asked for.
    if (!card.isAnswerShared && tutor.conversation.isListening) tutor.conversation.stopVoice();
  }, [card.isAnswerShared, tutor]);
  // A card that is neither comparable nor revealed leaves the focus alone. The field looks at this
  // when it mounts, so revealing such a card does not move the focus into an open bar.
  return (
    <TutorBar
      tutor={tutor}
      card={card}
      isRevealed={card.revealed}
      // The buttons of others have letters for keys.
      takesKeyboard={card.isComparable || card.revealed}
      placeholder={
        !card.revealed && card.isComparable
          ? translate("Answer, or ask Zibby about this card")
          : translate("Ask Zibby about this card")
      }
      hint={translate("Esc for the keys of the card")}
      isBusy={isDeciding}
      status={<ListeningLine tutor={tutor} card={card} />}
    />
  );
}

function QueueSlideTutor({ slide }: { slide: QueueTutorSlide }): ReactElement {
  // The tutor is made once but the slide may change under the same id, so the tutor gets a
  // function that reads the newest one.
  const present = useLatestRef(slide);
  const [tutor] = useState(() => new SlideTutor(() => present.current, goOn));
  // Without isRevealed the digits 0 to 4 are plain text here, and takesKeyboard falls back to
  // true.
  return <TutorBar tutor={tutor} placeholder={translate("Ask Zibby")} />;
}

interface TutorBarProps extends Pick<TutorConversationViewProps, "placeholder" | "isBusy" | "status"> {
  tutor: CardTutor | SlideTutor;
  /**
   * For the folded bar only; TutorBar takes it out before it hands the rest to OpenTutor.
   */
  card?: PublishedCard;
  /** Grades can be given. */
  isRevealed?: boolean;
  takesKeyboard?: boolean;
  hint?: string;
}

/** Who folds it away finds the conversation again. It goes with the card. */
function TutorBar({ card, ...props }: TutorBarProps): ReactElement {
  const isCollapsed = useReactive(isQueueTutorFooterCollapsed, [], "queueTutorBarCollapsed");
  const { tutor } = props;
  // Belongs here and not in OpenTutor, which unmounts with each folding: disposing there would
  // lose the conversation.
  useEffect(() => () => tutor.dispose(), [tutor]);
  return isCollapsed ? <SmallTutor card={card} /> : <OpenTutor {...props} />;
}

/**
 * Mounts anew with each unfolding, so its refs and effects start over while the conversation and
 * its draft come from the tutor.
 */
function OpenTutor({
  tutor,
  isRevealed = false,
  takesKeyboard = true,
  hint,
  ...view
}: Omit<TutorBarProps, "card">): ReactElement {
  const isVoiceOn = useReactive(isQueueTutorVoiceOn, [], "queueTutorVoiceOn");
  const field = useRef<HTMLTextAreaElement>(null);
  // On a phone the ref is never attached, so no height is stored from there.
  const footer = useRememberedHeight("expanded");
  // Voice outlasts a single card: while it is on, the bar of the next card starts listening with
  // its own tutor.
  useEffect(() => {
    if (isVoiceOn) void tutor.startVoice();
  }, [isVoiceOn, tutor]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each card
  useLayoutEffect(() => {
    // Ownership is asked for at mount, so after Escape on one card the field of the next does not
    // take the focus either. The empty dependencies keep a later change of takesKeyboard from
    // pulling the student back in.
    if (takesKeyboard && doesQueueTutorOwnKeyboard()) field.current?.focus({ preventScroll: true });
  }, []);
  const { conversation } = tutor;
  // Who deletes a question with one press too many takes back no grade.
  const hasTyped = useRef(conversation.input.getNonReactive() !== "");
  const shared = {
    ...view,
    tutor: conversation,
    onSend() {
      // The field is about to be empty through sending, not deleting, so Backspace and undo may
      // reach the queue again.
      hasTyped.current = false;
      void tutor.submit();
    },
    onToggleVoice: () => (conversation.isListening ? conversation.stopVoice() : void tutor.startVoice()),
  };
  // The ref keeps later deleting inside the field. With a slide, stay also drops a held answer, so
  // the timer does not send a text that is being edited.
  const onInput = () => {
    hasTyped.current = true;
    tutor.stay();
  };
  // No key is passed on to the queue here, and focusing the field does not claim the keyboard.
  // Only Enter has a task of its own: it sends a held answer.
  if (Env.mobile.mode.isPhone) {
    return (
      <PhoneSheet tutor={tutor} isRevealed={isRevealed}>
        <TutorConversationView {...shared} field={{ onInput, onKey: (event) => sendHeldAnswer(event, tutor) }} />
      </PhoneSheet>
    );
  }
  return (
    <div ref={footer} className="mx-auto w-full max-w-[1152px] shrink-0 px-6 pb-3">
      <TutorConversationView
        {...shared}
        onCollapse={() => {
          void recordUsage("QueueTutorToolbarCollapsed");
          // The tutor lives on behind the folded bar, so a running countdown could still send its
          // answer from there.
          tutor.stay();
          // Unmounting this view does not end the voice, since the tutor is disposed only with the
          // card.
          conversation.stopVoice();
          setQueueTutorFooterCollapsed(true);
        }}
        field={{
          ref: field,
          hint,
          onInput,
          // Going back into the field undoes what Escape did, and later cards get the focus again.
          onFocus: () => setQueueTutorOwnsKeyboard(true),
          // The ref is read at each key press, because onInput changes it without a render.
          onKey: (event) => takeKeyInQueue(event, tutor, { isRevealed, hasTyped: hasTyped.current }),
        }}
      />
    </div>
  );
}

interface PhoneSheetProps extends Required<Pick<TutorBarProps, "tutor" | "isRevealed">> {
  children: ReactNode;
}

/** The card needs the room. Each begins with a closed sheet, except for whoever practises by voice. */
function PhoneSheet({ tutor: { conversation }, isRevealed, children }: PhoneSheetProps): ReactElement {
  // React calls the function once for the first state, so switching voice on later does not open
  // the sheet by itself.
  const [isOpen, setOpen] = useState(isQueueTutorVoiceOn);
  const isAnswering = useReactive(() => conversation.chat.state.get().isStreaming, [conversation], "queueTutorSheet");
  // What was written was an answer, and the card shows how good it is.
  useEffect(() => {
    // Whether the conversation listens is looked at only when the effect runs: stopping the voice
    // afterwards leaves the sheet open.
    if (isRevealed && !conversation.isListening) setOpen(false);
  }, [isRevealed, conversation]);
  return (
    <div className="flex shrink-0 justify-center pb-3">
      <LessonPhoneAskButton
        emphasized={isAnswering}
        onClick={trackClick("tutor", "QueueTutor", "Open Queue Tutor", () => setOpen(true))}
      />
      <BottomSheet
        open={isOpen}
        aria-label={translate("Ask Zibby")}
        onClose={() => {
          // Without this the microphone would stay on behind a closed sheet.
          conversation.stopVoice();
          setOpen(false);
        }}
      >
        {children}
      </BottomSheet>
    </div>
  );
}

/** What the queue does with a key of the tutor's field. */
function takeKeyInQueue(
  event: KeyboardEvent<HTMLTextAreaElement>,
  tutor: TutorBarProps["tutor"],
  { hasTyped, isRevealed }: { hasTyped: boolean; isRevealed: boolean },
): boolean {
  // Returns true if the key was taken here. Escape comes first and works with any text in the
  // field; then an empty field gives up its keys for the queue; what is left can only send a held
  // answer.
  const { altKey, ctrlKey, currentTarget, key, metaKey, nativeEvent, shiftKey } = event;
  if (key === "Escape") {
    setQueueTutorOwnsKeyboard(false);
    currentTarget.blur();
    return true;
  }
  const isPlain = !shiftKey && !ctrlKey && !metaKey && !altKey;
  // The pattern covers the whole key name: "ArrowLeft" passes, "5" does not. Digits count only on
  // a revealed card; before that, "3" in the empty field is the beginning of an answer.
  const isForCard = isPlain && (isRevealed ? /^(?:Enter| |[0-4]|Arrow\w+)$/ : /^(?:Enter| |Arrow\w+)$/).test(key);
  const isUndo = (ctrlKey || metaKey) && !shiftKey && !altKey && letterOfKey(nativeEvent) === "z";
  // Type "a" and press Backspace twice: the second press finds the field empty, but hasTyped is
  // true, so the queue does not get it.
  const isBack = !hasTyped && (isUndo || (isPlain && key === "Backspace"));
  // Not trimmed: a single space already counts as text and keeps the keys in the field.
  if (currentTarget.value === "" && (isForCard || isBack)) {
    // Otherwise Enter or the space would also be written into the field.
    event.preventDefault();
    pressInQueue(nativeEvent);
    return true;
  }
  return sendHeldAnswer(event, tutor);
}

function sendHeldAnswer(event: KeyboardEvent, { countdown }: TutorBarProps["tutor"]): boolean {
  // The last condition does the sending, so it must stay last: before the others it would send the
  // answer on any key. If nothing is held it gives false, and Enter is left to the caller.
  if (event.key !== "Enter" || event.shiftKey || !countdown.submitHeldAnswer()) return false;
  event.preventDefault();
  return true;
}

function ListeningLine({ tutor, card }: { tutor: CardTutor; card: PublishedCard }): ReactElement {
  const { meter, state, endOfAnswerAt, advances, wasRead } = useReactive(
    () => ({
      meter: tutor.conversation.voice.get()?.session.inputWaveform,
      state: tutor.conversation.voice.get()?.state.get().state,
      endOfAnswerAt: tutor.countdown.endOfAnswerAt.get(),
      advances: queueVoiceAutoAdvance.get(),
      wasRead: tutor.wasQuestionRead.get(),
    }),
    [tutor],
    "queueListening",
  );
  const play = card.revealed
    ? translate("Play answer")
    : wasRead
      ? translate("Read again")
      : translate("Play question");
  // The start of the silence is the key of the bar, so each new silence mounts a new one that
  // begins at zero. When the student speaks on, the time is undefined and the bar goes.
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
              // Calls the handler at once with an empty action, just to count the click. The
              // setting itself is changed below.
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
  // Runs as long as the timer in SpokenAnswerCountdown, so the bar is half full after 750 of 1500
  // ms. It only shows the time; the timer does the sending.
  useLayoutEffect(() => {
    const keyframes = [{ transform: "scaleX(0)" }, { transform: "scaleX(1)" }];
    const animation = bar.current!.animate(keyframes, { duration: END_OF_ANSWER_MS, fill: "forwards" });
    return () => animation.cancel();
  }, []);
  return (
    <span aria-hidden className="h-1 w-16 overflow-hidden rounded-full zq-clr-background-tertiary">
      <span ref={bar} className="block h-full origin-left bg-(--content-accent)" />
    </span>
  );
}

/**
 * A spoken "next" takes the same path as an Enter from the empty field.
 */
const goOn = () => pressInQueue({ key: "Enter", code: "Enter" });

/** As if the field did not have the focus: the queue has its own keys for going on and for grades. */
function pressInQueue({
  key,
  code,
  repeat,
  ctrlKey,
  metaKey,
}: Pick<KeyboardEventInit, "key" | "code" | "repeat" | "ctrlKey" | "metaKey">): void {
  // Named one by one, since the properties of a native event are getters that a spread would not
  // copy. Shift and Alt can be left out: no key that gets here has them pressed.
  const pressed = { key, code, repeat, ctrlKey, metaKey };
  // The body is outside the field, so the event does not come back to takeKeyInQueue. It bubbles,
  // so listeners on the document and the window get it too.
  document.body.dispatchEvent(new KeyboardEvent("keydown", { ...pressed, bubbles: true, cancelable: true }));
}
