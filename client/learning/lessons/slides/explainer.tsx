/*
 * Shows what comes next in a lesson as a mascot, a heading and a Markdown text. The review intro
 * builds on the same view: it turns its translated points into a list, adds a start button and
 * sets a small drawn curve beside a caption. Nothing here holds state; the only way out is the
 * callback of the button.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { GraduationCapMascot, type MascotPose } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { LessonText } from "./lesson_text.tsx";

/** Zibby tells what comes next. Its points have ticks. */
export function LessonExplainer({
  title,
  markdown,
  pose,
}: {
  title: string;
  /**
   * Ticks come from classes on list items, which also hide the usual bullets. Text outside of a
   * list gets no tick.
   */
  markdown: string;
  pose: MascotPose;
}): ReactElement {
  return (
    <div className="flex flex-col items-start gap-4">
      <GraduationCapMascot pose={pose} size={72} decorative />
      <h1 className="text-balance font-[650] text-2xl">
        <LessonText inline>{title}</LessonText>
      </h1>
      <LessonText className="text-base [&_li]:list-none [&_li]:before:me-2 [&_li]:before:text-(--success) [&_li]:before:content-['✓'] [&_ul]:ps-0">
        {markdown}
      </LessonText>
    </div>
  );
}

/** Before the first review that somebody comes to. */
export function LessonCardReviewIntro({ onStart }: { onStart(): void }): ReactElement {
  // Each point becomes one "- " line below, so a translation has to stay on a single line to
  // remain one ticked item.
  const points = [
    translate("These are questions that you have answered before, now from memory."),
    translate("What you know comes back in a few days, what you don't tomorrow."),
    translate("Whatever you don't need you can turn off."),
  ];
  // The start callback goes through trackClick, so that the press is counted as well as acted on.
  return (
    <div className="flex flex-col items-start gap-6">
      <LessonExplainer
        title={translate("Remember it")}
        markdown={points.map((point) => `- ${point}`).join("\n")}
        pose="writing"
      />
      <Button
        kind="primary"
        size="large"
        onClick={trackClick("activity", "CardReviewIntro", "Interactive Learn Card Review Intro Start", onStart)}
      >
        {translate("Let's do it")}
      </Button>
      <figure className="flex items-center gap-5 border-t pt-6">
        <ForgettingCurve />
        <figcaption className="max-w-80 text-ui zq-clr-content-secondary">
          {translate(
            "Most of what one has learnt is forgotten within days. Each time you recall it, it stays longer than before.",
          )}
        </figcaption>
      </figure>
    </div>
  );
}

/** It falls quickly at first, and more slowly after each time that something was recalled. */
function ForgettingCurve(): ReactElement {
  // In SVG, y grows downwards, so a falling curve has a rising y. The dashed line drops once from
  // y 8 to y 60. The solid one jumps back to y 8 twice, and its falls end at 44, 33 and 25, each
  // flatter than the one before.
  return (
    <svg
      aria-hidden
      viewBox="0 0 160 72"
      width={160}
      height={72}
      className="shrink-0"
      fill="none"
      strokeLinecap="round"
    >
      <path d="M4 4v62h152" stroke="var(--border-strong)" />
      <path d="M6 8c8 34 20 46 148 52" stroke="var(--content-tertiary)" strokeWidth={2} strokeDasharray="3 5" />
      <path
        d="M6 8c5 20 12 30 28 36V8c10 14 20 21 40 25V8c16 9 40 15 80 17"
        stroke="var(--content-accent)"
        strokeWidth={2.5}
        strokeLinejoin="round"
      />
    </svg>
  );
}
