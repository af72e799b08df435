/*
 * Draws the conversation with the tutor and turns clicks and keys into calls on it. The tutor's
 * reactive values are read inside `useReactive`, so a change there leads to a new render, and
 * orders go back through the tutor's methods. Replies stand in one box with the field, or go
 * through a portal into an element of the page, as a bubble that can be folded. Typed text runs
 * from the textarea into `tutor.input`, where the default send takes it; a change made to that
 * value elsewhere is written back into the textarea.
 */
import {
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  type Ref,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { Transcript } from "#client/ai_agent/views/transcript.tsx";
import { TutorAudioToggle } from "#client/ai_agent/views/tutor_voice_controls.tsx";
import { TutorMicrophoneWaveform } from "#client/ai_agent/views/voice_bar.tsx";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { iconOfVolume } from "#client/ui/controls/sound_controls.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useAutorun } from "#client/ui/hooks/use_autorun.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, RecordLectureIcon, SendIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { TutorMascotSpeakerBadge, TutorReplyChip, TutorReplyPills, TutorStepsDisclosure } from "./reply_parts.tsx";
import type { TutorConversation } from "./tutor_conversation.ts";

export interface TutorConversationViewProps {
  tutor: TutorConversation;
  /** Of the empty field. */
  placeholder: string;
  /** Where replies are shown as a bubble. Without it they stand above the field. */
  speechSlot?: HTMLElement | null;
  /** The page shows the tutor's figure itself. */
  hideMascot?: boolean;
  /** Between the replies and the field. Otherwise it tells what the tutor hears. */
  status?: ReactNode;
  /**
   * Adds a spinner beside the field and disables nothing.
   */
  isBusy?: boolean;
  /** In place of sending what stands in the field. */
  onSend?(): void;
  /**
   * Takes the place of starting and stopping the voice here, so the owner must then do both.
   */
  onToggleVoice?(): void;
  /** Present where the tutor can be folded away. */
  onCollapse?(): void;
  field?: TutorFieldOptions;
}

export interface TutorFieldOptions {
  ref?: Ref<HTMLTextAreaElement>;
  /** Behind the placeholder, and no part of the field's name. */
  hint?: string;
  /**
   * Called for what is typed. Text that the program puts into the field, such as an unsent message
   * coming back, doesn't come through here.
   */
  onInput?(text: string): void;
  onFocus?(): void;
  /** Before the field acts on the key. Answers whether that is done. */
  onKey?(event: KeyboardEvent<HTMLTextAreaElement>): boolean;
}

/** A conversation with the tutor, below what it is about. */
export function TutorConversationView({
  tutor,
  placeholder,
  speechSlot,
  hideMascot,
  status,
  isBusy,
  onCollapse,
  onSend = () => void tutor.send(),
  onToggleVoice = () => (tutor.isListening ? tutor.stopVoice() : void tutor.startVoice()),
  field,
}: TutorConversationViewProps): ReactElement {
  // One message is shown at a time, and the order of the `??` chain decides which: the notice of a
  // quick answer, then the voice, then the chat's own error, and last the hint that a message is
  // unanswered. So a notice hides a chat error until the next question clears it.
  const { state, errorText, isListening, isWriting } = useReactive(
    () => {
      const voice = tutor.voice.get();
      const state = tutor.chat.state.get();
      // What ends with a tool may be answered by what that has done, such as turning to a slide.
      const isUnanswered = state.canRetry && state.events.at(-1)?.type === "user";
      // The Retry button stands inside the box that needs an `errorText`. Without this text, a
      // question left without answer or error would offer no way to try again.
      const unanswered = isUnanswered ? translate("This message has no answer yet.") : undefined;
      return {
        state,
        errorText: tutor.notice.get() ?? voice?.state.get().errorText ?? state.errorText ?? unanswered,
        isListening: voice?.isActive === true,
        isWriting: tutor.quickReplies.get() > 0,
      };
    },
    [tutor],
    "tutorConversationView",
  );
  // A running answer counts before its first event has come. Where the replies go depends on
  // `speechSlot`: while that is null, they stand above the field.
  const hasReplies = state.events.length > 0 || state.isStreaming;
  // Stop takes the place of Send while an agent turn streams, but Enter in the field still calls
  // `onSend`. With the default, a text that isn't taken then comes back into the field. A quick
  // answer shows the spinner and leaves Send where it is.
  return (
    <section aria-label={translate("Tutor")}>
      {speechSlot && hasReplies && createPortal(<ReplyBubble tutor={tutor} />, speechSlot)}
      <div className="rounded-lg border zq-clr-background-elevated focus-within:zq-clr-border-accent">
        {!speechSlot && hasReplies && <Replies tutor={tutor} className="max-h-[min(36vh,360px)] border-b px-4 py-3" />}
        {errorText && (
          <div role="alert" className="flex items-center gap-3 px-4 pt-2 text-ui text-(--danger)">
            {errorText}
            {state.canRetry && (
              <Button size="small" onMouseDown={keepFocus} onClick={() => void tutor.chat.retryLastSubmittedMessage()}>
                {translate("Retry")}
              </Button>
            )}
          </div>
        )}
        {isListening && (status ?? <Listening tutor={tutor} />)}
        <div className={`flex flex-wrap items-end justify-end gap-1 p-1.5 ${hideMascot ? "ps-4" : ""}`}>
          {!hideMascot && <TalkingMascot tutor={tutor} isThinking={state.isStreaming || isWriting} />}
          <TutorField tutor={tutor} placeholder={placeholder} onSend={onSend} {...field} />
          {(isBusy || isWriting) && <Spinner size={16} className="m-2.5" />}
          <div className="flex gap-1">
            <TutorAudioToggle silence={() => tutor.silence()} />
            <IconButton
              icon={RecordLectureIcon}
              label={isListening ? translate("Stop talking") : translate("Talk to Zibby")}
              isActive={isListening}
              onClick={onToggleVoice}
            />
            {state.isStreaming ? (
              <IconButton
                icon={StopIcon}
                label={translate("Stop")}
                onMouseDown={keepFocus}
                onClick={() => tutor.chat.stopStreaming()}
              />
            ) : (
              // Otherwise the next question would grade the card above.
              <IconButton icon={SendIcon} label={translate("Send")} onMouseDown={keepFocus} onClick={onSend} />
            )}
            {onCollapse && (
              <IconButton icon={ChevronDownIcon} label={translate("Hide the tutor")} onClick={onCollapse} />
            )}
          </div>
        </div>
      </div>
    </section>
  );
}

/** The newest is seen. */
function Replies({ tutor, className }: { tutor: TutorConversation; className: string }): ReactElement {
  const state = useReactive(() => tutor.chat.state.get(), [tutor], "tutorReplies");
  const box = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each piece of a reply
  useLayoutEffect(() => {
    // A layout effect runs once the new text is in the DOM and before the browser paints, so
    // `scrollHeight` includes that text and no frame shows the old position. The box is rendered
    // without a condition, which is why `current!` holds.
    box.current!.scrollTop = box.current!.scrollHeight;
  }, [state]);
  // The pills are keyed by the answer's id, so another answer gets pills with fresh state and
  // doesn't inherit a running mark.
  return (
    <div ref={box} className={`overflow-y-auto ${className}`}>
      <Transcript
        conversation={tutor.chat}
        state={state}
        StepsView={TutorStepsDisclosure}
        afterAnswer={({ id, text }) => <TutorReplyPills key={id} tutor={tutor} reply={text} />}
      />
    </div>
  );
}

/** Above the bar, with its tail towards it. It can be folded away, and comes back with the next question. */
function ReplyBubble({ tutor }: { tutor: TutorConversation }): ReactElement {
  const { asked, isBusy, last } = useReactive(
    () => {
      const { events, isStreaming } = tutor.chat.state.get();
      // Until the new answer has begun, this is still the answer to an earlier question, or
      // undefined if there was none.
      const last = events.findLast((event) => event.type === "assistant");
      return { asked: events.findLast(({ type }) => type === "user")?.id ?? "", isBusy: isStreaming, last };
    },
    [tutor],
    "tutorReplyBubble",
  );
  // Holds the id of the question at which the bubble was folded. `asked` is a string even before
  // the first question, so it differs from the undefined here and the bubble starts open.
  const [folded, setFolded] = useState<string>();
  // Folding at question "a" stores "a". When question "b" comes, `asked` is "b", the two differ,
  // and the bubble is open again without an effect to reset anything. A plain boolean would keep
  // later replies folded.
  if (folded === asked) {
    const preview = last?.type === "assistant" ? last.text : "";
    return <TutorReplyChip preview={preview} isBusy={isBusy} onOpen={() => setFolded(undefined)} />;
  }
  // The wide padding at the end keeps text clear of the fold button. The last span is a square
  // turned by 45 degrees, of which two borders form the tail.
  return (
    <div className="relative mb-2.5 rounded-lg border shadow-10 zq-clr-background-elevated">
      <Replies tutor={tutor} className="max-h-[min(36vh,360px)] py-3 ps-4 pe-10" />
      <IconButton
        size="small"
        icon={ChevronDownIcon}
        label={translate("Fold the reply")}
        className="absolute! top-1.5 right-1.5 zq-clr-background-elevated"
        onClick={() => setFolded(asked)}
      />
      <span
        aria-hidden
        className="absolute -bottom-[7px] left-8 size-3 rotate-45 border-e border-b zq-clr-background-elevated"
      />
    </div>
  );
}

function TalkingMascot({ tutor, isThinking }: { tutor: TutorConversation; isThinking: boolean }): ReactElement {
  // State and not a ref, since the badge needs a new render once the element exists. The setter
  // itself is passed as `ref` because its identity is stable: an inline function would be called
  // with null and the element at each render and set the state again and again.
  const [figure, setFigure] = useState<HTMLElement | null>(null);
  const isTalking = useReactive(() => tutor.isTalking(), [tutor], "tutorIsTalking");
  return (
    <span ref={setFigure} className="m-1 shrink-0">
      <GraduationCapMascot size={26} decorative pose={isThinking ? "thinking" : "hello"} />
      {isTalking && (
        <TutorMascotSpeakerBadge anchor={figure} small>
          <IconButton
            size="small"
            className="size-5!"
            icon={iconOfVolume(1)}
            label={translate("Silence the tutor")}
            onClick={() => tutor.silence()}
          />
        </TutorMascotSpeakerBadge>
      )}
    </span>
  );
}

/** What is heard now. */
function Listening({ tutor }: { tutor: TutorConversation }): ReactElement {
  // The caption comes from the routing of the transcript, while the connection state and the meter
  // come from the voice, which may not be there yet.
  const { caption, isConnecting, meter } = useReactive(
    () => {
      const voice = tutor.voice.get();
      return {
        caption: tutor.routing.caption.get(),
        isConnecting: voice?.state.get().state === "connecting",
        meter: voice?.session.inputWaveform,
      };
    },
    [tutor],
    "tutorListening",
  );
  // `||` and not `??`, so that an empty caption also gives way to the word for listening.
  return (
    <div className="flex items-center gap-3 px-4 pt-2 text-ui zq-clr-content-secondary">
      {isConnecting ? <Spinner size={16} /> : <TutorMicrophoneWaveform meter={meter} />}
      <span role="status" className="min-w-0 flex-1 truncate">
        {isConnecting ? translate("Connecting…") : caption || translate("Listening")}
      </span>
    </div>
  );
}

interface TutorFieldProps extends TutorFieldOptions {
  tutor: TutorConversation;
  placeholder: string;
  onSend(): void;
}

function TutorField({ tutor, placeholder, hint, onSend, onInput, onFocus, onKey, ref }: TutorFieldProps): ReactElement {
  const field = useRef<HTMLTextAreaElement>(null);
  // The field keeps its text itself: the next key may come before the page is drawn anew.
  useAutorun(() => {
    // Read before the element is looked at, so that the autorun depends on the input even if it
    // runs while there is no element.
    const kept = tutor.input.get();
    // After a typed key both texts are equal already and nothing is written. A change from
    // elsewhere does reach the element, such as `send` emptying the input or putting back a
    // message that wasn't taken.
    if (field.current && field.current.value !== kept) field.current.value = kept;
  }, "tutorText");
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // While an input method is composing, Enter confirms the word and must not send it half
    // written. The owner's `onKey` comes next; if it returns true, nothing below runs, so
    // preventing the browser's own action is then up to the owner.
    if (event.nativeEvent.isComposing || onKey?.(event)) return;
    if (event.key !== "Enter") return;
    // Enter is kept from handlers further up the page, with Shift or without. Other keys go on to
    // them.
    event.stopPropagation();
    if (event.shiftKey) return;
    // Shift and Enter has returned by now and makes a new line as the browser does. For Enter
    // alone that line must be prevented, or it would land in the field after sending.
    event.preventDefault();
    onSend();
  };
  return (
    <textarea
      ref={(element) => {
        // One callback serves two holders: the field needs the element to write text into it, and
        // the owner may want it too, through a function or an object. Both get null when the
        // element goes. What an owner's function returns is not used, so its tidying up must go by
        // that null.
        field.current = element;
        if (typeof ref === "function") ref(element);
        else if (ref) ref.current = element;
      }}
      rows={1}
      dir="auto"
      defaultValue=""
      aria-label={placeholder}
      placeholder={hint ? `${placeholder} · ${hint}` : placeholder}
      className="field-sizing-content block max-h-40 min-h-9 min-w-0 flex-[1_1_140px] resize-none bg-transparent py-2 text-base outline-none"
      onChange={({ target }) => {
        // Set before `onInput` is called, so an owner that reads `tutor.input` there finds the new
        // text.
        tutor.input.set(target.value);
        onInput?.(target.value);
      }}
      onFocus={onFocus}
      onKeyDown={onKeyDown}
    />
  );
}

/** On phones a lesson has no room for the whole bar. */
export function LessonPhoneAskButton(props: { onClick(): void; emphasized: boolean }): ReactElement {
  // `emphasized` changes the colour of the border and nothing else; what a press opens is up to
  // the owner.
  return (
    <button
      type="button"
      aria-label={translate("Ask Zibby")}
      className={`flex h-10 shrink-0 items-center gap-1.5 rounded-full border ps-2 pe-4 font-medium text-ui zq-clr-background-elevated ${props.emphasized ? "zq-clr-border-accent" : ""}`}
      onClick={props.onClick}
    >
      <GraduationCapMascot size={26} decorative />
      {translate("Ask")}
    </button>
  );
}
