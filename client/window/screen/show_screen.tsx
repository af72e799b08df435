import type { ReactNode } from "react";
import { requiredPages } from "../needs.ts";
import { router } from "../routes/page_router.ts";
import { applyAddress } from "../tabs/window_tabs.ts";
import { AppContainer, type AppContainerProps } from "./app_container.tsx";
import { mount } from "./mount.tsx";

/** Shows a screen that has no documents, in the tab in which it was opened. */
export function showScreen(main: ReactNode, options?: Omit<AppContainerProps, "main">): void {
  if (requiredPages().check()) return;
  const { tabId, path } = router.current();
  applyAddress({ windowString: "", screenPath: path }, tabId);
  mount(AppContainer, { main, ...options });
}
