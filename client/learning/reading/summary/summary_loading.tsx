/*
 * Draws placeholder bars in the shape of a text with headings, either alone or below a status
 * message and a progress bar.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TenSecondProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { SkeletonBar } from "#client/ui/controls/skeleton.tsx";

/**
 * The first width of a group is its heading, the others are its lines. Widths also serve as React
 * keys, so none may occur twice among the lines of a group, and no two groups may share a heading
 * width.
 */
const groups = [
  ["34%", "100%", "94%", "97%", "58%"],
  ["28%", "98%", "100%", "71%"],
  ["41%", "96%", "89%", "45%"],
];

/** Stands where the text will, until its first words have come. */
export function GeneratingSummary(): ReactElement {
  return (
    <div role="status" className="max-w-[600px]">
      <p className="mb-2 text-ui zq-clr-content-secondary">{translate("Generating summary...")}</p>
      <TenSecondProgressBar noWrapper className="mb-8" aria-label={translate("Generating summary...")} />
      <SummarySkeleton />
    </div>
  );
}

export function SummarySkeleton(): ReactElement {
  return (
    <>
      {groups.map(([header, ...lines]) => (
        <div key={header} className="mb-9 flex flex-col gap-2.5">
          <SkeletonBar width={header} height={20} className="mb-1" />
          {lines.map((width) => (
            <SkeletonBar key={width} width={width} height={14} />
          ))}
        </div>
      ))}
    </>
  );
}
