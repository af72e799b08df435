/*
 * Draws the buttons for the document in the focused pane. One reactive read gathers the pane, its
 * document, whether sharing is offered and the actions of its view, so these belong together at
 * each drawing. A view that brings its own actions replaces the whole row; otherwise sharing,
 * practising, pinning and the menu stand side by side. The code of the share button comes through
 * a dynamic import, and a Suspense of its own lets the other buttons appear without waiting for
 * it.
 */
import { type ReactElement, Suspense } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useCardCounts, useCountForToday } from "#client/queue/card_counts.ts";
import { practiseDocument } from "#client/queue/document_practice.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LayersIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { findZib } from "../looks/note_look.ts";
import { panes } from "../tabs/window_tabs.ts";
import { documentMenu } from "./document_menu.ts";
import { PinToSidebarButton } from "./pin_button.tsx";
import { positionEntries } from "./view_positions.ts";

const ShareButton = lazyComponent(
  async () => (await import("#client/community/sharing/share_popover.tsx")).ShareButton,
);

/** Others reach only what the backend of the account has. Reactive. */
const isSharingOffered = (zib: ZibObject) =>
  backendBaseUrl !== "" && !isSignedOut() && !isLocalKnowledgeBase(zib.owner);

/** At the right end of the top bar: what can be done with the document in the focused pane. */
export function DocumentActions(): ReactElement | null {
  const { Actions, canShare, pane, zib } = useReactive(
    () => {
      const pane = panes.focusedPane;
      const zib = pane && findZib(pane.zibId);
      // The document is tested first because the check for sharing reads its owner.
      const canShare = !!zib && isSharingOffered(zib);
      return { Actions: sourceViews.viewOf(zib, pane?.prefix)?.Actions, canShare, pane, zib };
    },
    [],
    "focusedDocument",
  );
  // Has to stay below the hook, which must run on every drawing, also while no pane or document is
  // there.
  if (!pane || !zib) return null;
  if (Actions) return <Actions paneId={pane.paneId} zibId={pane.zibId} slug={pane.slug} />;
  return (
    <>
      {canShare && (
        <Suspense>
          <ShareButton document={zib} />
        </Suspense>
      )}
      <PractiseButton zib={zib} />
      <PinToSidebarButton zib={zib} />
      <Menu options={() => documentMenu(zib, undefined, positionEntries(zib, pane.prefix))} placement="bottom-end">
        <IconButton icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    </>
  );
}

function PractiseButton({ zib }: { zib: ZibObject }): ReactElement | null {
  const { due } = useCardCounts(zib);
  const countForToday = useCountForToday(zib, due);
  const hasCards = editingSettings.enableFlashcardFeatures.useHook();
  // Undefined hides the button but 0 does not: with 12 due and 0 for today the count falls back to
  // 12, with 5 for today it is 5.
  if (due === 0 || countForToday === undefined || !hasCards) return null;
  // Whoever has done the share of an exam can go on.
  const count = countForToday || due;
  const label = translate("Practice {{count, number}}", { count });
  // In a narrow container only the number is seen, so the label for screen readers and the tooltip
  // carry the whole text.
  return (
    <Button startEnhancer={LayersIcon} aria-label={label} title={label} onClick={() => practiseDocument(zib, "due")}>
      <span className="@max-[600px]:hidden">{label}</span>
      <span className="hidden @max-[600px]:inline">{translate("{{count, number}}", { count })}</span>
    </Button>
  );
}
