/*
 * Shows a solution one line at a time and gives each quantity one colour in the formulas, the text
 * and the slide's drawing. A quantity's place in the solution's list ties these together: it
 * reaches the words through a context, the lines through an attribute, and the drawing through an
 * added style rule. The number of lines shown is kept as the slide's activity, and each press on
 * the button raises it by one.
 */
import { createContext, type ReactElement, type ReactNode, useContext, useLayoutEffect, useMemo } from "react";
import type { SpecialistContent } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { addStyles } from "#client/ui/theme/added_styles.ts";
import { useActivity } from "../player/lesson_in_play.tsx";
import { colourOf } from "./item_colours.ts";
import { LessonText } from "./lesson_text.tsx";

type Solution = Extract<SpecialistContent, { kind: "worked_solution" }>;

/** Line by line, at the student's pace. */
export function WorkedSolution({
  content: { lines, quantities },
  slideKey,
  onComplete,
}: {
  content: Solution;
  slideKey: string;
  onComplete(): void;
}): ReactElement {
  const [shown, setShown] = useActivity(`worked:${slideKey}`, 1);
  // A new map on each render would be a new context value and would render the quantities again.
  const places = useMemo(() => new Map(quantities.map(({ id }, place) => [id, place])), [quantities]);
  // A line without a known quantity gives undefined here, and then no rule is added.
  const lit = places.get(lines[shown - 1]?.quantityId ?? "");
  // React runs what addStyles returns as the cleanup, when another quantity is lit or the solution
  // goes away.
  useLayoutEffect(() => (lit === undefined ? undefined : addStyles(litFigureItem(lit))), [lit]);
  return (
    <PlacesContext value={places}>
      <ol className="-mx-3">
        {lines.slice(0, shown).map(({ action, expression, reason, quantityId }, i) => (
          <li
            // biome-ignore lint/suspicious/noArrayIndexKey: lines keep their places
            key={i}
            data-test="Interactive Learn Worked Line"
            data-current={i === shown - 1 || undefined}
            data-figure-item={places.get(quantityId ?? "")}
            className="grid grid-cols-[minmax(0,1fr)_minmax(0,2fr)] gap-4 border-transparent border-s-2 px-3 py-2 data-current:zq-clr-border-accent data-current:zq-clr-background-accent"
          >
            <span className="text-ui tabular-nums zq-clr-content-secondary">
              {i + 1} · <LessonText {...inLine}>{action}</LessonText>
            </span>
            <span>
              {expression.trim() && (
                <span className="font-semibold">
                  <WorkedQuantity id={quantityId}>
                    <LessonText inline>{`$${expression}$`}</LessonText>
                  </WorkedQuantity>
                </span>
              )}
              <span className="block text-ui zq-clr-content-secondary">
                <LessonText {...inLine}>{reason}</LessonText>
              </span>
            </span>
          </li>
        ))}
      </ol>
      {shown < lines.length && (
        <Button
          className="mt-3"
          onClick={() => {
            setShown(shown + 1);
            // Here shown still holds the count from before the press. Of 3 lines, the press that
            // goes from 2 to 3 completes the solution.
            if (shown + 1 === lines.length) onComplete();
          }}
        >
          {translate("Next step")}
        </Button>
      )}
    </PlacesContext>
  );
}

/** Where each quantity stands among those of the solution, by its id. That gives it its colour. */
const PlacesContext = createContext<ReadonlyMap<string, number>>(new Map());
/**
 * The text draws its quantity elements with WorkedQuantity, which is hoisted and so already
 * defined here.
 */
const inLine = { inline: true, elements: { quantity: WorkedQuantity } };

function WorkedQuantity({ id = "", children }: { id?: string; children?: ReactNode }): ReactNode {
  const place = useContext(PlacesContext).get(id);
  // Words with an unknown id stay as plain text.
  if (place === undefined) return children;
  return (
    <span
      className="font-semibold"
      data-test="Interactive Learn Worked Quantity"
      data-figure-item={place}
      style={{ color: colourOf(place).ink }}
    >
      {children}
    </span>
  );
}

/**
 * Parts of the slide's drawing say with `data-figure-item` which quantity they show. That of the present line is lit in its colour, also
 * when it is only drawn later.
 */
function litFigureItem(place: number): string {
  // This limits the rule to the article or board that contains the present line, so an equal item
  // number elsewhere stays unlit.
  const isHere = `:has([data-test="Interactive Learn Worked Line"][data-current][data-figure-item="${place}"])`;
  const light = `drop-shadow(0 0 2px ${colourOf(place).ink})`;
  return `:is(article, [data-board-key])${isHere} svg [data-figure-item="${place}"] { filter: ${light} ${light}; }`;
}
