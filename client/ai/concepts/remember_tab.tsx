/*
 * Asks AI for ways to remember a term and lists them, each with a button that saves it as a card.
 * Two prompts run side by side, one for mnemonics and one for the origin of the term, and both
 * wait until no definition is on its way. Their replies are parsed anew at each render, and each
 * idea keeps for itself whether it has been saved.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { saveCardOfConcept } from "#client/ai/cards/save_cards.ts";
import { getPromptBucketForLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { type Mnemonic, readEtymology, readMnemonics } from "#client/ai_calls/replies/term_ideas.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { SkeletonLoadingBar } from "#client/ui/controls/skeleton.tsx";
import { useAIPromptStream } from "#client/ui/hooks/use_ai_prompt_stream.ts";
import {
  ALetterIcon,
  FlashcardsPlusIcon,
  HistoryIcon,
  ImageThinIcon,
  OriginalTextIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { toast } from "#client/ui/popups/toast.ts";

interface HelpMeRememberProps {
  concept: string;
  /** As far as it is known. Nobody asks where a term comes from that has no meaning. */
  definition: string;
  /** A definition is on its way: ways to remember that were made without it would be paid for twice. */
  isDefinitionComing: boolean;
  context: string;
  /**
   * With neither this nor a note, the ideas are shown without the button that makes a card.
   */
  ownConcept?: ZibObject;
  note?: ZibObject;
}

/** Ways to remember a term: where it comes from, and what a model makes up. Each can become a card. */
export function HelpMeRememberTab({
  concept,
  definition,
  isDefinitionComing,
  context,
  ownConcept,
  note,
}: HelpMeRememberProps): ReactElement {
  // At first only the ideas marked best are shown. With one best of three, the button below brings
  // the other two, and it appears once the stream is done.
  const [isExpanded, setExpanded] = useState(false);
  // Shared by both prompts, which spread it first so that their own fields win: the mnemonics run
  // with version 2, the origin with version 1.
  const call = {
    promptVersion: 1,
    aiArea: "Chat" as const,
    about: note ? ([note] as const) : ("no note" as const),
    bucket: getPromptBucketForLessonSource(note),
  };
  // Read outside of tracking, so this read does not tie the tab to later changes of the setting.
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  // The override stands behind the spread, or the silent handler would replace it. The prompt for
  // the origin keeps the silent handlers as they are.
  const written = useAIPromptStream({
    ...call,
    shouldRun: !isDefinitionComing,
    promptName: "help_me_remember_concept",
    promptVersion: 2,
    args: { concept, context, definition, languageSpec },
    errorHandlers: { ...silentAiErrors, "provider-unavailable": "message" },
  });
  // An empty definition keeps this prompt from running at all, and then no etymology appears. The
  // mnemonics need no definition, only the certainty that none is still coming.
  const origin = useAIPromptStream({
    ...call,
    shouldRun: !isDefinitionComing && definition !== "",
    promptName: "explain_term_origin",
    args: { questionText: concept, answerText: definition, context, languageSpec },
    errorHandlers: silentAiErrors,
  });
  // Read only when the stream has ended, so no half-written origin is shown or saved. The
  // mnemonics are read from the text as it grows and appear one after another.
  const etymology = origin.done ? readEtymology(origin.text) : undefined;
  const mnemonics = readMnemonics(written.text);
  // Keyed by every kind of mnemonic: a new kind does not compile until it has a name here and an
  // icon below.
  const names: Record<Mnemonic["kind"], string> = {
    alliteration: translate("Alliteration"),
    visual: translate("Visual Association"),
    phrase: translate("Catchy phrase"),
  };
  const icons: Record<Mnemonic["kind"], Icon> = {
    alliteration: ALetterIcon,
    visual: ImageThinIcon,
    phrase: OriginalTextIcon,
  };
  const place = { concept, ownConcept, note };
  // An etymology is still worth showing when the mnemonics fail. If it arrives after the failure,
  // it takes the place of this message.
  if (written.error && !etymology) return <p>{translate("The AI could not be reached.")}</p>;
  return (
    <>
      {etymology && (
        <Idea {...place} name={translate("Etymology")} icon={HistoryIcon} text={etymology}>
          <ReplyView>{etymology}</ReplyView>
        </Idea>
      )}
      {!written.done && mnemonics.length === 0 && <SkeletonLoadingBar />}
      {mnemonics
        .filter(({ isBest }) => isBest || isExpanded)
        .map(({ kind, text }) => (
          <Idea key={kind} {...place} name={names[kind]} icon={icons[kind]} text={text}>
            {text}
          </Idea>
        ))}
      {written.done && mnemonics.some(({ isBest }) => !isBest) && (
        <Button kind="quiet" size="small" isInLine className="self-start" onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? translate("Show Less") : translate("Show More")}
        </Button>
      )}
    </>
  );
}

interface IdeaProps extends Pick<HelpMeRememberProps, "concept" | "ownConcept" | "note"> {
  name: string;
  icon: Icon;
  text: string;
  children: ReactNode;
}

/**
 * The icon is renamed because JSX takes a tag in lower case for an HTML element.
 */
function Idea({ name, icon: Picture, text, concept, ownConcept, note, children }: IdeaProps): ReactElement {
  const [isSaved, setSaved] = useState(false);
  const save = async () => {
    // Set before the wait, so that a second click during saving cannot add the same card twice.
    // After a success the button stays disabled; a failure frees it for another try.
    setSaved(true);
    try {
      // The heading as translated goes into the card as its descriptor, and the plain text of the
      // idea as its answer.
      await saveCardOfConcept({ concept, descriptor: name, answer: text, ownConcept, note });
      toast.success(translate("Added card to editor"));
    } catch (error) {
      console.error("A card could not be added", error);
      setSaved(false);
      toast.error(translate("The card could not be added. Please try again."));
    }
  };
  return (
    <section className="flex items-start gap-2">
      <div className="min-w-0 flex-1">
        <h3 className="flex items-center gap-1.5 font-semibold">
          <Picture size={16} className="zq-clr-content-secondary" />
          {name}
        </h3>
        {children}
      </div>
      {(ownConcept || note) && (
        <IconButton
          size="small"
          icon={FlashcardsPlusIcon}
          label={translate("Make a flashcard of this")}
          disabled={isSaved}
          onClick={() => void save()}
        />
      )}
    </section>
  );
}
