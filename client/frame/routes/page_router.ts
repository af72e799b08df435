import { Router } from "./router.ts";

const HISTORY_KEY = "pageHistory";

/** The router of this window. */
export const router = new Router({
  // The window opens at the file of the page.
  startPath: location.pathname.replace(/^\/index\.html$/, "/") + location.search,
  storedHistory: sessionStorage.getItem(HISTORY_KEY),
  storeHistory: (stored) => sessionStorage.setItem(HISTORY_KEY, stored),
  showPath: (path) => history.replaceState(null, "", path),
});
