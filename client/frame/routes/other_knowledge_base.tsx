/*
 * Opens an address that belongs to another knowledge base, with a spinner in the window until the
 * switch is decided. If the switch fails, a message takes its place, with a button that leads back
 * to the current tab.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { NotesIcon } from "#client/ui/icons/icons.ts";
import { AppContainer } from "../screen/app_container.tsx";
import { switchKnowledgeBase } from "../startup/open_knowledge_base.ts";
import { pathOfTab, tabs } from "../tabs/window_tabs.ts";
import { mount } from "./mount.tsx";
import { router } from "./page_router.ts";

/** For an address of another knowledge base. The tabs of this one stay as they are. */
export async function switchKBOrShowMissingKBErrorWithLoader(knowledgeBaseId: string): Promise<void> {
  // The path goes along to the switch, and the context identifies this visit after the wait.
  const { path, context } = router.current();
  mount(AppContainer, { main: <CenteredSpinner /> });
  const isThere = await switchKnowledgeBase(knowledgeBaseId, path);
  // Somebody who has gone elsewhere in the meantime keeps what they see.
  if (!isThere && router.current().context === context) mount(AppContainer, { main: <MissingKnowledgeBase /> });
}

function MissingKnowledgeBase(): ReactElement {
  const goBack = () => {
    const { current } = tabs;
    // Without a current tab this is "/" and no tab id.
    router.redirect(current ? pathOfTab(current) : "/", current?.id);
  };
  return (
    <EmptyState
      icon={NotesIcon}
      title={translate("This knowledge base is not on this computer.")}
      action={
        <Button kind="primary" autoFocus onClick={goBack}>
          {translate("Back to my notes")}
        </Button>
      }
    >
      {translate("The link leads to notes that are kept somewhere else.")}
    </EmptyState>
  );
}
