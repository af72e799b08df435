import { logNavigationHistoryDebug } from "#client/runtime/window/navigation_history.ts";
import { Router } from "./router.ts";

const HISTORY_KEY = "pageHistory";

/** Of the link that has opened this window. The first route leads away from its address. */
export const campaignAtStart = new URLSearchParams(location.search).get("utm_source") ?? undefined;

/** The router of this window. */
export const router = new Router({
  // The window opens at the file of the page.
  startPath: location.pathname.replace(/^\/index\.html$/, "/") + location.search,
  storedHistory: sessionStorage.getItem(HISTORY_KEY),
  storeHistory: (stored) => sessionStorage.setItem(HISTORY_KEY, stored),
  showPath(path) {
    logNavigationHistoryDebug("show path", { path });
    history.replaceState(null, "", path);
  },
});
