import type { ReactElement, ReactNode } from "react";

interface SectionProps {
  title: string;
  /** Below the title. */
  action?: ReactNode;
  children: ReactNode;
}

/** A part of the flashcards home: its name on the left, and what it holds behind that. */
export function Section({ action, children, title }: SectionProps): ReactElement {
  return (
    <section className="flex gap-8 border-t py-3 @max-[640px]:flex-col @max-[640px]:gap-1" aria-label={title}>
      <div className="w-[192px] shrink-0">
        <h2 className="flex h-8 items-center font-semibold text-ui">{title}</h2>
        {action}
      </div>
      <div className="min-w-0 flex-1">{children}</div>
    </section>
  );
}
