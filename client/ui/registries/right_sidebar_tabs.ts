import type { ComponentType } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";

export const RightSidebarTabId = {
  Document: "Document",
  AiAgent: "AI Tutor",
  Summary: "Summary",
  LearnTools: "AI Tools",
  Quizzes: "Quizzes",
  Editor: "Editor",
  Highlights: "Highlights",
  TestYourKnowledge: "TestYourKnowledge",
  DevTools: "DevTools",
  Recorder: "Recorder",
} as const;
export type RightSidebarTabId = (typeof RightSidebarTabId)[keyof typeof RightSidebarTabId];

type AnyTabId = RightSidebarTabId | "CardSource" | `plugin.${string}`;

export interface RightSidebarTab {
  /** Widgets of plugins have a tab each. */
  id: AnyTabId;
  title(): string;
  /** Reactive. Whether it has something to show on the present screen. */
  isListed(): boolean;
  /** In place of the title, which else shows only when there are several tabs. `isTab`: there are. */
  Heading?: ComponentType<{ isTab?: boolean }>;
  View: ComponentType;
  /** In the bar above it, before the button that closes the sidebar. */
  Actions?: ComponentType;
  /** Somebody wants this one. It also comes up by itself, where the one that was open has nothing to show. */
  onChoose?(): void;
  /** The user has closed it, not only hidden the sidebar. */
  onClose?(): void;
}

const { rightSidebarCollapsed } = LocalReactiveDataStore.sidebar;
const { lazyOpenRightSidebarTab } = FastSession;
const registered = new ReactiveVar<readonly RightSidebarTab[]>([], Object.is, "rightSidebarTabs");
/** It may have nothing to show on the present screen. */
export const chosenTabId = new ReactiveVar<AnyTabId | undefined>(undefined, Object.is, "rightSidebarTab");

/** A tab is often asked for together with the screen that will list it. */
const AWAITED_FOR_MS = 2000;
const forgetAwaitedTab = new NamedTimer(
  "lazyOpenRightSidebar",
  () => lazyOpenRightSidebarTab.set(null),
  AWAITED_FOR_MS,
);

/** They stand in the order of these calls. */
export function registerRightSidebarTab(tab: RightSidebarTab): void {
  registered.set([...registered.getNonReactive(), tab]);
}

/** Reactive, like the next. */
export function listedRightSidebarTabs(): RightSidebarTab[] {
  return registered.get().filter((tab) => tab.isListed());
}

/** Nothing while the sidebar is closed or has nothing to show. */
export function openedRightSidebarTab(): RightSidebarTab | undefined {
  if (rightSidebarCollapsed.get()) return undefined;
  const listed = listedRightSidebarTabs();
  return listed.find(({ id }) => id === chosenTabId.get()) ?? listed[0];
}

export function openRightSidebar(tabId: AnyTabId, { onlyIfCollapsed = false } = {}): void {
  Tracker.nonreactive(() => {
    if (onlyIfCollapsed && !rightSidebarCollapsed.get()) return;
    rightSidebarCollapsed.set(false);
    if (chooseIfListed(tabId)) return;
    lazyOpenRightSidebarTab.set(tabId);
    forgetAwaitedTab.startOrRestart();
  });
}

export function closeRightSidebar(): void {
  rightSidebarCollapsed.set(true);
}

function chooseIfListed(tabId: string): boolean {
  const tab = listedRightSidebarTabs().find(({ id }) => id === tabId);
  if (!tab) return false;
  forgetAwaitedTab.cancel();
  lazyOpenRightSidebarTab.set(null);
  chosenTabId.set(tab.id);
  tab.onChoose?.();
  return true;
}

Tracker.autorun(() => {
  const awaited = lazyOpenRightSidebarTab.get();
  if (awaited) chooseIfListed(awaited);
}, "lazyOpenRightSidebarTab");
