import type { ReactElement } from "react";
import { CleanedHtml } from "#client/ui/markdown/cleaned_html.tsx";
import { contributionId, useContributions } from "./contributions.ts";

/** At the lower edge of the window: texts of plugins, of which only formatting is left. */
export function StatusItems(): ReactElement {
  const items = useContributions("StatusBarItem");
  return (
    <footer className="flex h-7 shrink-0 items-center gap-4 overflow-hidden border-t px-4 text-sm zq-clr-content-secondary print:hidden">
      {items.map((item) => (
        <CleanedHtml
          key={contributionId(item)}
          as="span"
          props={{ className: "truncate [&_img]:max-h-5" }}
          html={item.html}
        />
      ))}
    </footer>
  );
}
