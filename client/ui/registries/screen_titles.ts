import { useEffect } from "react";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";

/** What screens are about, for their tabs. By the id of an exam or a section, which stands in the screen's address. */
export const titlesOfScreens = new ReactiveMap<string, string>("titlesOfScreens");

/** Nothing as long as the title is not known. */
export function useTitleOfScreen(id: string, title: string | undefined): void {
  useEffect(() => {
    if (title) titlesOfScreens.set(id, title);
  }, [id, title]);
}
