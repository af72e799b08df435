/*
 * Draws the small pieces around a tutor's answer: the steps taken for it, buttons to go on from
 * it, a one-line preview while it is folded, and a badge that floats beside the figure. The pieces
 * keep just what concerns their own look, such as whether a list is open or which button is
 * running. The conversation is passed in, and the buttons call its methods. A failure in such a
 * call ends here, in a report and a toast.
 */
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import type { ToldStep } from "#client/ai_agent/views/transcript.tsx";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon, CheckIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { usePlacement } from "#client/ui/popups/placement.ts";
import { showLessonErrorToast } from "../../run/lesson_errors.ts";
import type { TutorConversation } from "./tutor_conversation.ts";

/** What the tutor has done for an answer. */
export function TutorStepsDisclosure({ steps }: { steps: readonly ToldStep[] }): ReactElement {
  const [isOpen, setOpen] = useState(false);
  const count = steps.length;
  // The warning sign stands for a total failure. With two steps of which one failed, the head
  // still has the check mark, and the failed step is red in the open list.
  const HeadIcon = steps.every(({ hasFailed }) => hasFailed) ? AlertTriangleIcon : CheckIcon;
  return (
    <div className="text-ui zq-clr-content-tertiary">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex items-center gap-1.5 text-start hover:zq-clr-content-secondary"
        onClick={trackClick("tutor", "TutorStepsDisclosure", "toggle tool steps", () => setOpen(!isOpen))}
      >
        <HeadIcon size={14} className="shrink-0" />
        {count === 1 ? steps[0]!.text : translate("{{count, number}} steps", { count })}
        <ChevronRightIcon size={14} className={`transition-transform ${isOpen ? "rotate-90" : ""}`} />
      </button>
      {isOpen && (
        <ul className="mt-1 flex flex-col gap-1 ps-1">
          {steps.map(({ id, text, hasFailed }) => (
            <li key={id} className={`flex items-center gap-1.5 ${hasFailed ? "text-(--danger)" : ""}`}>
              {!hasFailed && <CheckIcon size={14} className="shrink-0" />}
              {text}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * `id` is the React key, the mark of the running button and the end of the name under which clicks
 * are counted. It must be unique in the list, and it stays untranslated so that clicks count under
 * one name in different languages.
 */
interface Pill {
  id: string;
  label: string;
  run(): Promise<void>;
}

/** After fewer letters there is nothing to go on from. */
const SHORTEST_REPLY = 80;

/**
 * A reply of 79 characters gets no pills; one of 80 gets the two follow-up questions, and the
 * cards as well where the setting allows them.
 */
function pillsFor(tutor: TutorConversation, reply: string, mayMakeCards: boolean): Pill[] {
  if (reply.length < SHORTEST_REPLY) return [];
  // The same translated words serve three times: as the button's label, as the request to the
  // agent and as what the student sees in the conversation.
  const example = translate("Give me an example");
  const cards: Pill = {
    id: "flashcards",
    label: translate("Make flashcards"),
    // The card maker is loaded at the press. The reply passes through `readable` first, so the
    // cards are made from text with the names of notes in it.
    async run() {
      const { makeCardsOfText } = await import("#client/ai_agent/drafts/make_cards.ts");
      await makeCardsOfText(translate("Answer of the AI tutor"), await tutor.readable(reply));
    },
  };
  return [
    { id: "explain-more", label: translate("Explain more"), run: () => tutor.explainReplyMore(reply) },
    { id: "example", label: example, run: () => tutor.askHidden(example, example) },
    ...(mayMakeCards ? [cards] : []),
  ];
}

/** Ways to go on from an answer. */
export function TutorReplyPills({ tutor, reply }: { tutor: TutorConversation; reply: string }): ReactElement | null {
  const [runningId, setRunningId] = useState<string>();
  const mayMakeCards = useReactive(isMagicCopyPasteEnabled, [], "tutorReplyPills");
  const pills = pillsFor(tutor, reply, mayMakeCards);
  // This return must stay below the hooks: a reply that grows past the length limit would
  // otherwise change how many hooks run between two renders.
  if (pills.length === 0) return null;
  const press = async ({ id, run }: Pill) => {
    setRunningId(id);
    try {
      // Awaited so that the pills stay disabled meanwhile. The two follow-ups may first wait for
      // an answer that is still streaming, and the spinner covers that time too.
      await run();
    } catch (error) {
      // The click handler drops the promise of `press`, so an error let through here would become
      // an unhandled rejection and the student would see nothing.
      failures().report(error, "Tutor reply pill failed");
      const reason = translate("Answers of the tutor need AI credits.");
      showLessonErrorToast(error, translate("Something went wrong."), reason);
    } finally {
      // In `finally`, so that a failed press also frees the buttons for another try.
      setRunningId(undefined);
    }
  };
  return (
    <div className="-mt-1 flex flex-wrap gap-1.5 motion-safe:animate-appear">
      {pills.map((pill) => (
        <Button
          key={pill.id}
          size="small"
          className="rounded-full!"
          disabled={runningId !== undefined}
          isLoading={runningId === pill.id}
          // What makes cards is taken back by the keys of the page.
          onMouseDown={pill.id === "flashcards" ? undefined : keepFocus}
          onClick={trackClick("tutor", "TutorReplyPills", `Tutor Reply Pill ${pill.id}`, () => void press(pill))}
        >
          {pill.label}
        </Button>
      ))}
    </div>
  );
}

/** An answer that was folded away. */
export function TutorReplyChip(props: { preview: string; isBusy: boolean; onOpen(): void }): ReactElement {
  // While a reply is on its way, `preview` may still hold the answer to the question before, so a
  // note takes its place.
  const { preview, isBusy, onOpen } = props;
  return (
    <div className="mb-2 flex h-9 items-center gap-2 rounded-full border ps-4 pe-1 text-ui zq-clr-background-elevated">
      <span className="min-w-0 flex-1 truncate">
        <b className="font-semibold">{translate("Zibby:")}</b> {isBusy ? translate("Replying…") : preview}
      </span>
      <Button
        kind="quiet"
        size="small"
        className="rounded-full!"
        aria-label={translate("Show reply")}
        onClick={trackClick("tutor", "TutorReplyChip", "Expand Tutor Conversation", onOpen)}
      >
        {translate("Show")}
      </Button>
    </div>
  );
}

interface SpeakerBadgeProps {
  /** The tutor's figure. */
  anchor: Element | null;
  small?: boolean;
  children: ReactNode;
}

/** Stands at the lower right of the tutor's figure while it talks, and goes where that goes. */
export function TutorMascotSpeakerBadge({ anchor, small = false, children }: SpeakerBadgeProps): ReactElement {
  const badge = useRef<HTMLDivElement>(null);
  const [isSeen, setSeen] = useState(false);
  // A negative gap draws the badge back over the figure instead of leaving space between them. The
  // small badge, 20 pixels wide at a root font size of 16, is drawn back by 14.
  usePlacement(badge, anchor, { placement: "right-end", gap: small ? -14 : -32 });
  // The badge stays invisible until the observer has reported the figure on screen, which also
  // covers an anchor that is null at first. It is hidden by a class and not removed, so `badge`
  // keeps an element to be placed. A new anchor disconnects the old observer first.
  useEffect(() => {
    if (!anchor) return;
    const observer = new IntersectionObserver(([entry]) => setSeen(entry!.isIntersecting));
    observer.observe(anchor);
    return () => observer.disconnect();
  }, [anchor]);
  // Rendered into the body because an ancestor with a transform would become the frame of
  // reference for `fixed`, and could clip the badge as well.
  return createPortal(
    <div
      ref={badge}
      className={`fixed z-[21] grid place-items-center rounded-full border shadow-10 zq-clr-background-elevated ${small ? "size-5" : "size-8"} ${isSeen ? "" : "invisible"}`}
    >
      {children}
    </div>,
    document.body,
  );
}
