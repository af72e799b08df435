import { type ReactElement, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { getPromptBucketForLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import {
  type AiCallError,
  getStandardAiErrorMessage,
  isReportableAiCallError,
  silentAiErrors,
  toAiCallError,
} from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { SelectedText } from "#client/editor/line/needs.ts";
import { readSharedWords } from "#client/editor/note_views/shared_notes.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SkeletonLoadingBar } from "#client/ui/controls/skeleton.tsx";
import { CenteredErrorBlock } from "#client/ui/display/notices.tsx";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { isInRange } from "./read_text.ts";
import { TermTabs } from "./term_tabs.tsx";
import { answerGivenBy, extractSentenceAroundWord, isWholeSentence } from "./term_texts.ts";

/** Words of a text, with what tells how they are meant. */
export interface WordsToExplain {
  words: string;
  /** All that stands around them, and where they begin in it. */
  text: string;
  start?: number;
  /** The note that the text belongs to. */
  note?: ZibObject;
  /** More than the text says, such as both sides of a card. */
  contextText?: string;
  /** They name something as they stand. */
  isTerm?: boolean;
  wantsExample?: boolean;
  /** Where the text is made of a PDF: leads to the words in it. */
  showSource?(words: string): void;
}

/** After so long the words are explained as they stand. */
const LONGEST_WAIT_MS = 2000;
/** Long enough for the way from the words into the popup. */
const LEAVE_MS = 150;
const LEAVE_AFTER_USE_MS = 1500;

let root: Root | undefined;

let shownPlace: Range | undefined;

/**
 * Explains words beside them. One that opened because the pointer rested there closes when it goes away. Answers a function that closes it
 * when it is still there.
 */
export function explainWords(words: WordsToExplain, place: Range, openedBy: "press" | "hover" = "press"): () => void {
  root ??= createRoot(document.createElement("div"));
  const close = () => {
    if (shownPlace === place) root!.render(null);
  };
  shownPlace = place;
  const { top, bottom } = place.getBoundingClientRect();
  flushSync(() =>
    root!.render(
      <Popup
        key={performance.now()}
        anchor={place}
        // Where it has room to grow: words that arrive, and other tabs, would send it to the other side, away from the pointer.
        placement={top > innerHeight - bottom ? "top-start" : "bottom-start"}
        dontTakeFocus={openedBy === "hover"}
        onClose={close}
        aria-label={translate("Explanation")}
        className="max-h-[60vh]"
      >
        <PointerArea place={openedBy === "hover" ? place : undefined} onLeave={close}>
          <WordExplanation {...words} onClose={close} />
        </PointerArea>
      </Popup>,
    ),
  );
  return close;
}

/** Explains selected words of a line. */
export function explainSelection(selected: SelectedText, note: ZibObject, place: Range): void {
  const { after, before, words: all } = readSharedWords(selected);
  const words = all.trim().replace(/[.!?]+$/, "");
  if (!words) return;
  const text = before + all + after;
  explainWords({ words, text, start: text.indexOf(words, before.length), note }, place);
}

/** Tells when the pointer has left both the words and what is shown about them. */
function PointerArea(props: { place?: Range; onLeave(): void; children: ReactElement }): ReactElement {
  const { place, onLeave, children } = props;
  const content = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: one popup has one place
  useEffect(() => {
    if (!place) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let delay = LEAVE_MS;
    const follow = ({ target, clientX, clientY }: PointerEvent) => {
      const isInside = content.current!.parentElement!.contains(target as Node) || isInRange(place, clientX, clientY);
      if (isInside) clearTimeout(timer);
      if (isInside || !timer) timer = isInside ? undefined : setTimeout(onLeave, delay);
    };
    const use = () => {
      delay = LEAVE_AFTER_USE_MS;
    };
    document.addEventListener("pointermove", follow);
    content.current!.addEventListener("click", use);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("pointermove", follow);
    };
  }, []);
  return <div ref={content}>{children}</div>;
}

function WordExplanation(props: WordsToExplain & { onClose(): void }): ReactElement {
  const { words, text, note, contextText, showSource, wantsExample, onClose } = props;
  const { sentence, markedSentence } = extractSentenceAroundWord(
    text,
    props.start ?? text.indexOf(words),
    words.length,
  );
  const { term, error } = useTerm(props, sentence, markedSentence);
  if (error) {
    return <CenteredErrorBlock error={getStandardAiErrorMessage(error)} reportable={isReportableAiCallError(error)} />;
  }
  return (
    <div className="flex w-[510px] max-w-full flex-col gap-3 p-4">
      {term === undefined ? (
        <SkeletonLoadingBar />
      ) : (
        <TermTabs
          key={term}
          term={term}
          sentence={sentence}
          contextText={contextText ?? text}
          note={note}
          wantsExample={wantsExample}
          onClose={onClose}
        />
      )}
      {showSource && (
        <Button
          kind="quiet"
          size="small"
          startEnhancer={FileIcon}
          className="-ms-3 self-start"
          onClick={() => {
            onClose();
            showSource(words);
          }}
        >
          {translate("Show PDF")}
        </Button>
      )}
    </div>
  );
}

/** What is to be explained: the term that the words belong to, or their whole sentence when they belong to none. */
function useTerm(given: WordsToExplain, sentence: string, markedSentence: string) {
  const { words, note, contextText = "", isTerm } = given;
  const [found, setFound] = useState<{ term?: string; error?: AiCallError }>(() => {
    const known = isTerm || isWholeSentence(words) ? words : answerGivenBy(contextText, sentence);
    const mayAsk = Tracker.nonreactive(() => enableAIFeatures(AiFeature.FlashcardInsightsCore));
    return { term: known ?? (mayAsk ? undefined : words) };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each popup
  useEffect(() => {
    if (found.term !== undefined) return;
    const call = new AbortController();
    let isShown = false;
    const timer = setTimeout(() => {
      isShown = true;
      setFound({ term: words });
    }, LONGEST_WAIT_MS);
    expandWordToConcept(markedSentence, note, call.signal)
      .then(
        // What a model says later still counts, when it is a better name.
        (name) => (name || !isShown) && setFound({ term: name ?? sentence }),
        (error) => !call.signal.aborted && !isShown && setFound({ error: toAiCallError(error) }),
      )
      .finally(() => clearTimeout(timer));
    return () => {
      call.abort();
      clearTimeout(timer);
    };
  }, []);
  return found;
}

/** The concept that a word belongs to in its sentence. Nothing when it names none. */
async function expandWordToConcept(
  markedSentence: string,
  note: ZibObject | undefined,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { output } = await runAIPromptCallAsync({
    promptName: "expand_word_to_concept_in_sentence_1",
    promptVersion: 1,
    args: { sentence: markedSentence },
    about: note ? [note] : "no note",
    bucket: getPromptBucketForLessonSource(note),
    errorHandlers: silentAiErrors,
    signal,
  });
  const name = output.trim();
  return /^(none|invalid)?$/i.test(name) ? undefined : name;
}
