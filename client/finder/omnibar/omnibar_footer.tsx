import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { Env } from "#libs/shared/env.ts";

interface OmnibarFooterProps {
  resultCount?: number;
  hints: readonly { keys: readonly string[]; label: string }[];
  hideResultCount?: boolean;
}

export function OmnibarFooter({ resultCount = 0, hints, hideResultCount }: OmnibarFooterProps): ReactElement {
  return (
    <div className="zq__search_omnibar--footer flex flex-wrap items-center gap-x-4 gap-y-1 border-t pt-3 text-sm zq-clr-content-tertiary">
      {!hideResultCount && (
        <span className="mr-auto">
          {resultCount === 1 ? translate("1 result") : translate("{{resultCount, number}} results", { resultCount })}
        </span>
      )}
      {!Env.mobile.mode.isPhone &&
        hints.map(({ keys, label }) => (
          <span key={label} className="flex items-center gap-1.5">
            {keys.map((each) => (
              <KeyHint key={each} keys={each} />
            ))}
            {label}
          </span>
        ))}
    </div>
  );
}
