/*
 * Shows an empty page in place of notes that this computer does not have, with a button that calls
 * returnToTab. That function also serves callers that want the way back without the page.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { NotesIcon } from "#client/ui/icons/icons.ts";
import { router } from "#client/window/routes/page_router.ts";
import { pathOfTab, tabs } from "#client/window/tabs/window_tabs.ts";

/** In place of the notes that an address names. */
export function MissingKnowledgeBase(): ReactElement {
  return (
    <EmptyState
      icon={NotesIcon}
      title={translate("This knowledge base is not on this computer.")}
      action={
        <Button kind="primary" autoFocus onClick={returnToTab}>
          {translate("Back to my notes")}
        </Button>
      }
    >
      {translate("The link leads to notes that are kept somewhere else.")}
    </EmptyState>
  );
}

/** From an address that leads out of this knowledge base. */
export function returnToTab(): void {
  const { current } = tabs;
  // Without a current tab the way leads to "/", and no id is passed.
  router.redirect(current ? pathOfTab(current) : "/", current?.id);
}
