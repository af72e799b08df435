import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";

/** A card in small, as it stands on a background: alone, or in its outline. */
export function CardSketch({ isOutline = false }: { isOutline?: boolean }): ReactElement {
  const sentence = translate("Makes the energy that a cell lives on.");
  return (
    <SketchFrame title={translate("Mitochondria")}>
      {isOutline ? (
        <ul className="mt-1 list-disc ps-4 zq-clr-content-secondary">
          <li>{sentence}</li>
          <li>{translate("About 30 units from one of sugar.")}</li>
        </ul>
      ) : (
        <p className="mt-2 border-t pt-2 zq-clr-content-secondary">{sentence}</p>
      )}
    </SketchFrame>
  );
}

/** One of the user's own, before its answer is shown. */
export function AskedCardSketch({ question }: { question: string }): ReactElement {
  // A long question is cut after three lines, and a long word may break anywhere, so the fixed
  // width holds. It is put in as plain text, so any markup in it shows as typed.
  return (
    <SketchFrame title={<span className="line-clamp-3 [overflow-wrap:anywhere]">{question}</span>}>
      <p className="mt-2 border-t pt-2">
        <span className="rounded-xs px-2 py-0.5 font-semibold zq-clr-background-accent zq-clr-content-accent">?</span>
      </p>
    </SketchFrame>
  );
}

/**
 * Hidden from screen readers, as it is a picture of a card and not one to answer.
 */
function SketchFrame({ children, title }: { children: ReactNode; title: ReactNode }): ReactElement {
  return (
    <div
      aria-hidden
      className="w-[220px] rounded-md px-4 py-3 text-start text-sm shadow-10 zq-clr-background-elevated zq-clr-content-primary"
    >
      <div className="font-semibold text-base">{title}</div>
      {children}
    </div>
  );
}
