import type { ReactElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { setStaticRender } from "#client/runtime/signals/tracker_hook.ts";

/** A view as HTML text, for the clipboard and exports. Components test `isStaticRender` to leave out what only serves on screen. */
export function renderStaticMarkup(makeElement: () => ReactElement): string {
  setStaticRender(true);
  try {
    return renderToStaticMarkup(makeElement());
  } finally {
    setStaticRender(false);
  }
}
