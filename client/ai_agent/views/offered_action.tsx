/*
 * Draws what the agent offers in a chat and carries it out once the user presses.
 * `OfferedActionView` sorts by kind: topics, PDF pages, pictures and addresses have views of their
 * own, and the rest pass through `offerOf`, which turns an action into a title, a button and a
 * `run` for the common `OfferCard`. Features outside the chat come from `studyPlaces()`, and one
 * that is not there leaves its card without the main button. Notes are looked up at the press and
 * not when the card is drawn, so a note that has gone meanwhile shows up as an error in a toast.
 */
import type { ReactElement, ReactNode } from "react";
import { findSharedNote } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ChevronRightIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { NamedPicture } from "#client/ui/markdown/named_picture.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { getAIAgentControllerSingleton } from "../controller/agent_controller.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import type { OfferedAction } from "../drafts/agent_card.ts";
import { studyPlaces } from "../needs.ts";
import { NoteName } from "./note_link.tsx";
import { PdfPageThumbnail } from "./pdf_page_thumbnail.tsx";

interface Offer {
  /**
   * What `OfferCard` needs to draw one offer. It calls `run` from the button alone, so an offer
   * without `button` cannot be taken that way.
   */
  title: ReactNode;
  /** Below the button. */
  more?: ReactNode;
  /** Nothing where the feature is not there any more. */
  button?: string;
  /**
   * May reject. `OfferCard` shows the message of an `Error` to the user as it stands, so errors
   * thrown on purpose carry translated text.
   */
  run(): Promise<void>;
}

/** Something that the agent offers and does not do: a press goes on in the feature itself. */
export function OfferedActionView(props: {
  action: OfferedAction;
  conversation: AgentConversation;
  isBusy: boolean;
}): ReactElement {
  const { action, conversation, isBusy } = props;
  // The four kinds that are handled before the last line are the same four that the type of
  // `offerOf` excludes. A kind that gets its own view has to be entered in both places.
  if (action.kind === "lesson_topics") return <TopicOptions {...action} isBusy={isBusy} />;
  if (action.kind === "pdf_page") return <PdfPageThumbnail zibId={action.zibId} pageNumber={action.page} />;
  if (action.kind === "image")
    return <NamedPicture url={action.url} addresses={conversation} className="max-h-80 max-w-full rounded-md" />;
  if (action.kind === "address") return <AddressToRead url={action.url} conversation={conversation} isBusy={isBusy} />;
  return <OfferCard offer={offerOf(action)} />;
}

function OfferCard({ offer: { title, more, button, run } }: { offer: Offer }): ReactElement {
  // The error is caught within the action, so a failed offer ends in a toast and the button can be
  // pressed again.
  const press = useAsyncAction(async () => {
    try {
      await run();
    } catch (error) {
      console.warn("An offer of the agent could not be taken", error);
      toast.error(error instanceof Error ? error.message : translate("This could not be opened."));
    }
  });
  return (
    <div className="rounded-md border p-4 text-base">
      <div className="text-ui zq-clr-content-secondary">{title}</div>
      {button && (
        <Button className="mt-3" isLoading={press.isLoading} onClick={() => void press.run()}>
          {button}
        </Button>
      )}
      {more}
    </div>
  );
}

function offerOf(action: Exclude<OfferedAction, { kind: "lesson_topics" | "pdf_page" | "image" | "address" }>): Offer {
  // Read whenever a card is drawn. A place that is missing is `undefined`, which makes `place &&
  // translate(…)` undefined too, and then `OfferCard` draws no button.
  const {
    setUpPracticeExam,
    openExamSetup,
    openStudyGuide,
    openLearnMode,
    activities = [],
    startActivity,
  } = studyPlaces();
  // There is no default case. Since the function must return an `Offer`, strict type checking
  // reports a new kind of action until it has a case here.
  switch (action.kind) {
    case "flashcards":
      // The second button needs notes as well as a learn mode to open. An offer made from text
      // alone, without `zibIds`, has just the first.
      return {
        title: translate("Flashcards from {{documentName}}", { documentName: action.title }),
        button: translate("Make Flashcards"),
        more: action.zibIds && openLearnMode && (
          <AILearnModeButton onClick={async () => openLearnMode(await noteOf(action.zibIds?.[0]))} />
        ),
        async run() {
          const { makeCardsOfDocument, makeCardsOfText } = await import("../drafts/make_cards.ts");
          // Text goes before notes, and even an empty string counts as text. Without text the
          // cards are made of the first note in `zibIds`, and further ids are not used.
          if (action.text !== undefined) await makeCardsOfText(action.title, action.text);
          else await makeCardsOfDocument(await noteOf(action.zibIds?.[0]));
        },
      };
    case "practice_exam":
      return {
        title: translate("Practice exam from {{documentName}}", { documentName: action.title }),
        button: setUpPracticeExam && translate("Set Up Practice Exam"),
        async run() {
          const { title, text, zibIds = [] } = action;
          // Looked up side by side and not through `noteOf`, because one lost note should not stop
          // the exam. Of three ids with one gone, two notes go on to the setup.
          const found = await Promise.all(zibIds.map((id) => findSharedNote(id)));
          const zibs = found.filter((zib) => zib !== undefined);
          // Fails only when there is nothing to ask about: neither text nor a single note that
          // could still be found.
          if (text === undefined && zibs.length === 0) throw new Error(translate("This document is gone."));
          // Here too text wins. When it is given, the notes found above are left out of the exam.
          await setUpPracticeExam?.(text === undefined ? { zibs } : { title, text });
        },
      };
    case "exam_schedule":
      return {
        title: (
          <>
            {translate("Exam schedule:")}{" "}
            {action.zibId ? <NoteName zibId={action.zibId} /> : translate("No folder selected")}
          </>
        ),
        button: openExamSetup && translate("Continue Configuration"),
        // A schedule may start without a folder. `noteOf` would throw for a missing note, so it is
        // called only when there is an id.
        run: async () => openExamSetup?.(action.zibId ? await noteOf(action.zibId) : undefined),
      };
    case "study_guide":
      return {
        title: (
          <>
            {translate("Study Guide:")} <NoteName zibId={action.zibId} />
          </>
        ),
        button: openStudyGuide && translate("View Study Guide"),
        run: async () => openStudyGuide?.(await noteOf(action.zibId)),
      };
    case "study_activity":
      // The button takes its words from the activity with the same name. If the list has none by
      // that name, the card shows the note's name and no button.
      return {
        title: <NoteName zibId={action.zibId} />,
        button: startActivity && activities.find(({ name }) => name === action.activity)?.label,
        run: async () => startActivity?.(await noteOf(action.zibId), action.activity),
      };
    case "help_article":
      return {
        title: (
          <>
            <b className="block zq-clr-content-primary">{action.title}</b> {action.summary}
          </>
        ),
        button: translate("Open Help Article"),
        // `noopener` keeps the opened page from getting a handle on this window.
        run: async () => void window.open(action.url, "_blank", "noopener"),
      };
    case "support":
      return {
        title: action.reason || translate("Tell support about this chat."),
        button: translate("Contact Support"),
        async run() {
          // Takes the conversation that is current in the controller at the moment of the press,
          // without subscribing to it.
          const conversation = getAIAgentControllerSingleton().conversation.getNonReactive();
          (await import("./support_feedback.tsx")).reportUnhappyUserFeedback(conversation, action.reason);
        },
      };
    case "command":
      return {
        title: (
          <>
            <b className="zq-clr-content-primary">{action.name}</b> {action.description}
          </>
        ),
        button: translate("Run"),
        async run() {
          const { listCommands } = await import("../tools/command_tools.ts");
          // The commands are listed anew at the press, since those that can be used may have
          // changed after the card was drawn. The name must match exactly.
          const command = listCommands().find(({ name }) => name === action.name);
          if (!command) throw new Error(translate("This command cannot be used here."));
          await command.action();
          // Comes after the `await`, so a command that rejects shows its error through `OfferCard`
          // and not this message as well.
          toast.info(translate("Triggered omnibar command: {{commandName}}", { commandName: action.name }));
        },
      };
  }
}

function AILearnModeButton({ onClick }: { onClick(): Promise<void> }): ReactElement {
  // Has a loading state of its own, so this button can be busy while the main one of the card is
  // not.
  const { isLoading, run } = useAsyncAction(onClick);
  return (
    <button
      type="button"
      aria-busy={isLoading || undefined}
      onClick={() => void run()}
      className="mt-3 flex w-full items-center gap-3 rounded-md px-4 py-3 text-start zq-clr-background-accent"
    >
      {isLoading ? <Spinner size={18} /> : <SparklesOneIcon size={18} />}
      <span className="min-w-0 flex-1">
        <span className="block font-medium text-ui">{translate("AI Learn Mode")}</span>
        <span className="block text-sm zq-clr-content-secondary">{translate("Quiz, Flashcards, Summary & More")}</span>
      </span>
      <ChevronRightIcon size={16} />
    </button>
  );
}

/**
 * Turns a note that cannot be found into an error that the user can read, so callers may go on
 * with a note in hand.
 */
async function noteOf(zibId = ""): Promise<ZibObject> {
  const zib = await findSharedNote(zibId);
  if (!zib) throw new Error(translate("This document is gone."));
  return zib;
}

interface AddressToReadProps {
  url: string;
  conversation: AgentConversation;
  isBusy: boolean;
}

/** What the user sends may be read. */
function AddressToRead({ url, conversation, isBusy }: AddressToReadProps): ReactElement {
  const read = async () => {
    const controller = getAIAgentControllerSingleton();
    // The conversation shown in the chat is asked through the controller. One that is shown
    // elsewhere gets the message directly, or the address would land in the wrong conversation.
    const isInChat = controller.conversation.getNonReactive() === conversation;
    await (isInChat ? controller.ask({ text: url }) : conversation.handleSubmit({ text: url }));
  };
  // The scheme is cut off for display only. The message that is sent holds the full address.
  return (
    <div className="flex flex-col items-start gap-3 rounded-md border p-4 text-base">
      <p className="max-w-full text-ui wrap-anywhere zq-clr-content-secondary">
        {translate("Read {{address}}?", { address: url.replace(/^https?:\/\//i, "") })}
      </p>
      <Button disabled={isBusy} onClick={() => void read()}>
        {translate("Read")}
      </Button>
    </div>
  );
}

interface TopicOptionsProps {
  topic: string;
  /**
   * An option serves as React key, as button text and as the message that is sent, so the options
   * have to differ from one another.
   */
  options: readonly string[];
  isBusy: boolean;
}

/** The choice is the next message of the user. */
function TopicOptions({ topic, options, isBusy }: TopicOptionsProps): ReactElement {
  // The text goes out exactly as it stands on the button, without the topic. The model has to know
  // that from the conversation.
  const choose = async (text: string) => {
    void recordUsage("InteractiveLearnMobileLessonOptionSelected");
    await getAIAgentControllerSingleton().handleSubmit({ text });
  };
  return (
    <div className="flex flex-col gap-3 rounded-md border p-4 text-base">
      <p className="text-ui">{translate("{{topic}} is a big subject. What would you like to focus on?", { topic })}</p>
      <div className="flex flex-wrap gap-2">
        {options.map((option) => (
          <Button
            key={option}
            disabled={isBusy}
            aria-label={translate("Make a lesson about {{option}}", { option })}
            onClick={() => void choose(option)}
          >
            {option}
          </Button>
        ))}
      </div>
    </div>
  );
}
