import type { ComponentType, ReactNode } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { service } from "#libs/shared/service.ts";

/* What the window asks of its pages, and of features that a build may be without. */

/** Pages that must be seen to before any other, such as signing in again. */
// Filled in client/start/routes/required/check_redirects.ts
export const requiredPages = service<{
  /** Every route asks before it shows something: true when one of them has the window. */
  check(): boolean;
}>("requiredPages", { check: () => false });

/** Parts and dialogs of pages that stand in the window itself. Each loads on first use. */
// Filled in client/start/page_services.ts
export const partsOfPages = service<{
  PageBanners(): Promise<ComponentType<object>>;
  PhoneFrame(): Promise<ComponentType<{ main: ReactNode; actions?: ReactNode }>>;
  PinnedDocumentTodos(): Promise<ComponentType<{ document: ZibObject }>>;
  openNotifications(): Promise<void>;
  openKnowledgeBaseSettings(knowledgeBase: KnowledgeBaseRecord): Promise<void>;
  /** With the account. Answers its id. */
  makeSyncedKnowledgeBase(name: string): Promise<string>;
  /** For a report to whoever helps. */
  debugInfoAfter(error: unknown): Promise<string>;
  copyDebugInfo(): Promise<void>;
}>("partsOfPages");

/** Learning from a source, such as a PDF file or a drawing. All readers are reactive. */
// Filled in client/start/feature_places/course_tools.ts
// Filled in client/start/feature_places/learning_place.ts
// Filled in client/start/feature_places/summary_place.ts
export const learning = service<{
  /** It takes the whole width of the window. */
  isInLearningSession(): boolean;
  /** Whether the tutor in the right sidebar can teach what is open. */
  canTeachThis(): boolean;
  /** What opens the notes of the source's summary in a pane, when it has one. */
  notesOfSummary(source: ZibObject): ((paneId: string) => Promise<void>) | undefined;
}>("learning", {
  isInLearningSession: () => false,
  canTeachThis: () => false,
  notesOfSummary: () => undefined,
});

export interface InstalledPlugin {
  /** Reactive. */
  isActivated(): boolean;
  uninstall(): Promise<void>;
}

// Filled in client/start/feature_places/plugin_places.ts
export const plugins = service<{
  /** Reactive. */
  installed(pluginId: string): InstalledPlugin | undefined;
}>("plugins", { installed: () => undefined });
