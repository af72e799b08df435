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
  const points = [
    translate("These are questions that you have answered before, now from memory."),
    translate("What you know comes back in a few days, what you don't tomorrow."),
    translate("Whatever you don't need you can turn off."),
  ];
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
    </div>
  );
}
