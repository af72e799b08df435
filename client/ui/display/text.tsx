/*
 * Small pieces of styled text: headings, a quotation, labels, chips and short Markdown. They keep
 * no state and draw what they are given; where a `className` is taken, it is added to the built-in
 * classes. Markdown alone takes a detour, through a view that comes by a dynamic import.
 */
import type { ReactElement, ReactNode } from "react";
import { lazyComponent } from "../controls/lazy_component.ts";
import { ChevronDownIcon } from "../icons/icons.ts";

/**
 * The import stands inside a function, so the Markdown code is not loaded together with this
 * module.
 */
const MarkdownView = lazyComponent(
  async () => (await import("../markdown/sanitized_markdown_view.tsx")).SanitizedMarkdownView,
  null,
);

interface TextProps {
  className?: string;
  children: ReactNode;
}

export function PageHeading({ className = "", children }: TextProps): ReactElement {
  return <h2 className={`font-bold text-xl ${className}`}>{children}</h2>;
}

/** The sentence under a `PageHeading`. */
export function SubHeading({ className = "", children }: TextProps): ReactElement {
  return <p className={`text-base zq-clr-content-secondary xl:text-lg ${className}`}>{children}</p>;
}

export function SectionHeading({ children }: { children: ReactNode }): ReactElement {
  return <h3 className="font-semibold text-md">{children}</h3>;
}

/** For the column by which a list is sorted, or for what unfolds. */
export function DirectionChevronLabel({
  direction,
  children,
}: {
  direction?: "up" | "down";
  children: ReactNode;
}): ReactElement {
  // The icon points down by itself and is turned by 180 degrees for "up". Without a direction it
  // looks the same as for "down".
  return (
    <span className="inline-flex items-end gap-1">
      {children}
      <ChevronDownIcon size={16} className={`transition-transform ${direction === "up" ? "rotate-180" : ""}`} />
    </span>
  );
}

export function QuoteBlock({ attribution, children }: { attribution?: ReactNode; children: ReactNode }): ReactElement {
  return (
    <blockquote className="my-6 border-s-2 zq-clr-border-strong py-1 ps-5">
      <div className="font-medium text-base zq-clr-content-secondary italic">{children}</div>
      {attribution && <footer className="mt-2 text-sm zq-clr-content-tertiary">— {attribution}</footer>}
    </blockquote>
  );
}

/** One line stays within the text around it; several are blocks. */
export function InlineMarkdownText({ text }: { text?: string }): ReactNode {
  if (!text) return "";
  // Trimming comes first: a single line that ends in a line break still counts as one line and
  // stays inline, while a break between two words makes blocks.
  return <MarkdownView options={{ forceInline: !text.trim().includes("\n") }}>{text}</MarkdownView>;
}

/** Its `linearGradient` is one of CSS. */
export function GradientText({
  linearGradient,
  className = "",
  children,
}: TextProps & { linearGradient: string }): ReactElement {
  // The letters themselves are transparent and the background is clipped to their shape, so the
  // gradient shows through them. The value has to be a complete CSS image, such as a whole
  // `linear-gradient(...)`.
  return (
    <span
      className={`bg-clip-text [-webkit-text-fill-color:transparent] ${className}`}
      style={{ backgroundImage: linearGradient }}
    >
      {children}
    </span>
  );
}

/** A figure with its name. */
export function StatChip({ label, value }: { label: ReactNode; value: ReactNode }): ReactElement {
  return (
    <span className="inline-flex min-w-0 gap-1 whitespace-nowrap">
      <span className="zq-clr-content-tertiary">{label}</span>
      <span className="truncate zq-clr-content-primary tabular-nums">{value}</span>
    </span>
  );
}

/** What to type, within a sentence that teaches it. Keys of commands are shown by `KeyHint`. */
export function ShortcutKeyChip({ className = "", children }: TextProps): ReactElement {
  // Two size classes on one element would be decided by their order in the stylesheet, not in the
  // attribute. So the default steps back as soon as the caller's classes contain "text-", as
  // "text-sm" does.
  const size = className.includes("text-") ? "" : "text-md";
  return (
    <kbd className={`rounded-xs border zq-clr-background-accent px-1 font-sans font-semibold ${size} ${className}`}>
      {children}
    </kbd>
  );
}

/** Behind something that goes on right now. */
export function PulsatingDot({ className = "" }: { className?: string }): ReactElement {
  return (
    <span aria-hidden className={`relative ms-2 inline-block h-[0.5em] w-2 ${className}`}>
      <span className="pulsating-circle" />
    </span>
  );
}
