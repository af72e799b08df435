/*
 * Shows what has been done in the app: the paths visited, the usage events and the undo history.
 * Paths and events are read reactively, while the undo history is described afresh on each timed
 * redraw. Besides showing, the views can act: the arrows move the page through `pageInside`, and
 * "Clear" empties the real undo history.
 */
import type { ReactElement } from "react";
import { type DescribedStep, undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { getRecentTrackables } from "#client/settings/usage/record_usage.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowLeftIcon, ArrowRightIcon } from "#client/ui/icons/icons.ts";
import { useRedrawing } from "./editor_sections.tsx";
import { pageInside } from "./needs.ts";

export function NavigationHistoryView(): ReactElement {
  const { back, current, forward } = useReactive(() => pageInside().history(), [], "devToolHistory");
  // The current path is wrapped in an array so that all three lists go through the same viewer.
  // The order of the keys is the order on screen.
  const lists = { "Back Stack": back, Current: [current], "Forward Stack": forward };
  return (
    <>
      <span className="flex gap-1">
        <IconButton size="small" icon={ArrowLeftIcon} label={translate("Back")} onClick={() => pageInside().goBack()} />
        <IconButton
          size="small"
          icon={ArrowRightIcon}
          label={translate("Forward")}
          onClick={() => pageInside().goForward()}
        />
      </span>
      {Object.entries(lists).map(([title, paths]) => (
        <div key={title}>
          <b>{title}</b>
          <JsonViewer src={paths} displayArrayKey={false} />
        </div>
      ))}
    </>
  );
}

export function RecentTrackablesView(): ReactElement {
  const events = useReactive(() => getRecentTrackables(), [], "devToolTrackables");
  // Optional: if the page provides no preview, the events are listed as text only. With a preview,
  // `fallback={null}` leaves the text alone where there is no picture for an event.
  const { FlowPreview } = pageInside();
  return (
    <>
      <b>Recent Trackables</b>
      <p>Use this to set `recentTrackables` in in-app tutorials.</p>
      <ol className="list-decimal ps-6">
        {events.map((event, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same event may come again
          <li key={index}>
            {event}
            {FlowPreview && <FlowPreview trackable={event} fallback={null} scale={0.3} />}
          </li>
        ))}
      </ol>
    </>
  );
}

/**
 * "Clear" acts on `undoHistory` itself, so the steps are gone for the editor too, not just from
 * this list.
 */
export function UndoStackView(): ReactElement {
  useRedrawing();
  // `undo` is turned around below so that its last step stands on top, while `redo` is shown in
  // the order it comes in. `toReversed` copies, so the described array isn't changed.
  const { active, undo, redo } = undoHistory.describe();
  return (
    <>
      <Button size="small" className="self-start" onClick={() => undoHistory.clear()}>
        Clear
      </Button>
      <b>Active:</b>
      {active && <Step step={active} />}
      <b>Undo:</b>
      {undo.toReversed().map((step, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the newest is always the first
        <Step key={index} step={step} />
      ))}
      <b>Redo:</b>
      {redo.map((step, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: as above
        <Step key={index} step={step} />
      ))}
    </>
  );
}

/**
 * The writes are listed last to first, the order in which undoing would have to take them back.
 * The label follows from which states exist: no `before` is an insert, both are an update, and
 * only `before` is a removal. The state after the write stands above the paler one before it.
 */
function Step({ step: { begunAt, writes } }: { step: DescribedStep }): ReactElement {
  const begun = new Date(begunAt);
  // Padded to two digits, so 4 minutes and 7 seconds past the hour read `04:07`. The hour is left
  // out.
  const minutesAndSeconds = [begun.getMinutes(), begun.getSeconds()].map((part) => String(part).padStart(2, "0"));
  return (
    <div className="border-s ps-2">
      <span className="zq-clr-content-secondary">{minutesAndSeconds.join(":")}</span>
      {writes.toReversed().map(({ id, before, after }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the writes of one step don't change
        <div key={index}>
          <b>{before ? (after ? "Update" : "Removal") : "Insert"}</b> {id} -
          <JsonViewer src={after} collapsed />
          <div className="zq-clr-content-tertiary">
            <JsonViewer src={before} collapsed />
          </div>
        </div>
      ))}
    </div>
  );
}
