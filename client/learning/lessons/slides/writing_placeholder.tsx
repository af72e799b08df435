/*
 * Stands in for text that is still being written: a label, the caller's content, a progress bar if
 * a stage is given, and some skeleton bars. The animation's delay of 1500 ms holds back its
 * appearance.
 */
import type { ReactElement, ReactNode } from "react";
import { SkeletonBar } from "#client/ui/controls/skeleton.tsx";
import { WaitProgress } from "./wait_progress.tsx";
import type { WaitStage } from "./wait_timer.ts";

/**
 * These also serve as React keys, so no two may be equal.
 */
const widths = ["91.6%", "75%", "80%", "66.6%"];

/** For what is being written. What comes within a moment shows nothing of it. */
export function WritingPlaceholder({
  label,
  stage,
  isIntro,
  children,
}: {
  label: string;
  stage?: WaitStage;
  isIntro?: boolean;
  children?: ReactNode;
}): ReactElement {
  return (
    <div
      role="status"
      data-whiteboard-placeholder
      data-test="Interactive Learn Whiteboard Writing Placeholder"
      className="flex flex-col gap-3 [animation:appear_300ms_ease-out_1500ms_backwards]"
    >
      <p className="text-ui zq-clr-content-secondary">{label}</p>
      {children}
      {stage && <WaitProgress stage={stage} isIntro={isIntro} />}
      {widths.map((width, i) => (
        <SkeletonBar key={width} width={width} className={i > 1 ? "ms-6" : ""} />
      ))}
    </div>
  );
}
