/*
 * Shows the name of a counted event, with its markdown description in a popup, and marks names as
 * experimental. The popup's markdown is drawn with an override that hands its links to
 * MarkdownVideoLink, which turns those to films into players and leaves the others as links.
 * ExperimentalName yields an element that can itself be passed as the name of a TrackableLabel.
 */
import type { ComponentProps, ReactElement, ReactNode } from "react";
import { InfoIcon } from "#client/ui/icons/icons.ts";
import { SanitizedMarkdownView } from "#client/ui/markdown/sanitized_markdown_view.tsx";
import { HoverPopup } from "#client/ui/popups/hover_popup.tsx";

/** The name of a counted event. What staff wrote about it is there when the pointer rests on the mark. */
export function TrackableLabel({ name, description }: { name: ReactNode; description?: string }): ReactElement {
  // A missing or empty description leaves the bare name, with no button to hover.
  return (
    <span className="inline-flex items-center gap-1">
      {name}
      {description && (
        <HoverPopup
          openDelay={100}
          gap={6}
          renderContent={() => (
            <SanitizedMarkdownView
              contentSource="authored"
              className="max-h-[80vh] w-[720px] max-w-[90vw] overflow-y-auto p-4 text-ui [&_img]:w-full [&_img]:rounded-md"
              options={{ overrides: { a: { component: MarkdownVideoLink } } }}
            >
              {description}
            </SanitizedMarkdownView>
          )}
        >
          <button type="button" aria-label="Show trackable description" className="zq-clr-content-tertiary">
            <InfoIcon size={14} />
          </button>
        </HoverPopup>
      )}
    </span>
  );
}

/** Staff link to films that show a feature: those play where they are named. */
function MarkdownVideoLink({ href = "", children, title }: ComponentProps<"a">): ReactElement {
  // Only the end of the address counts, in any case: "demo.MP4" plays, while "demo.mp4?x=1" stays
  // a link. A missing href becomes "" and so stays a link too.
  if (!href.toLowerCase().endsWith(".mp4")) {
    return (
      <a href={href} title={title} target="_blank" rel="noopener noreferrer">
        {children}
      </a>
    );
  }
  const text = [children].flat();
  // Children may be one node or an array, hence the flattening above. Plain strings join into the
  // label; a single element among them, such as bold text, leaves the player without one, as
  // joining it would give "[object Object]".
  const label = text.every((each) => typeof each === "string") ? text.join("") : undefined;
  return (
    <figure>
      {/* biome-ignore lint/a11y/useMediaCaption: staff film their screens without subtitles */}
      <video src={href} controls playsInline preload="metadata" aria-label={label} className="max-h-[640px] w-full" />
      <figcaption className="text-sm zq-clr-content-secondary">{children}</figcaption>
    </figure>
  );
}

export function ExperimentalName({ name, isExperimental }: { name: string; isExperimental: boolean }): ReactElement {
  return (
    <span className="inline-flex items-center gap-1.5">
      {name}
      {isExperimental && (
        <span className="rounded-xs zq-clr-background-warning px-1.5 font-medium text-xs zq-clr-content-warning">
          Experimental
        </span>
      )}
    </span>
  );
}
