/*
 * Draws the line below the omnibar's results: on the left a button for more results or their
 * number, on the right the keys that can be used. It holds no state, so what is shown follows from
 * the props and from whether the program runs on a phone, where the keys are left out.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { Env } from "#libs/shared/env.ts";

interface OmnibarFooterProps {
  resultCount?: number;
  /**
   * Labels and keys serve as React keys, so labels must differ within the list, and keys within
   * one hint.
   */
  hints: readonly { keys: readonly string[]; label: string }[];
  /**
   * Has no effect while onShowMore is given, since the button then stands in place of the number.
   */
  hideResultCount?: boolean;
  /** Only where the list does not show all of them: their number would say that there are no others. */
  onShowMore?(): void;
}

export function OmnibarFooter({
  resultCount = 0,
  hints,
  hideResultCount,
  onShowMore,
}: OmnibarFooterProps): ReactElement {
  return (
    <div className="zq__search_omnibar--footer flex flex-wrap items-center gap-x-4 gap-y-1 border-t pt-3 text-sm zq-clr-content-tertiary">
      {onShowMore ? (
        <span className="mr-auto">
          <Button kind="quiet" size="small" isInLine onClick={onShowMore}>
            {translate("Show more")}
          </Button>
        </span>
      ) : (
        !hideResultCount && (
          <span className="mr-auto">
            {resultCount === 1 ? translate("1 result") : translate("{{resultCount, number}} results", { resultCount })}
          </span>
        )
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
