/*
 * Lays out the phone's start screen from parts of the sidebar, and on mounting asks the shell to
 * put its own home in front.
 */
import { type ReactElement, useEffect } from "react";
import { DocumentList } from "#client/window/sidebar/document_list.tsx";
import { KnowledgeBaseButton } from "#client/window/sidebar/knowledge_base_button.tsx";
import { SidebarLinks } from "#client/window/sidebar/sidebar_links.tsx";
import { SyncDot } from "#client/window/sync_status/sync_dot.tsx";
import { showHomeOfShell } from "./shell/native_view.ts";

/** What the sidebar of a computer has. */
export function MobileHome(): ReactElement {
  // Runs once per mount. Without a connected shell the call returns early, and this page stays in
  // view.
  useEffect(() => void showHomeOfShell("home"), []);
  return (
    <div className="flex h-full flex-col gap-2 overflow-y-auto px-3 py-2">
      <div className="flex h-10 items-center px-4 font-semibold">
        <KnowledgeBaseButton />
        <SyncDot />
      </div>
      <SidebarLinks />
      <DocumentList />
    </div>
  );
}
