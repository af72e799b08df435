/*
 * Shows sample cards whose font sizes and line heights can be changed with sliders. One state
 * holds the changed sizes, the chosen example and whether answers are shown. Each control hands
 * its change to one function, which sets the state, keeps it in local storage and writes it into
 * the address, so that a reload brings it back. The sizes reach the cards through a style element
 * made from the state, whose rules apply only inside the root element of the trial.
 */
import "../faces/card.css";
import { type ReactElement, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { Select } from "#client/ui/controls/select.tsx";
import { Slider } from "#client/ui/controls/slider.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import type { GalleryPage } from "#client/ui/gallery/gallery_page.ts";
import type { QuestionPart } from "../card/card_text.ts";
import { CardText } from "../faces/card_text_view.tsx";
import { readCardTypeState, styleOf, typeSettings, writeCardTypeState } from "./card_type.ts";

export default {
  title: "Practice: type",
  samples: [{ name: "Examples of cards", show: CardTypeTrial }],
} satisfies GalleryPage;

interface Example {
  id: string;
  name: string;
  question: RichText | readonly QuestionPart[];
  /**
   * Each entry is drawn as a text of its own, with its first element as the key. Entries of one
   * answer must therefore start differently; two that start with a formula would both have the key
   * "[object Object]".
   */
  answer: readonly RichText[];
}

/**
 * Without "as const" the kind would widen to the whole enum and no longer single out one sort of
 * element.
 */
const formula = { i: RichTextElementKind.LATEX, text: "E = mc^2" } as const;
const examples: readonly Example[] = [
  { id: "short", name: "A word", question: ["Capital of France"], answer: [["Paris"]] },
  {
    id: "long",
    name: "Sentences",
    question: ["Why does a cell need a membrane, and what would happen to it if the membrane let everything through?"],
    answer: [
      [
        "It keeps apart what is inside and outside, so that the cell can hold what it needs. Without it the cell would have the same salt and sugar as the water around it, and could not live.",
      ],
    ],
  },
  {
    id: "list",
    name: "A list",
    question: ["Parts of a cell"],
    answer: [["Membrane"], ["Nucleus"], ["Mitochondria"]],
  },
  { id: "formula", name: "A formula", question: ["Energy of a mass at rest"], answer: [[formula, ", by Einstein"]] },
];

/** Nothing but the text of an example is asked of its note. */
const zib = { getHasAncestorWithPrivatePowerup: () => false, getIsCode: () => false } as unknown as ZibObject;
/**
 * What is kept under it is a query string like that of the address, so one function reads both.
 */
const KEPT = "gallery:cardType";

function CardTypeTrial(): ReactElement {
  // Read once, when the page is first drawn. After that the state leads and the address follows.
  const [state, setState] = useState(() => readCardTypeState(location.search, localStorage.getItem(KEPT) ?? ""));
  // The merge is shallow: whoever changes a size must pass all overrides, as the sliders do by
  // spreading the old ones. Otherwise moving one slider would reset the others.
  const change = (changes: Partial<typeof state>) => {
    const next = { ...state, ...changes };
    // The present query goes in as well, so that parameters which belong to others stay in the
    // address.
    const address = writeCardTypeState(next, location.search);
    setState(next);
    localStorage.setItem(KEPT, address);
    // Replaced and not pushed, or each step of a slider would add an entry to the history. The
    // written address has no fragment, so the present one is put back.
    history.replaceState(null, "", address + location.hash);
  };
  // The empty value is also what the state uses for all examples, so it needs no translation on
  // the way.
  const options = [
    { value: "", label: "All examples" },
    ...examples.map(({ id, name }) => ({ value: id, label: name })),
  ];
  return (
    <div className="card-type-trial flex flex-col gap-6">
      <style>{styleOf(state)}</style>
      <div className="grid w-max grid-cols-[auto_auto_3em] items-center gap-x-4 gap-y-2 text-ui">
        {typeSettings.map(({ id, max, min, name, usual }) => {
          // An untouched size shows its usual value but has no override and so no style rule.
          // Moving Question to 24 gives { question: 24 }, while Answer goes on showing 17.
          const value = state.overrides[id] ?? usual;
          return (
            <div key={id} className="contents">
              <span>{name}</span>
              <Slider
                aria-label={name}
                {...{ max, min, value }}
                onChange={(next) => change({ overrides: { ...state.overrides, [id]: next } })}
              />
              <span className="tabular-nums">{value}</span>
            </div>
          );
        })}
        <span>Answers</span>
        <Switch aria-label="Answers" checked={state.showAnswers} onChange={(showAnswers) => change({ showAnswers })} />
      </div>
      <Select
        aria-label="Example"
        options={options}
        value={state.example}
        onChange={(example) => change({ example })}
      />
      {examples
        .filter(({ id }) => !state.example || id === state.example)
        .map(({ answer, id, question }) => (
          <article key={id} className="queue-card rounded-lg border zq-clr-background-elevated shadow-10">
            <div className="queue-question">
              <CardText zib={zib} text={question} />
            </div>
            {state.showAnswers && (
              <div className="queue-answer mt-[18px] border-t pt-[18px]">
                {answer.map((line) => (
                  <CardText key={String(line[0])} zib={zib} text={line} />
                ))}
              </div>
            )}
          </article>
        ))}
    </div>
  );
}
