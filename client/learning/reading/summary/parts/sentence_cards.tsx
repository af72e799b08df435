/*
 * Puts a small button behind the paragraphs and points of a summary that shows whether a flashcard
 * exists on those words and opens a popup to make one. `markSentences` writes empty custom
 * elements into the markdown before it is rendered, and `SentenceCard` later reads its words back
 * from the page around its own button. `useSentenceCards` collects the sentences that existing
 * cards came from, in the shape that `SentenceCardsContext` carries. Both sides of the comparison
 * pass through `wordsOf`, so case and punctuation do not matter.
 */
import { createContext, type ReactElement, useContext, useEffect, useRef, useState } from "react";
import { QuickCards } from "#client/ai/cards/quick_cards.tsx";
import { textOfRange } from "#client/ai/concepts/read_text.ts";
import { cardSources } from "#client/ai/needs.ts";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CardsIcon, FlashcardsPlusIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";

const { SOURCE_SENTENCE, SOURCE_SENTENCE_ZIB_ID } = ZibFieldKeys;

interface SentenceCards {
  source: ZibObject;
  /** Those that a card was made of, without their signs. */
  sentences: readonly string[];
}

/** Nothing where no cards can be made. */
export const SentenceCardsContext = createContext<SentenceCards | undefined>(undefined);

export function useSentenceCards(source: ZibObject, isReady: boolean): SentenceCards | undefined {
  // Without notes the hook below gives undefined, and `SentenceCard` then draws nothing.
  const notes = useAsync(async () => (isReady ? cardSources().notesOn(source) : undefined), [source, isReady]);
  return useReactive(
    () => {
      const mayWrite = UserDataStore.enableFlashcardFeatures.get() && mayUseAi([source], AiFeature.InstantFlashcards);
      if (!notes || !mayWrite) return undefined;
      // The notes may be the source itself. The set then holds it once, so its descendants are not
      // gone through twice.
      const below = [...new Set([source, notes])].flatMap((zib) => zib.allDescendantsAsyncReactive());
      const cards = below.filter((zib) => zib[SOURCE_SENTENCE_ZIB_ID] === source._id);
      // A card without a sentence gives "" and has to be dropped: every text includes the empty
      // string, so one such card would make all marks look done.
      return { source, sentences: cards.map((card) => wordsOf(card[SOURCE_SENTENCE] ?? "")).filter(Boolean) };
    },
    [source, notes],
    "sentencesWithCards",
  );
}

/**
 * "The cell-wall, (rigid)." becomes "the cell wall rigid": a run of other characters turns into
 * one space.
 */
const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();

export const SENTENCE_ELEMENT = "sentence-card";
/** The last line of a point or paragraph. Neither headings, tables, quotes and tags nor code and formulas. */
const END_OF_PROSE =
  /^(?![ \t]*(?:[#|<>]|$))(.*\S)[ \t]*(?=\n[ \t]*(?:\n|[-*+][ \t]|\d+[.)][ \t]|[#|<>])|\s*(?![\s\S]))/gm;
/**
 * A single fence, or a line that opens with $$, leaves the whole text unmarked, because the
 * pattern above looks at lines one by one and would also match those inside a block. Otherwise
 * "A\nB\n\nC" gets marks after B and C but not after A, whose paragraph goes on.
 */
const HAS_BLOCKS = /```|^[ \t]*\$\$/m;

/** Each point and paragraph of a summary ends with a mark. */
export const markSentences = (markdown: string): string =>
  HAS_BLOCKS.test(markdown)
    ? markdown
    : markdown.replace(END_OF_PROSE, `$1 <${SENTENCE_ELEMENT}></${SENTENCE_ELEMENT}>`);

/** Tells whether there is a card on the words before it, and makes one. */
export function SentenceCard(): ReactElement | null {
  const known = useContext(SentenceCardsContext);
  const mark = useRef<HTMLButtonElement>(null);
  // Set after each render, since the effect below has no dependency list. That ends by itself:
  // React stops when the string is the same as before.
  const [sentence, setSentence] = useState("");
  const [isOpen, setOpen] = useState(false);
  // Its words are on the page only then.
  useEffect(() => setSentence(mark.current ? textBefore(mark.current) : ""));
  // This has to stay below the hooks, which must run in the same order on each render.
  if (!known) return null;
  const words = wordsOf(sentence);
  // Looks both ways, as a card may come from a part of this point or from a longer passage that
  // holds it. Blank words are ruled out first, for they would be found in any sentence; that is
  // also the state before the effect has run.
  const hasCard = words !== "" && known.sentences.some((each) => words.includes(each) || each.includes(words));
  const label = hasCard ? translate("You have a flashcard on this") : translate("Make a flashcard of this");
  const look = hasCard
    ? "zq-clr-content-tertiary"
    : "zq-clr-content-accent opacity-0 focus-visible:opacity-100 in-[:is(li,p):hover]:opacity-100";
  return (
    <>
      <button
        ref={mark}
        type="button"
        data-sentence-mark
        aria-label={label}
        title={label}
        aria-expanded={isOpen}
        className={`inline-grid size-5 place-items-center rounded-sm align-text-bottom hover:zq-clr-background-tertiary print:hidden ${look}`}
        onClick={() => setOpen(!isOpen)}
      >
        {hasCard ? <CardsIcon size={14} /> : <FlashcardsPlusIcon size={14} />}
      </button>
      {isOpen && (
        <Popup anchor={mark.current} onClose={() => setOpen(false)} aria-label={label} className="max-h-[60vh]">
          <div className="flex w-[420px] max-w-full flex-col gap-3 p-4">
            <QuickCards words={sentence} sentence={sentence} contextText={sentence} note={known.source} />
          </div>
        </Popup>
      )}
    </>
  );
}

/** Of its own point. */
function textBefore(mark: Element): string {
  const block = mark.closest("li, p") ?? mark.parentElement!;
  const marks = [...block.querySelectorAll("[data-sentence-mark]")];
  // For the first mark this reads index -1, which gives undefined, and the range then starts with
  // the block. A later mark in the same block, as in a nested list, starts after the one before it
  // and so leaves out words that are not its own.
  const earlier = marks[marks.indexOf(mark) - 1];
  const range = document.createRange();
  range.selectNodeContents(block);
  if (earlier) range.setStartAfter(earlier);
  range.setEndBefore(mark);
  return textOfRange(range);
}
