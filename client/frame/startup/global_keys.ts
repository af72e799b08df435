import { Env } from "#libs/shared/env.ts";
import { startDocument } from "../documents/documents.ts";
import { router } from "../routes/page_router.ts";
import { reloadPage } from "../routes/reload.ts";
import { openNewTab } from "../tabs/tab_row.tsx";
import { tabs } from "../tabs/window_tabs.ts";

/** Keys that work everywhere in the window. What an editor has dealt with does not arrive here. */
const actionsByKeys: Readonly<Record<string, () => void>> = {
  "mod+n": () => void startDocument(),
  "mod+t": openNewTab,
  "mod+w": () => tabs.currentId && tabs.close(tabs.currentId),
  "mod+shift+t": () => tabs.reopenClosed(),
  "ctrl+tab": () => tabs.switchBy(1),
  "ctrl+shift+tab": () => tabs.switchBy(-1),
  "mod+r": () => reloadPage("mod+r"),
  [Env.os.isMac ? "mod+[" : "alt+arrowleft"]: () => router.back(),
  [Env.os.isMac ? "mod+]" : "alt+arrowright"]: () => router.forward(),
};

export function listenToGlobalKeys(): void {
  addEventListener("keydown", (event) => {
    const action = namesOf(event)
      .map((name) => actionsByKeys[name])
      .find(Boolean);
    if (!action || event.defaultPrevented) return;
    event.preventDefault();
    action();
  });
}

/** "mod" is Command on Apple's keyboards and Control elsewhere; there a key has two names. */
function namesOf({ key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): string[] {
  const isMod = Env.os.isMac ? metaKey : ctrlKey;
  const rest = [altKey && "alt", shiftKey && "shift", key.toLowerCase()].filter(Boolean);
  return [...(isMod ? [["mod", ...rest]] : []), [ctrlKey && "ctrl", ...rest].filter(Boolean)].map((keys) =>
    keys.join("+"),
  );
}
