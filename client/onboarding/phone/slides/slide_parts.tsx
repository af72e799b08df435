import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";

/** Bold, or in normal weight where the text itself marks what is to stand out. */
export function OnboardingSlideTitle({
  text,
  values,
}: {
  text: string;
  values?: Record<string, string>;
}): ReactElement {
  const weight = text.includes("<bold>") ? "font-normal" : "font-bold";
  return (
    <h1 className={`text-balance text-[28px] leading-[34px] tracking-[-0.018em] ${weight}`}>
      {translate<ReactNode>(text, {
        ...values,
        bold: (part) => <span className="font-semibold">{part}</span>,
        normal: (part) => <span className="font-normal">{part}</span>,
      })}
    </h1>
  );
}

export function OnboardingSlideText({ children }: { children: ReactNode }): ReactElement {
  return <p className="text-pretty text-base zq-clr-content-secondary">{children}</p>;
}

/** A drawing with a name for those who cannot see it. Without one it only decorates. */
export function Picture({ alt, children, className = "" }: { alt?: string; children: ReactNode; className?: string }) {
  return alt ? (
    <div role="img" aria-label={translate(alt)} className={`select-none ${className}`}>
      {children}
    </div>
  ) : (
    <div aria-hidden className={`select-none ${className}`}>
      {children}
    </div>
  );
}

/** Fills the room that is left, and ends in the ground of the page, as if it went on below. */
export function BottomFadeImage({ alt, children }: { alt?: string; children: ReactNode }): ReactElement {
  return (
    <Picture alt={alt} className="relative mt-3 flex w-full flex-1 flex-col [&>:first-child]:flex-1">
      {children}
      <div className="absolute inset-x-0 bottom-0 h-1/3 max-h-72 bg-linear-to-t from-(--background-primary) to-transparent" />
    </Picture>
  );
}
