/*
 * Watches the pointer over a text, finds the formula under it and floats a button beside it that
 * sends the formula's source to the tutor. One timer is shared by the text and the button: leaving
 * either starts it, and reaching a formula or the button stops it. Positions are measured relative
 * to the wrapping element, which is why that element is positioned and the overlays are absolute
 * within it.
 */
import { type PointerEvent, type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { LightbulbOutlineIcon } from "#client/ui/icons/icons.ts";
import { explainInChat } from "../explain.ts";

/**
 * Long enough for the pointer to cross the gap between formula and button before the button goes.
 */
const HIDE_DELAY_MS = 300;
/**
 * The room kept for the button at the right edge. It is assumed rather than measured, so a much
 * longer label needs a larger value.
 */
const BUTTON_WIDTH = 140;
const GAP = 8;

interface PointedFormula {
  latex: string;
  /** Within the text around it, in pixels. */
  box: { left: number; top: number; width: number; height: number };
  buttonLeft: number;
}

/** Around a text: a pointer on one of its formulas brings a button that explains it. */
export function ExplainFormula({ isOn, children }: { isOn: boolean; children: ReactNode }): ReactElement {
  const region = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLSpanElement>(null);
  const [pointed, setPointed] = useState<PointedFormula>();
  const [isOnButton, setOnButton] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A timer still running after unmount would set state on a component that is gone.
  useEffect(() => () => clearTimeout(timer.current), []);
  const hideSoon = () => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setPointed(undefined), HIDE_DELAY_MS);
  };
  const onPointerMove = ({ target }: PointerEvent) => {
    // Moves over the button bubble up to here too. Without this check they would count as being
    // off the formula and start hiding the button under the pointer.
    if (!isOn || !(target instanceof Element) || button.current?.contains(target)) return;
    const formula = target.closest("[role=math]");
    if (!formula || !region.current?.contains(formula)) {
      if (pointed) hideSoon();
      return;
    }
    clearTimeout(timer.current);
    const latex = formula.getAttribute("aria-label") ?? "";
    // The element with the role can be wider than what is drawn in it, so the inner box is
    // measured where there is one.
    const drawn = formula.querySelector(".katex-display > .katex, .katex") ?? formula;
    const next = placeOf(drawn.getBoundingClientRect(), region.current.getBoundingClientRect());
    // Moves come in quick succession, so state changes only for another formula or another place.
    // The position tells apart two formulas with the same source.
    if (pointed?.latex !== latex || pointed.box.top !== next.box.top || pointed.box.left !== next.box.left) {
      setPointed({ latex, ...next });
    }
  };
  return (
    <div ref={region} className="relative" onPointerMove={onPointerMove} onPointerLeave={() => pointed && hideSoon()}>
      {children}
      {pointed && isOnButton && (
        <span
          className="pointer-events-none absolute rounded-sm border-2 zq-clr-border-accent"
          style={around(pointed.box)}
        />
      )}
      {pointed && (
        <span
          ref={button}
          className="absolute z-1 -translate-y-1/2"
          style={{ left: pointed.buttonLeft, top: pointed.box.top + pointed.box.height / 2 }}
          onPointerEnter={() => {
            clearTimeout(timer.current);
            setOnButton(true);
          }}
          onPointerLeave={() => {
            setOnButton(false);
            hideSoon();
          }}
        >
          <Button
            size="small"
            startEnhancer={LightbulbOutlineIcon}
            onClick={() => explainInChat(`$$${pointed.latex}$$`)}
          >
            {translate("Explain formula")}
          </Button>
        </span>
      )}
    </div>
  );
}

function placeOf(formula: DOMRect, region: DOMRect): Pick<PointedFormula, "box" | "buttonLeft"> {
  const box = {
    left: Math.max(0, formula.left - region.left),
    top: Math.max(0, formula.top - region.top),
    width: formula.width,
    height: formula.height,
  };
  // In a region 600 wide, a formula ending at 400 puts the button at 408. One ending at 590 would
  // give 598, which is capped at 460 so that the button stays inside, over the formula's end. A
  // region narrower than the button gives 0.
  const right = formula.right - region.left + GAP;
  return { box, buttonLeft: Math.max(0, Math.min(right, region.width - BUTTON_WIDTH)) };
}

/**
 * A frame 3 pixels outside the box on each side, hence 6 more in width and height.
 */
const around = ({ left, top, width, height }: PointedFormula["box"]) => ({
  left: left - 3,
  top: top - 3,
  width: width + 6,
  height: height + 6,
});
