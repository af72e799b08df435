import { reportCriticalError } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";

/** The page's document shows it until the first screen is there. */
export function removeLoader(): void {
  document.getElementById("kessaroLoaderContainer")?.remove();
}

/** In place of a page that cannot start. */
export function showLoadFailure(error: unknown): void {
  reportCriticalError("The page could not start", error);
  const text = document.getElementById("kessaroLoaderContainerCantLoad");
  if (!text) return;
  text.textContent = webAppBaseUrl
    ? translate("Can't load Kessaro. Please try re-downloading: {{address}}", { address: webAppBaseUrl })
    : translate("Can't load Kessaro. Please close it and start it again.");
  text.hidden = false;
  document.documentElement.dataset.initialLoader = "failed";
}
