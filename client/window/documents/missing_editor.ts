/*
 * Reports that the editor's code could not be loaded and tells the user what to do about it. The
 * kind of error decides between two messages: a syntax error means that the browser cannot read
 * the code, so another one is suggested, while anything else offers to load the page again. It
 * returns nothing, which whoever loads the editor takes as the sign to stop.
 */
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { reloadPage } from "../leaving/reload.ts";

/**
 * Shared by every message here: one id, and no closing by itself, since the documents stay empty
 * until the user acts.
 */
const STAYS = { id: "error-loading-editor-imports", autoClose: false } as const;

/** Without the editor documents show nothing at all. An update may have replaced its files under an open window. */
export function tellOfMissingEditor(error: unknown): void {
  failures().report(error, "loading the editor");
  if (error instanceof SyntaxError) showOutdatedBrowserMessage();
  else
    toast.error(translate("Your notes are safe, but the editor could not be loaded. Click here to try again."), {
      ...STAYS,
      onClick: () => reloadPage("missing editor"),
    });
}

/** It does not understand the editor's code. */
function showOutdatedBrowserMessage(): void {
  const browser = browserOf(navigator.userAgent);
  const text = translate(
    "Error loading editor imports. The browser you're using ({{browser}}) is out of date and not supported by Kessaro. Please use Google Chrome instead or download the Kessaro app.",
    { browser },
  );
  // Without an address there is nothing to open, so the message then neither asks for a click nor
  // reacts to one.
  if (!webAppBaseUrl) toast.error(text, STAYS);
  else
    toast.error(`${text} ${translate("Click here to download it.")}`, {
      ...STAYS,
      onClick: () => void ipcOpenExternal(webAppBaseUrl),
    });
}

const VERSION = "([\\d.]+)";
/** Most name the ones that they descend from, too. */
const browsers: readonly [name: string, marker: RegExp][] = [
  ["Edge", new RegExp(`Edg/${VERSION}`)],
  ["Chrome", new RegExp(`Chrome/${VERSION}`)],
  ["Firefox", new RegExp(`Firefox/${VERSION}`)],
  ["Safari", new RegExp(`Version/${VERSION}.*Safari`)],
  ["Opera", new RegExp(`OPR/${VERSION}`)],
];

function browserOf(userAgent: string): string {
  for (const [name, marker] of browsers) {
    // The version is the first group of the marker: "Firefox/115.0" gives "115.0", and the answer
    // is "Firefox 115.0". A marker that does not match gives undefined, and the next one is tried.
    const version = marker.exec(userAgent)?.[1];
    if (version) return `${name} ${version}`;
  }
  return "Unknown browser unknown version";
}
