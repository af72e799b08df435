/*
 * Fills the end of the top bar for the document in the focused pane. One reactive function finds
 * the pane, its zib and the actions registered for that kind of source; where a source has actions
 * of its own, they replace the usual ones. Otherwise there are a practice button, a pin button and
 * a menu.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useCardCounts } from "#client/queue/card_counts.ts";
import { practiseDocument } from "#client/queue/document_practice.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LayersIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { panes } from "../tabs/window_tabs.ts";
import { documentMenu } from "./document_menu.ts";
import { findZib } from "./documents.ts";
import { PinToSidebarButton } from "./pin_button.tsx";
import { positionEntries } from "./view_positions.ts";

/** At the right end of the top bar: what can be done with the document in the focused pane. */
export function DocumentActions(): ReactElement | null {
  // The three values are read in one function, so they describe the same pane. Nothing from the
  // props goes in, hence the empty list of dependencies.
  const { pane, zib, View } = useReactive(
    () => {
      const pane = panes.focusedPane;
      const zib = pane && findZib(pane.zibId);
      return { pane, zib, View: sourceViews.viewOf(zib, pane?.prefix)?.Actions };
    },
    [],
    "focusedDocument",
  );
  // This check comes before the source's own actions too, because they are given ids and a slug
  // from the pane.
  if (!pane || !zib) return null;
  if (View) return <View paneId={pane.paneId} zibId={pane.zibId} slug={pane.slug} />;
  return (
    <>
      <PractiseButton zib={zib} />
      <PinToSidebarButton zib={zib} />
      <Menu options={() => documentMenu(zib, undefined, positionEntries(zib))} placement="bottom-end">
        <IconButton icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    </>
  );
}

function PractiseButton({ zib }: { zib: ZibObject }): ReactElement | null {
  const { due } = useCardCounts(zib);
  const hasCards = editingSettings.enableFlashcardFeatures.useHook();
  // Comes after both hooks, which have to run in the same order at every render.
  if (due === 0 || !hasCards) return null;
  // With 12 due the button says "Practise 12". In a container narrower than 600px only "12" is
  // visible, while the label and the tooltip keep the whole text.
  const label = translate("Practise {{count, number}}", { count: due });
  return (
    <Button startEnhancer={LayersIcon} aria-label={label} title={label} onClick={() => practiseDocument(zib, "due")}>
      <span className="@max-[600px]:hidden">{label}</span>
      <span className="hidden @max-[600px]:inline">{translate("{{count, number}}", { count: due })}</span>
    </Button>
  );
}
