import { followPointer } from "./pointer_gesture.ts";

/** Drags a row of a short list, and marks the one whose place it would take. Each has its id as `data-option`. */
export function dragRow(press: PointerEvent, scroller: HTMLElement, drop: (targetId: string) => void): void {
  press.preventDefault();
  let target: HTMLElement | undefined;
  const mark = (next: HTMLElement | undefined) => {
    target?.classList.remove("is-drop-target");
    target = next;
    target?.classList.add("is-drop-target");
  };
  followPointer(press, scroller, {
    begin: () => true,
    move: (x, y) => {
      mark(document.elementFromPoint(x, y)?.closest<HTMLElement>("[data-option]") ?? undefined);
      return true;
    },
    end: (isReleased) => {
      const id = target?.dataset.option;
      mark(undefined);
      if (isReleased && id) drop(id);
    },
  });
}
