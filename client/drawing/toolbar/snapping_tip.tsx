/*
 * Shows a card over the canvas after a missed snap and offers to turn snapping on for the tool
 * that missed. The controller's missedSnaps reports the tool, which becomes the only state here:
 * while it is undefined the card is hidden. A synced setting remembers the first showing, and
 * reports that come after it are dropped.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon, DrawingShapesIcon } from "#client/ui/icons/icons.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";

const hasSeenSnapToShapeDisabledTooltip = createSetting<boolean>({
  key: "hasSeenSnapToShapeDisabledTooltip",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** Once for each person: who holds the pen still at the end of a shape expects something. */
export function SnappingTip({ controller }: { controller: DrawingCanvasController }): ReactElement | null {
  const { missedSnaps, toolSettingsManager } = controller;
  const [tool, setTool] = useState<"pen" | "highlight">();
  // React takes what addListener returns as the cleanup of the effect, so the listener lasts until
  // unmount or until missedSnaps is another object.
  useEffect(
    () =>
      missedSnaps.addListener((missedBy) => {
        // Checked at each report and not at mount, so a second miss while the toolbar stays open
        // is dropped too.
        if (hasSeenSnapToShapeDisabledTooltip.getNonReactive()) return;
        // Written before the card appears and not when it is closed: somebody who ignores the card
        // has still had their one showing.
        void hasSeenSnapToShapeDisabledTooltip.set(true, NOT_FOR_UNDO);
        setTool(missedBy);
      }),
    [missedSnaps],
  );
  if (!tool) return null;
  const close = () => setTool(undefined);
  return (
    <section
      aria-label={translate("Trying to snap to shape?")}
      aria-live="polite"
      className="absolute bottom-4 left-1/2 w-[300px] max-w-[90%] -translate-x-1/2 animate-appear rounded-md p-3 text-ui shadow-50 zq-clr-background-elevated"
    >
      {backendBaseUrl && (
        <img
          src={`${backendBaseUrl}/assets/drawing/snap-to-shape.gif`}
          alt=""
          className="mb-3 w-full rounded-sm"
          // Not every server has it.
          onError={({ currentTarget }) => (currentTarget.hidden = true)}
        />
      )}
      <div className="flex items-center justify-between">
        <h2 className="font-semibold">{translate("Trying to snap to shape?")}</h2>
        <IconButton icon={CloseIcon} label={translate("Close")} size="small" onClick={close} />
      </div>
      <p className="mt-1 zq-clr-content-secondary">
        {translate(
          "Snap to shape is turned off. Turn it on, then draw a shape and hold your pen down to turn it into a perfect shape.",
        )}
      </p>
      <Button
        size="small"
        startEnhancer={DrawingShapesIcon}
        className="mt-3"
        onClick={() => {
          // Names just the tool that missed, so a miss with the highlighter asks for no change to
          // the pen.
          toolSettingsManager.setToolSettings(tool, { snapToShapeEnabled: true });
          close();
        }}
      >
        {translate("Turn on")}
      </Button>
    </section>
  );
}
