/*
 * Draws a sample card with fixed texts, its sentence either below a line or as the first of two
 * list items; `aria-hidden` keeps the sample from screen readers.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";

/** A card in small, as it stands on a background: alone, or in its outline. */
export function CardSketch({ isOutline = false }: { isOutline?: boolean }): ReactElement {
  // Both forms show this sentence, so they differ in layout and not in wording.
  const sentence = translate("Makes the energy that a cell lives on.");
  return (
    <div
      aria-hidden
      className="w-[220px] rounded-md px-4 py-3 text-start text-sm shadow-10 zq-clr-background-elevated zq-clr-content-primary"
    >
      <div className="font-semibold text-base">{translate("Mitochondria")}</div>
      {isOutline ? (
        <ul className="mt-1 list-disc ps-4 zq-clr-content-secondary">
          <li>{sentence}</li>
          <li>{translate("About 30 units from one of sugar.")}</li>
        </ul>
      ) : (
        <p className="mt-2 border-t pt-2 zq-clr-content-secondary">{sentence}</p>
      )}
    </div>
  );
}
