/*
 * Draws a box that tells how an answer was judged, with its own label, icon and colours for each
 * verdict, and puts the caller's content below.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CheckIcon, CloseIcon, MinusIcon } from "#client/ui/icons/icons.ts";
import type { GradeVerdict as Verdict } from "./grade_answer.ts";

/** How an answer was judged, with what belongs to it below. */
export function GradeVerdict({ verdict, children }: { verdict: Verdict; children?: ReactNode }): ReactElement {
  // The table is built on each render and then indexed by the verdict, so the labels are
  // translated at that moment and not once when the module loads. A new verdict needs an entry
  // here, since taking undefined apart would throw.
  const { label, Icon, look } = {
    correct: {
      label: translate("Correct"),
      Icon: CheckIcon,
      look: "border-(--success)/40 bg-(--success-soft) [&>p]:text-(--success)",
    },
    partially_correct: {
      label: translate("Partly correct"),
      Icon: MinusIcon,
      look: "border-(--warning)/40 bg-(--warning-soft) [&>p]:text-(--warning)",
    },
    incorrect: {
      label: translate("Not quite"),
      Icon: CloseIcon,
      look: "border-(--danger)/40 bg-(--danger-soft) [&>p]:text-(--danger)",
    },
  }[verdict];
  return (
    <div className={`rounded-md border px-4 py-3 ${look}`}>
      <p
        role="status"
        data-test="Interactive Learn Grade Verdict"
        className="flex items-center gap-2 font-semibold text-ui"
      >
        <Icon size={16} />
        {label}
      </p>
      {children && <div className="mt-1.5 text-base">{children}</div>}
    </div>
  );
}
