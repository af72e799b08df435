/*
 * Offers a flashcard about selected words in several forms, each written by its own streamed
 * prompt. QuickCards first finds the name of the document, and the options hold their prompts back
 * until it is there. Each option parses the text received so far on every render; that one result
 * serves as preview, as the test for a complete card and as what gets saved. The options keep
 * their saving state separately, so somebody can keep more than one form.
 */
import { type ReactElement, useState } from "react";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { parseKeyedFields } from "#client/ai_calls/replies/tagged_sections.ts";
import { isShared, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { CheckMark } from "#client/ui/controls/checkbox.tsx";
import { SkeletonBar } from "#client/ui/controls/skeleton.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAIPromptStream } from "#client/ui/hooks/use_ai_prompt_stream.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { CardsIcon, EditBoxIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { type GeneratedCard, toQuestionAndAnswer } from "./generated_cards.ts";
import { placeOfCardOn, saveGeneratedCards } from "./save_cards.ts";
import { facesOf } from "./written_cards.tsx";

interface QuickCardsProps {
  /**
   * If these are blank, no prompt runs.
   */
  words: string;
  /**
   * Goes to the prompt and is also saved with the card, unlike contextText, which only the prompt
   * gets.
   */
  sentence: string;
  contextText: string;
  /** That has the words. */
  note: ZibObject;
}

interface QuickCard {
  concept: string;
  card: GeneratedCard;
}

interface CardOption {
  /** As the prompt knows it. */
  type: "cloze" | "concept/definition" | "question/answer";
  title: string;
  /**
   * Is called on every render with whatever has arrived, so it has to accept empty and
   * half-written output. Fields that are still missing stay undefined, and a missing concept
   * becomes an empty string.
   */
  read(output: string): QuickCard;
}

/**
 * A function and not a constant, so that the titles are translated on each render and not once
 * when the module loads.
 */
const cardOptions = (): CardOption[] => [
  {
    type: "question/answer",
    title: translate("Question & Answer"),
    read(output) {
      const fields = parseKeyedFields(output, ["CONCEPT", "QUESTION", "ANSWER"]);
      const card = { type: "question_answer" as const, question: fields.QUESTION, answer: fields.ANSWER };
      return { concept: fields.CONCEPT ?? "", card };
    },
  },
  {
    type: "cloze",
    title: translate("Fill in the blank"),
    read(output) {
      const fields = parseKeyedFields(output, ["CONCEPT", "CLOZE"]);
      return { concept: fields.CONCEPT ?? "", card: { type: "cloze", sentenceWithOcclusion: fields.CLOZE } };
    },
  },
  {
    type: "concept/definition",
    title: translate("Definition"),
    // This form has no question field: the concept, returned beside the card, is what the
    // definition belongs to.
    read(output) {
      const fields = parseKeyedFields(output, ["CONCEPT", "DEFINITION"]);
      return { concept: fields.CONCEPT ?? "", card: { type: "concept_definition", definition: fields.DEFINITION } };
    },
  },
];

/** Models write either kind of bracket. A hint stands behind the words. */
const CLOZE = /(?:\[\[|\{\{)c\d+::(.*?)(?:::.*?)?(?:\]\]|\}\})/g;

/** A card about some words, in several forms. A press on one of them keeps it. */
export function QuickCards(props: QuickCardsProps): ReactElement {
  const { note } = props;
  const documentName = useAsync(async () => {
    // A portal may show the line in a private one.
    const document = (await note.documentsInAsync()).find(isShared);
    // If none of the documents is shared, the note's own shared name stands in.
    return sharedName(document ?? note);
  }, [note]);
  return (
    <>
      {cardOptions().map((option) => (
        <QuickCardOption key={option.type} option={option} documentName={documentName} {...props} />
      ))}
      {/* Beside a source there is no such toolbar. */}
      {!note.isLearningSourceFile() && (
        <>
          <ByHand
            text={translate(
              "You can also write a flashcard yourself, by typing >> between question and answer or clicking the <icon></icon> icon on the toolbar at the bottom of the editor.",
            )}
            icon={CardsIcon}
          />
          <ByHand
            text={translate(
              "Words are hidden by typing {{sign}} before them or selecting the text to hide and clicking the <icon></icon> icon on the toolbar at the bottom of the editor.",
              { sign: "{{" },
            )}
            icon={EditBoxIcon}
          />
        </>
      )}
    </>
  );
}

function ByHand({ text, icon: Picture }: { text: string; icon: Icon }): ReactElement {
  // The translated sentence marks the place of the icon itself, so each language can put it where
  // it fits. If a translation lacks the mark, `after` is undefined and the icon comes last.
  const [before, after] = text.split("<icon></icon>");
  return (
    <p className="text-sm zq-clr-content-tertiary">
      {before}
      <Picture size={14} className="inline align-text-bottom" />
      {after}
    </p>
  );
}

interface QuickCardOptionProps extends QuickCardsProps {
  option: CardOption;
  /** Missing until it is known. */
  documentName?: string;
}

function QuickCardOption(props: QuickCardOptionProps): ReactElement | null {
  const { documentName, option, words, sentence, contextText, note } = props;
  // Runs from offered to saving to saved. The button works in "offered" alone, so a saved card
  // cannot be added again from here, while a failed one returns to "offered".
  const [state, setState] = useState<"offered" | "saving" | "saved">("offered");
  // The test is against undefined, so an empty document name still lets the prompt run. Blank
  // words never do.
  const { text, done, error } = useAIPromptStream({
    shouldRun: words.trim() !== "" && documentName !== undefined,
    promptName: "quick_cards",
    promptVersion: 1,
    args: {
      document_name: documentName,
      flashcard_type: option.type,
      selected_part: words,
      full_sentence: sentence,
      surrounding_context: contextText,
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
    aiArea: "Chat",
    about: [note],
    errorHandlers: { ...silentAiErrors, "provider-unavailable": "message" },
  });
  const { concept, card } = option.read(text);
  // An incomplete card is normal while the text streams in and is shown as a preview. Only when
  // the stream is done does it make the option disappear.
  const isWhole = toQuestionAndAnswer({ concept, card }) !== undefined;
  // What a model could not write cannot be chosen.
  if (error || (done && !isWhole)) return null;
  const save = async () => {
    // Set before the first await, so the next render disables the button while the card is being
    // written.
    setState("saving");
    void recordUsage("UsedSingleSentenceCardOption");
    try {
      // saveGeneratedCards takes cards that belong to sections. There are none here, so the card
      // gets a fixed index and an empty title.
      const item = { concept, card, sentence, sectionIndex: "1", sectionTitle: "" };
      await saveGeneratedCards([item], await placeOfCardOn(note), { source: note });
      setState("saved");
      toast.success(translate("Added card to editor"));
    } catch (failure) {
      console.error("A card could not be added", failure);
      // Makes the button usable again for another try; the text from the model is still there.
      setState("offered");
      toast.error(translate("The card could not be added. Please try again."));
    }
  };
  // Cloze marks in the question are replaced for display below: "The {{c1::heart::organ}} pumps"
  // is shown as "The [heart] pumps". The card that gets saved keeps its marks.
  const { question, answers } = facesOf(card, concept);
  return (
    <section>
      <h3 className="mb-1 flex items-center gap-2 font-semibold text-sm zq-clr-content-secondary">
        {option.title}
        {state === "saving" && <Spinner size={12} />}
        {state === "saved" && <CheckMark />}
      </h3>
      <button
        type="button"
        disabled={!done || state !== "offered"}
        className="w-full rounded-sm border px-3 py-2 text-start enabled:hover:zq-clr-border-accent disabled:cursor-default"
        // The words stay selected.
        onPointerDown={(event) => event.preventDefault()}
        onClick={() => void save()}
      >
        {text ? (
          <>
            <span className="block font-medium">{question.replace(CLOZE, "[$1]")}</span>
            {answers.map((answer) => (
              <span key={answer} className="block zq-clr-content-secondary">
                {answer}
              </span>
            ))}
          </>
        ) : (
          <span className="flex flex-col gap-1.5">
            <SkeletonBar />
            <SkeletonBar width="80%" />
          </span>
        )}
      </button>
    </section>
  );
}
