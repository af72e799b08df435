/*
 * Lets the person pick a target in the omnibar and reports the outcome to the shell, either the
 * choice or that the page was left without one.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { Omnibar } from "#client/finder/omnibar/omnibar.tsx";
import { zibOf } from "#client/finder/omnibar/omnibar_choices.ts";
import type { OmnibarEntry } from "#client/finder/omnibar/omnibar_entries.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { router } from "#client/window/routes/page_router.ts";
import { phoneShell } from "./shell/shell.ts";

/** The shell has sent the user here to say where quick notes go. */
export function QuickAddTargetSelectorPage(): ReactElement {
  // A ref, because the cleanup below belongs to the first render and would see a state value only
  // as it was then.
  const hasChosen = useRef(false);
  useEffect(
    () => () => {
      if (!hasChosen.current) void phoneShell().pushToNative("quickAddTargetSelection", { selected: false });
    },
    [],
  );
  const choose = async (entry: OmnibarEntry) => {
    const zib = await zibOf(entry);
    // Without a target they go to the page of the day, whichever day that is.
    const isOfDay = !zib || zib.hasPowerup(BuiltInPowerupCode.DailyDocument);
    const target = isOfDay ? null : { id: zib._id, text: zib.getKeyAsString().trim() };
    // Set before the first push is awaited, so that leaving the page meanwhile doesn't also report
    // that nothing was selected.
    hasChosen.current = true;
    // The target goes out first, with its knowledge base, and then the end of the selection. Null
    // stands for the page of the day.
    await phoneShell().pushToNative("quickAddTarget", { kbId: currentKnowledgeBaseId(), target });
    await phoneShell().pushToNative("quickAddTargetSelection", { selected: true, target });
    router.redirect(router.pathFor("MobileHome"));
  };
  return <Omnibar kind="quickAddTarget" numResults={50} onSelectResult={choose} className="h-full px-4 pt-2" />;
}
