import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Env } from "#libs/shared/env.ts";
import { usePolling } from "../hooks/use_polling.ts";

export interface ProgressBarProps {
  /** From 0 to 100. */
  percentage: number;
  /** Green says how much of a goal is done. */
  color?: "accent" | "success";
  "aria-label"?: string;
  className?: string;
}

export function ProgressBar({ percentage, color = "accent", className = "", ...rest }: ProgressBarProps): ReactElement {
  return (
    <div
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(percentage)}
      className={`h-1 w-full overflow-hidden rounded-full bg-(--border) ${className}`}
      {...rest}
    >
      <div
        className={`h-full rounded-full transition-[width] ${color === "success" ? "bg-(--success)" : "bg-(--content-accent)"}`}
        style={{ width: `${Math.min(100, Math.max(0, percentage))}%` }}
      />
    </div>
  );
}

interface TenSecondProgressBarProps extends Omit<ProgressBarProps, "percentage"> {
  /** How long the work takes as a rule. */
  seconds?: number;
  /** The bare bar, as wide as its place. */
  noWrapper?: boolean;
}

/** Fills with time, for work that cannot tell how far it is. Past its end it says that it goes on. */
export function TenSecondProgressBar({ seconds = 10, noWrapper, ...bar }: TenSecondProgressBarProps): ReactElement {
  const [{ startedAt, durationMs }] = useState(() => ({ startedAt: performance.now(), durationMs: seconds * 1000 }));
  const read = () => Math.min(100, ((performance.now() - startedAt) / durationMs) * 100);
  const percentage = usePolling(read, 100, !Env.app.isAutomatedRun) ?? 0;
  if (noWrapper) return <ProgressBar percentage={percentage} {...bar} />;
  return (
    <div className="flex w-[200px] flex-col items-center gap-1">
      <ProgressBar percentage={percentage} {...bar} />
      {percentage >= 100 && (
        <span className="text-md zq-clr-content-secondary">{translate("Still working, please wait...")}</span>
      )}
    </div>
  );
}
