/*
 * Draws a calendar item as a coloured button that shows its details in a tooltip and hands the
 * item to `onOpen` when clicked. The item's kind picks the colour and, for learning, the form of
 * the tooltip.
 */
import type { ReactElement, ReactNode } from "react";
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import type { CalendarItem, CalendarItemKind } from "./calendar_items.ts";

/**
 * Keyed by the kind, so a new kind doesn't compile without a colour.
 */
export const colorsOfItems: Record<CalendarItemKind, string> = {
  event: "var(--hue-blue)",
  exam: "var(--hue-orange)",
  learn: "var(--hue-green)",
  lecture: "var(--hue-purple)",
  task: "var(--hue-gray)",
};

/**
 * `children` take the place of the title inside the chip; the tooltip is made from the item either
 * way.
 */
interface CalendarChipProps {
  item: CalendarItem;
  className?: string;
  children?: ReactNode;
  onOpen(item: CalendarItem): void;
}

/** One event as both grids draw it. */
export function CalendarChip({ children, className = "", item, onOpen }: CalendarChipProps): ReactElement {
  const color = colorsOfItems[item.kind];
  return (
    <Tooltip label={<CalendarTooltip item={item} />}>
      <button
        type="button"
        className={`block w-full min-w-0 overflow-hidden rounded-xs border-s-3 px-1.5 text-start text-sm hover:brightness-95 ${item.isDone ? "line-through opacity-60" : ""} ${className}`}
        style={{ borderColor: color, background: `color-mix(in srgb, ${color} 14%, var(--background-primary))` }}
        onClick={(event) => {
          // Keeps the click from also reaching handlers of the elements around the chip.
          event.stopPropagation();
          onOpen(item);
        }}
      >
        <span className="block truncate">{children ?? item.title}</span>
      </button>
    </Tooltip>
  );
}

/** A day of learning names its documents, all others their title and time. */
function CalendarTooltip({ item }: { item: CalendarItem }): ReactNode {
  // A learning item without a list of documents is described like the others.
  if (item.kind === "learn" && item.documentTitles) return <LearnCalendarEventTooltip item={item} />;
  // Without a start time the title stands alone, with no blank before it.
  return [item.startTime && formatWallTime(item.startTime), item.title].filter(Boolean).join(" ");
}

/**
 * Relies on its caller having checked that `documentTitles` is there.
 */
function LearnCalendarEventTooltip({ item }: { item: CalendarItem }): ReactElement {
  return (
    <span className="flex flex-col">
      <b>{translate("Learn")}</b>
      {item.documentTitles!.map((title) => (
        <span key={title}>{title}</span>
      ))}
    </span>
  );
}
