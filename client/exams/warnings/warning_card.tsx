/*
 * Lays out one warning: icon, title and reason first, then optional content, then the buttons at
 * the end. The exam is looked up reactively just for its title, which opens the exam on a click,
 * or goes to it in the sidebar with Shift held.
 */
import type { ReactElement, ReactNode } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon } from "#client/ui/icons/icons.ts";

interface WarningCardProps {
  examId: string;
  owner: string;
  title: string;
  reason: ReactNode;
  /** Between the words and the buttons. */
  children?: ReactNode;
  actions: ReactNode;
}

/** What is wrong with an exam, and what can be done about it. Its title leads to the exam. */
export function WarningCard({ actions, children, examId, owner, reason, title }: WarningCardProps): ReactElement {
  // Until the exam is found, the title is plain text and not a button.
  const deck = useReactive(
    () => getZibCollection(owner).findOneAsyncReactive(examId),
    [examId, owner],
    "examOfWarning",
  );
  // The row wraps, so content with a full basis, such as the chart of a recommended fix, gets a
  // line of its own.
  return (
    <section
      aria-label={title}
      className="zq-exam-scheduler-warnings-pulse-target flex max-w-[802px] flex-wrap items-center gap-3 rounded-md border px-4 py-3 text-start text-ui"
    >
      <AlertTriangleIcon size={20} className="shrink-0 zq-clr-content-warning" />
      <div className="min-w-60 flex-1">
        {deck ? (
          <button
            type="button"
            className="text-start font-semibold hover:underline"
            onClick={(event) => void (event.shiftKey ? deck.goToZibInSidebar() : deck.zoomIntoZib())}
          >
            {title}
          </button>
        ) : (
          <div className="font-semibold">{title}</div>
        )}
        <div className="text-sm zq-clr-content-secondary">{reason}</div>
      </div>
      {children}
      <div className="ms-auto flex gap-2">{actions}</div>
    </section>
  );
}
