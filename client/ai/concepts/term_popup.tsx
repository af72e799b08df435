/*
 * Explains selected words in a popup, with help from the user's own note about them where there is
 * one. `explainSelection` cuts the words and their sentence out of the line and renders
 * `TermExplanation`. Its effect asks a model which concept the words belong to, while a timer
 * falls back on the words themselves. `conceptNamed` looks the name up and fills the state, and
 * only that state lets the three streamed prompts start. All popups share one root, so a new one
 * replaces the last.
 */
import { type ReactElement, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { getStandardAiErrorMessage, silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { SelectedText } from "#client/editor/line/needs.ts";
import { openLines } from "#client/model/lines/needs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { findConceptsWithMatchingKey } from "#client/model/zib/zib_by_key.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SkeletonLoadingBar } from "#client/ui/controls/skeleton.tsx";
import { useAIPromptStream } from "#client/ui/hooks/use_ai_prompt_stream.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import {
  extractSentenceAroundWord,
  isWholeSentence,
  type Mnemonic,
  readEtymology,
  readMnemonics,
  withNameLinked,
} from "./term_texts.ts";

/** After so long the selected words are explained as they stand. */
const LONGEST_WAIT_MS = 2000;

let root: Root | undefined;

/** Explains selected words of a line beside them. */
export function explainSelection(selected: SelectedText, note: ZibObject, anchor: DOMRect): void {
  root ??= createRoot(document.createElement("div"));
  const close = () => root!.render(null);
  const text = selected.textWithSelectionTag.replace(/<\/?selection>/g, "");
  // "Mitosis. " becomes "Mitosis". A selection of nothing but spaces or end marks leaves an empty
  // string, and no popup opens.
  const words = selected.text.trim().replace(/[.!?]+$/, "");
  if (!words) return;
  // Nothing is removed before the opening tag, so its index is also where the selection begins in
  // the untagged text. Searching from there skips leading spaces and earlier mentions: in "a cell
  // in a <selection>cell</selection>" the tag is at 12, and the second "cell" is found, not the
  // one at 2.
  const start = text.indexOf(words, selected.textWithSelectionTag.indexOf("<selection>"));
  const props = { words, note, ...extractSentenceAroundWord(text, start, words.length) };
  // Renders before this call returns, not in a later batch.
  flushSync(() =>
    root!.render(
      <Popup
        key={performance.now()}
        anchor={{ getBoundingClientRect: () => anchor }}
        onClose={close}
        aria-label={translate("Explanation")}
        className="max-h-[60vh]"
      >
        <TermExplanation {...props} onClose={close} />
      </Popup>,
    ),
  );
}

interface TermProps {
  words: string;
  sentence: string;
  markedSentence: string;
  note: ZibObject;
  onClose(): void;
}

function TermExplanation({ words, sentence, markedSentence, note, onClose }: TermProps): ReactElement {
  // Undefined until a lookup has finished. It may be set twice: with the selected words when the
  // timer fires, then with the name from the model.
  const [concept, setConcept] = useState<NamedConcept>();
  useEffect(() => {
    // Belongs to one run of the effect. Its signal cancels the model call and also marks lookups
    // of that run as outdated.
    const call = new AbortController();
    const explain = async (term: string) => {
      const named = await conceptNamed(term, note);
      // The lookup cannot be cancelled, so its result is dropped here when the popup has closed or
      // the words have changed meanwhile.
      if (!call.signal.aborted) setConcept(named);
    };
    // What a model says later still counts: it is the better name.
    const timer = setTimeout(() => void explain(words), isWholeSentence(words) ? 0 : LONGEST_WAIT_MS);
    // A whole sentence names no concept to expand, so only the timer explains it, with a delay of
    // 0.
    if (!isWholeSentence(words)) {
      // A failed call counts as no name, which leads to the words themselves being explained at
      // once, not after the full wait.
      const expanded = expandWordToConcept(markedSentence, note, call.signal).catch(() => undefined);
      void expanded.then((name) => {
        clearTimeout(timer);
        return explain(name ?? words);
      });
    }
    return () => {
      call.abort();
      clearTimeout(timer);
    };
  }, [words, markedSentence, note]);

  // Before a concept is there, `term` is undefined, and that keeps all three prompts below from
  // running.
  const { term, own, definition = "", toldDefinition = "" } = concept ?? {};
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  // A sentence gets an explanation only: no heading, no mnemonics and no origin.
  const isTerm = term !== undefined && !isWholeSentence(term);
  const common = { promptVersion: 1, about: [note], errorHandlers: silentAiErrors, aiArea: "Chat" as const };
  // Without a definition that may be told, the sentence takes the place of the answer, so the
  // prompt still learns how the term is meant.
  const explanation = useAIPromptStream({
    ...common,
    shouldRun: term !== undefined,
    promptName: "flashcard_insight_explanation",
    args: { flashcard: `Question: ${term}\nAnswer: ${toldDefinition || sentence}`, ancestors: sentence, languageSpec },
  });
  // The version here has to follow the spread, as it replaces the 1 from `common`.
  const remembering = useAIPromptStream({
    ...common,
    shouldRun: isTerm,
    promptName: "help_me_remember_concept",
    promptVersion: 2,
    args: { concept: term, context: sentence, definition: toldDefinition, languageSpec },
  });
  // Needs a definition that may be told, so a term without an own note, or with a private one,
  // gets no etymology.
  const origin = useAIPromptStream({
    ...common,
    shouldRun: isTerm && toldDefinition !== "",
    promptName: "explain_term_origin",
    args: { questionText: term, answerText: toldDefinition, context: sentence, languageSpec },
  });
  // Read only once the answer is complete, so no half-written section appears.
  const etymology = origin.done ? readEtymology(origin.text) : undefined;

  return (
    <div className="flex w-[420px] max-w-full flex-col gap-3 p-4">
      {isTerm && <h2 className="font-semibold text-md">{term}</h2>}
      {own && definition && (
        <div className="flex items-start justify-between gap-2">
          <span className="zq-clr-content-secondary">{definition}</span>
          <Button size="small" onClick={() => void own.goToZib()}>
            {translate("Open")}
          </Button>
        </div>
      )}
      {own && term && isNamedIn(note, term, own) && (
        <Button
          size="small"
          className="self-start"
          onClick={() => {
            // Linking goes on after the popup is gone, as it needs only the values captured here.
            onClose();
            void linkTo(own, term, note);
          }}
        >
          {translate("Link to Your Existing Concept Bullet")}
        </Button>
      )}
      {explanation.text ? (
        <ReplyView isGrowing={!explanation.done}>{explanation.text}</ReplyView>
      ) : explanation.error ? (
        <p role="alert" className="text-(--danger)">
          {getStandardAiErrorMessage(explanation.error)}
        </p>
      ) : (
        !explanation.done && <SkeletonLoadingBar />
      )}
      {etymology && (
        <section>
          <h3 className="mb-1 font-semibold">{translate("Etymology")}</h3>
          <ReplyView>{etymology}</ReplyView>
        </section>
      )}
      <Mnemonics all={readMnemonics(remembering.text)} />
    </div>
  );
}

/**
 * `definition` is for the screen and `toldDefinition` for prompts. They hold the same text, or the
 * second is missing because something in the note is private.
 */
interface NamedConcept {
  term: string;
  /** The note that people have of it. */
  own?: ZibObject;
  definition?: string;
  /** What a model may know of the definition. */
  toldDefinition?: string;
}

async function conceptNamed(term: string, note: ZibObject): Promise<NamedConcept> {
  // Only the first match is used. Whole sentences are not looked up at all.
  const [own] = isWholeSentence(term) ? [] : await findConceptsWithMatchingKey(note.owner, term);
  if (!own) return { term };
  // The children are needed for the privacy check too: one private child is enough to keep the
  // whole definition from the model.
  const children = await own.childrenZibAsync();
  const definition = own.getValueOrChildrenCardItemsAsText()?.trim();
  return { term, own, definition, toldDefinition: isAnyPrivate([own, ...children]) ? undefined : definition };
}

/**
 * Tries the link and compares: true when linking would change the key or the value. The concept's
 * own note is left out, so it is never offered a link to itself.
 */
const isNamedIn = ({ _id, key, value }: ZibObject, term: string, own: ZibObject): boolean =>
  _id !== own._id &&
  [key, value].some((text) => text && !RichTextStore.equals(text, withNameLinked(text, term, own._id)));

/**
 * Replaces every mention in both key and value in one rewrite. A line without a value does not
 * gain one.
 */
function linkTo(own: ZibObject, term: string, note: ZibObject): Promise<void> {
  const linked = (text: RichText) => withNameLinked(text, term, own._id);
  return writeGuarantee("linkToConcept", () =>
    openLines().rewrite(note, ({ key, value }) => ({ key: linked(key), ...(value && { value: linked(value) }) })),
  );
}

/**
 * Shows the best mnemonics first and the others on request. Each kind may occur once at most,
 * since it serves as the React key.
 */
function Mnemonics({ all }: { all: readonly Mnemonic[] }): ReactElement | null {
  const [isExpanded, setExpanded] = useState(false);
  if (all.length === 0) return null;
  const names: Record<Mnemonic["kind"], string> = {
    alliteration: translate("Alliteration"),
    visual: translate("Visual Association"),
    phrase: translate("Catchy Phrase"),
  };
  // With no best one nothing is visible at first, so the button is needed even for a single
  // mnemonic. A single best one is already all there is, and gets no button.
  const hasBest = all.some(({ isBest }) => isBest);
  return (
    <section className="flex flex-col gap-2">
      {all
        .filter(({ isBest }) => isBest || isExpanded)
        .map(({ kind, text }) => (
          <div key={kind}>
            <h3 className="font-semibold">{names[kind]}</h3>
            {text}
          </div>
        ))}
      {(all.length > 1 || !hasBest) && (
        <Button kind="quiet" size="small" className="-ml-2 self-start" onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? translate("Show Less") : translate("Show More")}
        </Button>
      )}
    </section>
  );
}

/** The concept that a word belongs to in its sentence. Nothing when it names none. */
async function expandWordToConcept(
  markedSentence: string,
  note: ZibObject,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { output } = await runAIPromptCallAsync({
    promptName: "expand_word_to_concept_in_sentence_1",
    promptVersion: 1,
    args: { sentence: markedSentence },
    about: [note],
    errorHandlers: silentAiErrors,
    signal,
  });
  // The pattern spans the whole answer: "None", "invalid" and an empty answer give no name, while
  // "none of these" would be taken as one.
  const name = output.trim();
  return /^(none|invalid)?$/i.test(name) ? undefined : name;
}
