import { reportCriticalError } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { refusedDatabases, type WriteRefusal } from "#client/storage/sqlite/refused_writes.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { forgetEarlyKeys } from "./early_keys.ts";

/** The page's document shows it until the first screen is there. */
export function removeLoader(): void {
  for (const key of ["failedLoads", "importTakenBack"]) sessionStorage.removeItem(key);
  document.getElementById("kessaroLoaderContainer")?.remove();
}

/** Most notes can be read while the disk takes nothing, and the first screen comes at once. */
const PATIENCE_MS = 1000;

/** The very first start has to write before there is a screen, and so has a newer version. */
export function tellIfDiskIsAwaited(): void {
  let timer: ReturnType<typeof setTimeout>;
  const others = sessionStorage.getItem("importTakenBack")
    ? translate("The import was not finished and is taken back. Then Kessaro opens by itself.")
    : "";
  Tracker.autorun(() => {
    const [[, refusal] = []] = refusedDatabases();
    const words = refusal ? wordsForRefusal(refusal) : others;
    clearTimeout(timer);
    timer = setTimeout(() => say(words), words ? PATIENCE_MS : 0);
  }, "tellIfDiskIsAwaited");
}

function wordsForRefusal(refusal: WriteRefusal): string {
  if (refusal === "full") return translate("Your disk is full. Please make some room. Then Kessaro opens by itself.");
  if (refusal === "inUse") {
    return translate(
      "Your notes are open in another copy of Kessaro, perhaps on another computer. Please close it there. Then Kessaro opens by itself.",
    );
  }
  return translate(
    "Kessaro cannot write to the folder of your notes. Please check that its disk is connected and not write-protected. Then Kessaro opens by itself.",
  );
}

/** In place of a page that cannot start. */
export function showLoadFailure(error: unknown): void {
  if (window.loadAnew?.()) return;
  reportCriticalError("The page could not start", error);
  forgetEarlyKeys();
  say(
    webAppBaseUrl
      ? translate("Can't load Kessaro. Please try re-downloading: {{address}}", { address: webAppBaseUrl })
      : translate("Can't load Kessaro. Please close it and start it again."),
  );
}

/** On the loader, while there is one. */
function say(words: string): void {
  const text = document.getElementById("kessaroLoaderContainerCantLoad");
  if (!text || text.textContent === words) return;
  text.textContent = words;
  text.hidden = words === "";
  document.documentElement.dataset.initialLoader = words ? "failed" : "logo";
}
