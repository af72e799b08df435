import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { Grade } from "#client/records/repetition_scores.ts";
import { service } from "#libs/shared/service.ts";

/** The practice on screen. */
// Filled in client/start/feature_places/plugin_places.ts
export const practice = service<{
  /** Nothing happens when another card has come meanwhile. */
  answerCurrentCard(score: Grade, cardId?: string): void;
}>("pluginsPractice", { answerCurrentCard() {} });

/** Lines as plugins write them, who are shown nothing but their words. */
// Filled in client/start/feature_places/plugin_places.ts
export const lineWords = service<{
  /** Clozes, references and pictures stay. */
  change(zib: ZibObject, words: { shown: string; sent: string }): Promise<void>;
}>("pluginsLineWords", { async change() {} });

/** Views of other features that plugins show in places of their own. */
// Filled in client/start/feature_places/plugin_places.ts
export const embeddedViews = service<{
  Card?: ComponentType<{ zib: ZibObject }>;
  Document?: ComponentType<{ paneId: string; zibId: string; readOnly?: boolean; hideReferences?: boolean }>;
  /** Practice of all that is due. */
  Queue?: ComponentType<object>;
}>("pluginsEmbeddedViews", {});

/** What stands beside any screen. */
// Filled in client/start/feature_places/plugin_places.ts
export const sidebarTabs = service<{
  /** It stays for good, and is seen while `isListed` holds, which is reactive. */
  add(tab: { id: `plugin.${string}`; title(): string; isListed(): boolean; View: ComponentType }): void;
}>("pluginsSidebarTabs", { add() {} });
