/*
 * Draws a conversation from its state: messages, the steps between them, cards and offers, and a
 * waiting line at the end. `groupTimelineItems` first turns the events into rows, of which only
 * the last ones are drawn until the reader scrolls up. Rows of steps go through `Steps`, which
 * turns events into told steps and leaves the drawing to a view that the caller may replace.
 * Messages go through `Message`, which is memoised so that a growing answer does not redraw the
 * others. A read-only transcript shows tool calls as plain rows, without cards or links to notes
 * in them.
 */
import {
  type ComponentType,
  memo,
  type ReactElement,
  type ReactNode,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { countWords } from "../contexts/context_text.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import type { AgentConversationState } from "../controller/conversation_state.ts";
import {
  type AIAgentEvent,
  type AssistantEvent,
  type CustomRenderer,
  isFailure,
  type ToolEvent,
} from "../controller/events.ts";
import { splitQuote } from "../controller/quotes.ts";
import { isOfferedAction } from "../drafts/agent_card.ts";
import { toolErrorTextForDisplay } from "../tools/tool_handler.ts";
import { getAIAgentToolRegistry } from "../tools/tool_registry.ts";
import { AgentCardView } from "./agent_card_view.tsx";
import { CitationNumbers } from "./citation_numbers.tsx";
import { MessageActions } from "./message_actions.tsx";
import { NoteLink, PinnedNote } from "./note_link.tsx";
import { OfferedActionView } from "./offered_action.tsx";
import { getToolCallStatusLabel } from "./tool_status_labels.ts";
import { groupTimelineItems, type StepEvent } from "./transcript_rows.ts";

/**
 * Imported when needed, so the code of the tabs is not loaded along with the transcript.
 */
const TermTabs = lazyComponent(async () => (await import("#client/ai/concepts/term_tabs.tsx")).TermTabs, null);

/** A long chat opens with its end. The rest comes when somebody scrolls there. */
const ROWS_AT_ONCE = 16;

interface TranscriptProps {
  conversation: AgentConversation;
  state: AgentConversationState;
  /** Of another account: its notes are not here. */
  isReadOnly?: boolean;
  /** In place of the line about what was done between two messages. */
  StepsView?: ComponentType<StepsProps>;
  /** Below the last message, once nothing more comes. */
  afterAnswer?(answer: AssistantEvent): ReactNode;
}

interface StepsProps {
  /**
   * The tool calls that have something to say. `details` holds these same entries and the thoughts
   * and compactions around them, in the order of the events.
   */
  steps: readonly ToldStep[];
  /** With what the model thought meanwhile. */
  details: readonly ToldStep[];
  isRunning: boolean;
}

export interface ToldStep {
  id: string;
  /**
   * Not empty: `Steps` leaves out a step that has no words.
   */
  text: string;
  hasFailed: boolean;
  /** To which it leads. */
  zibId?: string;
}

export function Transcript(props: TranscriptProps): ReactElement {
  const { conversation, state, isReadOnly = false, StepsView = StepsLine, afterAnswer } = props;
  const { events, isStreaming, reasoning, savingToolCallIds } = state;
  // Counted from the end. Of 40 rows the last 16 are drawn, then 32, then all 40, and at that
  // point the marker for more is gone.
  const [shown, setShown] = useState(ROWS_AT_ONCE);
  // Grouped again only when `events` is another array, so the state has to replace the array when
  // something changes and not alter it in place.
  const rows = useMemo(() => groupTimelineItems(events), [events]);
  const last = events.at(-1);
  // The line below is for the gaps, such as right after the user's message. A growing answer shows
  // by itself that something comes, and a pending tool call is already told by its row of steps.
  const isWaiting = isStreaming && last?.type !== "assistant" && !(last?.type === "tool" && last.status === "pending");
  return (
    <div role="log" aria-label={translate("Chat")} className="flex flex-col gap-4">
      {rows.length > shown && <MoreAbove onSeen={() => setShown(shown + ROWS_AT_ONCE)} />}
      {rows.slice(-shown).map((row) => {
        if (row.type === "step_group") {
          // Thoughts and compactions in the group have no card. They reach the screen through
          // `Steps`.
          const calls = row.stepItems.filter((step) => step.type === "tool");
          if (isReadOnly) return calls.map((step) => <ReadOnlySupportToolRow key={step.id} step={step} />);
          return (
            <div key={row.key} className="flex flex-col gap-2">
              <Steps conversation={conversation} steps={row.stepItems} View={StepsView} />
              {calls.map((step) => {
                if (!step.card) return null;
                if (isOfferedAction(step.card)) {
                  // While an answer streams, the offer is told that the chat is busy, so that
                  // views which send a message can disable their buttons.
                  const offer = { conversation, action: step.card, isBusy: isStreaming };
                  return <OfferedActionView key={step.id} {...offer} />;
                }
                return (
                  <AgentCardView
                    key={step.id}
                    conversation={conversation}
                    event={step}
                    card={step.card}
                    isSaving={savingToolCallIds.includes(step.toolCallId)}
                  />
                );
              })}
            </div>
          );
        }
        // Compared by identity, so the grouping has to pass on the event objects themselves and
        // not copies.
        const isGrowing = isStreaming && row.item === last;
        // Spread into separate props below, because `memo` compares prop by prop and a fresh
        // object would differ at each render. With `afterAnswer` the caller puts its own content
        // below the answer, so the usual buttons are left out.
        const message = { conversation, event: row.item, isGrowing, hasActions: !isGrowing && !afterAnswer };
        return <Message key={row.key} {...message} />;
      })}
      {last?.type === "assistant" && !isStreaming && afterAnswer?.(last)}
      {isWaiting && (
        <div className="flex items-start gap-2 text-ui zq-clr-content-tertiary">
          <Spinner size={14} />
          <span className="line-clamp-3 min-w-0">{reasoning.trim().split("\n").at(-1) || translate("Thinking…")}</span>
        </div>
      )}
    </div>
  );
}

/** The browser keeps the place of what is read while rows come above it. */
function MoreAbove({ onSeen }: { onSeen(): void }): ReactElement {
  const element = useRef<HTMLDivElement>(null);
  // `onSeen` is a new function at each render of the transcript, so the observer is made anew
  // after rows were added. A new observer reports at once where the marker stands. If it is still
  // in view, the next 16 rows follow without any further scrolling.
  useEffect(() => {
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onSeen(), { rootMargin: "400px" });
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [onSeen]);
  return <div ref={element} className="h-px" />;
}

interface MessageProps {
  conversation: AgentConversation;
  event: Extract<AIAgentEvent, { type: "user" | "assistant" }>;
  isGrowing: boolean;
  hasActions: boolean;
}

const Message = memo(function Message(props: MessageProps): ReactElement {
  const { conversation, event, isGrowing, hasActions } = props;
  // Kept for as long as the conversation is the same. React takes a new function for a new
  // component, so without the memo the links in an answer would be mounted afresh at each piece of
  // text.
  const elements = useMemo(
    () => ({
      // The content may come as one string or as several pieces. `["ab", "c"]` is joined to "abc",
      // and no content gives an empty string, before the conversation looks up the id.
      zib: ({ children }: { children?: ReactNode }) => (
        <NoteLink zibId={conversation.zibIdOf([children].flat().join(""))} />
      ),
      "zib-pin": ({ children }: { children?: ReactNode }) => (
        <PinnedNote zibId={conversation.zibIdOf([children].flat().join(""))} />
      ),
      citation: ({ children }: { children?: ReactNode }) => (
        <CitationNumbers conversation={conversation} numbers={[children].flat().join("")} />
      ),
    }),
    [conversation],
  );
  const { customRenderer } = event;
  // Asked before the type of the event, so a message with a renderer of its own does not show its
  // ordinary text, whoever it is from.
  if (customRenderer?.type === "explain") return <ExplainPrompt {...customRenderer.args} />;
  if (customRenderer?.type === "exam_scheduler") {
    const action = { kind: "exam_schedule", zibId: customRenderer.args.sourceZibId } as const;
    return <OfferedActionView conversation={conversation} action={action} isBusy={false} />;
  }
  if (event.type === "user") {
    // A quoted passage travels inside the text of the message. It is split off here to be shown
    // above the words, cut to three lines.
    const { quote, text } = splitQuote(event.displayText);
    return (
      <div className="max-w-[85%] self-end whitespace-pre-wrap break-words rounded-md px-3 py-2 text-base zq-clr-background-tertiary">
        {event.images?.map(({ url }) => (
          <img key={url} src={url} alt="" className="mb-2 max-h-48 rounded-sm" />
        ))}
        {quote && <div className="mb-1 line-clamp-3 border-s-2 ps-2 text-ui zq-clr-content-secondary">{quote}</div>}
        {text}
      </div>
    );
  }
  // `MessageActions` has to follow `ReplyView` directly, because copying reads the element before
  // the buttons. The classes `group` and `relative` belong to it as well: the first lets the
  // buttons appear on hover, the second is what they are placed against.
  return (
    <div className="group relative min-w-0 text-base">
      <ReplyView
        isGrowing={isGrowing}
        elements={elements}
        addresses={conversation}
        explained={isGrowing ? undefined : explainedInChat}
      >
        {conversation.markReferences(event.text)}
      </ReplyView>
      {hasActions && <MessageActions conversation={conversation} text={event.text} />}
    </div>
  );
});

/**
 * Outside the component, so that each render passes the same object.
 */
const explainedInChat = { surface: "ai-chat", zib: undefined } as const;

const MOST_WORDS_OF_TERM = 3;

type Explained = Extract<CustomRenderer, { type: "explain" }>["args"];

/** What somebody wants to have explained, as it stood where they saw it. */
function ExplainPrompt({ thingToExplain, extraQuestion, surroundingContext = "" }: Explained): ReactElement {
  // A term is at most three words and has no sign of formulas, markup or links. "Krebs cycle" gets
  // the tabs. "$x^2$" is just as short, but needs `ReplyView` to be drawn properly, and so takes
  // the other way.
  const isTerm = countWords(thingToExplain) <= MOST_WORDS_OF_TERM && !/[$\\*_`<[]/.test(thingToExplain);
  if (isTerm) {
    return (
      <div className="flex flex-col gap-3 rounded-md border p-4 text-base">
        {/* The tutor explains it below. */}
        <TermTabs
          isFolded
          term={thingToExplain.trim()}
          sentence={surroundingContext}
          contextText={surroundingContext}
          onClose={() => {}}
        />
        {extraQuestion && <div className="text-ui zq-clr-content-secondary">{extraQuestion}</div>}
      </div>
    );
  }
  return (
    <div className="max-w-[85%] self-end rounded-md px-3 py-2 text-base zq-clr-background-tertiary">
      <div className="mb-1 text-sm zq-clr-content-secondary">{translate("Explain this")}</div>
      <div className="max-h-48 overflow-y-auto whitespace-pre-line">
        <ReplyView explained={explainedInChat}>{thingToExplain}</ReplyView>
      </div>
      {extraQuestion && <div className="mt-1">{extraQuestion}</div>}
    </div>
  );
}

function ReadOnlySupportToolRow({ step }: { step: ToolEvent }): ReactElement {
  return (
    <div className="text-ui zq-clr-content-secondary">
      <div className="font-medium">{step.toolName}</div>
      <div className="whitespace-pre-wrap">
        {textOfStep(step) ?? translate("Read-only support view. Document-specific tool details are unavailable here.")}
      </div>
    </div>
  );
}

function Steps(props: {
  conversation: AgentConversation;
  steps: readonly StepEvent[];
  View: ComponentType<StepsProps>;
}): ReactElement | null {
  const { conversation, steps, View } = props;
  // `flatMap` lets a step give no entry at all, and keeps the order of the others.
  const details = steps.flatMap((step): ToldStep[] => {
    const text = step.type === "tool" ? textOfStep(step) : textOfAside(step);
    if (!text) return [];
    if (step.type !== "tool") return [{ id: step.id, text, hasFailed: false }];
    const { id, modelResult, toolName } = step;
    const hasFailed = isFailure(modelResult);
    // A note is asked for only after a success with a result. The tool names it in the way the
    // model knows it, so the conversation turns that into an id for the link.
    const note =
      hasFailed || !modelResult ? undefined : getAIAgentToolRegistry().get(toolName)?.getShownNote?.(modelResult);
    return [{ id, text, hasFailed, zibId: note ? conversation.zibIdOf(note) : undefined }];
  });
  const calls = steps.filter((step) => step.type === "tool");
  // Thoughts are not counted here, so a group that holds nothing but thoughts draws no line.
  const told = details.filter(({ id }) => calls.some((call) => call.id === id));
  // The model has found another way, which the card shows.
  const isMadeUpFor = told.every(({ hasFailed }) => hasFailed) && calls.some(({ card }) => card);
  // A failed try followed by a card shows just the card: the failure is the only told step, since
  // a finished card has no words. One told step that succeeded is enough to keep the line, and the
  // failures are then found in its details.
  if (told.length === 0 || isMadeUpFor) return null;
  return <View steps={told} details={details} isRunning={calls.some(({ status }) => status === "pending")} />;
}

/** One line about everything that was done between two messages. A press shows each step. */
function StepsLine({ steps, details, isRunning }: StepsProps): ReactElement {
  const [isOpen, setOpen] = useState(false);
  // Failures stay out of the summary as soon as one step went well. They can still be seen in the
  // opened list, and they make up the summary when nothing else is there.
  const good = steps.filter(({ hasFailed }) => !hasFailed);
  // Equal phrases are told once, in the order in which they first came. Three readings and one set
  // of cards give "Read your notes · Made flashcards".
  const summary = [...new Set((good.length > 0 ? good : steps).map(({ text }) => text))];
  return (
    <div className="text-ui zq-clr-content-tertiary">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex items-center gap-2 text-start hover:zq-clr-content-secondary"
        onClick={() => setOpen(!isOpen)}
      >
        {isRunning && <Spinner size={14} />}
        <span>{summary.join(" · ")}</span>
      </button>
      {isOpen && (
        <ul className="mt-1 flex flex-col gap-1 border-s ps-3">
          {details.map(({ id, text, hasFailed, zibId }) => (
            <li key={id} className={`whitespace-pre-wrap ${hasFailed ? "text-(--danger)" : ""}`}>
              {zibId ? <NoteLink zibId={zibId}>{text}</NoteLink> : text}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * The words for steps that are no tool calls. A type other than these two gives `undefined`, and
 * `Steps` leaves it out.
 */
function textOfAside(step: Exclude<StepEvent, ToolEvent>): string | undefined {
  if (step.type === "compaction") return translate("Shortened what it had read before");
  return step.type === "thought" ? step.text : undefined;
}

/**
 * The order of the checks decides what is told: first whether the call still runs, then whether it
 * failed, then whether a card speaks for it, and last the words for a success.
 */
function textOfStep({ toolName, argsText, status, modelResult, card }: ToolEvent): string | undefined {
  const label = getToolCallStatusLabel(toolName, argsText);
  if (status === "pending") return label?.running ?? translate("Working…");
  // Before the check for a card, so a failed call is told as failed even if it has one.
  if (isFailure(modelResult)) {
    const { error } = modelResult as { error?: unknown };
    return translate("Tool failed: {{error}}", { error: toolErrorTextForDisplay(error) });
  }
  // A card says itself what it is.
  if (card) return undefined;
  // The tool's own summary is more exact than the general label and goes first. If neither exists
  // the result is `undefined`, and the step does not appear in the line.
  return getAIAgentToolRegistry().get(toolName)?.getResultSummary?.(modelResult) ?? label?.done;
}
