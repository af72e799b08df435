/*
 * Supplies the components for the special elements in a summary's text: key concepts, the sentence
 * that holds an answer, and sentence cards. Concepts get their data through a context rather than
 * props, because the text's markup carries nothing but the name. A concept turns its own text into
 * a key, looks up cards and the note's name under it, and adds a count that opens the cards in a
 * popup.
 */
import { createContext, type ReactElement, type ReactNode, useContext, useState } from "react";
import { CardNotes } from "#client/ai/concepts/card_notes.tsx";
import { translate } from "#client/runtime/translate.ts";
import { LayersIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import type { ConceptCards } from "../enrichments/note_concepts.ts";
import { normalizeConceptName } from "../text/concept_names.ts";
import { SENTENCE_ELEMENT, SentenceCard } from "./sentence_cards.tsx";

/** What the page knows of the concepts that a summary names, by their keys. */
export interface KnownConcepts {
  /**
   * Keys must come from normalizeConceptName, as the lookup uses it; a raw name may miss its
   * entry.
   */
  conceptCards?: ReadonlyMap<string, ConceptCards>;
  /** What the person's own notes call them. */
  noteNames?: ReadonlyMap<string, string>;
}

/**
 * The empty default lets a summary be drawn without a provider: concepts are still underlined,
 * with no count and no title.
 */
export const KnownConceptsContext = createContext<KnownConcepts>({});

/**
 * The text has to be written with this same element name, or the concept is not drawn by its
 * component.
 */
export const CONCEPT_ELEMENT = "concept";

/** Elements that the page writes into the text before it is drawn. */
export const elementsOfSummary = {
  [CONCEPT_ELEMENT]: KeyConcept,
  mark: FoundSentence,
  [SENTENCE_ELEMENT]: SentenceCard,
};

function KeyConcept({ children }: { children?: ReactNode }): ReactElement {
  const { conceptCards, noteNames } = useContext(KnownConceptsContext);
  // Children may be one node or several, so they are flattened and joined first: "cell " and
  // "wall" become "cell wall". This works for plain text; a nested element would not join to its
  // words.
  const key = normalizeConceptName([children].flat().join(""));
  const cards = conceptCards?.get(key);
  const noteName = noteNames?.get(key);
  return (
    <>
      <span
        data-key-concept
        title={noteName && translate("In your notes: {{name}}", { name: noteName })}
        className="font-semibold underline decoration-(--content-tertiary) decoration-[1.5px] decoration-dotted underline-offset-4"
      >
        {children}
      </span>
      {cards && <CardsOfConcept {...cards} />}
    </>
  );
}

/** How many there are, and which by a press. */
function CardsOfConcept({ count, notes }: ConceptCards): ReactElement {
  // Holds the pressed button, which serves both as the open state and as the place where the popup
  // attaches. A second press clears it, as do closing the popup and opening a note from it.
  const [anchor, setAnchor] = useState<Element>();
  const label =
    count === 1 ? translate("1 flashcard on this") : translate("{{count, number}} flashcards on this", { count });
  return (
    <>
      <button
        type="button"
        aria-label={label}
        title={label}
        className="ms-1 inline-flex items-center gap-0.5 rounded-sm px-0.5 text-sm zq-clr-content-tertiary hover:zq-clr-background-tertiary"
        onClick={({ currentTarget }) => setAnchor(anchor ? undefined : currentTarget)}
      >
        <LayersIcon size={12} />
        {translate("{{count, number}}", { count })}
      </button>
      {anchor && (
        <Popup
          anchor={anchor}
          onClose={() => setAnchor(undefined)}
          aria-label={translate("Your cards")}
          className="max-h-[75vh] w-[400px] p-1"
        >
          <CardNotes notes={notes} onOpen={() => setAnchor(undefined)} />
        </Popup>
      )}
    </>
  );
}

/** It holds the answer that was missed. */
function FoundSentence({ children }: { children?: ReactNode }): ReactElement {
  // The data attribute marks the sentence in the DOM, apart from its styling.
  return (
    <mark data-found-sentence className="bg-(--mark-green) box-decoration-clone py-0.5 text-inherit">
      {children}
    </mark>
  );
}
