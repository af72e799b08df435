/*
 * Shows a lesson's explanation of the technique and, below it, a button that unfolds a captioned
 * drawing about where the idea comes from. The button with its drawing is exported separately too,
 * so it can stand without the explanation and then bring its own mascot. Whether the drawing is
 * unfolded is the one piece of state here, and it belongs to the button's component. The drawing
 * itself is inline SVG without state or input.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { LessonExplainer } from "../slides/explainer.tsx";

/** What explaining something oneself is good for. */
export function RepeatBackIntroSlide({ title, markdown }: { title: string; markdown: string }): ReactElement {
  // withMascot stays unset, so no second mascot is added below the explainer, which is given the
  // same pose itself.
  return (
    <>
      <LessonExplainer title={title} markdown={markdown} pose="your-turn" />
      <RepeatBackOrigin />
    </>
  );
}

/** Where the idea comes from, for who asks. */
export function RepeatBackOrigin({ withMascot }: { withMascot?: boolean }): ReactElement {
  // Each place that shows this starts folded, and unmounting it forgets the choice.
  const [isShown, setShown] = useState(false);
  // The figure stays mounted and is only hidden, while aria-expanded follows the same state. Its
  // flex layout sits on the inner figure, since a display class on the hidden wrapper could
  // override the hiding.
  return (
    <>
      {withMascot && <GraduationCapMascot pose="your-turn" size={72} decorative />}
      <Button
        kind="quiet"
        size="small"
        aria-expanded={isShown}
        isInLine
        className="self-start"
        onClick={() => setShown(!isShown)}
      >
        {translate("Where does this come from?")}
      </Button>
      <div hidden={!isShown} data-technique-figure>
        <FeynmanTechniqueFigure />
      </div>
    </>
  );
}

function FeynmanTechniqueFigure(): ReactElement {
  return (
    <figure className="flex items-center gap-5">
      <TeacherAtBoard />
      <figcaption className="max-w-80 text-base zq-clr-content-secondary">
        {translate(
          "It is named after the physicist Richard Feynman, who took nothing for understood that he couldn't explain to a beginner.",
        )}
      </figcaption>
    </figure>
  );
}

/**
 * Without "as const" strokeLinecap would widen to string, and spreading this into an SVG element
 * would no longer type-check.
 */
const chalk = { fill: "none", stroke: "#e8efe9", strokeWidth: 2.5, strokeLinecap: "round" } as const;

/**
 * SVG paints in document order, so the board comes first, then body, arm and head, with the face
 * last. Moving a path up may hide it behind a later one.
 */
function TeacherAtBoard(): ReactElement {
  // Drawn at half the viewBox: 250 by 353 units become 125 by 177 pixels, so a chalk stroke of 2.5
  // units is 1.25 pixels wide. It is hidden from screen readers, and the caption has to carry the
  // meaning alone.
  return (
    <svg aria-hidden viewBox="0 0 250 353" width={125} height={177} className="shrink-0 rounded-md">
      <path fill="#2f5d50" d="M0 0h250v353H0z" />
      <g {...chalk}>
        <path d="M22 34l26 24M22 82l26-24M48 58q6-8 12 0t12 0 12 0 12 0M96 58l26-24M96 58l26 24" />
        <path d="M160 40h54M160 58h38M160 76h46" opacity={0.6} />
        <path d="M28 128a17 17 0 1 0 34 0 17 17 0 1 0-34 0M45 111v34M28 128h34" opacity={0.6} />
      </g>
      <path fill="#8a5a34" d="M0 337h250v16H0z" />
      <path fill="#f3f1ea" d="M58 337c2-58 26-82 72-82s70 24 72 82z" />
      <path fill="#39465c" d="M58 337c2-58 22-78 54-82l18 44 18-44c32 4 52 24 54 82z" />
      <path fill="#b9473f" d="M125 272h10l5 50-10 13-10-13z" />
      <path fill="#e3b48f" d="M113 232h34v26l-17 18-17-18z" />
      <path fill="#39465c" d="M188 270c22-4 30-40 28-88l-21 1c0 34-8 56-22 66z" />
      <path fill="#e3b48f" d="M194 184c-3-14 2-25 12-25s14 11 11 24z" />
      <path fill="none" stroke="#fff" strokeWidth={6} strokeLinecap="round" d="M203 160l-9-18" />
      <path fill="#edc3a0" d="M94 190c0-32 14-50 36-50s36 18 36 50-15 56-36 56-36-24-36-56z" />
      <path
        fill="#4b3a32"
        d="M91 196c-10-34 2-66 30-70 8-9 38-6 44 12 12 10 11 36 4 58-3-16-6-26-12-34-18 4-40 0-52-8-8 10-12 24-14 42z"
      />
      <g fill="none" stroke="#4b3a32" strokeWidth={3.5} strokeLinecap="round">
        <path d="M107 181q7-6 14 0M139 181q7-6 14 0" />
        <path d="M114 192v2M146 192v2" strokeWidth={6} />
        <path d="M130 194l-4 14h7" stroke="#c98f68" />
        <path d="M112 218q18 17 36 0" stroke="#9c4a3c" />
      </g>
    </svg>
  );
}
