/*
 * Tells what is known about one term: the user's own note of it, and tabs with streamed answers, a
 * medical definition, memory aids and cards. `TermTabs` first looks for the own note, and the
 * prompts wait for that, because its definition belongs in the explanation. Settings, the note and
 * the kind of term decide which tabs there are, and the open tab decides which prompt runs. The
 * explanation also serves the tab for remembering when the own note has no definition to tell.
 */
import { type ReactElement, useState } from "react";
import { QuickCards } from "#client/ai/cards/quick_cards.tsx";
import { getPromptBucketForLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import { getStandardAiErrorMessage, silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { type AboutNotes, mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import { openLines } from "#client/model/lines/needs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { sharedName, sharedText } from "#client/model/zib/shared_text.ts";
import { findConceptsWithMatchingKey } from "#client/model/zib/zib_by_key.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { SkeletonLoadingBar } from "#client/ui/controls/skeleton.tsx";
import { useAIPromptStream } from "#client/ui/hooks/use_ai_prompt_stream.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { CardNotes } from "./card_notes.tsx";
import { areConceptNamesThere, isKnownConceptName, isMedicalVendorConceptName } from "./index/concept_index.ts";
import { MedicalVendorDefinitionTab } from "./medical_definition.tsx";
import { HelpMeRememberTab } from "./remember_tab.tsx";
import { isWholeSentence, withNameLinked } from "./term_texts.ts";

/** Whether a word can be explained at all. Reactive. */
export const isAiExplainPopupEnabled = (word: string): boolean =>
  enableAIFeatures(AiFeature.ExplainPopup) ||
  hasMedicalDefinition(word) ||
  (areConceptNamesThere() && isKnownConceptName(word));

/**
 * The index of names is asked only after it is known to be there. Until then the answer is false.
 */
const hasMedicalDefinition = (word: string) =>
  UserDataStore.enableAMBOSSConceptPopups.get() && areConceptNamesThere() && isMedicalVendorConceptName(word);

interface TermTabsProps {
  /** Or a whole sentence. */
  term: string;
  /**
   * Serves as the answer in the explanation prompt when there is no own definition to tell.
   */
  sentence: string;
  /**
   * The wider surroundings, sent with the prompts as `ancestors`.
   */
  contextText: string;
  /**
   * Without it there is no tab for making a card and no button for linking, and the own concept is
   * sought in the current knowledge base.
   */
  note?: ZibObject;
  wantsExample?: boolean;
  /** No tab is open, and no model asked, before somebody chooses one. */
  isFolded?: boolean;
  onClose(): void;
}

type Tab = "explanation" | "example" | "definition" | "remember" | "newCard" | "cards";

/** What there is to say about a term. Each tab asks a model only when somebody opens it. */
export function TermTabs(props: TermTabsProps): ReactElement {
  const { term, sentence, contextText, note, wantsExample, isFolded = false, onClose } = props;
  // The second test catches short sentences. `WordExplanation` passes the sentence itself when the
  // words belong to no concept, and "Cells live." is too short, and has no mark that would make
  // `isWholeSentence` true.
  const isTerm = !isWholeSentence(term) && term !== sentence;
  // The result is wrapped so that two states stay apart: `found` is undefined while the search
  // runs, and `found.own` is undefined when there is no such note. A sentence is passed as an
  // empty term, which ends the search at once.
  const found = useAsync(async () => ({ own: await findOwnConcept(isTerm ? term : "", note) }), [term]);
  const own = found?.own;
  const { mayExplain, mayHelp, mayWriteCard, hasDefinition } = useReactive(
    () => ({
      mayWriteCard:
        UserDataStore.enableFlashcardFeatures.get() && note && mayUseAi([note], AiFeature.InstantFlashcards),
      mayExplain: enableAIFeatures(AiFeature.ExplainPopup),
      mayHelp: isTerm && enableAIFeatures(AiFeature.FlashcardInsightsCore),
      hasDefinition: isTerm && hasMedicalDefinition(term),
    }),
    [term, isTerm],
    "termTabs",
  );
  // The order matters, as the first entry is the one open by default. "Your cards" depends on the
  // search and may arrive late, so its place at the end keeps it from pushing aside a tab that is
  // already open.
  const tabs: { value: Tab; label: string }[] = [
    ...(mayExplain
      ? [
          { value: "explanation" as const, label: translate("Explanation") },
          { value: "example" as const, label: translate("Example") },
        ]
      : []),
    ...(hasDefinition ? [{ value: "definition" as const, label: translate("Definition") }] : []),
    ...(mayHelp ? [{ value: "remember" as const, label: translate("Remember") }] : []),
    ...(mayWriteCard ? [{ value: "newCard" as const, label: translate("Make a card") }] : []),
    ...(own?.cards.length ? [{ value: "cards" as const, label: translate("Your cards") }] : []),
  ];
  // `wantsExample` only sets the first choice, and later presses replace it.
  const [chosen, setChosen] = useState<Tab | undefined>(wantsExample ? "example" : undefined);
  // A choice that is not on offer falls back to the first tab: with `wantsExample` but
  // explanations switched off, "example" is missing from the list. When folded there is no
  // fallback, so nothing opens until somebody chooses. That is also why the bar then shows for a
  // single tab, while otherwise it takes two.
  const tab = tabs.some(({ value }) => value === chosen) || isFolded ? chosen : tabs[0]?.value;
  const about: AboutNotes = note ? [note] : "no note";
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  const call = {
    promptName: "flashcard_insight_explanation",
    promptVersion: 1,
    aiArea: "Chat" as const,
    about,
    bucket: getPromptBucketForLessonSource(note),
    errorHandlers: silentAiErrors,
  };
  // The told definition can be an empty string as well as missing, so this has to be `||` for the
  // sentence to step in.
  const answer = own?.toldDefinition || sentence;
  // Runs for the tab for remembering too, because its text becomes the definition there when the
  // own note tells none.
  const explanation = useAIPromptStream({
    ...call,
    // What people have written themselves may tell a model more.
    shouldRun: found !== undefined && mayExplain && (tab === "explanation" || tab === "remember"),
    args: { flashcard: `Question: ${term}\nAnswer: ${answer}`, ancestors: contextText, languageSpec },
  });
  // Uses the same prompt with a made-up card that asks for an example, so the own definition plays
  // no part.
  const example = useAIPromptStream({
    ...call,
    shouldRun: found !== undefined && tab === "example",
    args: {
      flashcard: `Question: What is an example of this? ${term}\nAnswer: An example.`,
      ancestors: contextText,
      languageSpec,
    },
  });

  return (
    <>
      {isTerm && <h2 className="font-semibold text-md">{term}</h2>}
      {own && <OwnConcept own={own} term={term} note={note} onClose={onClose} />}
      {tabs.length > (isFolded ? 0 : 1) && (
        <SegmentedControl theme="pill" segments={tabs} value={tab} onSelect={setChosen} />
      )}
      {tab === "explanation" && <Written {...explanation} />}
      {tab === "example" && <Written {...example} />}
      {tab === "definition" && <MedicalVendorDefinitionTab term={term} contextText={contextText} about={about} />}
      {tab === "remember" && (
        <HelpMeRememberTab
          concept={term}
          definition={own?.toldDefinition || (explanation.done ? explanation.text : "")}
          isDefinitionComing={!found || (!own?.toldDefinition && mayExplain && !explanation.done)}
          context={sentence}
          ownConcept={own?.zib}
          note={note}
        />
      )}
      {tab === "newCard" && note && (
        <QuickCards words={term} sentence={sentence} contextText={contextText} note={note} />
      )}
      {tab === "cards" && own && <CardNotes notes={own.cards} onOpen={onClose} />}
      {tabs.length === 0 && found && !own && (
        <p className="zq-clr-content-secondary">{translate("You have no note about this yet.")}</p>
      )}
    </>
  );
}

/**
 * Text wins over everything else, so what has already arrived stays visible if the stream fails
 * later. The error and its button show only when there is no text, and an answer that ends empty
 * gets a sentence of its own instead of a loading bar.
 */
function Written({ text, done, error, askAgain }: ReturnType<typeof useAIPromptStream>): ReactElement {
  if (text) return <ReplyView isGrowing={!done}>{text}</ReplyView>;
  if (!error) return done ? <p>{translate("There is nothing to add.")}</p> : <SkeletonLoadingBar />;
  return (
    <div role="alert" className="flex flex-col items-start gap-2">
      <p className="text-(--danger)">{getStandardAiErrorMessage(error)}</p>
      <Button size="small" onClick={askAgain}>
        {translate("Try Again")}
      </Button>
    </div>
  );
}

/** The note that people have of a term. */
interface OwnConceptNote {
  zib: ZibObject;
  /**
   * For the screen only, so it may hold more than a model is told.
   */
  definition?: string;
  /** What a model may know of the definition. */
  toldDefinition?: string;
  /** About it, and below it. */
  cards: readonly ZibObject[];
}

/**
 * Finds the note that defines a term and gathers what the tabs need from it. An empty term gives
 * undefined without a search.
 */
async function findOwnConcept(term: string, note: ZibObject | undefined): Promise<OwnConceptNote | undefined> {
  const named = term ? await findConceptsWithMatchingKey(note?.owner ?? currentKnowledgeBaseId(), term) : [];
  // While somebody practises the concept itself, its definition is what they are asked for.
  const zib = named.find(({ _id }) => _id !== note?._id);
  if (!zib) return undefined;
  // Everything below is loaded first, since both the told definition and the list of cards are
  // drawn from it.
  const below = await zib.allDescendantsAsync();
  const definition = zib.getValueOrChildrenCardItemsAsText()?.trim();
  // The descendants come from every depth, and only card items directly below the concept make up
  // its definition.
  const items = below.filter((each) => each.parent === zib._id && each.getIsCardItem());
  // Card items take precedence over the value: the value is told only when there are none.
  const told = items.length > 0 ? items.map(sharedName) : [sharedText(zib, zib.value)];
  // Blank parts are dropped, so "heart", "" and "lung" give "heart, lung". When nothing may be
  // told the result is an empty string.
  const toldDefinition = told.filter((text) => text.trim()).join(", ");
  // The concept itself comes first, then the notes below it that hold at least one card.
  const cards = [zib, ...below].filter((each) => Tracker.nonreactive(() => cardTypesInZib(each).length > 0));
  return { zib, definition, toldDefinition, cards };
}

interface OwnConceptProps {
  own: OwnConceptNote;
  term: string;
  note?: ZibObject;
  onClose(): void;
}

function OwnConcept({ own: { zib, definition }, term, note, onClose }: OwnConceptProps): ReactElement {
  return (
    <div className="flex flex-wrap items-start gap-2">
      {definition && <span className="min-w-0 flex-1 zq-clr-content-secondary">{definition}</span>}
      <Button
        size="small"
        onClick={() => {
          // Closes before leaving for the note, so the popup does not stay over the page that
          // opens.
          onClose();
          void zib.goToZib();
        }}
      >
        {translate("Open")}
      </Button>
      {note && isNamedIn(note, term, zib) && (
        <Button
          size="small"
          onClick={() => {
            onClose();
            void linkTo(zib, term, note);
          }}
        >
          {translate("Link to Your Existing Concept Bullet")}
        </Button>
      )}
    </div>
  );
}

/**
 * True when linking would change the key or the value. It needs no check for the concept's own
 * note, because `findOwnConcept` has already passed over the note at hand.
 */
const isNamedIn = ({ key, value }: ZibObject, term: string, own: ZibObject): boolean =>
  [key, value].some((text) => text && !RichTextStore.equals(text, withNameLinked(text, term, own._id)));

/**
 * Turns every mention in key and value into a reference, in one rewrite. The value is returned
 * only where there was one.
 */
function linkTo(own: ZibObject, term: string, note: ZibObject): Promise<void> {
  const linked = (text: RichText) => withNameLinked(text, term, own._id);
  return writeGuarantee("linkToConcept", () =>
    openLines().rewrite(note, ({ key, value }) => ({ key: linked(key), ...(value && { value: linked(value) }) })),
  );
}
