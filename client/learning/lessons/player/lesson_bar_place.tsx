import type { ReactElement, ReactNode } from "react";
import { createPortal } from "react-dom";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

const place = new ReactiveVar<HTMLElement | null>(null, Object.is, "lessonBarPlace");
const setPlace = (element: HTMLElement | null) => place.set(element);

/** In the window's bar: where the lesson below it has its own controls. */
export const LessonBarPlace = (): ReactElement => (
  <div ref={setPlace} className="flex min-w-0 flex-wrap items-center justify-end gap-1" />
);

export function InLessonBar({ children }: { children: ReactNode }): ReactNode {
  const element = place.useHook();
  return element && createPortal(children, element);
}
