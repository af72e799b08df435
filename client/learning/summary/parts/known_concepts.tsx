import { createContext, type ReactElement, type ReactNode, useContext } from "react";
import { translate } from "#client/runtime/translate.ts";
import { LayersIcon } from "#client/ui/icons/icons.ts";
import { normalizeConceptName } from "../text/concept_names.ts";

/** What the page knows of the concepts that a summary names, by their keys. */
export interface KnownConcepts {
  flashcardCounts?: ReadonlyMap<string, number>;
  /** What the person's own notes call them. */
  noteNames?: ReadonlyMap<string, string>;
}

export const KnownConceptsContext = createContext<KnownConcepts>({});

export const CONCEPT_ELEMENT = "concept";

/** Elements that the page writes into the text before it is drawn. */
export const elementsOfSummary = { [CONCEPT_ELEMENT]: KeyConcept, mark: FoundSentence };

function KeyConcept({ children }: { children?: ReactNode }): ReactElement {
  const { flashcardCounts, noteNames } = useContext(KnownConceptsContext);
  const key = normalizeConceptName([children].flat().join(""));
  const count = flashcardCounts?.get(key) ?? 0;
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
      {count > 0 && (
        <span
          className="ms-1 inline-flex items-center gap-0.5 text-sm zq-clr-content-tertiary"
          title={
            count === 1
              ? translate("1 flashcard on this")
              : translate("{{count, number}} flashcards on this", { count })
          }
        >
          <LayersIcon size={12} />
          {translate("{{count, number}}", { count })}
        </span>
      )}
    </>
  );
}

/** It holds the answer that was missed. */
function FoundSentence({ children }: { children?: ReactNode }): ReactElement {
  return (
    <mark data-found-sentence className="bg-(--mark-green) box-decoration-clone py-0.5 text-inherit">
      {children}
    </mark>
  );
}
