import type { ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const KEY = "rightSidebarShown";
const YES = "yes";

/** Whether it was there when the window was left. Its code and its tabs come later than the screen, which must not move for them. */
export const isRightSidebarExpected = new ReactiveVar(
  (sessionStorage.getItem(KEY) ?? readLocalStorage(KEY)) === YES,
  Object.is,
  "isRightSidebarExpected",
);

export function noteRightSidebar(isShown: boolean): void {
  isRightSidebarExpected.set(isShown);
  // A reload goes by its own window, a new one by the last.
  for (const storage of [sessionStorage, localStorageIfAny()]) storage?.setItem(KEY, isShown ? YES : "");
}

/** Keeps its place. */
export function ExpectedRightSidebar(): ReactElement | null {
  const isExpected = isRightSidebarExpected.useHook();
  const width = LocalReactiveDataStore.sidebar.rightSidebarWidth.useValue();
  return isExpected ? <div className="shrink-0 border-s max-sm:hidden sm:max-w-[45%]" style={{ width }} /> : null;
}
