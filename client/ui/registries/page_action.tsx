import type { ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

/** Where the bar above a screen shows the button that its page brings. */
export const pageActionPlace = new ReactiveVar<HTMLElement | null>(null, Object.is, "pageActionPlace");

const setPlace = (element: HTMLElement | null) => pageActionPlace.set(element);

export const PageActionPlace = (): ReactElement => <div ref={setPlace} className="contents" />;
