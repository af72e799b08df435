import { type PointerEvent, type ReactElement, useState } from "react";

interface ResizeHandleProps {
  /** On which side of the sidebar it is; "end" is the right one where texts begin on the left. */
  edge: "start" | "end";
  label: string;
  width: number;
  onResize(width: number): void;
  onReset(): void;
}

const STEPS: Record<string, number> = { ArrowLeft: -16, ArrowRight: 16 };

/** Stands in the sidebar that it makes wider and narrower. */
export function ResizeHandle({ edge, label, width, onResize, onReset }: ResizeHandleProps): ReactElement {
  const [isDragged, setDragged] = useState(false);
  const isOnRight = () => (edge === "end") === (document.dir !== "rtl");
  const drag = ({ currentTarget, clientX }: PointerEvent<HTMLElement>) => {
    if (!isDragged) return;
    const { left, right } = currentTarget.parentElement!.getBoundingClientRect();
    onResize(isOnRight() ? clientX - left : right - clientX);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a bar that can be dragged is no rule in a text
    <div
      className={`absolute inset-y-0 z-1 w-2 cursor-col-resize touch-none after:absolute after:inset-y-0 after:start-[3px] after:w-0.5 after:transition-colors hover:after:bg-(--border-strong) ${edge === "end" ? "-end-1" : "-start-1"} ${isDragged ? "after:bg-(--border-accent)" : ""}`}
      role="separator"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-label={label}
      tabIndex={0}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        setDragged(true);
      }}
      onPointerMove={drag}
      onLostPointerCapture={() => setDragged(false)}
      // The caret stays in its line.
      onMouseDown={(event) => event.preventDefault()}
      onDoubleClick={onReset}
      onKeyDown={({ key }) => {
        if (STEPS[key]) onResize(width + (isOnRight() ? STEPS[key] : -STEPS[key]));
      }}
    />
  );
}
