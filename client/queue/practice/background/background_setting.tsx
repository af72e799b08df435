/*
 * Shows the presets in place and opens the popup for a background of one's own on a click. The
 * popup comes by a dynamic import when it is asked for, and just its props type is imported above,
 * which is gone at run time.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { BackgroundPresetPicker } from "./background_choice.tsx";
import type { BackgroundPopupProps } from "./background_popup.tsx";

/** The choice among the backgrounds that are there, and the way to one of one's own. */
export function BackgroundSetting({ titleId }: { titleId?: string }): ReactElement {
  return (
    <div className="flex flex-col items-end gap-2">
      <BackgroundPresetPicker titleId={titleId} />
      <Button size="small" onClick={() => void openBeautifulQueueBackgroundPopup({ origin: "settings" })}>
        {translate("Your own…")}
      </Button>
    </div>
  );
}

/**
 * Callers may leave out the cards; the popup then shows its sketches.
 */
export async function openBeautifulQueueBackgroundPopup({
  cards = [],
  origin,
}: Partial<BackgroundPopupProps> & Pick<BackgroundPopupProps, "origin">): Promise<void> {
  const { showBeautifulQueueBackgroundPopup } = await import("./background_popup.tsx");
  showBeautifulQueueBackgroundPopup({ cards, origin });
}
